// Pictures and stencils that lie in the same place on several plates, but are not to be seen in the
// same pixels there: their clips differ, or the bits of their masks do, or some are finer. Where
// inks can't be painted apart, each pixel must have those of just the plates that paint it.
#pragma once

#include "core/separation/recombination/joined_objects.h"

namespace rip {

// Puts objects in their place, one for each set of plates that paint some pixels together. False
// after an error.
[[nodiscard]] bool recombine_separate_pictures(JoinedObjects& objects);

}  // namespace rip
