// The algorithms that choose a trap's inks.
#include "plugins/trapper/trapping/colour_rules.h"

#include "plugins/trapper/primitives/contents.h"
#include "plugins/trapper/primitives/pathtext.h"

namespace rip::plugin::trapper {
namespace {

// Picks which inks of a flat colour go into a trap, and tests how overprints and blacks behave.
// One pass over the separations gathers a colour's present inks; the algorithm set in ve() then
// writes its choice into the caller's SpreadColor, which is marked to overprint. The other
// functions only compare colours. Those that take a primitive rule out an indeterminate one before
// they rely on its colour.
struct Ink {
  int32_t separation;
  float value;
};

struct Inks {
  Vec<Ink> present;
  // A tint, while `darkest` goes by density, so the two may belong to different inks.
  float highest_value = -1;
  Ink darkest = {-1, 0};  // of equals the first
  float darkest_density = -1;
};

Inks inks_of(RipColour colour) {
  Inks inks;
  for (int32_t i = 0; i < separation_count(); i++) {
    const std::optional<float> value = colour.value(i);
    if (!value) continue;
    inks.present.push_back({i, *value});
    inks.highest_value = std::max(inks.highest_value, *value);
    const float density = tint_density(i, *value);
    if (density > inks.darkest_density) {
      inks.darkest = {i, *value};
      inks.darkest_density = density;
    }
  }
  // The algorithms need a darkest ink to fall back on, so a colour with every separation absent
  // fails here.
  if (inks.darkest.separation < 0) ve_fail(VE_INVALID_SEP_ID);
  return inks;
}

// Nothing when there are none or several.
std::optional<int32_t> OnlyOneNonZeroSeparation(RipColour colour) {
  std::optional<int32_t> found;
  for (int32_t i = 0; i < separation_count(); i++) {
    // An absent ink counts like one of tint 0.
    if (colour.value(i).value_or(0) <= 0) continue;
    if (found) return {};
    found = i;
  }
  return found;
}

void VeChooseDarkestSeparation(const Inks& inks, SpreadColor& trap) {
  veSetSpreadValue(trap, inks.darkest.separation, inks.darkest.value);
}

// Drops the weak inks, and of the rest takes those that are nearly the darkest or nearly solid.
void OrvekSpecialAlg1(const Inks& inks, SpreadColor& trap) {
  const double highest = inks.highest_value;
  for (const auto [separation, value] : inks.present) {
    const bool is_darkest = separation == inks.darkest.separation;
    // With 0.9 as the highest, 0.55 stays, but 0.45 goes, as 0.85 falls short. With 0.7, even 0.35
    // stays, as 0.75 reaches it.
    const bool stays = highest < 0.3f    ? is_darkest
                       : highest <= 0.5f ? true
                                         : value >= 0.5f || double(value) + 0.4f >= highest;
    if (!stays) {
      veSetSpreadValue(trap, separation, SpreadColor::kAbsent);
    } else if (is_darkest || value > 0.8f ||
               double(tint_density(separation, value)) + 0.33f > inks.darkest_density) {
      // An ink that stays but fails this test isn't written, so `trap` keeps what it held there.
      veSetSpreadValue(trap, separation, value);
    }
  }
}

// The inks from a fifth on; of a colour that has none, the darkest.
void OrvekSpecialAlg2(const Inks& inks, SpreadColor& trap) {
  for (const auto [separation, value] : inks.present) {
    // From 0.2 on the highest ink passes by itself, so either way one is left.
    const bool stays =
        inks.highest_value < 0.2f ? separation == inks.darkest.separation : value >= 0.2f;
    veSetSpreadValue(trap, separation, stays ? value : SpreadColor::kAbsent);
  }
}

}  // namespace

bool veOverprints(RipColour top, RipColour bottom, bool bottom_is_image) {
  if (!top.leaves_inks()) return false;
  bool lets_some_through = top.overprints_on_joined_page();
  if (lets_some_through && bottom_is_image) return true;
  for (int32_t i = 0; i < separation_count(); i++) {
    const std::optional<float> tint = top.value(i), tint_below = bottom.value(i);
    // An image's tint varies, so any ink it has counts as solid.
    const float below = bottom_is_image && tint_below ? 1 : tint_below.value_or(0);
    // A tint of 0 knocks out what is below, where an absent one leaves it: over 0.3, the first
    // ends in false, the second lets ink through.
    if (below > kTraceOfInk && tint && *tint <= kTraceOfInk) return false;
    lets_some_through = lets_some_through || (below > 0 && !tint);
  }
  return lets_some_through;
}

bool VeSetIndeterminantSpreadColor(RipColour flat, RipColour other, SpreadColor& trap) {
  if (flat.is_null()) return false;
  const std::optional<int32_t> only_ink = OnlyOneNonZeroSeparation(flat);
  // Two empty results are equal as well, so without the first test two colours of several inks
  // each would get no trap.
  if (only_ink && only_ink == OnlyOneNonZeroSeparation(other)) return false;
  switch (ve().colour_algorithm) {
    // Adds no ink, yet the trap still overprints and the result is true.
    case ColourAlgorithm::none:
      break;
    case ColourAlgorithm::darkest_separation:
      VeChooseDarkestSeparation(inks_of(flat), trap);
      break;
    case ColourAlgorithm::special1:
      OrvekSpecialAlg1(inks_of(flat), trap);
      break;
    case ColourAlgorithm::special2:
      OrvekSpecialAlg2(inks_of(flat), trap);
      break;
  }
  trap.overprint = 1;
  return true;
}

bool VePrimIsSuperBlack(const VePrim& prim) {
  return !vePrimIsIndeterminate(prim) && RipColour::of(prim).super_black_separation();
}

bool veIsBlackOverprint(const VePrim& prim) {
  // At a limit of 0.5, a stroke of 3 counts as 1.5 and is a line if the default width is 2.
  const bool is_line =
      prim.has_object_width() && prim.stroke_width * ve().params.trap_width_ratio_limit <
                                     VeGetCurDefaultSpreadWidth(kNormalWidth);
  if (vePrimIsIndeterminate(prim) || vePrimText(prim) || is_line) return false;
  const RipColour colour = RipColour::of(prim);
  return colour.is_black() && colour.overprints();
}

bool veGoesOnInBlack(const VePrim& prim, int32_t black) {
  // An empty result equals no ink, so a colour without rich black gives false.
  return !vePrimIsIndeterminate(prim) && RipColour::of(prim).super_black_separation() == black;
}

bool veLightensBlack(const VePrim& prim, int32_t black) {
  if (vePrimIsIndeterminate(prim)) return true;
  // An absent ink leaves the black below as it is; a written tint, even 0, replaces it.
  const std::optional<float> tint = RipColour::of(prim).value(black);
  return tint && !ask_rip<int32_t>(callbacks().trapcb_tint_is_black, black, *tint);
}

}  // namespace rip::plugin::trapper
