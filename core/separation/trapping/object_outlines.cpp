// An outline for each kind of object.
#include "core/separation/trapping/object_outlines.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <numbers>
#include <numeric>
#include <optional>
#include <unordered_map>
#include <vector>

#include "core/dl/shading/shade_piece.h"
#include "core/geometry/edge_scan.h"
#include "core/geometry/tile_lattice.h"
#include "core/graphics/paths/edge_builder.h"
#include "core/halftone/tint_levels.h"
#include "core/images/image_record.h"
#include "core/render/clip_mask.h"
#include "core/render/images/image_painter.h"
#include "core/render/paint_levels.h"
#include "core/render/paint_one_bit.h"
#include "core/render/run_form.h"
#include "core/render/shaded_spans.h"
#include "core/separation/trapping/apart_shapes.h"

namespace rip {

namespace {

// ---------------------------------------------------------------- pixels

bool paint_span(RenderContext& context, int32_t y, int32_t x1, int32_t x2) {
  context.place(y);
  span_dispatch(context, y, x1, x2);
  return true;
}

bool paint_edges(RenderContext& context, const edge_list& edges, FillFlags rule) {
  return EdgeScan(edges, rule, context.clip).run([&](int32_t y, int32_t x1, int32_t x2) {
    return paint_span(context, y, x1, x2);
  });
}

// Tells ink from paper where a trap lies, or which of the ground's colours a pixel has.
class GroundInks {
 public:
  // What a pixel may show: one of these.
  struct Shown {
    const dl_object* flat;
    const dl_pattern* pattern;     // that repeats
    std::vector<float> densities;  // of each ink, where they vary
  };

  // Without a trap, the colours are wanted, or the numbers of a picture's own.
  GroundInks(const trap_ground& ground, const edge_list* trap, PictureColours* colours = nullptr)
      : ground_(ground), trap_(trap), colours_(colours) {}

  const edge_list* trap() const { return trap_; }
  bool found_paper() const { return found_paper_; }

  bool has_ink(const dl_object& flat) {
    const std::span densities = densities_of(flat);
    return is_ink(std::accumulate(densities.begin(), densities.end(), 0.0f));
  }
  // Most objects of a blend are hidden by others, so nothing is worked out yet.
  uint32_t number_of(const dl_object& flat) { return add({&flat, nullptr, {}}); }
  uint32_t number_of(const dl_pattern& pattern) { return add({nullptr, &pattern, {}}); }
  // Numbers begin at 1, as add() returns the size after it has appended: 0 is left for pixels
  // where nothing was painted. After forget_shown() they begin anew, so a number must not be kept
  // across it.
  const Shown& shown(uint32_t number) const { return shown_[number - 1]; }
  void forget_shown() { shown_.clear(); }

  // The result is a buffer that the next call overwrites, so whoever keeps it has to copy it, as
  // ColourCounter does. tints_of_object fills in tints first, and each is then turned into a
  // density in place.
  const std::vector<float>& densities_of(const dl_object& flat) {
    densities_.resize(ground_.inks.size());
    tints_of_object(flat, ground_.inks, densities_);
    for (size_t i = 0; i < densities_.size(); ++i)
      densities_[i] = ground_.inks[i].density_of(densities_[i]);
    return densities_;
  }

  // Answers without a look at pixels, so no for what may have ink in some places only.
  bool is_all_ink(const dl_object& object) {
    // Images, pieces and groups have to be painted to know. A pattern counts as ink without a look
    // at its cell, just as paint_shape() selects ink for it where there is a trap.
    const bool is_flat = object.kind != DlKind::image && object.kind != DlKind::piece &&
                         object.kind != DlKind::group;
    return is_flat && (object.state->pattern || has_ink(object));
  }

  // Before an object whose levels vary. `has_levels` answers whether it has some for a colorant.
  template <typename HasLevels>
  void start(const dl_object& object, HasLevels&& has_levels) {
    // `has_levels` is called once for each ink, in the order of the ground's inks, and callers
    // append a channel exactly when they answer yes. So the levels that come later match levels_
    // by position; a channel out of order would give its levels to another ink.
    levels_.clear();
    for (const trap_ink& ink : ground_.inks) {
      if (!has_levels(ink.colorant)) continue;
      levels_.push_back({&ink, double(max_tint_level(object.state->screen, ink.colorant)),
                         ink.tint_of(ground_.white_density_limit)});
    }
  }
  // By a level for each of those.
  uint32_t number_of(const uint16_t* levels) {
    if (colours_) return number_of_colour(levels);
    std::vector<float> densities(ground_.inks.size());
    // Inks that the object has no levels for keep density 0. `levels` is read along with levels_,
    // so it needs as many values; one above `top` counts as full.
    for (const auto& [ink, top, enough] : levels_) {
      densities[size_t(ink - ground_.inks.data())] =
          ink->density_of(static_cast<float>(ink->turned(std::min(*levels++ / top, 1.0))));
    }
    return add({nullptr, nullptr, std::move(densities)});
  }
  bool has_ink(const uint16_t* levels) {
    float density = 0;
    // One ink above its own limit settles it without the others. If none is, the densities are
    // added: two inks with 0.6 of the limit each have 1.2 of it together, which is ink.
    for (const auto& [ink, top, enough] : levels_) {
      const double tint = ink->turned(std::min(*levels++ / top, 1.0));
      if (tint > enough) return true;
      density += ink->density_of(static_cast<float>(tint));
    }
    return is_ink(density);
  }

 private:
  // A density at the limit itself is ink. found_paper_ is never cleared, so one light colour that
  // was asked about is enough for trap_on_inks() to take the traced outline rather than the whole
  // trap.
  bool is_ink(float density) {
    const bool ink = density >= ground_.white_density_limit;
    found_paper_ |= !ink;
    return ink;
  }
  uint32_t add(Shown shown) {
    shown_.push_back(std::move(shown));
    return static_cast<uint32_t>(shown_.size());
  }

  uint32_t number_of_colour(const uint16_t* levels) {
    tints_.assign(ground_.inks.size(), 0);
    for (const auto& [ink, top, enough] : levels_) {
      tints_[size_t(ink - ground_.inks.data())] =
          static_cast<float>(ink->turned(std::min(*levels++ / top, 1.0)));
    }
    // PictureColours counts from 0, but 0 in the pixels means unpainted. PictureColours::find
    // takes the 1 off again.
    return colours_->number_of(tints_) + 1;
  }

