// The show operators: a glyph is built once, and its shape is then placed wherever it is shown.
#include "plugins/trapper/graphics/text/show.h"

#include "framework/integers.h"
#include "plugins/trapper/graphics/paint.h"
#include "plugins/trapper/graphics/path_operators.h"
#include "plugins/trapper/graphics/scan.h"
#include "plugins/trapper/graphics/text/font_mapping.h"
#include "plugins/trapper/graphics/text/text_state.h"

namespace rip::plugin::trapper {
namespace {

// Shows a string by mapping it to characters of base fonts, painting each one and moving the
// current point by its width. A character comes from the cache if it can; otherwise its font class
// runs inside a GlyphBuild, which the text state points to meanwhile. The class first declares its
// metrics with GPSsetcachedevice2, which either lets it paint where the glyph goes or turns its
// painting into a shape that is then cached and placed. Glyphs may show text themselves, so builds
// nest, down to this depth. Measuring and outlining take the same path with the device marked
// busy.
constexpr int kDeepestGlyph = 16;

// Collects what a glyph paints.
class CacheDevice : public GPS_device {
 public:
  void fill_spans(int32_t dx, int32_t dy, const GPS_shape& painted) override {
    GPS_shape_append(painted, *shape, dx, dy);
  }

  ShapeRef shape;
};

}  // namespace

// Lives in show_char for as long as the font class runs. The device is part of it, so it must not
// stay current after the build; the saved state in build_glyph sees to that.
struct GlyphBuild {
  GPS_point origin;  // in device space
  bool vertical;
  bool for_path;
  bool on_pixels;  // painted as a cached glyph would be, with its origin on a pixel's corner
  // 1 for a glyph of the string itself, and one more for each glyph around it.
  int depth;
  CachedGlyph glyph = {};
  CacheDevice device = {};
};

namespace {

GPS_point on_pixel(GPS_point p) {
  return {std::floor(p.x), std::floor(p.y)};
}

// On pixels, both parts are whole numbers, so a cached shape can be moved without being rebuilt.
// An origin of (10.7, 5.2) with an offset of (2.9, -1.5) gives (10, 5) - (2, -1) = (8, 6);
// otherwise the place is exactly (7.8, 6.7).
GPS_point place_of(GPS_point origin, bool vertical, bool on_pixels, const CachedGlyph& glyph) {
  const GPS_point offset = vertical ? glyph.vertical_origin : GPS_point();
  return on_pixels ? on_pixel(origin) - GPS_point{std::trunc(offset.x), std::trunc(offset.y)}
                   : origin - offset;
}

// Replaces the translation instead of adding to it, so it can run twice: before the build, and
// again once the vertical origin is known.
void move_glyph_space_to_its_place(const GlyphBuild& build) {
  const GPS_point place = place_of(build.origin, build.vertical, build.on_pixels, build.glyph);
  GPSsetmatrix(gstate().ctm.linear() * GPStranslatematrix(place));
}

void GPS_paint_cached_char(const GPS_shape& shape, GPS_point place) {
  GPS_device& device = *gstate().device;
  // Nothing is painted on a busy device, yet the caller still gets the glyph's width.
  if (device.busy || shape.spans.empty()) return;
  const GPS_box box = GPS_transform_box(GPStranslatematrix(place), shape.bounds.box());
  GPS_shape visible;
  GPS_span_target target(visible);
  if (!box.meets(target.bounds().box())) return;
  // The callers pass places on whole pixels, so nothing is lost here.
  const int32_t dx = integer_from_double<int32_t>(place.x);
  const int32_t dy = integer_from_double<int32_t>(place.y);
  const ShapeRef& clip = gstate().clip;
  // A glyph that lies wholly inside, under no clip or a rectangular one, goes to the device as it
  // is. Any other has its spans moved and added to the target one by one.
  if (target.bounds().box().contains(box) && (!clip || GPS_shape_is_rect(*clip))) {
    return device.fill_spans(dx, dy, shape);
  }
  for (const GPS_span& span : shape.spans)
    target.add({span.y + dy, span.first + dx, span.last + dx});
  if (!visible.spans.empty()) device.fill_spans(0, 0, visible);
}

// Runs the font class. An outline is added to the current path; a shape is left in the build.
bool build_glyph(GlyphBuild& build, const MappedChar& character, const GPS_matrix& to_device) {
  GPS_font& font = *character.font.font;
  // Declared outside the block because leaving it restores the state, and with it the caller's
  // path.
  PathRef outline;
  {
    const GPS_saved_state saved;
    const Setting innermost(gps().text->build, &build);
    // Text shown by a glyph whose outline is wanted must yield outlines too; GPSawidthshow reads
    // this depth when the device is busy.
    const Setting collecting(gps().charpath_depth, gps().charpath_depth + build.for_path);
    GPSsetmatrix(to_device);
    move_glyph_space_to_its_place(build);
    gstate().path = GPS_new_path();
    // The character holds only a copy of its font, so the state gets a handle that lasts as long
    // as the font does.
    if (font.font_type == 3) gstate().font = GPSmakefont(&character.font, {});
    if (!(build.for_path ? font.font_class->build_char_path(font, character.code)
                         : font.font_class->build_char(font, character.code))) {
      return false;
    }
    outline = gstate().path;
  }
  if (build.for_path) GPS_own_path().append(*outline);
  return true;
}

// Tells the character's width in device space.
std::optional<GPS_point> show_char(const MappedChar& character, GPS_point pen, bool vertical,
                                   bool for_path) {
  GPS_font& font = *character.font.font;
  const GPS_matrix to_device = character.font.matrix * gstate().ctm;
  // Glyphs are selected and placed without translation, so that of the font matrix has to be added
  // to the origin here.
  const GPS_point origin = pen + GPSdtransform(character.font.matrix.translation());
  GPS_select_font_matrix(font, to_device);
  // Glyphs of Type 3 fonts reach a device that takes text through its other methods.
  const bool as_painted = for_path || (font.font_type == 3 && gstate().device->takes_text);
  if (const CachedGlyph* glyph =
          as_painted ? nullptr : GPS_find_cached_char(font, character.code)) {
    GPS_paint_cached_char(*glyph->shape, place_of(origin, vertical, true, *glyph));
    return glyph->width[vertical];
  }
  const GlyphBuild* outer = gps().text->build;
  GlyphBuild build = {origin, vertical, for_path, !as_painted, outer ? outer->depth + 1 : 1};
  // Stops a glyph that shows itself: the 16th level is still built, the 17th fails.
  if (build.depth > kDeepestGlyph) {
    GPS_set_error(GPSlimitcheck);
    return {};
  }
  if (!build_glyph(build, character, to_device)) return {};
  // There is a shape only if GPSsetcachedevice2 set up the cache device. Without one, the glyph
  // has already been painted, or its outline added, during the build.
  if (const ShapeRef& shape = build.glyph.shape) {
    GPS_shape_normalise(*shape);
    GPS_select_font_matrix(font, to_device);  // the glyph may have shown the font at another size
    // The cache may still refuse the glyph, as the real number of spans is known only now; it is
    // painted from the build either way.
    GPS_cache_char(font, character.code, build.glyph);
    GPS_paint_cached_char(*shape, place_of(origin, vertical, true, build.glyph));
  }
  return build.glyph.width[vertical];
}

int show_characters(const GPS_text& text, bool for_path) {
  const GPS_scaled_font& root = *gstate().font;
  GPS_point pen = gstate().path->current_point();
  FontMapping mapping(root, text.string);
  while (const std::optional<MappedChar> character = mapping.next()) {
    // The root font's writing mode holds for all characters, whichever descendant they come from.
    const std::optional<GPS_point> width = show_char(*character, pen, root.font->wmode, for_path);
    // A font class may fail without setting an error, and the caller still needs one.
    if (!width) return gps().error ? -1 : GPS_set_error(GPSinvalidfont);
    pen = pen + *width + GPSdtransform(text.extra);
    // The comparison is with the code in the base font, after mapping. Under an identity matrix, a
    // width of 5 with an extra of 1 and a special extra of 3 moves the pen by 9.
    if (character->code == text.special) pen = pen + GPSdtransform(text.special_extra);
    // Done after each character: it leads back from the end of an added outline to the pen, and
    // after a failure the point stands behind the last character shown.
    GPS_own_path().moveto(pen);
  }
  return mapping.failed() ? GPS_set_error(GPSrangecheck) : 0;
}

int check_can_show() {
  if (GPSpathisempty()) return GPS_set_error(GPSnocurrentpoint);
  return GPS_ctm_is_regular() ? 0 : -1;
}

// Goes through the text for its widths or outlines only, since cached glyphs are not painted on a
// busy device.
int show_unseen(const GPS_text& text, bool for_path) {
  if (!gstate().font) return GPS_set_error(GPSinvalidfont);
  const GPS_device_busy busy(*gstate().device);
  return show_characters(text, for_path);
}

}  // namespace

int GPSawidthshow(const GPS_text& text) {
  if (check_can_show() < 0) return -1;
  GPS_device& device = *gstate().device;
  const GPS_scaled_font* font = gstate().font;
  if (device.busy) return show_unseen(text, gps().charpath_depth > 0);
  // A missing font is no error yet, as such a device may answer for itself; if it declines,
  // show_unseen reports it. Type 3 glyphs are built here in any case.
  if (device.takes_text && (!font || font->font->font_type != 3)) {
    GPS_point advance;
    const DeviceAnswer answer = device.show(text, advance);
    if (answer == DeviceAnswer::declined) return show_unseen(text, false);
    if (answer == DeviceAnswer::failed) return GPS_set_error(GPSdeviceerror);
    // The device tells its advance in device space. The inverse exists because check_can_show has
    // refused a singular matrix.
    return GPSrmoveto(*GPS_idtransform(gstate().ctm, advance));
  }
  if (!font) return GPS_set_error(GPSinvalidfont);
  device.begin();
  const int result = show_characters(text, false);
  device.end();
  return result;
}

std::optional<GPS_point> GPSstringwidth(std::string_view string) {
  if (!GPS_ctm_is_regular()) return {};
  GPS_point width;
  const DeviceAnswer answer = gstate().device->string_width(string, width);
  if (GPS_device_result(answer != DeviceAnswer::failed) < 0) return {};
  if (answer == DeviceAnswer::declined) {
    // A path of its own that starts at zero makes the final current point equal to the width, and
    // the caller's path comes back on every way out.
    const Setting own_path(gstate().path, GPS_new_path());
    gstate().path->moveto({});
    if (show_unseen({string}, false) < 0) return {};
    width = gstate().path->current_point();
  }
  return GPS_idtransform(gstate().ctm, width);
}

int GPScharpath(std::string_view string) {
  return check_can_show() < 0 ? -1 : show_unseen({string}, true);
}

int GPSsetcachedevice2(GPS_point width0, const GPS_box& box, GPS_point width1,
                       GPS_point vertical_origin) {
  GlyphBuild* build = gps().text->build;
  if (!build) return GPS_set_error(GPSundefined);
  // The order matters: show_char picks the width by writing mode, 0 or 1.
  build->glyph.width = {GPSdtransform(width0), GPSdtransform(width1)};
  build->glyph.vertical_origin = GPSdtransform(vertical_origin);
  const GPS_box pixels = GPS_transform_box(gstate().ctm.linear(), box).grown(1);
  // Half the padded area, as a guess made before anything is painted: pixels 10 wide and 19 high
  // give 12 * 20 / 2 = 120 spans, or 1484 bytes.
  const double span_estimate = (pixels.width() + 2) * (pixels.height() + 1) / 2;
  // A glyph inside another paints into the outer one's device, and outlines or directly painted
  // glyphs need no shape. These only move to the place that the vertical origin now gives.
  if (build->depth > 1 || !build->on_pixels || !GPS_cache_has_room(span_estimate)) {
    move_glyph_space_to_its_place(*build);
    return 0;
  }
  build->device.name = "cachedevice";
  // Both refer to one shape, so whatever the device collects is in the build when the font class
  // returns.
  build->device.shape = build->glyph.shape = GPS_new_shape();
  build->device.bounds = GPS_bounds::of(kReachBox);
  build->device.default_matrix = gstate().ctm.linear();
  return GPSsetdevice(build->device);
}

GPS_point GPScurrentcharorigin() {
  return gps().text->build ? gps().text->build->origin : GPS_point();
}

}  // namespace rip::plugin::trapper
