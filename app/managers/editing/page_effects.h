// Negative, mirror and rotation as the operator sees them on the media.
#pragma once

#include <string>

#include "app/managers/device_config.h"
#include "app/managers/page_setup.h"

namespace rip {

struct PageEffects {
  int32_t degrees() const { return (4 - rotation) * 90 % 360; }  // with the clock
  void set_degrees(int32_t degrees) { rotation = (4 - degrees / 90) % 4; }
  std::string picture() const;
  // To the next of the sixteen: the mirror changes first, then the rotation, then negative.
  void step();

  bool negative = false, mirror = false;
  int32_t rotation = 0;  // quarter turns against the clock
};

// Some devices mirror or turn a page by themselves.
PageEffects ShownEffects(const PageSetup& setup, const DeviceConfig& config);
void StoreEffects(const PageEffects& effects, PageSetup& setup, const DeviceConfig& config);

}  // namespace rip