  const trap_ground& ground_;
  const edge_list* trap_;
  PictureColours* colours_;
  bool found_paper_ = false;
  struct InkLevels {
    const trap_ink* ink;
    double top;
    float enough;  // a tint that alone is no paper
  };
  std::vector<InkLevels> levels_;
  std::vector<float> densities_;  // of the last flat object
  std::vector<float> tints_;
  std::vector<Shown> shown_;
};

// Sets the pixels that an object covers, in whichever colours it paints them. With `inks` only
// those of the trap, and clears them where the object shows paper; or, if there is no trap, makes
// each pixel the number of what it shows.
class CoverPainter final : ShadedTriangleSink {
 public:
  // The shapes of the clip that is `left_out` take nothing away.
  CoverPainter(RenderContext& context, const dl_clip_element* left_out, GroundInks* inks = nullptr)
      : context_(context), strip_(context.clip), left_out_(left_out), inks_(inks) {
    context_.mask = &mask_;
  }

  bool paint(const dl_member_list& members) {
    return members.for_members_in(
        strip_, [this](const dl_object& member) { return paint(member) && trapping_goes_on(); });
  }

  // Only where it has these edges, too.
  bool paint_within(const edge_list& edges, const dl_object& object) {
    const dl_clip_element& clip = *object.state->clip;
    if (!intersect(clip.box, strip_, context_.clip)) return true;
    const dl_clip_element within = {strip_, clip.shapes(), &edges, kFillNonzero, false, nullptr};
    // `within` is gone after this call, so its mask is dropped and not taken for that of another
    // clip; the mask of the object before goes too.
    mask_.forget();
    const bool painted = use_shapes(&within) && paint_in_selected(object);
    mask_.forget();
    return painted;
  }

  // Each object starts again from strip_, so the box of the clip before doesn't narrow this one.
  // Having nothing in the strip is no failure. A clip that is left out is told by its address, and
  // still limits the object by its box.
  bool paint(const dl_object& object) {
    if (object.kind == DlKind::group) return paint(static_cast<const dl_group&>(object).members);
    const dl_clip_element& clip = *object.state->clip;
    if (!intersect(clip.box, strip_, context_.clip)) return true;
    const dl_clip_element* shapes = &clip == left_out_ ? nullptr : clip.shapes();
    const bool has_trap = inks_ && inks_->trap();
    if (!(has_trap ? use_trap(shapes) : use_shapes(shapes)) || !paint_shape(object)) return false;
    return !images_.failed() || raise_error(PsError::ioerror);
  }

 private:
  bool use_shapes(const dl_clip_element* shapes) {
    const pixel_box words = {-context_.x_origin, strip_.y1, strip_.x2, strip_.y2};
    const bitmap_form& target = *context_.target;
    if (shapes && !mask_.allocated() && !mask_.allocate(target.width, target.height)) return false;
    is_masked_ = shapes;
    layer_install(context_, kPaintLayer, one_bit_paint(true, shapes));
    return !shapes || mask_.prepare(shapes, words);
  }

  // The many objects of a blend mostly have one clip.
  bool use_trap(const dl_clip_element* shapes) {
    // trap_within_ is empty before the first object, which differs from null, an object without
    // clip shapes: so even then the mask is made once. If the shapes are the same the mask still
    // holds, but the object before may have left the painter clearing, hence the select().
    if (trap_within_ == shapes) return select(true), true;
    const dl_clip_element trap = {strip_, shapes, inks_->trap(), kFillNonzero, false, nullptr};
    mask_.forget();
    trap_within_ = shapes;
    return use_shapes(&trap);
  }

  void select(bool ink) { layer_install(context_, kPaintLayer, one_bit_paint(ink, true)); }

  // `colour` is an object that has only one, or the levels of one that has many.
  template <typename Colour>
  void select_by(const Colour& colour) {
    if (inks_->trap()) return select(inks_->has_ink(colour));
    select_number(inks_->number_of(colour));
  }

  void select_number(uint32_t number) {
    // The number is copied as it lies in memory, because look_at_rows() reads the target back as
    // uint32_t; shifting bytes into place would depend on their order. The 4 is the bytes of a
    // pixel.
    static_assert(sizeof number == sizeof context_.fill.bytes);
    std::memcpy(context_.fill.bytes, &number, sizeof number);
    layer_install(context_, kPaintLayer, level_paint(context_, 4, is_masked_));
  }

  bool paint_shape(const dl_object& object) {
    // Images and pieces choose their paint for each run by its levels, so nothing is selected for
    // them here. A pattern within a trap is ink all over its object; without a trap it is looked
    // into.
    if (inks_ && object.kind != DlKind::image && object.kind != DlKind::piece) {
      const dl_pattern* pattern = object.state->pattern;
      if (pattern && !inks_->trap()) return paint_pattern(object, *pattern);
      pattern ? select(true) : select_by(object);
    }
    return paint_in_selected(object);
  }

  bool paint_in_selected(const dl_object& object) {
    switch (object.kind) {
      case DlKind::rect:
        paint_box(static_cast<const dl_rect&>(object).box);
        return true;
      case DlKind::fill: {
        const auto& fill = static_cast<const dl_fill&>(object);
        return paint_edges(context_, *fill.edges, fill.rule);
      }
      case DlKind::forms: {
        const auto& forms = static_cast<const dl_forms&>(object);
        for (const auto& [form, x, y] : std::span(forms.entries, size_t(forms.count))) {
          draw_form(context_, *form, x, y);
        }
        return true;
      }
      case DlKind::stencil:
        images_.paint_stencil(context_, *static_cast<const dl_image&>(object).record);
        return true;
      case DlKind::image:
        inks_ ? paint_image_inks(object)
              : paint_image(*static_cast<const dl_image&>(object).record);
        return true;
      case DlKind::piece: {
        const auto& piece = static_cast<const shade_piece_record&>(object);
        if (inks_) find_channels(piece);
        return shade_piece_walk(piece, context_.clip, *this);
      }
      default:
        return true;
    }
  }

  // A shading lies where it is.
  bool paint_pattern(const dl_object& object, const dl_pattern& pattern) {
    // One that doesn't repeat is painted by its members, in their own colours. One that repeats
    // gives its number to the whole object, gaps and all, and sample_cell() finds what is in it
    // later; if it is uncoloured, the object's colour stands for it.
    if (!pattern.repeats) return paint(pattern.cell);
    pattern.paint_type == PaintType::uncolored ? select_by(object)
                                               : select_number(inks_->number_of(pattern));
    return paint_in_selected(object);
  }

