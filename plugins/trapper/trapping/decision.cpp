// The decision between two flat colours: the lighter spreads into the darker.
#include "plugins/trapper/trapping/decision.h"

#include "plugins/trapper/primitives/bounds.h"
#include "plugins/trapper/primitives/contents.h"
#include "plugins/trapper/primitives/viewport.h"
#include "plugins/trapper/trapping/colour_rules.h"
#include "plugins/trapper/trapping/image_rules.h"
#include "plugins/trapper/trapping/obstructors.h"

namespace rip::plugin::trapper {
namespace {

// The top colour leaves the inks that it lacks, and takes none away. Where it has only inks that
// are there already, as black text has on a dark blue, nothing can open unless one becomes lighter
// and another one darker.
bool veTopColorOverPrints(RipColour top, RipColour bottom) {
  if (!veOverprints(top, bottom, false)) return false;
  bool adds_ink = false, darkens = false, lightens = false;
  for (int32_t i = 0; i < separation_count(); i++) {
    const std::optional<float> tint = top.value(i);
    if (!tint) continue;
    const float below = bottom.value(i).value_or(0);
    adds_ink = adds_ink || below <= kTraceOfInk;
    darkens = darkens || *tint > below;
    lightens = lightens || *tint < below;
  }
  return adds_ink || !(darkens && lightens);
}

}  // namespace

bool veColorsRequireTrap(RipColour receiver, RipColour spreader) {
  bool receiver_is_darker = false, spreader_is_darker = false;
  for (int32_t i = 0; i < separation_count(); i++) {
    float b = receiver.value(i).value_or(0), a = spreader.value(i).value_or(0);
    if (a == b) continue;
    if (!ve().params.poor_trap_rule) {
      b = tint_density(i, b);
      a = tint_density(i, a);
    } else if (std::abs(b - a) <= kTraceOfInk) {
      continue;
    }
    const float limit = ask_rip<float>(callbacks().trapcb_separation_step_limit, i);
    const auto [light, dark] = std::minmax(a, b);
    if (dark > light && (light == 0 || (dark - light) / light > limit)) {
      (b > a ? receiver_is_darker : spreader_is_darker) = true;
    }
    if (receiver_is_darker && spreader_is_darker) return true;
  }
  return false;
}

namespace {

// The larger tint on each separation, pulled towards the receiver's density by the colour scaling.
SpreadColor& VePopulateSpreadColor(VeSpreadInfo& info, bool may_scale) {
  SpreadColor& colour = veFillSpreadColor(info.spreader_colour);
  const std::span values(colour.values(), size_t(separation_count()));
  double combined = 0;
  for (int32_t i = 0; i < separation_count(); i++) {
    values[i] = std::max(values[i], info.receiver_colour.value(i).value_or(SpreadColor::kAbsent));
    if (values[i] < 0) continue;
    combined += tint_density(i, values[i]);
    if (ask_rip<int32_t>(callbacks().trapcb_tint_is_black, i, values[i])) may_scale = false;
  }
  if (!may_scale || combined <= 0) return colour;
  const double receiver = info.receiver_colour.density();
  for (int32_t i = 0; i < separation_count(); i++) {
    if (values[i] < 0) continue;
    const float scaling = ask_rip<float>(callbacks().trapcb_separation_color_scaling, i);
    if (scaling >= 1) continue;
    const double share = ((combined - receiver) * scaling + receiver) / combined;
    const float density = float(share * tint_density(i, values[i]));
    values[i] = ask_rip<float>(callbacks().trapcb_density_tint, i, density);
    info.scaled = true;
  }
  return colour;
}

// The inks under a rich black stay back from its edge: the trap is the neighbour with solid black,
// and with any other black ink. What the black leaves alone goes on below it as it is.
bool veCheckSpreadIntoSuperBlack(VeSpreadInfo& info) {
  // Beside the dark end of a blend one would see paper.
  if (!ve().params.auto_choke_super_black || info.ends_dark) return false;
  const std::optional<int32_t> black = info.receiver_colour.super_black_separation();
  if (!black) return false;
  SpreadColor& colour = veFillSpreadColor(info.spreader_colour);
  veSetSpreadValue(colour, *black, 1);
  for (int32_t i = 0; i < separation_count(); i++) {
    const float tint = info.receiver_colour.value(i).value_or(0);
    if (i != *black && ask_rip<int32_t>(callbacks().trapcb_tint_is_black, i, tint)) {
      veSetSpreadValue(colour, i, tint);
    }
  }
  if (info.receiver_colour.leaves_inks()) {
    const auto goes_on = [&](int32_t i) {
      return !info.receiver_colour.value(i) ||
             (info.spreader_colour.leaves_inks() && !info.spreader_colour.value(i));
    };
    for (int32_t i = 0; i < separation_count(); i++) {
      float& value = colour.values()[i];
      if (value <= 0) value = goes_on(i) ? SpreadColor::kAbsent : 0;
    }
    colour.overprint = SpreadColor::kLeavesAbsent;
  }
  info.colour = &colour;
  info.scaled = true;
  return true;
}

// Why opaque or overprinting inks forbid the trap, if they do.
std::optional<SpreadReason> objection_of_inks(const VeSpreadInfo& info, bool overprints,
                                              bool receiver_is_opaque) {
  const RipColour a = info.spreader_colour, b = info.receiver_colour;
  // Ink upon a rich black has no edge that could open.
  if (info.spreader_is_above && !vePrimIsIndeterminate(info.spreader) &&
      veOverprints(a, b, false) && b.super_black_separation()) {
    return SpreadReason::overprints;
  }
  if (!overprints) {
    if (!receiver_is_opaque && !a.lacks_opaque()) return SpreadReason::spreader_is_opaque;
    return {};
  }
  // What overprints leaves the inks below it whole: only those under a rich black stay back.
  if (!info.spreader_is_above && b.super_black_separation()) return {};
  return SpreadReason::overprints;
}

SpreadReason VeCalcSpreadColor(VeSpreadInfo& info, VeVp& viewport) {
  const RipColour a = info.spreader_colour, b = info.receiver_colour;
  const bool receiver_is_opaque = b.has_opaque();
  const RipColour upper = info.spreader_is_above ? a : b;
  const float density_lower = veDensityOnGround(info.lower(), info.upper(), upper, viewport),
              density_upper = upper.density();
  const float density_a = info.spreader_is_above ? density_upper : density_lower,
              density_b = info.spreader_is_above ? density_lower : density_upper;
  // Of two that are equally dense, the lower one spreads.
  const bool lighter = density_a < density_b || (density_a == density_b && !info.spreader_is_above);
  // Where both are opaque, one of them still has to give way.
  const bool only_receiver_is_opaque = receiver_is_opaque && !a.has_opaque();
  if (!lighter && !only_receiver_is_opaque) return SpreadReason::not_lighter;
  // What programs make of black in RGB is no solid black, but as dark.
  constexpr float kAsBlack = 1.6f;
  if (a.is_black() || (only_receiver_is_opaque && density_a >= kAsBlack)) {
    return SpreadReason::spreader_is_black;
  }

  const RipColour lower = info.spreader_is_above ? b : a;
  const bool image_is_above = vePrimIsIndeterminate(info.upper());
  const bool overprints =
      ((info.lies_on_layer || !image_is_above) && veTopColorOverPrints(upper, lower)) ||
      (info.lies_on_layer && !image_is_above && veOverprints(lower, upper, false));
  if (const auto objection = objection_of_inks(info, overprints, receiver_is_opaque)) {
    return *objection;
  }
  if (veCheckSpreadIntoSuperBlack(info)) return SpreadReason::into_rich_black;
  if (!veColorsRequireTrap(b, a)) return SpreadReason::colours_need_no_trap;
  if (a.is_white()) return SpreadReason::spreader_is_white;
  if (b.is_white()) return SpreadReason::receiver_is_white;
  if (!overprints && !b.has_nontransparent()) return SpreadReason::receiver_is_transparent;

  SpreadColor& colour = VePopulateSpreadColor(info, !receiver_is_opaque);
  veLeaveOtherInks(colour, info.scaled);
  info.colour = &colour;
  info.centre_line = !only_receiver_is_opaque && CheckCenterLine(a, density_a, b, density_b);
  return SpreadReason::trapped;
}

// Whether the flat one's ink may go on below the artwork, as silver under print does. What the
// artwork hides elsewhere, as the ground of a panel below it, is no layer.
bool lies_on_layer(VePrim& artwork, VePrim& flat, VeVp& viewport) {
  const RipColour colour = RipColour::of(flat);
  if (!colour.has_only_spot_inks()) return false;
  const auto lets_through = [&](const VePrim& prim) {
    if (!vePrimIsIndeterminate(prim)) return veOverprints(RipColour::of(prim), colour, false);
    const auto& common = callbacks().trapcb_common_color;
    return common &&
           veOverprints(RipColour(ask_rip<TrapColour>(common, prim.object)), colour, false);
  };
  const auto goes_on_at = [&](GPS_point p) {
    const VePrim* ground = &artwork;
    do {
      ground = veGrid(viewport).ground_of(*ground, p);
      if (!ground) return false;
      if (!vePrimIsIndeterminate(*ground) && RipColour::of(*ground).has_same_tints(colour)) {
        return true;
      }
    } while (lets_through(*ground));
    return false;
  };
  if (!veIsAbove(flat, artwork, viewport)) {
    return goes_on_at(GPS_bbox_intersection(veClipCPrim(artwork), veClipCPrim(flat)).centre());
  }
  // Silver may lie below some of a frame only, or of what it goes round.
  const PathRef outline = veGetClippedPrimPath({&flat}, viewport).path;
  for (GPS_path_walk walk(*outline); const GPS_pathelement* element = walk.next();) {
    if (!goes_on_at(element->to)) return false;
  }
  return !outline->empty();
}

}  // namespace

float veDensityOnGround(VePrim& lower, VePrim& upper, RipColour upper_colour, VeVp& viewport) {
  const RipColour colour = RipColour::of(lower);
  float density = colour.density();
  if (!colour.overprints() || upper_colour.is_black()) return density;
  const GPS_box both = GPS_bbox_intersection(veClipCPrim(lower), veClipCPrim(upper));
  const VePrim* ground = veGrid(viewport).ground_of(lower, both.centre());
  if (!ground) return density;
  if (vePrimIsIndeterminate(*ground)) {
    const bool asks = !upper_colour.overprints() && !vePrimIsIndeterminate(upper);
    const float below = asks ? veDensityBelow(upper) : kNoPicture;
    return below < kNoPicture ? density + below : density;
  }
  for (int32_t i = 0; i < separation_count(); i++) {
    // What shows through both makes neither darker than the other.
    if (colour.value(i) || (upper_colour.leaves_inks() && !upper_colour.value(i))) continue;
    density += tint_density(i, RipColour::of(*ground).value(i).value_or(0));
  }
  return density;
}

bool veComesFromPicture(const VePrim& prim) {
  return vePrimIsIndeterminate(prim) || RipColour::of(prim).is_of_picture();
}

VeSpreadInfo VePrimsShouldSpreadAgainst(VePrim& spreader, VePrim& receiver, VeVp& viewport) {
  VeSpreadInfo info = {spreader, receiver};
  if (&spreader == &receiver || !spreader.trapping_candidate || spreader.may_not_spread ||
      receiver.takes_no_spread || spreader.is_group() || receiver.is_group()) {
    return info;
  }
  info.spreader_is_above = veIsAbove(spreader, receiver, viewport);
  info.spreader_colour = RipColour::of(spreader);
  info.receiver_colour = RipColour::of(receiver);
  const bool spreads_image = vePrimIsIndeterminate(spreader);
  if (spreads_image != vePrimIsIndeterminate(receiver)) {
    info.lies_on_layer = lies_on_layer(spreads_image ? spreader : receiver,
                                       spreads_image ? receiver : spreader, viewport);
    if (!veSpreadsLikeFlat(info, viewport)) {
      info.reason = veCheckSpreadObjectWithImage(info, viewport);
    } else {
      info.reason = VeCalcSpreadColor(info, viewport);
      info.centre_line = false;  // its half on the image would be a rim
    }
  } else if (!spreads_image) {
    info.lies_on_layer = RipColour::of(info.lower()).leaves_inks() &&
                         lies_on_layer(info.lower(), info.upper(), viewport);
    info.reason = VeCalcSpreadColor(info, viewport);
  }
  // Nothing is trapped within a picture, nor two with each other. Few pairs get so far.
  if (info || info.reason == SpreadReason::colours_need_no_trap) {
    const bool from_picture = veComesFromPicture(spreader),
               to_picture = veComesFromPicture(receiver);
    if (from_picture && to_picture) info.reason = SpreadReason::no_rule_applies;
    if (from_picture != to_picture &&
        veImageRuleOf(from_picture ? receiver : spreader) == TrapImageRule::none) {
      info.reason = SpreadReason::rule_is_none;
    }
  }
  return info;
}

void veLeaveOtherInks(SpreadColor& colour, bool is_lighter) {
  for (float& value : std::span(colour.values(), size_t(separation_count()))) {
    if (value <= 0) value = SpreadColor::kAbsent;
  }
  colour.overprint = is_lighter ? SpreadColor::kLeavesAbsent : SpreadColor::kOnlyAdds;
}

bool veTrapGoesOnAt(const VePrim& third, RipColour a, RipColour b) {
  const RipColour colour = RipColour::of(third);
  return vePrimIsIndeterminate(third) || veColorsRequireTrap(colour, a) ||
         veColorsRequireTrap(colour, b);
}

bool CheckCenterLine(RipColour a, float density_a, RipColour b, float density_b) {
  const float limit = ve().params.sliding_trap_limit;
  if (limit >= 1 || a.is_black() || b.is_black()) return false;
  return std::min(density_a, density_b) / std::max(density_a, density_b) >= limit;
}

bool VePrimIsAutoChoke(const VePrim& prim) {
  return prim.auto_choke || (ve().params.auto_choke_super_black && prim.trapping_candidate &&
                             VePrimIsSuperBlack(prim));
}

}  // namespace rip::plugin::trapper
