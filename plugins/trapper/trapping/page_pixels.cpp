// Each primitive paints its number over those below it.
#include "plugins/trapper/trapping/page_pixels.h"

#include <ranges>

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

bool hides_all(const VePrim& prim) {
  const RipColour colour = RipColour::of(prim);
  return !colour.overprints() && !colour.only_transparent();
}

// It has an ink that none above it replaces.
bool shows_through(std::span<VePrim* const> above, const VePrim& prim) {
  const RipColour colour = RipColour::of(prim);
  const bool is_image = vePrimIsIndeterminate(prim);
  for (int32_t i = 0; i < separation_count(); i++) {
    const auto replaces = [i](VePrim* other) { return RipColour::of(*other).value(i).has_value(); };
    if (!is_image && colour.value(i).value_or(0) <= 0) continue;
    if (std::ranges::none_of(above, replaces)) return true;
  }
  return false;
}

GPS_bounds common(const GPS_bounds& a, const GPS_bounds& b) {
  return {std::max(a.xmin, b.xmin), std::max(a.ymin, b.ymin), std::min(a.xmax, b.xmax),
          std::min(a.ymax, b.ymax)};
}

}  // namespace

PagePixels::PagePixels(const GPS_box& page)
    : to_pixels_(GPStranslatematrix({-page.x0, -page.y0}) * GPSscalematrix(ve().scale, ve().scale)),
      page_(GPS_bounds::of(GPS_transform_box(to_pixels_, page))) {}

void PagePixels::start(const GPS_bounds& part) {
  part_ = common(part, page_);
  GPS_box box = part_.box();
  box.add(GPS_point{box.x1 + 1, box.y1 + 1});
  part_box_ = GPS_transform_box(*GPS_matrix_invert(to_pixels_), box);
  row_size_ = (size_t(part_.xmax - part_.xmin) / kStretch + 1) * kStretch;
  ground_ = 0;
  stretches_.clear();
  layers_.assign(1, {});
}

GPS_box PagePixels::seen_box(VePrim& prim) const {
  return GPS_bbox_intersection(veClipCPrim(prim).grown(2 * rip_pixel()), part_box_);
}

void PagePixels::paint(VePrim& prim) {
  poll_host();
  const GPS_box box = seen_box(prim);
  if (box.empty()) return;
  GPS_shape shape, cropper, both;
  const auto fill = [&](GPS_shape& into, const GPS_cut& cut, FillRule rule) {
    GPS_span_target target(into, common(GPS_bounds::of(GPS_transform_box(to_pixels_, box)), part_));
    if (GPS_path_is_rect(*cut.path)) {
      const GPS_box part = GPS_bbox_intersection(cut.path->box(), box);
      const GPS_bounds rows = GPS_bounds::of(GPS_transform_box(to_pixels_, part));
      for (int32_t y = rows.ymin; y <= rows.ymax; y++) target.add({y, rows.xmin, rows.xmax});
      return;
    }
    GPS_fill_path_shape(target, on_pixels(*cut.path), rule, 1, nearest_edge);
  };
  // A line's pixels depend on its ends, so it keeps them.
  const auto cut = [&](const VeOutline& outline) {
    return GPS_cut_path(GPS_flatten_path(outline.path, gstate().flatness), box);
  };
  const VeOutline whole = VeGetPrimPath({&prim});
  fill(shape, cut(whole), whole.rule);
  // A long line's box has many parts that it doesn't come to.
  if (shape.spans.empty()) return;
  veForEachCropper(prim, [&](const VeOutline& outline) {
    const GPS_cut part = cut(outline);
    if (part.covers_all(outline.rule)) return true;
    GPS_shape_clear(cropper);
    fill(cropper, part, outline.rule);
    GPS_shape_intersect(shape, cropper, both);
    std::swap(shape, both);
    return !shape.spans.empty();
  });
  if (shape.spans.empty()) return;
  const double pixels = (part_.box().width() + 1) * (part_.box().height() + 1);
  const Sight alone = hides_all(prim) ? add(prim, 0) : 0;
  if (double(shape.area) == pixels && (alone || !has_edges())) {
    ground_ = alone ? alone : covered(ground_, prim);
    stretches_.clear();
    return;
  }
  if (!has_edges()) {
    const size_t size = row_size_ * size_t(part_.ymax - part_.ymin + 1);
    stretches_.assign(size / kStretch, ground_);
    if (sights_.size() < size) sights_.resize(size);
  }
  for (const GPS_span& span : shape.spans) {
    poll_host();
    paint(span, prim, alone);
  }
}

// `alone` is what it becomes under one that hides all, or none.
void PagePixels::paint(const GPS_span& span, VePrim& prim, Sight alone) {
  const auto painted = [&](Sight sight) { return alone ? alone : covered(sight, prim); };
  // A row's last stretch may go on beyond it.
  const size_t end =
      index(span.last == part_.xmax ? part_.xmin + int32_t(row_size_) - 1 : span.last, span.y) + 1;
  for (size_t first = index(span.first, span.y), next; first < end; first = next) {
    const size_t start = first / kStretch * kStretch;
    next = std::min(start + kStretch, end);
    Sight& all = stretches_[start / kStretch];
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

Vec<uint8_t> PagePixels::shown(size_t prims) const {
  Vec<uint8_t> is_seen(layers_.size()), shown(prims + 1);
  for (size_t i = 0; i < stretches_.size(); i++) {
    if (stretches_[i] != kDiffers) {
      is_seen[stretches_[i]] = 1;
    } else {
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

PagePixels::Sight PagePixels::add(VePrim& prim, Sight below) {
  layers_.push_back({.prim = &prim, .number = Number(prim.z_order + 1), .below = below});
  return Sight(layers_.size() - 1);
}

PagePixels::Sight PagePixels::covered(Sight sight, VePrim& prim) {
  const Number number = Number(prim.z_order + 1);
  if (layers_[sight].covered_by == number) return layers_[sight].covered;
  Vec<VePrim*> shown = {&prim};
  for (Sight each = sight; each; each = below(each)) {
    VePrim& lower = *layers_[each].prim;
    if (shows_through(shown, lower)) shown.push_back(&lower);
  }
  Sight made = 0;
  for (VePrim* each : std::views::reverse(shown)) made = add(*each, made);
  layers_[sight].covered_by = number;
  return layers_[sight].covered = made;
}

}  // namespace rip::plugin::trapper