  void paint_box(pixel_box box) {
    if (!intersect(box, context_.clip, box)) return;
    context_.place(box.y1);
    block_dispatch(context_, box.y1, box.y2, box.x1, box.x2);
  }

  void paint_image(const image_dl_record& record) {
    const ImageChannel any = {record.expander.transparent ? record.expander.channels : nullptr, 0};
    images_.paint_runs(context_, record, {&any, 1},
                       [](const uint16_t* level) { return *level != kUnpaintedLevel; });
  }

  void paint_image_inks(const dl_object& object) {
    const image_dl_record& record = *static_cast<const dl_image&>(object).record;
    std::vector<ImageChannel> channels;
    inks_->start(object, [&](int32_t colorant) {
      const ExpanderChannel* samples = image_expander_channel(record.expander, colorant);
      if (samples) channels.push_back({samples, 0});
      return samples != nullptr;
    });
    if (channels.empty()) return;
    images_.paint_runs(context_, record, channels, [&](const uint16_t* levels) {
      if (*levels == kUnpaintedLevel) return false;
      select_by(levels);
      return true;
    });
  }

  void find_channels(const shade_piece_record& piece) {
    // places_ is filled in the order of the inks, as levels_ is; paint_triangle_inks() builds its
    // channels from it and so gets levels in that order.
    places_.clear();
    inks_->start(piece, [&](int32_t colorant) {
      const int place = piece.channel_of(colorant);
      if (place >= 0) places_.push_back(place);
      return place >= 0;
    });
  }

  void paint_triangle_inks(const ShadedTriangle& triangle) {
    std::vector<gouraud_channel> channels;
    for (int place : places_) channels.push_back(triangle.channel(place));
    std::vector<uint16_t> levels(channels.size());
    triangle.for_spans(context_.clip, [&](int32_t y, int32_t x1, int32_t x2) {
      triangle.gouraud_span(channels, levels.data(), y, x1, x2,
                            [&](int32_t first, int32_t last, const uint16_t* run) {
                              select_by(run);
                              paint_span(context_, y, first, last);
                            });
    });
  }

  bool triangle(const ShadedTriangle& triangle) override {
    if (inks_) return paint_triangle_inks(triangle), true;
    triangle.for_spans(context_.clip, [this](int32_t y, int32_t x1, int32_t x2) {
      paint_span(context_, y, x1, x2);
    });
    return true;
  }

  RenderContext& context_;
  // A copy, because painting narrows the clip of the context to each object.
  const pixel_box strip_;
  const dl_clip_element* left_out_;
  GroundInks* inks_;
  std::vector<int> places_;  // among the channels of the shading's piece, for each ink
  ClipMask mask_;
  bool is_masked_ = false;
  std::optional<const dl_clip_element*> trap_within_;  // the shapes that are in it with the trap
  ImagePainter images_;
};

// ---------------------------------------------------------------- densities

// What the pixels in some rows show, each row from a whole word on; 0 where nothing is painted.
template <typename Paint>
bool look_at_rows(const pixel_box& rows, GroundInks& inks, Paint&& paint,
                  std::vector<uint32_t>& shown) {
  // The row begins at a multiple of 32, also below zero. For x1 = 70 and x2 = 100 that is 64, with
  // a width of 37, and pixel 70 is at index 6. Whoever reads `shown` has to work out the same
  // start.
  const int32_t left = rows.x1 & ~31, width = rows.x2 - left + 1;
  bitmap_form target = {};
  target.width = width;
  target.height = rows.y2 - rows.y1 + 1;
  target.bytes_per_row = row_bytes(width, 32);
  target.first_row = rows.y1;
  shown.assign(size_t(width) * size_t(target.height), 0);
  target.data = reinterpret_cast<uint8_t*>(shown.data());
  RenderContext context = {};
  context.target = &target;
  context.clip = rows;
  context.x_origin = -left;
  CoverPainter painter(context, nullptr, &inks);
  return paint(painter);
}

// The middle of an eighth.
int32_t place_in(int64_t size, int32_t eighth) {
  // For size 160 the places are 10, 30 and so on up to 150. A size from 1 on gives a place below
  // it: 15 * 1 / 16 is 0.
  return static_cast<int32_t>((2 * eighth + 1) * size / 16);
}

std::array<SampledRow, 8> rows_down(const pixel_box& box) {
  std::array<SampledRow, 8> rows;
  for (int32_t i = 0; i < 8; ++i) rows[size_t(i)].y = box.y1 + place_in(box.y2 - box.y1 + 1, i);
  return rows;
}

template <typename Paint>
bool sample_painted(const ShapeSample& shape, std::span<const trap_ink> inks, Paint&& paint,
                    GroundSample& sample);

// With others in it, a pattern counts as the darkest there is.
bool sample_cell(const dl_pattern& pattern, std::span<const trap_ink> inks, GroundSample& sample) {
  if (pattern.depth != 1) return true;
  const dl_member_list& cell = pattern.cell;
  ShapeSample whole = {cell.bounds, rows_down(cell.bounds)};
  // A cell has no shape of its own, so its rows count all across; pixels that its marks leave free
  // are 0 and not counted.
  for (SampledRow& row : whole.rows) row.runs = {{cell.bounds.x1, cell.bounds.x2}};
  return sample_painted(
      whole, inks, [&](CoverPainter& painter) { return painter.paint(cell); }, sample);
}

// Counts the pixels of each colour.
class ColourCounter {
 public:
  ColourCounter(const trap_ground& ground, GroundSample& sample)
      : ground_(ground), inks_(ground, nullptr), colours_(sample.colours) {}

  GroundInks& inks() { return inks_; }

  bool add(uint32_t number) {
    if (number != last_number_ && !find_colour(inks_.shown(number))) return false;
    last_number_ = number;
    ++colours_[last_].pixels;
    return true;
  }
  void end_row() {
    // The numbers start over with the next row, where 1 may be something else: if last_number_
    // stayed, pixels there could go to the wrong colour. known_ goes by address and so still finds
    // flat objects and patterns again.
    inks_.forget_shown();
    last_number_ = 0;
  }

 private:
  bool find_colour(const GroundInks::Shown& shown) {
    const void* source = shown.flat ? static_cast<const void*>(shown.flat) : shown.pattern;
    last_ = colours_.size();
    if (source) {
      const auto [known, is_new] = known_.try_emplace(source, last_);
      last_ = known->second;
      if (!is_new) return true;
    }
    // Varying levels get an entry for each number, even if the densities are equal; density()
    // sorts them together. For a pattern `densities` is empty, so its `cell` has to be looked at
    // first.
    colours_.push_back({0, shown.flat ? inks_.densities_of(*shown.flat) : shown.densities, {}});
    if (!shown.pattern) return true;
    colours_.back().cell = std::make_unique<GroundSample>();
    return sample_cell(*shown.pattern, ground_.inks, *colours_.back().cell);
  }

