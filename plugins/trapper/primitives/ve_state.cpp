// Start-up and settings of the Ve layer.
#include "plugins/trapper/primitives/ve_state.h"

#include "plugins/trapper/primitives/ve_error.h"

namespace rip::plugin::trapper {
namespace {

// Creates the layer's state and gives access to its default spread widths. VeStartup has to run
// before anything that reaches for ve(); the setter and the getter share one range check.
double& spread_width(int index) {
  if (index < 0 || size_t(index) >= ve().spread_widths.size()) ve_fail(VE_ILLEGAL_PARAM_VALUE);
  return ve().spread_widths[size_t(index)];
}

}  // namespace

void VeStartup() {
  ve_state = create<VeState>();
  // The library's state lies inside the one just created, hence the order.
  GPSstartup(ve().gps);
}

void VeSetCurDefaultSpreadWidth(int index, double width) {
  spread_width(index) = width;
}
double VeGetCurDefaultSpreadWidth(int index) {
  return spread_width(index);
}

VePageSpace::VePageSpace() : busy_(*gstate().device) {
  GPSsetmatrix({});
  gstate().path = GPS_new_path();
}

}  // namespace rip::plugin::trapper
