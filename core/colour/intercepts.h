// Colour spaces that stand in for the device spaces, so that device colours are printed as they
// would look on the device that they were made for.
#pragma once

#include <array>

#include "core/colour/color_space.h"

namespace rip {

struct intercept_spaces {
  enum Slot {
    kGray,
    kRgb,
    kCmykPicture,  // for images
    kCmykOther,
    kPhotoshopGray,  // these three for CIE-based spaces that only describe a monitor
    kPhotoshopRgb,
    kPhotoshopCmyk,
    kNamedColor,  // no space: the names of the resources in which spot colours are looked up
    kSlots
  };

  intercept_spaces() { spaces.fill(ps_null()); }

  // Null where there is none.
  const ps_object& for_device(SpaceKind device, bool image) const;
  const ps_object& for_photoshop(SpaceKind device) const;

  std::array<ps_object, kSlots> spaces;
  bool black = false;  // device black is intercepted like any colour, rather than kept pure
};

}  // namespace rip
