// From an outline to pixels: it becomes a stencil in the cache, a fill on the page, or a
// part of the path that charpath collects.
#include "core/fonts/glyph_painting.h"

#include <algorithm>
#include <cmath>

#include "core/dl/device_operations.h"
#include "core/dl/display_list.h"
#include "core/dl/hooks/hook_characters.h"
#include "core/fonts/character.h"
#include "core/fonts/glyph_fill.h"
#include "core/geometry/bit_rows.h"
#include "core/geometry/edge_scan.h"
#include "core/graphics/page_frame.h"
#include "core/graphics/painting_stats.h"
#include "core/graphics/paths/charpath.h"
#include "core/graphics/paths/edge_builder.h"
#include "core/graphics/paths/path_flatten.h"
#include "core/graphics/paths/path_shape.h"
#include "core/graphics/strokes/stroke.h"
#include "core/interp/errors.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/vm.h"
#include "core/separation/trapping/trapping.h"

namespace rip {

namespace {

// Used by paint() for characters filled by pixel centres. It is finer than the 0.5 that
// glyph_flatness() gives at the least.
constexpr float kFineFlatness = 0.2f;

// Grows with the sum of both resolutions: 600 by 600 gives 1200 * 0.0005 = 0.6, while 300 by 300
// would give 0.3 and is raised to 0.5. From 1000 by 1000 on it stays at 1.
float glyph_flatness() {
  double resolution = page_frame.resolution_x + page_frame.resolution_y;
  return static_cast<float>(std::clamp(resolution * 0.0005, 0.5, 1.0));
}

// Its outline takes the place of the path.
stroke_params pen_of(const gstate_text& text, path_record& path) {
  stroke_params params = stroke_params_init(path, &path, false);
  params.matrix = text.font_to_device;
  // The outline isn't at its place on the page yet, so the pen takes the font's linear part alone.
  // offer_outline() puts the position back in for a path that it has moved.
  params.matrix.tx = params.matrix.ty = 0;
  params.stroke_adjust = params.own_stroke_adjust = false;
  // Starts from default line settings; the width comes from the font and the flatness from the
  // resolution.
  params.line = {};
  params.line.width = text.stroke_width;
  params.line.flatness = glyph_flatness();
  return params;
}

// A path without subpaths, such as that of a space, counts as done and isn't handed to the
// stroker.
bool stroke_outline(const gstate_text& text, path_record& path) {
  return !path.first_subpath || stroke_core(pen_of(text, path), 0, kStrokeNoVignette);
}

// Works on a moved copy, because the caller goes on with its own outline when the answer is to add
// the character. The pen gets the same shift as the copy, and is passed on just for text that is
// stroked.
HookAnswer offer_outline(const gstate_text& text, const path_record& outline, ps_point at) {
  OwnedPath path;
  if (!path_copy(path, outline)) return HookAnswer::error;
  path_translate(path, at.x, at.y);
  stroke_params pen = pen_of(text, path);
  pen.matrix.tx = at.x;
  pen.matrix.ty = at.y;
  return run_dl_hooks_for_outline(path, text.paint_mode != 0 ? &pen : nullptr, pen.matrix);
}

// The pixels that the path touches; their number is 0 without a path.
struct PixelExtent {
  int32_t x = 0;
  int32_t y = 0;
  int64_t width = 0;
  int64_t height = 0;
};
// First and last pixel both count, hence the 1: edges in pixels 2 and 5 make a width of 5 - 2 + 1
// = 4. The sums are done in 64 bits, since the difference of two 32-bit pixels may not fit in 32.
PixelExtent pixels_of(const path_record& path) {
  if (!path.first_subpath) return {};
  ps_box box = path_extent(path, kBboxAll);
  int32_t x = device_pixel(box.x1), y = device_pixel(box.y1);
  return {x, y, int64_t{device_pixel(box.x2)} - x + 1, int64_t{device_pixel(box.y2)} - y + 1};
}

// What a character of the font takes up: its FontBBox, or else its size.
ps_box size_box(const gstate_text& text) {
  const ps_box& box = text.font_bbox;
  // A FontBBox without width and height counts as not given. Then the unit square of the scaled
  // font is brought back to glyph space, so that callers can apply font_to_device to either box.
  // With a matrix that has no inverse the empty box is returned.
  if (box.x1 != box.x2 || box.y1 != box.y2) return box;
  ps_matrix to_glyph;
  if (!matrix_inverse(text.glyph_to_user, to_glyph)) return box;
  matrix_mult(text.scale_to_user, to_glyph, to_glyph);
  to_glyph.tx = to_glyph.ty = 0;
  return bbox_transform({0, 0, 1, 1}, to_glyph);
}

// Small text is filled by the centres of its pixels.
bool fills_by_centres(const gstate_text& text) {
  // A threshold of 0 turns this off for outlines and 50 takes in all sizes that are filled.
  // Between them both sides of the character box count, in device pixels: 8 lets through boxes of
  // up to 80 by 80. Bitmap fonts are answered for before the paint mode is looked at.
  constexpr uint8_t kAlways = 50;
  double limit = system_params.AccurateRenderThreshold;
  if (text.font_class == FontClass::bitmaps) return true;  // they are made of whole pixels
  if (text.paint_mode != 0 || limit == 0) return false;
  if (limit == kAlways) return true;
  ps_box box = bbox_transform(size_box(text), text.font_to_device);
  return box.x2 - box.x1 <= 10 * limit && box.y2 - box.y1 <= 10 * limit;
}

bool fill_stencil(bitmap_form& form, const path_record& path, const PixelExtent& at) {
  // Both corners lie inside the box, hence the 1 taken off. The scan works in the path's
  // coordinates, and each run is shifted by the stencil's corner as its bits are set.
  pixel_box box = {at.x, at.y, at.x + form.width - 1, at.y + form.height - 1};
  edge_list* edges;
  if (!path_to_edge_list(path.first_subpath, box, edges)) return false;
  // Without edges the stencil stays as it was allocated, which is a success.
  if (!edges) return true;
  EdgeScan scan(*edges, kFillNonzero, box);
  bool done = scan.run([&](int32_t y, int32_t x1, int32_t x2) {
    auto* row = reinterpret_cast<uint32_t*>(form.row(y - at.y));
    change_bits<SetBits>(row, x1 - at.x, x2 - at.x);
    return true;
  });
  // This has to come before the edges are freed, as the outline is taken from them.
  if (done && trapping_is_active()) form_keep_outline(form, *edges, kFillNonzero, at.x, at.y);
  dl_fill_shape_free(edges);
  return done;
}

// Small characters that may not be cached get a stencil as well, for this page alone, so that they
// look like the others.
bool place_once(const path_record& path, const PixelExtent& extent, ps_point at) {
  // Clearing the flag first makes the preparation run anew even when the device counts as ready.
  text_device.ready = false;
  if (!prepare_text_device()) return false;
  if (dl_nothing_to_paint || extent.width == 0) return true;
  bitmap_form* form = form_alloc(mm_pool_dl, static_cast<int32_t>(extent.width),
                                 static_cast<int32_t>(extent.height));
  return form && glyph_fill(path, extent.x, extent.y, *form) &&
         device_ops.add_form(form, device_pixel(at.x + extent.x), device_pixel(at.y + extent.y));
}

bool fill_page(path_record& path, ps_point at) {
  // Prepares for a fill of its own, then clears the flag again: the next character that is placed
  // as a stencil has to prepare the device anew.
  text_device.ready = false;
  if (!prepare_text_device()) return false;
  text_device.ready = false;
  if (dl_nothing_to_paint || !path.first_subpath) return true;
  // The move is by whole pixels, so the shape comes out the same wherever in a pixel the character
  // begins.
  path_translate(path, device_pixel(at.x), device_pixel(at.y));
  edge_list* edges = nullptr;
  return path_to_edge_list(path.first_subpath, edges) && device_ops.fill_edges(kFillNonzero, edges);
}

// Tries the cache first, then a stencil for the page alone, then a plain fill. `font` decides how
// the glyph is filled, while the cache entry belongs to the text of the current graphics state.
bool paint(Character& character, const gstate_text& font, path_record& path, ps_point offset) {
  gstate_text& text = current_gstate->text;
  if (vm->user.RecordStats && font.font_class == FontClass::type1) ++system_stats.Type1CharFills;
  bool by_centres = fills_by_centres(font);
  set_flatness_tolerance(by_centres ? kFineFlatness : glyph_flatness());
  PixelExtent extent = pixels_of(path);
  if (text.caching_allowed && cache_accepts(extent.width, extent.height)) {
    cache_glyph_entry* entry = cache_add(text, character.key, static_cast<int32_t>(extent.width),
                                         static_cast<int32_t>(extent.height));
    if (entry) {
      entry->advance = character.advance;
      // The origin leaves out the character's position, which is added each time the entry is
      // placed.
      entry->origin = {offset.x + extent.x, offset.y + extent.y};
      if (entry->form && !(by_centres ? glyph_fill(path, extent.x, extent.y, *entry->form)
                                      : fill_stencil(*entry->form, path, extent))) {
        // An entry whose stencil could not be filled must not be found by a later character.
        cache_remove(text, entry);
        return false;
      }
      cache_finish(*entry);
      // Nothing has been painted at this point: the entry goes back through the character to
      // draw(), which places it.
      character.entry = entry;
      return true;
    }
  }
  ps_point at = {character.position.x + offset.x, character.position.y + offset.y};
  // 4194304 pixels, as in a stencil of 2048 by 2048. Larger ones are filled on the page directly.
  constexpr int64_t kLargestOnce = int64_t{1} << 22;  // pixels
  if (by_centres && extent.width * extent.height <= kLargestOnce) {
    return place_once(path, extent, at);
  }
  return fill_page(path, at);
}

// While charpath collects, the outline goes to its collector, otherwise to the current path.
bool collect(path_record& path, ps_point at) {
  path_translate(path, at.x, at.y);
  if (charpath_collecting) return charpath_append_path(path, false);
  path_append(current_gstate->path, path);
  return true;
}

}  // namespace

// The font's size on the page decides: large characters need no help to look even.
bool wants_hints(const gstate_text& text) {
  constexpr uint8_t kAlways = 255;
  double limit = system_params.HintedFonts;
  if (limit == 0 || limit == kAlways) return limit != 0;
  const ps_matrix& m = text.font_to_device;
  ps_box box = size_box(text);
  // The determinant turns the area of the box into device pixels, and fabs allows for mirrored
  // matrices. A limit of 10 gives 100 * 10 * 10 = 10000, so a box of 90 by 90 pixels is hinted and
  // one of 100 by 100 is not.
  double area = (box.x2 - box.x1) * (box.y2 - box.y1) * (m.b * m.c - m.a * m.d);
  return std::fabs(area) < 100 * limit * limit;
}

// The outline is transformed without position or offset, so that its stencil can serve anywhere;
// both are added when it is placed, filled or collected. An outline of movetos alone leaves the
// path empty, yet still goes on, since its advance counts.
bool char_finish_outline(Character& character, const gstate_text& text, const GlyphOutline& outline,
                         const ps_matrix& to_device, const glyph_metrics& metrics) {
  ps_point offset = transform_point(metrics.offset(text.wmode), text.font_to_device);
  OwnedPath path;
  if (outline.has_marks && !outline.to_path(path, to_device, {0, 0})) return false;
  if (character.for_hooks) {
    const ps_point at = {character.position.x + offset.x, character.position.y + offset.y};
    const HookAnswer answer = offer_outline(text, path, at);
    // Any answer but `add` ends the work here, and just `error` makes it fail.
    if (answer != HookAnswer::add) return answer != HookAnswer::error;
  }
  bool collects = character.mode == CharMode::path;
  bool strokes = text.paint_mode != 0;
  // A collected outline is stroked for paint mode 1 alone, and if the collector asks for strokes.
  // Painted text is stroked in each mode other than 0.
  if (collects)
    strokes = text.paint_mode == 1 && charpath_collecting && charpath_collecting->strokes;
  if (strokes && !stroke_outline(text, path)) return false;
  if (!collects) return paint(character, text, path, offset);
  return collect(path, {character.position.x + offset.x, character.position.y + offset.y});
}

}  // namespace rip
