// The page's inks and colours as the plug-in sees them: separations by number, and tints from 0, no
// ink, to 1.
#pragma once

#include <algorithm>
#include <span>
#include <string>
#include <vector>

#include "core/dl/dl_object.h"
#include "core/separation/colorant_set.h"
#include "core/separation/trapping/trap_params.h"

namespace rip {

struct trap_ink {
  std::string name;
  int32_t colorant;
  float neutral_density;
  ink_details::Type type;
  double absorbed;  // the share of the light that the solid ink takes
  bool negative;    // on the raster there is ink where the press will have none
  bool process;

  float density_of(float tint) const;
  float tint_of(float density) const;
  bool is_black(float tint, const trap_param_record& params) const;
  // From the share of the top level to a tint, and back.
  double turned(double share) const { return negative ? share : 1 - share; }
  bool is_opaque() const { return type >= ink_details::Type::opaque; }
  bool covers(float tint) const { return is_opaque() && tint >= kOpaqueTint; }
  bool is_transparent() const { return type == ink_details::Type::transparent; }
  // As white is, and varnish.
  bool is_light() const { return !process && neutral_density <= kLightInk; }
};

// A bit for each ink, by its number.
using InkSet = uint64_t;
constexpr InkSet kAllInks = ~InkSet{0};

inline bool has_ink(InkSet inks, size_t ink) {
  return ink < 64 && inks >> ink & 1;
}
template <typename Test>
InkSet inks_that(size_t count, Test&& test) {
  InkSet inks = 0;
  for (size_t i = 0; i < std::min<size_t>(count, 64); ++i) inks |= InkSet{test(i)} << i;
  return inks;
}

// All that colours can name, whether they get a plate or not; by rising colorant.
std::vector<trap_ink> trap_inks_of(const colorant_set& set, bool negative);

// A tint for each ink, or SpreadColor::kAbsent. True when the absent ones stay as they are.
bool tints_of_object(const dl_object& object, std::span<const trap_ink> inks,
                     std::span<float> tints);
// Those whose plates it may change, if only to paper.
InkSet inks_touched(const dl_object& object, std::span<const trap_ink> inks);
// Whether some of that ink below is still there once the object is painted. Its levels may vary.
bool keeps_ink_below(const dl_object& object, const trap_ink& ink);
// The other way, for objects under the screen. False after VMerror.
[[nodiscard]] bool color_of_tints(std::span<const trap_ink> inks, std::span<const float> tints,
                                  bool overprints, int32_t screen, dl_color_cursor& color);

}  // namespace rip
