// ICCBased: a profile in a stream, which the procset TsnImportICC turns into a CIE-based space.
#pragma once

#include "core/colour/color_link.h"

namespace rip {

// `next` is the space that the values are then in: where `converted` asks for it the one made from
// the profile, and where there can be none, which it then tells, the alternative. Null with an
// error pending.
color_link_ptr iccbased_link_create(const ps_object& space, bool& converted, ps_object& next);

// At start-up: no profile has been met, whatever an earlier run has left.
void job_profiles_init();
void job_profiles_restore(int level);

}  // namespace rip
