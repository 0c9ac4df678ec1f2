// Text as a primitive: characters of one font, each at a place of its own.
#pragma once

#include <string_view>

#include "plugins/trapper/primitives/prim.h"

namespace rip::plugin::trapper {

struct VePathTextZone : VeZone {
  static constexpr VeZoneId kId = kPathTextZone;
  VePathTextZone() : VeZone(kId) {}
  void render(VePrim& prim, const VeView& view) override;
  // Nothing when the font is missing.
  void put_path(VePrim& prim, int32_t glyph) override;
  std::optional<GPS_box> get_bounds(VePrim& prim) override;

  String text;
  Vec<GPS_point> origins;  // of each character, on the page
  String font_name;
  GPS_matrix matrix;  // makefont with it gives the font as it stands on the page
  float size = 0;     // in points, or 0
};

void pathtext_add_zone(VePrim& prim, std::string_view text, std::span<const GPS_point> origins,
                       std::string_view font_name, const GPS_matrix& matrix);

inline const VePathTextZone* vePrimText(const VePrim& prim) {
  return veFindZone<VePathTextZone>(prim);
}

// Without what applications put in front of the names of fonts that they have changed.
std::string_view veCleanFontName(std::string_view name);

}  // namespace rip::plugin::trapper
