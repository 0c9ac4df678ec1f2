// Painting and measuring text in the current font, and what a font class calls while it builds.
#pragma once

#include <string_view>

#include "plugins/trapper/graphics/text/fonts.h"

namespace rip::plugin::trapper {

int GPSawidthshow(const GPS_text& text);
inline int GPSshow(std::string_view string) {
  return GPSawidthshow({string});
}
std::optional<GPS_point> GPSstringwidth(std::string_view string);
// Appends the outlines to the current path.
int GPScharpath(std::string_view string);

// Declares the metrics of the glyph that is being built, in its own space. What is painted next
// goes into the cache, if a glyph of this box fits.
int GPSsetcachedevice2(GPS_point width0, const GPS_box& box, GPS_point width1,
                       GPS_point vertical_origin);
inline int GPSsetcachedevice(GPS_point width, const GPS_box& box) {
  return GPSsetcachedevice2(width, box, width, {});
}
// Where that glyph goes, in device space.
GPS_point GPScurrentcharorigin();

}  // namespace rip::plugin::trapper