  const trap_ground& ground_;
  GroundInks inks_;
  std::vector<GroundSample::Colour>& colours_;
  std::unordered_map<const void*, size_t> known_;  // those of flat objects and of patterns
  uint32_t last_number_ = 0;
  size_t last_ = 0;
};

// Goes by a few pixels in some rows of the shape. Labels are turned on a sheet, and mirrored for
// film: the places are the same ones then.
template <typename Paint>
bool sample_painted(const ShapeSample& shape, std::span<const trap_ink> inks, Paint&& paint,
                    GroundSample& sample) {
  constexpr int32_t kPixels = 128;
  // Reads the same from both ends, and is used with 7 minus each, so a turned or mirrored shape is
  // looked at in the same eighths. Rows 0 to 3 take eighths 2 and 5, 3 and 4, 0 and 7, 1 and 6:
  // together all eight.
  constexpr std::array<int32_t, 8> kAcross = {2, 3, 0, 1, 1, 0, 3, 2};
  const pixel_box& box = shape.box;
  const trap_ground ground = {{}, inks, 0};
  ColourCounter counter(ground, sample);
  std::vector<uint32_t> row;
  const auto look_at = [&](const pixel_box& part, std::span<const PixelStretch> runs) {
    // Whatever lies there is painted, but only pixels in the runs count, so the ground beside the
    // shape has no say. Unpainted ones are left out too.
    if (!look_at_rows(part, counter.inks(), paint, row)) return false;
    for (const PixelStretch& run : runs) {
      for (int32_t at = std::max(run.first, part.x1); at <= std::min(run.last, part.x2); ++at) {
        const uint32_t there = row[size_t(at - (part.x1 & ~31))];
        if (there != 0 && !counter.add(there)) return false;
      }
    }
    counter.end_row();
    return true;
  };
  // Around a pixel of the shape.
  const auto look_around = [&](int64_t pixel, const SampledRow& sampled) {
    auto run = sampled.runs.begin();
    // Turns the number of a pixel among those of the runs into a column; it has to be below their
    // sum. With runs 10 to 14 and 20 to 29, pixel 7 passes the first 5 and is 2 into the second:
    // column 22.
    for (; pixel > run->last - run->first; ++run) pixel -= run->last - run->first + 1;
    const auto x = int32_t(run->first + pixel);
    return look_at({std::max(x - kPixels / 2, box.x1), sampled.y, std::min(x + kPixels / 2, box.x2),
                    sampled.y},
                   sampled.runs);
  };
  for (size_t i = 0; i < shape.rows.size(); ++i) {
    const SampledRow& sampled = shape.rows[i];
    if (sampled.runs.empty()) continue;
    // Up to 256 pixels wide, a row is looked at whole. A wider one gets two windows of at most 129
    // pixels, so that the cost doesn't grow with its width; they may overlap where its runs are
    // short, and such pixels count twice.
    if (box.x2 - box.x1 < 2 * kPixels) {
      if (!look_at({box.x1, sampled.y, box.x2, sampled.y}, sampled.runs)) return false;
      continue;
    }
    const int64_t pixels = sampled.pixels();
    if (!look_around(place_in(pixels, kAcross[i]), sampled) ||
        !look_around(place_in(pixels, 7 - kAcross[i]), sampled)) {
      return false;
    }
  }
  return true;
}

// ---------------------------------------------------------------- traps

// Which columns of a strip a shape has pixels in, so that nothing is painted far from them.
class ColumnStretches {
 public:
  explicit ColumnStretches(const pixel_box& strip)
      : strip_(strip), taken_(size_t((strip.x2 - strip.x1) / kWidth + 1)) {}

  void add(int32_t x1, int32_t x2) {
    // The run has to lie within the strip. Marks each stretch of 128 columns that it touches: from
    // 100 to 300, counted from the strip's left side, these are 0, 1 and 2.
    const auto first = taken_.begin() + (x1 - strip_.x1) / kWidth;
    std::fill(first, taken_.begin() + (x2 - strip_.x1) / kWidth + 1, true);
  }

  template <typename Each>
  bool for_each(Each&& each) const {
    // Neighbouring stretches are handed out as one, so with 1 and 2 taken there is one part, from
    // column 128 to 383 of the strip; the last is cut at its right side.
    for (auto from = taken_.begin(), to = from;; from = to) {
      from = std::find(from, taken_.end(), true);
      if (from == taken_.end()) return true;
      to = std::find(from, taken_.end(), false);
      pixel_box part = strip_;
      part.x1 = strip_.x1 + int32_t(from - taken_.begin()) * kWidth;
      part.x2 = std::min(strip_.x1 + int32_t(to - taken_.begin()) * kWidth - 1, strip_.x2);
      if (!each(part)) return false;
    }
  }

