// Densities, and tints from levels and back.
#include "core/separation/trapping/trap_inks.h"

#include <algorithm>
#include <cmath>

#include "core/dl/member_list.h"
#include "core/halftone/tint_levels.h"

namespace rip {

// The ink takes its share of the light only where its dots lie, so the rest is 1 - tint *
// absorbed. With a solid density of 1, absorbed is 0.9, and a tint of 0.5 leaves 0.55, a density
// of about 0.26. Absent tints, which are negative, and NaN count as no ink.
float trap_ink::density_of(float tint) const {
  if (!(tint > 0)) return 0;
  return tint < 1 ? static_cast<float>(-std::log10(1 - tint * absorbed)) : neutral_density;
}

float trap_ink::tint_of(float density) const {
  if (!(density > 0)) return 0;
  // An ink of density 0 has absorbed 0, but no positive density is below its own, so it gets 1
  // here and nothing is divided by 0.
  return density < neutral_density ? static_cast<float>((1 - std::pow(10.0, -density)) / absorbed)
                                   : 1;
}

bool trap_ink::is_black(float tint, const trap_param_record& params) const {
  // The last test matters when the colour limit is 0: without it, a dense ink would count as black
  // where there is none of it.
  return neutral_density >= params.black_density_limit && tint >= params.black_color_limit &&
         tint > 0;
}

std::vector<trap_ink> trap_inks_of(const colorant_set& set, bool negative) {
  std::vector<trap_ink> inks;
  for (int32_t colorant = 0; colorant < std::ssize(set.known); ++colorant) {
    const known_colorant& known = set.known[size_t(colorant)];
    // Skipped colorants leave gaps, so an ink's place in the result, which tints and InkSet bits
    // go by, may differ from its colorant.
    if (known.name.empty() || known.background || page_colorant(set, known.name) != colorant)
      continue;
    const produced_colorant look = look_of_colorant(set, colorant);
    const float density = look.neutral_density;
    const auto details = set.inks.find(known.name);
    const auto type = details == set.inks.end() ? ink_details::Type::normal : details->second.type;
    inks.push_back({known.name, colorant, density, type, -std::expm1(-density * std::log(10.0)),
                    negative, look.type == ColorantType::process});
  }
  return inks;
}

bool tints_of_object(const dl_object& object, std::span<const trap_ink> inks,
                     std::span<float> tints) {
  dl_color_cursor color = dl_color_open(object.color);
  if (color.kind() != ColorKind::colorants) {
    const double level = color.kind() == ColorKind::white ? 0 : 1;
    // White is level 0 for each ink: no ink on a negative raster, but solid ink on others.
    for (size_t i = 0; i < inks.size(); ++i) tints[i] = static_cast<float>(inks[i].turned(level));
    return false;
  }
  const int32_t screen = object.state ? object.state->screen : 0;
  bool overprints = !(object.flags & kDlKnockout) && object.kind != DlKind::erase;
  for (size_t i = 0; i < inks.size(); ++i) {
    uint16_t level;
    tints[i] = SpreadColor::kAbsent;
    if (!dl_color_colorant_value(color, inks[i].colorant, level)) continue;
    const double share = tint_fraction(screen, inks[i].colorant, level);
    tints[i] = static_cast<float>(inks[i].turned(share));
    // Paper that is combined with what lies below leaves that as it is.
    if (share >= 1 && dl_color_lookup_colorant(color, inks[i].colorant)) {
      tints[i] = SpreadColor::kAbsent;
      overprints = true;
    }
  }
  return overprints;
}

InkSet inks_touched(const dl_object& object, std::span<const trap_ink> inks) {
  if (object.kind == DlKind::group) {  // whose own colour may lack some
    InkSet touched = 0;
    static_cast<const dl_group&>(object).members.for_members([&](const dl_object& member) {
      touched |= inks_touched(member, inks);
      // Goes on until all 64 bits are set. With three inks named one by one the set gets no
      // further than 7, and every member is looked at.
      return touched != kAllInks;
    });
    return touched;
  }
  if (dl_color_is_none(object.color)) return 0;
  dl_color_cursor color = dl_color_open(object.color);
  if (color.kind() != ColorKind::colorants || (object.flags & kDlKnockout) || !object.state ||
      object.state->pattern) {
    // A knockout also changes plates that its colour doesn't name, and a pattern may bring other
    // colours, so no ink can be ruled out.
    return kAllInks;
  }
  uint16_t level;
  return inks_that(inks.size(), [&](size_t i) {
    return dl_color_colorant_value(color, inks[i].colorant, level);
  });
}

bool keeps_ink_below(const dl_object& object, const trap_ink& ink) {
  dl_color_cursor color = dl_color_open(object.color);
  if (color.kind() != ColorKind::colorants) return false;
  uint16_t level;
  return dl_color_colorant_value(color, ink.colorant, level)
             ? dl_color_lookup_colorant(color, ink.colorant)
             : !(object.flags & kDlKnockout);
}

bool color_of_tints(std::span<const trap_ink> inks, std::span<const float> tints, bool overprints,
                    int32_t screen, dl_color_cursor& color) {
  std::vector<int32_t> colorants;
  std::vector<uint16_t> levels;
  for (size_t i = 0; i < inks.size(); ++i) {
    if (tints[i] < 0) continue;
    const double top = max_tint_level(screen, inks[i].colorant);
    colorants.push_back(inks[i].colorant);
    // Without the limit, a tint above 1 could give a negative share, which doesn't fit the
    // unsigned level. If the top is 255 and the raster isn't negative, a tint of 0.25 becomes 191.
    levels.push_back(
        static_cast<uint16_t>(std::lround(inks[i].turned(std::min(tints[i], 1.0f)) * top)));
  }
  if (!colorants.empty()) {
    return dl_color_make(int(colorants.size()), colorants.data(), levels.data(), color,
                         overprints ? 0 : kColorKnockout);
  }
  dl_color_release(color);
  // The first ink speaks for all, as trap_inks_of gives each the same flag.
  const bool paper_is_full = !inks.empty() && inks[0].negative;
  overprints      ? dl_color_get_none(color)
  : paper_is_full ? dl_color_get_white(color)
                  : dl_color_get_black(color);
  return true;
}

}  // namespace rip
