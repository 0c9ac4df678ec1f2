// Between the effects that are shown and those that are stored.
#include "app/managers/editing/page_effects.h"

namespace rip {
namespace {

// Converts between the effects stored in a page setup and those seen on the media, where a device
// may mirror or turn the page itself. ShownEffects adds the device's share and StoreEffects takes
// it off again, so both must be given the same device configuration.
bool mirrors(const DeviceConfig& config) {
  return config.media_flags & kMediaIsMirrored;
}

int32_t turns(const DeviceConfig& config) {
  return config.media_flags & kMediaIsTurned ? 1 : 0;
}

}  // namespace

std::string PageEffects::picture() const {
  return std::string("psueffects_") + "pn"[negative] + "rm"[mirror] + "urdl"[degrees() / 90];
}

void PageEffects::step() {
  mirror = !mirror;
  if (mirror) return;
  set_degrees((degrees() + 90) % 360);
  if (degrees() == 0) negative = !negative;
}

PageEffects ShownEffects(const PageSetup& setup, const DeviceConfig& config) {
  return {setup.negative, bool(setup.mirror) != mirrors(config),
          ((setup.extra_orientation & 3) + turns(config)) % 4};
}

void StoreEffects(const PageEffects& effects, PageSetup& setup, const DeviceConfig& config) {
  setup.negative = effects.negative;
  setup.mirror = effects.mirror != mirrors(config);
  // Adding 4 avoids a negative remainder: rotation 0 on a turning device is stored as (0 + 4 - 1)
  // % 4 = 3.
  setup.extra_orientation = (effects.rotation + 4 - turns(config)) % 4;
}

}  // namespace rip
