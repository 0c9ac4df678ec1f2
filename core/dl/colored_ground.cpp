// By the topmost objects at some pixels of the box.
#include "core/dl/colored_ground.h"

#include <algorithm>

#include "core/dl/colorant_marks.h"
#include "core/dl/display_list.h"
#include "core/geometry/edge_scan.h"
#include "core/graphics/gstate.h"
#include "core/halftone/tint_levels.h"
#include "core/images/image_record.h"
#include "core/separation/colorant_set.h"

namespace rip {

namespace {

// Null for text, which is too thin to lie below anything.
const pixel_box* ground_box(const dl_object& object) {
  // For a fill this is the extent of its edges before clipping, so a pixel within it may still be
  // missed by the shape.
  switch (object.kind) {
    case DlKind::rect:
      return &static_cast<const dl_rect&>(object).box;
    case DlKind::fill:
      return &static_cast<const dl_fill&>(object).edges->extents;
    case DlKind::image:
      return &static_cast<const dl_image&>(object).record->bounds;
    case DlKind::group:
      return &static_cast<const dl_group&>(object).members.bounds;
    default:
      return nullptr;
  }
}

// These two give false after VMerror.
bool find_in_shape(const edge_list& shape, FillFlags rule, const pixel_box& pixel, bool& found) {
  found = false;
  // The scan is confined to the one pixel, so any run that it reports is a hit. The callback
  // answers true to let the scan go on, which leaves false for VMerror.
  return EdgeScan(shape, rule, pixel).run([&](int32_t, int32_t, int32_t) { return found = true; });
}

// The object must have a ground box and a state. Boxes are tried first, as they cost least. For
// images and groups the box alone decides, apart from the clip.
bool find_in_object(const dl_object& object, const pixel_box& pixel, bool& found) {
  const dl_clip_element& clip = *object.state->clip;
  pixel_box common;
  found = intersect(*ground_box(object), pixel, common) && intersect(clip.box, pixel, common);
  if (found && object.kind == DlKind::fill) {
    const auto& fill = static_cast<const dl_fill&>(object);
    if (!find_in_shape(*fill.edges, fill.rule, pixel, found)) return false;
  }
  for (const dl_clip_element* element = clip.shapes(); found && element;
       element = element->parent) {
    if (!find_in_shape(*element->shape, element->rule, pixel, found)) return false;
    // For an element that keeps the outside the answer is turned round: a pixel in its shape is
    // lost and ends the loop, and one beside it goes on to the parent.
    found = found != element->outside;
  }
  return true;
}

bool has_in_color(const dl_object& object, int32_t colorant) {
  const bool is_image = object.kind == DlKind::image;
  dl_color_cursor color = dl_color_open(object.color);
  uint16_t level;
  if (!is_image && object.kind != DlKind::group &&
      dl_color_colorant_value(color, colorant, level) &&
      level < max_tint_level(object.state->screen, colorant) / 8) {
    return false;
  }
  // A photograph has too many samples to look through.
  auto marks = [&](int32_t ink) {
    return is_image ? dl_color_colorant_value(color, ink, level) : dl_object_marks(object, ink);
  };
  // The colorant must mark, and so must at least one other process ink of the page.
  return marks(colorant) &&
         std::ranges::any_of(page_colorants(*current_gstate).process,
                             [&](int32_t ink) { return ink != colorant && marks(ink); });
}

}  // namespace

bool dl_colorant_is_in_color(int32_t colorant, const pixel_box& box, bool& is) {
  constexpr int32_t kSteps = 8;  // each way, and only every third row
  is = false;
  // Takes rows 1, 4 and 7 of eight, and stops after a row with a hit. In a box from 0 to 80 these
  // are 10, 40 and 70, with columns at 10, 20 and so on to 70.
  for (int32_t step = 1; step < kSteps && !is; step += 3) {
    const int32_t y = box.y1 + (box.y2 - box.y1) * step / kSteps, band = y / dl_page.band_height;
    // Rows only go further down, so the rest lie below the last band too.
    if (band >= dl_page.band_count) break;
    bool in_color[kSteps] = {};
    // Nodes come in the order of painting, so the last object found at a pixel decides. The ground
    // at the head is left out.
    for (const dl_node* node = dl_page.bands[band].head->next; node; node = node->next) {
      const dl_object& object = *node->object;
      const pixel_box* ground = ground_box(object);
      pixel_box common;
      // One row of the box rules out most objects before any colour or edge is looked at.
      if (!ground || !intersect(*ground, {box.x1, y, box.x2, y}, common)) continue;
      dl_color_cursor color = dl_color_open(object.color);
      if (!(object.flags & kDlKnockout) && dl_color_lookup_colorant(color, colorant)) continue;
      const bool own = has_in_color(object, colorant);
      for (int32_t i = 1; i < kSteps; ++i) {
        const int32_t x = box.x1 + (box.x2 - box.x1) * i / kSteps;
        bool found;
        // If the pixel has this answer already, finding the object there would change nothing, and
        // the scan is saved.
        if (in_color[i] == own) continue;
        if (!find_in_object(object, {x, y, x, y}, found)) return false;
        // The two differ here, so turning the value round on a hit gives it the object's own
        // answer.
        in_color[i] = in_color[i] != found;
      }
    }
    is = std::ranges::count(in_color, true) > 0;
  }
  return true;
}

}  // namespace rip
