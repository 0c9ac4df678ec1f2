// Recording text. Outlines are not fetched here: most text never needs a trap.
#include "plugins/trapper/graphics/path_operators.h"
#include "plugins/trapper/graphics/text/show.h"
#include "plugins/trapper/primitives/pathtext.h"
#include "plugins/trapper/primitives/ve_error.h"
#include "plugins/trapper/primitives/ve_state.h"
#include "plugins/trapper/recording/prim_device.h"

namespace rip::plugin::trapper {
namespace {

// Records shown text as primitives that hold characters and their origins. `show` walks the string
// with a pen of its own in user space, turns each origin into page space and hands over runs of at
// most kLongestRun characters to add_text_run. It leaves the current point alone and declines at
// the end, so that the library still advances it.
constexpr size_t kLongestRun = 1000;

// A character that the font lacks becomes a space and is not dropped, so characters and origins
// stay equal in number.
char PRIM_map_char(char code, const GPS_font& font) {
  return font.index_of(uint8_t(code)) > 0 ? code : ' ';
}

// In user space.
GPS_point advance_after(const GPS_text& text, size_t index, const GPS_scaled_font& font) {
  // In vertical writing each character steps down by 1000 units of the font, whatever its own
  // width.
  const GPS_point width = font.font->wmode
                              ? GPS_dtransform(font.matrix, {0, -1000})
                              : *ve_checked(GPSstringwidth(text.string.substr(index, 1)));
  // Compared as unsigned, since a plain char may be negative above 127. With width 5, extra 1 and
  // special_extra 2, the special character advances by 8 and others by 6.
  const bool is_special = uint8_t(text.string[index]) == text.special;
  return width + text.extra + (is_special ? text.special_extra : GPS_point());
}

}  // namespace

DeviceAnswer PrimDevice::show(const GPS_text& text, GPS_point& advance) {
  advance = {};
  if (!recording_) return DeviceAnswer::handled;
  const GPS_scaled_font* font = GPScurrentfont();
  const std::optional<GPS_matrix> undo_font_matrix =
      font ? GPS_matrix_invert(font->font->font_matrix) : std::nullopt;
  if (!undo_font_matrix || font->font->font_name.empty()) {
    refuse(kNoUsableFont);
    return DeviceAnswer::failed;
  }
  const GPS_matrix to_page = gstate().ctm * *GPS_matrix_invert(page_to_device_);
  // The font's own matrix is taken out here and put back where a character's box is measured. The
  // shift is dropped, because the origins carry the position.
  const GPS_matrix text_matrix = *undo_font_matrix * font->matrix * to_page.linear();

  // The text ends at the first zero byte; without one, `find` gives the largest value and the size
  // wins.
  const size_t count = std::min(text.string.size(), text.string.find('\0'));
  GPS_point pen = *GPScurrentpoint();
  String characters;
  Vec<GPS_point> origins;
  for (size_t i = 0; i < count; i++) {
    // The pen moves by the character before, so the last one's width is not needed.
    if (i > 0) pen = pen + advance_after(text, i - 1, *font);
    characters += PRIM_map_char(text.string[i], *font->font);
    origins.push_back(GPS_transform(to_page, pen));
    // 2500 characters make runs of 1000, 1000 and 500, and the pen goes on across them. An empty
    // string makes none.
    if (characters.size() < kLongestRun && i + 1 < count) continue;
    add_text_run(characters, origins, text_matrix);
    characters.clear();
    origins.clear();
  }
  // The library moves the current point.
  return DeviceAnswer::declined;
}

// The primitive's own path only marks where the text is: the first origin, a corner of that
// character's box, the other origins.
void PrimDevice::add_text_run(std::string_view characters, std::span<GPS_point> origins,
                              const GPS_matrix& text_matrix) {
  GPS_font& font = *GPScurrentfont()->font;
  const GPS_box box = GPS_font_char_bbox(uint8_t(characters[0]), font);
  const Setting own_path(gstate().path, GPS_new_path());
  // The origins are in page units already, so the path is built under the page's matrix and not
  // the program's.
  const Setting on_page(gstate().ctm, page_to_device_);
  GPSmoveto(origins[0]);
  // The box is in the font's units, and both matrices together bring its corner to the page's. For
  // n origins the path has n + 1 points.
  GPSrlineto(GPS_dtransform(font.font_matrix * text_matrix, {box.x1, box.y1}));
  for (const GPS_point origin : origins.subspan(1)) GPSlineto(origin);
  // As an edit path it could come to nothing.
  const Setting as_it_is(ve().gps_path_primitives, true);
  VePrim& prim = *add_object(RunKind::text);
  pathtext_add_zone(prim, characters, origins, veCleanFontName(font.font_name), text_matrix);
}

}  // namespace rip::plugin::trapper
