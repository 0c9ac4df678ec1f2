// Looking through the page's bands for a colorant.
#include "core/dl/colorant_marks.h"

#include "core/dl/display_list.h"
#include "core/halftone/tint_levels.h"
#include "core/images/image_record.h"

namespace rip {

namespace {

// False when the object's colour leaves the colorant alone.
bool painted_class(const dl_object& object, int32_t colorant, TintClass& tint) {
  dl_color_cursor color = dl_color_open(object.color);
  uint16_t level;
  switch (color.kind()) {
    case ColorKind::white:
      tint = TintClass::full_ink;
      return true;
    case ColorKind::black:
      tint = TintClass::paper;
      return true;
    case ColorKind::colorants:
      if (!dl_color_colorant_value(color, colorant, level)) return false;
      tint = classify_tint_level(object.state ? object.state->screen : 0, colorant, level);
      return true;
    default:
      return false;
  }
}

// Samples that can't be looked through count as a mark.
bool image_marks(const dl_image& image, int32_t colorant, TintClass ground) {
  TintClass named;
  if (!painted_class(image, colorant, named)) return false;
  uint16_t level = ground == TintClass::paper ? max_tint_level(image.state->screen, colorant) : 0;
  return ground == TintClass::tint ||
         image_colorant_flat(*image.record, colorant, level) != Flatness::flat;
}

bool band_marked(const dl_band& band, int32_t colorant, uint8_t ignored) {
  const dl_object* background = band.head->object;
  TintClass ground = TintClass::paper, tint;
  painted_class(*background, colorant, ground);
  for (const dl_node* node = band.head->next; node; node = node->next) {
    const dl_object& object = *node->object;
    if (object.flags & ignored) continue;
    if (object.flags & kDlErasePaint) {
      background = &object;
      ground = TintClass::paper;
      painted_class(object, colorant, ground);
    } else if (object.kind == DlKind::image) {
      // Once, in the first band that has it.
      const auto& image = static_cast<const dl_image&>(object);
      bool first = &band == &dl_page.bands[image.record->bounds.y1 / dl_page.band_height];
      if (first && image_marks(image, colorant, ground)) return true;
    } else if (object.color != background->color && painted_class(object, colorant, tint) &&
               (tint != ground || tint == TintClass::tint)) {
      return true;
    }
  }
  return false;
}

}  // namespace

bool dl_colorant_marked(int32_t colorant, uint8_t ignored) {
  for (int32_t i = 0; i < dl_page.band_count; ++i) {
    const dl_band& band = dl_page.bands[i];
    if (dl_color_is_none(band.head->object->color) && dl_page.has_marks) return true;
    if (band_marked(band, colorant, ignored)) return true;
  }
  return false;
}

}  // namespace rip
