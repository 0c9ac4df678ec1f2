// Each primitive paints its number over those below it.
#include "plugins/trapper/trapping/page_pixels.h"

#include "plugins/trapper/graphics/gstate.h"
#include "plugins/trapper/graphics/path_cut.h"
#include "plugins/trapper/graphics/path_operators.h"
#include "plugins/trapper/graphics/scan.h"
#include "plugins/trapper/primitives/bounds.h"
#include "plugins/trapper/primitives/contents.h"
#include "plugins/trapper/primitives/crop.h"
#include "plugins/trapper/primitives/rip_queries.h"

namespace rip::plugin::trapper {
namespace {

GPS_bounds common(const GPS_bounds& a, const GPS_bounds& b) {
  return {std::max(a.xmin, b.xmin), std::max(a.ymin, b.ymin), std::min(a.xmax, b.xmax),
          std::min(a.ymax, b.ymax)};
}

}  // namespace

PagePixels::PagePixels(const VeVp& viewport, const VeTrapPlaces& places)
    : places_(places),
      to_pixels_(GPStranslatematrix({-viewport.box.x0, -viewport.box.y0}) *
                 GPSscalematrix(ve().scale, ve().scale)),
      page_(GPS_bounds::of(GPS_transform_box(to_pixels_, viewport.box))),
      replaced_(size_t(separation_count()) / 64 + 1) {
  // Inks are stored in the order of the atoms but looked up by z_order + 1, so an atom's z_order
  // has to be its position here. One without an object keeps zeros and still takes up its place.
  for (const VePrim* prim : viewport.atoms) {
    const size_t first = inks_.size();
    inks_.resize(first + replaced_.size());
    if (!prim->object) continue;
    const RipColour colour = RipColour::of(*prim);
    for (int32_t i = 0; i < separation_count(); i++) {
      const std::optional<float> tint = colour.value(i);
      Inks& inks = inks_[first + size_t(i) / 64];
      const uint64_t ink = uint64_t(1) << i % 64;
      // A tint of 0 replaces the ink below though it shows none itself; no tint leaves that ink as
      // it is.
      if (tint) inks.replaced |= ink;
      if (tint.value_or(0) > 0 || vePrimIsIndeterminate(*prim)) inks.shown |= ink;
    }
  }
}

// Drops all that was painted, so sights got earlier lose their meaning. Layer 0 is put back as the
// empty sight that ends a chain. The croppers go too, as their pixels were filled within the old
// part.
void PagePixels::start(const GPS_bounds& part) {
  part_ = common(part, page_);
  GPS_box box = part_.box();
  box.add(GPS_point{box.x1 + 1, box.y1 + 1});
  part_box_ = GPS_transform_box(*GPS_matrix_invert(to_pixels_), box);
  // Rounded up to whole stretches: 100 pixels give 99 / 32 + 1 = 4 of them, or 128 places.
  row_size_ = (size_t(part_.xmax - part_.xmin) / kStretch + 1) * kStretch;
  ground_ = 0;
  stretches_.clear();
  croppers_.clear();
  layers_.assign(1, {});
  GPS_shape_clear(kept_);
}

bool PagePixels::narrow_to_traps() {
  GPS_shape pixels = places_.pixels_in(part_);
  if (pixels.spans.empty()) return false;
  start(pixels.bounds);
  // Set after start(), which clears it. Left empty, it stands for the whole rectangle.
  if (!GPS_shape_is_rect(pixels)) kept_ = std::move(pixels);
  return true;
}

GPS_box PagePixels::seen_box(VePrim& prim) const {
  return GPS_bbox_intersection(veClipCPrim(prim).grown(2 * rip_pixel()), part_box_);
}

// A line's pixels depend on its ends, so it keeps them.
GPS_cut PagePixels::cut(const VeOutline& outline, const GPS_box& box) const {
  return GPS_cut_path(GPS_flatten_path(outline.path, gstate().flatness), box);
}

void PagePixels::fill(GPS_shape& into, const GPS_cut& cut, FillRule rule,
                      const GPS_box& box) const {
  GPS_span_target target(into, common(GPS_bounds::of(GPS_transform_box(to_pixels_, box)), part_));
  if (GPS_path_is_rect(*cut.path)) {
    const GPS_box part = GPS_bbox_intersection(cut.path->box(), box);
    const GPS_bounds rows = GPS_bounds::of(GPS_transform_box(to_pixels_, part));
    for (int32_t y = rows.ymin; y <= rows.ymax; y++) target.add({y, rows.xmin, rows.xmax});
    return;
  }
  GPS_fill_path_shape(target, on_pixels(*cut.path), rule, 1, nearest_edge);
}

// The lines of a hatching have one clip, and each has a large box: from the second on, all that the
// part has of the clip is kept.
const GPS_shape& PagePixels::pixels_of_cropper(const VeOutline& outline, const GPS_cut& near,
                                               const GPS_box& box) {
  Cropper& cropper = croppers_[outline.path.get()];
  if (cropper.is_whole) return cropper.pixels;
  // At the first call the path is still null, and only what lies in `box` is filled. At the second
  // it is set, so the whole part is filled, and later calls return that.
  cropper.is_whole = cropper.path.get();
  cropper.path = outline.path;
  GPS_shape_clear(cropper.pixels);
  cropper.is_whole ? fill(cropper.pixels, cut(outline, part_box_), outline.rule, part_box_)
                   : fill(cropper.pixels, near, outline.rule, box);
  return cropper.pixels;
}

void PagePixels::paint(VePrim& prim) {
  poll_host();
  const GPS_box box = seen_box(prim);
  if (box.empty()) return;
  GPS_shape shape, both;
  const VeOutline whole = VeGetPrimPath({&prim});
  fill(shape, cut(whole, box), whole.rule, box);
  // A long line's box has many parts that it doesn't come to.
  if (shape.spans.empty()) return;
  veForEachCropper(prim, [&](const VeOutline& outline) {
    const GPS_cut part = cut(outline, box);
    if (part.covers_all(outline.rule)) return true;
    GPS_shape_intersect(shape, pixels_of_cropper(outline, part, box), both);
    std::swap(shape, both);
    return !shape.spans.empty();
  });
  if (shape.spans.empty()) return;
  const double pixels = (part_.box().width() + 1) * (part_.box().height() + 1);
  const Number number = Number(prim.z_order + 1);
  // Made once, so that the pixels it hides share one sight. 0 can stand for none because layer 0
  // is taken, and add() never returns it.
  const Sight alone = RipColour::of(prim).hides_all() ? add(number, 0) : 0;
  // If it covers the whole part, one value is enough when it hides all or when the pixels were
  // alike before. An overprint on differing pixels has to go on span by span.
  if (double(shape.area) == pixels && (alone || !has_edges())) {
    ground_ = alone ? alone : covered(ground_, number);
    stretches_.clear();
    return;
  }
  if (!kept_.spans.empty()) {
    GPS_shape_intersect(shape, kept_, both);
    std::swap(shape, both);
  }
  if (!has_edges()) {
    const size_t size = row_size_ * size_t(part_.ymax - part_.ymin + 1);
    // `sights_` may hold old values: a stretch is read from there only while it is marked
    // kDiffers, and it is filled when it gets that mark.
    stretches_.assign(size / kStretch, ground_);
    if (sights_.size() < size) sights_.resize(size);
  }
  for (const GPS_span& span : shape.spans) {
    poll_host();
    const bool shows = prim.z_order >= places_.lowest_shown_at(span.first, span.last, span.y);
    if (shows) paint(span, number, alone);
  }
}

// `alone` is what it becomes under one that hides all, or none.
void PagePixels::paint(const GPS_span& span, Number number, Sight alone) {
  const auto painted = [&](Sight sight) { return alone ? alone : covered(sight, number); };
  // A row's last stretch may go on beyond it.
  const size_t end =
      index(span.last == part_.xmax ? part_.xmin + int32_t(row_size_) - 1 : span.last, span.y) + 1;
  for (size_t first = index(span.first, span.y), next; first < end; first = next) {
    const size_t start = first / kStretch * kStretch;
    next = std::min(start + kStretch, end);
    Sight& all = stretches_[start / kStretch];
    // A full stretch is painted as one if it was alike, or becomes so under a primitive that hides
    // all. In the first row of a part 100 wide, a span from 40 to 99 ends at 128: 40 to 63 fill
    // only a part of their stretch, while those at 64 and 96 count as full.
    if (next - first == kStretch && (alone || all != kDiffers)) {
      all = painted(all);
      continue;
    }
    if (all != kDiffers) {
      if (painted(all) == all) continue;
      std::fill_n(&sights_[start], kStretch, std::exchange(all, kDiffers));
    }
    for (Sight& sight : std::span(&sights_[first], next - first)) sight = painted(sight);
  }
}

// Reads the stretches alone, so nothing is marked while has_edges() is false, whatever `ground_`
// is. `prims` must be no less than the highest number painted.
Vec<uint8_t> PagePixels::shown(size_t prims) const {
  Vec<uint8_t> is_seen(layers_.size()), shown(prims + 1);
  for (size_t i = 0; i < stretches_.size(); i++) {
    if (stretches_[i] != kDiffers) {
      is_seen[stretches_[i]] = 1;
    } else {
      // This takes in the places beyond a row's end. They add no sight of their own, since they
      // are painted whenever the last column is and so stay equal to it.
      for (const Sight sight : std::span(&sights_[i * kStretch], kStretch)) is_seen[sight] = 1;
    }
  }
  for (Sight i = 0; i < layers_.size(); i++) {
    for (Sight sight = is_seen[i] ? i : 0; sight; sight = below(sight)) shown[top(sight)] = 1;
  }
  return shown;
}

// The program's outlines go round their outermost pixels, and it paints by the middles of these.
PathRef PagePixels::on_pixels(const GPS_path& lines) const {
  const auto middle = [](double v) { return std::floor(v) + 0.5; };
  PathRef path = GPS_new_path();
  for (const GPS_segment& segment : lines.segments()) {
    const GPS_point p = place_of(segment.at), to = {middle(p.x), middle(p.y)};
    segment.kind == SegmentKind::moveto ? path->moveto(to) : path->lineto(to);
  }
  return path;
}

PagePixels::Sight PagePixels::add(Number number, Sight below) {
  layers_.push_back({.number = number, .below = below});
  return Sight(layers_.size() - 1);
}

PagePixels::Sight PagePixels::covered(Sight sight, Number number) {
  // Pixels with the same sight get the same result, so it is kept for the last primitive, and
  // layers aren't added anew for each pixel.
  if (layers_[sight].covered_by == number) return layers_[sight].covered;
  const auto inks_of = [this](Number each) {
    const size_t size = replaced_.size();
    return std::span(inks_).subspan((each - 1) * size, size);
  };
  // It has an ink that none above it replaces.
  const auto shows_through = [this](std::span<const Inks> inks) {
    uint64_t left = 0;
    for (size_t i = 0; i < inks.size(); i++) left |= inks[i].shown & ~replaced_[i];
    return left != 0;
  };
  std::ranges::transform(inks_of(number), replaced_.begin(), &Inks::replaced);
  shown_.assign(1, number);
  // What goes on as it is, below the last that is hidden now.
  Sight rest = sight;
  size_t above_rest = 1;
  // From the top down, `replaced_` gathers the inks that those still showing replace.
  for (Sight each = sight; each; each = below(each)) {
    const std::span<const Inks> inks = inks_of(top(each));
    if (shows_through(inks)) {
      shown_.push_back(top(each));
      for (size_t i = 0; i < inks.size(); i++) replaced_[i] |= inks[i].replaced;
    } else {
      // What lies below a hidden one is shared, but those above it need new layers. Say 7 is
      // painted on 5 over 3 over 2 and only 3 gets hidden: here `shown_` is 7, 5 and `above_rest`
      // becomes 2. Then 2 is appended but not added again; 5 and after it 7 are put on the old
      // sight of 2.
      rest = below(each);
      above_rest = shown_.size();
    }
  }
  while (above_rest > 0) rest = add(shown_[--above_rest], rest);
  // Indexed afresh, since add() may have moved the layers.
  layers_[sight].covered_by = number;
  return layers_[sight].covered = rest;
}

}  // namespace rip::plugin::trapper
