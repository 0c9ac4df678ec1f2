// Traps between a flat colour and an image or gradient.
#pragma once

#include "plugins/trapper/trapping/decision.h"

namespace rip::plugin::trapper {

// Whether the image or gradient of such a pair fills something fine, such as lettering, on a darker
// ground, and so spreads under it like a flat colour. `info` then has the colour that nearly all of
// it has.
bool veSpreadsLikeFlat(VeSpreadInfo& info, VeVp& viewport);

// Of the images that it lies on. They count together, for one often comes in strips, and so do the
// strips of a panel.
float veDensityBelow(VePrim& prim);
constexpr float kNoPicture = 666;  // where it lies on none

// For a pair with exactly one image or gradient. The rule is decided for the pair, so it is the
// same whichever of the two is asked about; it makes a trap if it has `info.spreader` spread.
SpreadReason veCheckSpreadObjectWithImage(VeSpreadInfo& info, VeVp& viewport);

// Programs make pictures of the pieces of a page that something transparent lies on, with the
// lettering in them, and of soft shadows with their ground. Most of what lies beside such a piece
// goes on in it. Letters do, too, but where they are cut they differ by their soft edge.
bool veGoesOnAround(VePrim& image, VeVp& viewport);

// Of a flat object with pictures.
TrapImageRule veImageRuleOf(const VePrim& flat);

}  // namespace rip::plugin::trapper