 private:
  static constexpr int32_t kWidth = 128;
  pixel_box strip_;
  std::vector<bool> taken_;
};

bool outline_of_pixels(const pixel_box& box, bool inverted, const PaintStrip& paint,
                       Outline& outline) {
  PixelPolygons polygons;
  return trace_pixels(box, inverted, paint, polygons) && widen_clockwise(polygons, outline);
}

// Of one that goes clockwise around its inside.
double area_within(std::span<const outline_point> outline) {
  // The shoelace sum, positive for clockwise as y grows downwards. A hole goes the other way round
  // and takes its area off.
  double twice = 0;
  for_polygons(outline, [&](std::span<const outline_point> points) {
    ps_point from = points.back().at;
    for (const outline_point& to : points) {
      twice += from.x * to.at.y - from.y * to.at.x;
      from = to.at;
    }
    return true;
  });
  return twice / 2;
}

// ---------------------------------------------------------------- edges

constexpr size_t kFewPoints = 2000;  // they cost little, however they cross

// Scribbles: by the length of their edges, which is 0 for others, lines in all directions would
// cross more often than their pixels can show. For others that lie as close it makes no difference
// which outline they get.
double length_of_scribble(std::span<const polygon_point> polygons, const pixel_box& box) {
  constexpr double kPixelsACrossing = 64;
  double length = 0;
  for_polygons(polygons, [&](std::span<const polygon_point> points) {
    polygon_point from = points.back();
    for (const polygon_point& to : points) {
      length += std::hypot(to.x - from.x, to.y - from.y);
      from = to;
    }
    return true;
  });
  const double pixels = pixels_in(box);
  // L² / (π · pixels) is how often edges of length L cross if they run evenly in all directions.
  // In a box of 1000 by 1000 pixels, more than one crossing for 64 pixels takes L above some
  // 221,600.
  return length * length / (std::numbers::pi * pixels) * kPixelsACrossing > pixels ? length : 0;
}

// Each of them gets a pixel wide. By the even-odd rule those that meet would leave gaps then, as in
// clips that a program has written line by line.
bool has_flat_polygons(std::span<const polygon_point> polygons) {
  return !for_polygons(polygons, [](std::span<const polygon_point> points) {
    const auto is_level = [&](const polygon_point& point) { return point.y == points[0].y; };
    return !std::ranges::all_of(points, is_level);
  });
}

bool outline_of_edges(const edge_list& edges, FillFlags rule, const pixel_box& box,
                      Outline& outline) {
  PixelPolygons polygons;
  if (!edge_list_for_trap_walk(edges, box, polygons)) return false;
  pixel_box bounds;
  const bool is_scribble = polygons.size() > kFewPoints;
  const bool may_cancel = (rule & kFillEvenOdd) && has_flat_polygons(polygons);
  // Tracing pixels costs by the area, widening by the crossings, so pixels are taken just for
  // edges that cross very often or would cancel out. The length is worked out only if may_cancel
  // hasn't decided already; without bounds the polygons are widened as usual.
  if ((is_scribble || may_cancel) && edge_list_bounds(edges, box, bounds) &&
      (may_cancel || length_of_scribble(polygons, bounds) > 0)) {
    auto paint = [&](RenderContext& context) { return paint_edges(context, edges, rule); };
    return outline_of_pixels(bounds, false, paint, outline);
  }
  return widen_filled(polygons, rule, box, outline);
}

// Null for a shading, and where the pixels have to tell.
const vignette_area* outline_of_blend(const dl_object& object) {
  if (object.kind != DlKind::group) return nullptr;
  const vignette_area& area = static_cast<const dl_group&>(object).outline_trap;
  return area.edges && clip_of_outline(object) ? &area : nullptr;
}

}  // namespace

bool edges_around(std::span<const polygon_point> polygons, const pixel_box& box,
                  edge_list*& edges) {
  EdgeBuilder builder(box);
  return for_polygons(polygons,
                      [&](std::span<const polygon_point> points) {
                        // Starting from the last point closes the polygon, since the lines then
                        // end where they began. The list is closed only after each polygon has
                        // gone in.
                        builder.edge_moveto(points.back().x, points.back().y);
                        return std::ranges::all_of(points, [&](const polygon_point& to) {
                          return builder.fill_edge_lineto(to.x, to.y);
                        });
                      }) &&
         builder.edge_list_close(edges);
}

bool outline_of_box(const pixel_box& box, Outline& outline) {
  // The last pixels of a box belong to it, so its far sides are one further: columns 10 to 19
  // reach from 10 + kHair to 20 - kHair. The hair keeps the corners inside the outermost pixels.
  const double x1 = box.x1 + kHair, y1 = box.y1 + kHair;
  const double x2 = box.x2 + (1 - kHair), y2 = box.y2 + (1 - kHair);
  return outline.push({{x1, y1}, true}) && outline.push({{x2, y1}, false}) &&
         outline.push({{x2, y2}, false}) && outline.push({{x1, y2}, false});
}

bool outline_of_form(const bitmap_form& form, int32_t x, int32_t y, Outline& outline) {
  const pixel_box whole = {0, 0, form.width - 1, form.height - 1};
  auto paint = [&](RenderContext& context) { return draw_form(context, form, 0, 0), true; };
  // `outline` may hold others already, and only the points from here on are to be moved. The form
  // is traced at its own origin, where its kept outline lies too.
  const size_t first = outline.size();
  if (!(form.outline ? outline_of_edges(form.outline->edges, form.outline->rule, whole, outline)
                     : outline_of_pixels(whole, false, paint, outline))) {
    return false;
  }
  for (outline_point& point : std::span(outline).subspan(first)) {
    point.at = {point.at.x + x, point.at.y + y};
  }
  return true;
}

bool outline_of_object(const dl_object& object, const pixel_box& box, Outline& outline) {
  switch (object.kind) {
    case DlKind::rect: {
      pixel_box part;
      return !intersect(static_cast<const dl_rect&>(object).box, box, part) ||
             outline_of_box(part, outline);
    }
    case DlKind::fill: {
      const auto& fill = static_cast<const dl_fill&>(object);
      return outline_of_edges(*fill.edges, fill.rule, object.state->clip->box, outline);
    }
    case DlKind::forms:
      return outline_of_form(*form_of(object).form, form_of(object).x, form_of(object).y, outline);
    default:
      if (const vignette_area* area = outline_of_blend(object)) {
        return outline_of_edges(*area->edges, area->rule, object.state->clip->box, outline);
      }
      // The shapes of this clip take nothing from the outline, just its box is applied: the clip
      // can have an outline of its own, by outline_of_clip(). In a group with several clips it is
      // null, and they all cut.
      const dl_clip_element* left_out = clip_of_outline(object);
      auto paint = [&](RenderContext& context) {
        return CoverPainter(context, left_out).paint(object);
      };
      return outline_of_pixels(box, false, paint, outline);
  }
}

bool length_of_scribble(std::span<const dl_member> pieces, const pixel_box& box, double& length) {
  length = 0;
  size_t runs = 0;
  for (const dl_member& piece : pieces) {
    if (piece.object->kind == DlKind::fill) {
      // Counted before anything is walked, so that pieces with few runs cost next to nothing. One
      // that is neither fill nor rectangle leaves the length at 0, which says no scribble.
      runs += static_cast<const dl_fill*>(piece.object)->edges->run_count;
    } else if (piece.object->kind != DlKind::rect) {
      return true;
    }
  }
  if (runs <= kFewPoints) return true;
  PixelPolygons polygons;
  for (const dl_member& piece : pieces) {
    // Level and upright lines are few.
    if (piece.object->kind == DlKind::rect) continue;
    const edge_list& edges = *static_cast<const dl_fill*>(piece.object)->edges;
    if (!edge_list_for_trap_walk(edges, piece.object->state->clip->box, polygons)) return false;
  }
  length = length_of_scribble(polygons, box);
  return true;
}

bool outline_of_clip(const dl_clip_element& element, const pixel_box& box, Outline& outline) {
  // Only a plain shape can be widened from its edges. One that cuts away its inside is traced
  // inverted, within `box`, since what is left has no bounds of its own. `pixels`, where there are
  // some, take the place of the shape and go by the nonzero rule.
  if (!element.outside && !element.pixels) {
    return outline_of_edges(*element.shape, element.rule, element.box, outline);
  }
  auto paint = [&](RenderContext& context) {
    return element.pixels ? paint_edges(context, *element.pixels, kFillNonzero)
                          : paint_edges(context, *element.shape, element.rule);
  };
  return outline_of_pixels(element.outside ? box : element.box, element.outside, paint, outline);
}

bool outline_of_cell(const dl_pattern& pattern, const pixel_box& box, Outline& outline) {
  pixel_box part;
  auto paint = [&](RenderContext& context) {
    return CoverPainter(context, nullptr).paint(pattern.cell);
  };
  return !intersect(pattern.cell.bounds, box, part) ||
         outline_of_pixels(part, false, paint, outline);
}

bool tiles_leave_gaps(const dl_pattern& pattern, bool& gaps) {
  constexpr double kClosed = 0.9, kLargestCell = 1 << 26;
  // With a lattice area of 10,000 pixels, 9,000 are wanted. Bounds of 90 by 90 are only 8,100, so
  // there are gaps without a look at the marks; the cell is traced only if its bounds suffice. One
  // above 2^26 pixels isn't traced and counts as closed.
  const double wanted = kClosed * pattern.lattice.area();
  const pixel_box& cell = pattern.cell.bounds;
  gaps = pixels_in(cell) < wanted;
  if (gaps || pixels_in(cell) > kLargestCell) return true;
  Outline outline;
  if (!outline_of_cell(pattern, cell, outline)) return false;
  gaps = area_within(outline) < wanted;
  return true;
}

bool is_even_odd(const dl_object& object) {
  // Has to choose as outline_of_object() does: the rule of the fill, of the blend's area or of the
  // form's kept outline. Other objects, traced from pixels there, are not even-odd.
  if (object.kind == DlKind::fill) return static_cast<const dl_fill&>(object).rule & kFillEvenOdd;
  if (const vignette_area* area = outline_of_blend(object)) return area->rule & kFillEvenOdd;
  const form_outline* kept = object.kind == DlKind::forms ? form_of(object).form->outline : nullptr;
  return kept && (kept->rule & kFillEvenOdd);
}

bool is_even_odd(const dl_clip_element& element) {
  return !element.outside && (element.rule & kFillEvenOdd);
}

const dl_clip_element* clip_of_outline(const dl_object& object) {
  const dl_clip_element* clip = object.state->clip;
  if (object.kind != DlKind::group) return clip;
  auto has_it = [&](const dl_object& member) { return member.state->clip == clip; };
  return static_cast<const dl_group&>(object).members.for_members(has_it) ? clip : nullptr;
}

bool for_runs_of_object(const dl_object& object, const pixel_box& box, const PixelRunCall& each) {
  if (object.kind == DlKind::erase) {  // it has no clip
    for (int32_t y = box.y1; y <= box.y2; ++y) each(y, box.x1, box.x2);
    return true;
  }
  const dl_clip_element& clip = *object.state->clip;
  // Without clip shapes the edges give the runs directly, cut by the box, and no pixels have to be
  // painted. Others go through a bitmap, so their runs come after clips and image masks have taken
  // their part.
  if (object.kind == DlKind::fill && !clip.shapes()) {
    const auto& fill = static_cast<const dl_fill&>(object);
    pixel_box part;
    return !intersect(clip.box, box, part) ||
           EdgeScan(*fill.edges, fill.rule, part).run([&](int32_t y, int32_t x1, int32_t x2) {
             each(y, x1, x2);
             return true;
           });
  }
  auto paint = [&](RenderContext& context) { return CoverPainter(context, nullptr).paint(object); };
  return for_pixel_runs(box, paint, each);
}

bool for_runs_of_pieces(std::span<const dl_member> pieces, const pixel_box& box,
                        const PixelRunCall& each) {
  const auto paint = [&](RenderContext& context) {
    // The pieces are painted into the same pixels, so where they overlap a pixel is in one run
    // only; going from piece to piece would report it for each.
    CoverPainter painter(context, nullptr);
    return std::ranges::all_of(
        pieces, [&](const dl_member& piece) { return painter.paint(*piece.object); });
  };
  return for_pixel_runs(box, paint, each);
}

bool object_fills_box(const dl_object& object, const pixel_box& box, bool& fills) {
  // Counts down from the whole box, so no second bitmap has to be compared; this relies on no
  // pixel coming in two runs of the object.
  double missing = pixels_in(box);
  const auto take = [&](int32_t, int32_t x1, int32_t x2) { missing -= x2 - x1 + 1; };
  if (!for_runs_of_object(object, box, take)) return false;
  fills = missing == 0;
  return true;
}

bool PatternMarks::find_edges(const dl_pattern& pattern, const pixel_box& box, edge_list*& edges) {
  constexpr size_t kMostPoints = 1 << 16;
  edges = nullptr;
  // Each pattern is traced once, in the place of its cell, and kept under its address. What is
  // kept has to be moved by each tile's offset.
  const auto [cell, is_new] = cells_.try_emplace(&pattern);
  if (is_new) {
    const auto paint = [&](RenderContext& context) {
      return CoverPainter(context, nullptr).paint(pattern.cell);
    };
    if (!trace_pixels(pattern.cell.bounds, false, paint, cell->second)) return false;
  }
  PixelPolygons polygons;
  TileWalk tiles(pattern.lattice, pattern.cell.bounds, box);
  while (tiles.next_row()) {
    for (int32_t dx, dy; tiles.next_tile(dx, dy);) {
      // Asked before each tile, so there may be up to one cell's points more than 65,536. Beyond
      // that `edges` stays null with true as the answer, and edges_of_objects() then leaves the
      // object out.
      if (polygons.size() > kMostPoints) return true;
      for (const auto& [x, y, starts] : cell->second) {
        if (!polygons.push({x + dx, y + dy, starts})) return false;
      }
    }
  }
  return edges_around(polygons, box, edges);
}

bool edges_of_objects(std::span<const dl_object* const> objects, const pixel_box& box,
                      edge_list*& edges, PatternMarks* marks) {
  std::vector<edge_list*> painted(objects.size());  // by the patterns among them
  const auto has_marks = [&](const dl_object& object) {
    return marks && object.state->pattern && object.state->pattern->repeats;
  };
  bool done = true;
  // Found before the painting, as `paint` may be called for many strips and would have the marks
  // laid out again for each.
  for (size_t i = 0; i < objects.size() && done; ++i) {
    if (has_marks(*objects[i]))
      done = marks->find_edges(*objects[i]->state->pattern, box, painted[i]);
  }
  const auto paint = [&](RenderContext& context) {
    CoverPainter painter(context, nullptr);
    for (size_t i = 0; i < objects.size(); ++i) {
      const dl_object& object = *objects[i];
      // Objects with marks are painted only where these lie; without a table of marks, or with a
      // pattern that doesn't repeat, an object covers its whole shape.
      if (has_marks(object) ? painted[i] && !painter.paint_within(*painted[i], object)
                            : !painter.paint(object)) {
        return false;
      }
    }
    return true;
  };
  PixelPolygons polygons;
  done = done && trace_pixels(box, false, paint, polygons) && edges_around(polygons, box, edges);
  for (edge_list* list : painted) {
    if (list) dl_fill_shape_free(list);
  }
  return done;
}

bool is_drawing(const dl_object& object) {
  constexpr size_t kManyEdges = 2000;
  return object.kind == DlKind::fill &&
         static_cast<const dl_fill&>(object).edges->run_count > kManyEdges;
}

namespace {

bool edges_of_shapes(std::span<const ApartShape> found, const pixel_box& box,
                     std::vector<edge_list*>& shapes) {
  if (found.size() < 2) return true;
  return std::ranges::all_of(found, [&](const ApartShape& shape) {
    return edges_around(shape.polygons, box, shapes.emplace_back());
  });
}

}  // namespace

bool shapes_of_fill(const dl_fill& fill, std::vector<edge_list*>& shapes) {
  const pixel_box& box = fill.state->clip->box;
  PixelPolygons all;
  if (!edge_list_for_trap_walk(*fill.edges, box, all)) return false;
  // Counts polygons by their first points. True with no shapes added means that the fill is to
  // stay whole, here and at the other early returns of true.
  const auto count = size_t(std::ranges::count_if(all, &polygon_point::starts));
  if (count < 2 || count > kMostPolygons) return true;
  // Those that the box has cut are closed round its right side, and only right together.
  const auto is_beyond = [&](const polygon_point& point) { return point.x > box.x2; };
  // If a point lies beyond the box, the pixels are traced instead, which gives each piece an
  // outline closed by itself.
  if (std::ranges::any_of(all, is_beyond)) {
    all.clear();
    pixel_box bounds;
    const auto paint = [&](RenderContext& context) {
      return paint_edges(context, *fill.edges, fill.rule);
    };
    constexpr double kLineOfText = 1 << 24;  // those all over the page take long
    if (!edge_list_bounds(*fill.edges, box, bounds) || pixels_in(bounds) > kLineOfText) return true;
    if (!trace_pixels(bounds, false, paint, all)) return false;
  }
  size_t lines = 0;
  const std::vector<ApartShape> found = shapes_apart(all, fill.rule, lines);
  // What an engraving takes of a trap goes by the gaps between its lines.
  if (is_drawing(fill) && 2 * lines > count) return true;
  return edges_of_shapes(found, box, shapes);
}

bool shapes_of_picture(const dl_member& picture, std::vector<edge_list*>& shapes) {
  PixelPolygons all;
  const auto paint = [&](RenderContext& context) {
    return CoverPainter(context, nullptr).paint(*picture.object);
  };
  if (!trace_pixels(picture.bounds, false, paint, all)) return false;
  return edges_of_shapes(islands_of(all), picture.bounds, shapes);
}

uint32_t PictureColours::number_of(const std::vector<float>& tints) {
  // The last colour is compared first, as runs of the same one need no look-up. With kMost colours
  // in the table any other tints get the last number too, so numbers tell colours apart only while
  // there are fewer; FlatPicture::read gives up at that count.
  if (colours_.empty() || (colours_[last_] != tints && colours_.size() < kMost)) {
    const auto [known, is_new] = numbers_.try_emplace(tints, uint32_t(colours_.size()));
    if (is_new) colours_.push_back(tints);
    last_ = known->second;
  }
  return last_;
}

bool PictureColours::find(const dl_object& picture, const pixel_box& rows,
                          const ColourRunCall& each) {
  const trap_ground ground = {{}, inks_, 0};
  GroundInks inks(ground, nullptr, this);
  const auto paint = [&](CoverPainter& painter) { return painter.paint(picture); };
  if (!look_at_rows(rows, inks, paint, pixels_)) return false;
  const int32_t left = rows.x1 & ~31;
  auto row = pixels_.cbegin();
  for (int32_t y = rows.y1; y <= rows.y2; ++y, row += rows.x2 - left + 1) {
    for (int32_t x = rows.x1, next; x <= rows.x2; x = next) {
      const uint32_t number = row[x - left];
      for (next = x + 1; next <= rows.x2 && row[next - left] == number;) ++next;
      // Unpainted pixels are passed over, so runs may have gaps between them; the 1 that
      // number_of_colour() added is taken off.
      if (number > 0) each(y, x, next - 1, number - 1);
    }
  }
  return true;
}

bool trap_on_inks(const edge_list& trap, const pixel_box& box, const trap_ground& ground,
                  bool& whole, edge_list*& rest) {
  GroundInks inks(ground, &trap);
  // Up to the first with paper, the trap stays as it is.
  const auto first = std::ranges::find_if_not(
      ground.objects, [&](const dl_object* object) { return inks.is_all_ink(*object); });
  rest = nullptr;
  // Objects before `first` are ink wherever they lie, so the trap is whole until then and painting
  // starts at `first`. If none is in doubt, nothing is painted at all.
  whole = first == ground.objects.end();
  if (whole) return true;
  PixelPolygons polygons;
  const auto paint = [&](RenderContext& context) {
    const pixel_box strip = context.clip;
    ColumnStretches stretches(strip);
    // The trap's pixels are all set first, as the objects passed over are ink. Later objects then
    // set or clear what they cover, and the last one to cover a pixel decides.
    if (!EdgeScan(trap, kFillNonzero, strip).run([&](int32_t y, int32_t x1, int32_t x2) {
          stretches.add(x1, x2);
          return paint_span(context, y, x1, x2);
        })) {
      return false;
    }
    return stretches.for_each([&](const pixel_box& part) {
      // A painter takes its strip from the clip when it is made, so the clip has to be narrowed
      // before. ColumnStretches has its own copy of the strip and isn't disturbed.
      context.clip = part;
      CoverPainter painter(context, nullptr, &inks);
      return std::all_of(first, ground.objects.end(),
                         [&](const dl_object* object) { return painter.paint(*object); });
    });
  };
  if (!trace_pixels(box, false, paint, polygons)) return false;
  // No paper was met, so no pixel was cleared and what was traced is just the trap again: the
  // caller keeps the edges it has.
  whole = !inks.found_paper();
  if (whole) return true;
  return edges_around(polygons, box, rest);
}

int64_t SampledRow::pixels() const {
  int64_t sum = 0;
  for (const PixelStretch& run : runs) sum += run.last - run.first + 1;
  return sum;
}

bool sample_shape(std::span<const dl_member> shape, const pixel_box& box, ShapeSample& sample) {
  const auto for_runs = [&](const pixel_box& within, const PixelRunCall& each) {
    return std::ranges::all_of(shape, [&](const dl_member& piece) {
      pixel_box part;
      return !intersect(piece.bounds, within, part) ||
             for_runs_of_object(*piece.object, part, each);
    });
  };
  const auto find_runs = [&] {
    return std::ranges::all_of(sample.rows, [&](SampledRow& row) {
      row.runs.clear();
      return for_runs({box.x1, row.y, box.x2, row.y}, [&](int32_t, int32_t x1, int32_t x2) {
        row.runs.push_back({x1, x2});
      });
    });
  };
  sample = {box, rows_down(box)};
  if (!find_runs()) return false;
  int64_t found = 0;  // pixels
  for (const SampledRow& row : sample.rows) found += row.pixels();
  constexpr int64_t kHollow = 10;
  // About a tenth of the eight rows has to be covered: with x2 - x1 = 100 that takes 80 pixels in
  // all.
  if (found * kHollow >= 8 * (int64_t{box.x2} - box.x1)) return true;
  // Frames and rules have little there: most of it lies in a few other rows.
  std::vector<std::pair<int32_t, int64_t>> taken;  // rows, and the pixels up to their ends
  const auto take = [&](int32_t y, int32_t x1, int32_t x2) {
    const int64_t before = taken.empty() ? 0 : taken.back().second;
    if (taken.empty() || taken.back().first != y) taken.emplace_back(y, before);
    taken.back().second += x2 - x1 + 1;
  };
  if (!for_runs(box, take)) return false;
  if (taken.empty()) return true;
  for (int32_t i = 0; i < 8; ++i) {
    // Rows are weighted by their pixels. A frame of 100 by 22 pixels with lines of 1 has 240: 100
    // at the top, 2 in each of 20 rows, 100 at the bottom. Pixels 15, 45 and 75 are at the top,
    // 105 and 135 at the sides, and 165, 195 and 225 at the bottom.
    const int64_t place = (2 * i + 1) * taken.back().second / 16;
    const auto ends_behind = [&](const auto& row) { return row.second > place; };
    sample.rows[size_t(i)].y = std::ranges::find_if(taken, ends_behind)->first;
  }
  return find_runs();
}

bool sample_rim(std::span<const dl_member> shape, const pixel_box& box, ShapeSample& sample) {
  constexpr int32_t kFirst = 1, kLast = 3;  // pixels from the edge
  if (!sample_shape(shape, {box.x1, box.y1 + kFirst, box.x2, box.y2 - kFirst}, sample))
    return false;
  // The first and last row are moved close to the ends of the box, 2 pixels in, as the rim is
  // wanted and not the middle of an eighth.
  sample.rows.front().y = box.y1 + kLast - 1;
  sample.rows.back().y = box.y2 - kLast + 1;
  for (SampledRow& row : sample.rows) {
    const bool is_end = &row == &sample.rows.front() || &row == &sample.rows.back();
    std::vector<PixelStretch> runs;
    const auto add = [&](int32_t, int32_t x1, int32_t x2) {
      const int32_t across = x2 - x1 - 2 * kLast;
      // Runs of fewer than 7 pixels have no room for this and add nothing. In the first and last
      // row, which run along an edge, nine places are taken across; in the others one near each
      // end.
      if (across < 0) return;
      for (int32_t eighth = 0; eighth <= 8; eighth += is_end ? 1 : 8) {
        const int32_t x = x1 + kFirst + across * eighth / 8;
        runs.push_back({x, x + kLast - kFirst});
      }
    };
    for (const dl_member& piece : shape) {
      pixel_box part;
      if (intersect(piece.bounds, {box.x1, row.y, box.x2, row.y}, part) &&
          !for_runs_of_object(*piece.object, part, add)) {
        return false;
      }
    }
    row.runs = std::move(runs);
  }
  return true;
}

bool sample_ground(const ShapeSample& shape, std::span<const dl_object* const> ground,
                   std::span<const trap_ink> inks, GroundSample& sample) {
  const auto paint = [&](CoverPainter& painter) {
    return std::ranges::all_of(ground,
                               [&](const dl_object* object) { return painter.paint(*object); });
  };
  return sample_painted(shape, inks, paint, sample);
}

float GroundSample::density(std::span<const size_t> inks, double share) const {
  std::vector<std::pair<float, int64_t>> found;
  int64_t pixels = 0;
  for (const Colour& colour : colours) {
    float density = 0;
    for (size_t ink : inks) density += colour.cell ? 0 : colour.densities[ink];
    if (colour.cell) density = colour.cell->density(inks, 0.5);
    found.emplace_back(density, colour.pixels);
    pixels += colour.pixels;
  }
  if (found.empty()) return kNoDensity;
  std::ranges::sort(found);
  // Goes up from the lightest until more than `share` of the pixels is used up. With 30 pixels of
  // 0.2 and 70 of 1.0, a share of 0.25 gives 0.2 and one of 0.5 gives 1.0. The share has to be
  // below 1, or no entry is reached.
  auto lighter = int64_t(share * double(pixels));
  const auto wanted = std::ranges::find_if(
      found, [&](const auto& colour) { return (lighter -= colour.second) < 0; });
  return wanted->first;
}

bool object_covers(const dl_object& object, int32_t x, int32_t y, bool& covers) {
  PixelPolygons polygons;
  auto paint = [&](RenderContext& context) { return CoverPainter(context, nullptr).paint(object); };
  if (!trace_pixels({x, y, x, y}, false, paint, polygons)) return false;
  covers = !polygons.empty();
  return true;
}

}  // namespace rip
