// What the page device asks of its neighbours until it lands. Weak, so that the real ones take over
// by being there; whoever lands the last of them deletes this file.
#include "core/boot_settings.h"
#include "core/graphics/gstate.h"

namespace rip {

[[gnu::weak]] BootSettings boot_settings;

[[gnu::weak]] bool gstates_retransform(const ps_matrix& /*old_base*/, const ps_matrix& /*new_base*/,
                                       uint32_t /*device_serial*/) {
  return true;
}

}  // namespace rip
