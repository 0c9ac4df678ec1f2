// Whether one primitive spreads into another, and in which colour. All that is known of colours
// comes from the program; here its numbers are only compared.
#pragma once

#include "plugins/trapper/primitives/rip_queries.h"

namespace rip::plugin::trapper {

// How a decision ended. Those up to `colour_into_image` make a trap.
enum class SpreadReason {
  into_rich_black = 1,
  trapped = 2,
  gradient_into_colour = 3,
  colour_into_gradient = 4,
  image_into_colour = 5,
  colour_into_image = 6,
  no_trap_colour = 9,
  not_lighter = 11,
  spreader_is_black = 12,
  colours_need_no_trap = 13,
  overprints = 15,
  spreader_is_white = 16,
  receiver_is_white = 20,
  spreader_is_opaque = 22,
  receiver_is_transparent = 23,
  rule_is_none = 24,
  no_rule_applies = 25,
  black_against_image = 27,
};

inline bool makes_trap(SpreadReason reason) {
  return reason <= SpreadReason::colour_into_image;
}

struct VeSpreadInfo {
  VePrim& spreader;
  VePrim& receiver;
  bool spreader_is_above = false;
  RipColour spreader_colour = RipColour();
  RipColour receiver_colour = RipColour();

  SpreadReason reason = SpreadReason::no_rule_applies;
  const SpreadColor* colour = nullptr;  // of the trap; good until the next decision
  bool from_image_side = false;         // the image shows where the flat object gives way
  bool scaled = false;                  // lighter than the two colours together
  bool centre_line = false;             // half on each side of the edge
  bool lies_on_layer = false;           // the artwork, on the other's spot ink, which may go on
  bool ends_dark = false;               // the upper one, a blend from white

  explicit operator bool() const { return makes_trap(reason); }
  VePrim& lower() const { return spreader_is_above ? receiver : spreader; }
  VePrim& upper() const { return spreader_is_above ? spreader : receiver; }
};

// Also as one of the flat colours of a drawing.
bool veComesFromPicture(const VePrim& prim);

VeSpreadInfo VePrimsShouldSpreadAgainst(VePrim& spreader, VePrim& receiver, VeVp& viewport);

// What overprints is as dense as its ground makes it. That may change from place to place: the
// middle of the pair stands for all of it.
float veDensityOnGround(VePrim& lower, VePrim& upper, RipColour upper_colour, VeVp& viewport);

// Paper can show only if each colour is clearly the darker on some separation.
bool veColorsRequireTrap(RipColour receiver, RipColour spreader);
// Whether a centre-line trap goes on round the corner, where it ends at a third primitive. Beside
// one that has no trap with either colour it would stick out.
bool veTrapGoesOnAt(const VePrim& third, RipColour a, RipColour b);

// Where several colours meet their traps overlap, and a centre-line trap lies above all that is
// painted between the two, such as a black outline that overprints. Each adds its inks there and
// takes none away, or the last one painted would open the others. On the pair itself that makes no
// difference, unless the trap is to be lighter.
void veLeaveOtherInks(SpreadColor& colour, bool is_lighter);

// Colours of like density share their trap.
bool CheckCenterLine(RipColour a, float density_a, RipColour b, float density_b);

// A rich black is choked by itself, so that only its black shows at the edge.
bool VePrimIsAutoChoke(const VePrim& prim);

}  // namespace rip::plugin::trapper
