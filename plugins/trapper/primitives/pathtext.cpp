// The outlines of a text primitive.
#include "plugins/trapper/primitives/pathtext.h"

#include "plugins/trapper/graphics/path_operators.h"
#include "plugins/trapper/graphics/text/show.h"
#include "plugins/trapper/primitives/bounds.h"
#include "plugins/trapper/primitives/prim_path.h"
#include "plugins/trapper/primitives/render.h"
#include "plugins/trapper/primitives/ve_error.h"

namespace rip::plugin::trapper {
namespace {

// The page may know the font only by a name that has not been cleaned. Null is no error.
const GPS_scaled_font* find_font(std::string_view name) {
  const Setting no_error(gps().error, 0);
  const GPS_scaled_font* font = GPSfindfont(name);
  // The first listed font whose cleaned name matches and that can be found wins, and after it no
  // other is looked up. `name` must itself be clean to match.
  for (const String& listed : ve().font_names) {
    if (!font && veCleanFontName(listed) == name) font = GPSfindfont(listed);
  }
  return font;
}

}  // namespace

void VePathTextZone::render(VePrim& prim, const VeView& view) {
  renderInterior(prim, view);
}

void VePathTextZone::put_path(VePrim&, int32_t glyph) {
  const GPS_scaled_font* font = find_font(font_name);
  if (!font) return;
  const Setting own_font(gstate().font, GPSmakefont(font, matrix));
  for (size_t i = 0; i < text.size(); i++) {
    // Each character has an origin of its own, so they are added one at a time. A number past the
    // end of the text adds nothing.
    if (glyph != kAllGlyphs && size_t(glyph) != i) continue;
    GPSmoveto(origins[i]);
    ve_check(GPScharpath(std::string_view(text).substr(i, 1)));
  }
}

std::optional<GPS_box> VePathTextZone::get_bounds(VePrim& prim) {
  return veGetPathBbox(VeGetPrimPath(prim, kId).path);
}

void pathtext_add_zone(VePrim& prim, std::string_view text, std::span<const GPS_point> origins,
                       std::string_view font_name, const GPS_matrix& matrix) {
  // put_path takes origins[i] for each byte of the text, so their numbers must agree. Checked
  // before the zone is added, so a failure leaves the primitive as it was.
  if (text.empty() || text.size() != origins.size()) ve_fail(VE_ILLEGAL_PARAM_VALUE);
  VePathTextZone& zone = veAddZone<VePathTextZone>(prim);
  zone.text = text;
  zone.origins.assign(origins.begin(), origins.end());
  zone.font_name = font_name;
  zone.matrix = matrix;
  if (const GPS_scaled_font* font = find_font(font_name)) {
    zone.size = GPS_font_char_query(uint8_t(text[0]), *font->font);
  }
}

std::string_view veCleanFontName(std::string_view name) {
  // !o!12!Times becomes Times; without a third exclamation mark nothing is cut here.
  if (name.starts_with("!o!")) {
    const size_t end = name.find('!', 3);
    if (end != name.npos) name.remove_prefix(end + 1);
  }
  // Each is tried once and in this order: Outline-_Times keeps its underscore, since that was
  // tried before.
  for (const std::string_view prefix : {"|______", "_", "Outline-"}) {
    if (name.starts_with(prefix)) name.remove_prefix(prefix.size());
  }
  return name;
}

}  // namespace rip::plugin::trapper
