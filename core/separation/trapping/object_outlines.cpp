// An outline for each kind of object.
#include "core/separation/trapping/object_outlines.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "core/dl/shading/shade_piece.h"
#include "core/geometry/edge_scan.h"
#include "core/images/image_record.h"
#include "core/render/clip_mask.h"
#include "core/render/images/image_painter.h"
#include "core/render/paint_one_bit.h"
#include "core/render/run_form.h"
#include "core/render/shaded_spans.h"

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

// Sets the pixels that an object covers, in whichever colours it paints them.
class CoverPainter final : ShadedTriangleSink {
 public:
  // The shapes of the clip that is `left_out` take nothing away.
  CoverPainter(RenderContext& context, const dl_clip_element* left_out)
      : context_(context), strip_(context.clip), left_out_(left_out) {
    context_.mask = &mask_;
  }

  bool paint(const dl_member_list& members) {
    return members.for_members_in(
        strip_, [this](const dl_object& member) { return paint(member) && trapping_goes_on(); });
  }

  bool paint(const dl_object& object) {
    if (object.kind == DlKind::group) return paint(static_cast<const dl_group&>(object).members);
    const dl_clip_element& clip = *object.state->clip;
    if (!intersect(clip.box, strip_, context_.clip)) return true;
    if (!use_shapes(&clip == left_out_ ? nullptr : clip.shapes()) || !paint_shape(object))
      return false;
    return !images_.failed() || raise_error(PsError::ioerror);
  }

 private:
  bool use_shapes(const dl_clip_element* shapes) {
    const pixel_box words = {-context_.x_origin, strip_.y1, strip_.x2, strip_.y2};
    const bitmap_form& target = *context_.target;
    if (shapes && !mask_.allocated() && !mask_.allocate(target.width, target.height)) return false;
    layer_install(context_, kPaintLayer, one_bit_paint(true, shapes));
    return !shapes || mask_.prepare(shapes, words);
  }

  bool paint_shape(const dl_object& object) {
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
        paint_image(*static_cast<const dl_image&>(object).record);
        return true;
      case DlKind::piece:
        return shade_piece_walk(static_cast<const shade_piece_record&>(object), context_.clip,
                                *this);
      default:
        return true;
    }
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

  bool triangle(const ShadedTriangle& triangle) override {
    triangle.for_spans(context_.clip, [this](int32_t y, int32_t x1, int32_t x2) {
      paint_span(context_, y, x1, x2);
    });
    return true;
  }

  RenderContext& context_;
  const pixel_box strip_;
  const dl_clip_element* left_out_;
  ClipMask mask_;
  ImagePainter images_;
};

bool outline_of_pixels(const pixel_box& box, bool inverted, const PaintStrip& paint,
                       Outline& outline) {
  PixelPolygons polygons;
  return trace_pixels(box, inverted, paint, polygons) && widen_clockwise(polygons, outline);
}

// Of one that goes clockwise around its inside.
double area_within(std::span<const outline_point> outline) {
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
  return length * length / (std::numbers::pi * pixels) * kPixelsACrossing > pixels ? length : 0;
}

bool outline_of_edges(const edge_list& edges, FillFlags rule, const pixel_box& box,
                      Outline& outline) {
  PixelPolygons polygons;
  if (!edge_list_for_trap_walk(edges, box, polygons)) return false;
  pixel_box bounds;
  if (polygons.size() > kFewPoints && edge_list_bounds(edges, box, bounds) &&
      length_of_scribble(polygons, bounds) > 0) {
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

bool outline_of_box(const pixel_box& box, Outline& outline) {
  const double x1 = box.x1 + kHair, y1 = box.y1 + kHair;
  const double x2 = box.x2 + (1 - kHair), y2 = box.y2 + (1 - kHair);
  return outline.push({{x1, y1}, true}) && outline.push({{x2, y1}, false}) &&
         outline.push({{x2, y2}, false}) && outline.push({{x1, y2}, false});
}

bool outline_of_form(const bitmap_form& form, int32_t x, int32_t y, Outline& outline) {
  const pixel_box whole = {0, 0, form.width - 1, form.height - 1};
  auto paint = [&](RenderContext& context) { return draw_form(context, form, 0, 0), true; };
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
  if (!element.outside) return outline_of_edges(*element.shape, element.rule, element.box, outline);
  auto paint = [&](RenderContext& context) {
    return paint_edges(context, *element.shape, element.rule);
  };
  return outline_of_pixels(box, true, paint, outline);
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
  const dl_clip_element& clip = *object.state->clip;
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

bool object_covers(const dl_object& object, int32_t x, int32_t y, bool& covers) {
  PixelPolygons polygons;
  auto paint = [&](RenderContext& context) { return CoverPainter(context, nullptr).paint(object); };
  if (!trace_pixels({x, y, x, y}, false, paint, polygons)) return false;
  covers = !polygons.empty();
  return true;
}

}  // namespace rip
