// What painting and clipping ask of the display list and the page device, until those land. Weak,
// so that the real ones take over by being there; whoever lands the last of them deletes this file.
#include "core/dl/device_operations.h"
#include "core/dl/display_list.h"
#include "core/dl/edge_list.h"
#include "core/interp/vm.h"
#include "core/pagedev/page_device.h"

#define STAND_IN [[gnu::weak]]

namespace rip {

STAND_IN device_operations device_ops;
STAND_IN void select_device_operations(DeviceKind /*kind*/) {}
STAND_IN bool current_page_skipped() {
  return false;
}
STAND_IN bool dl_bands_unchanged() {
  return false;
}
STAND_IN bool dl_mark_bands() {
  return true;
}
STAND_IN bool dl_nothing_to_paint = true;
STAND_IN bool path_to_edge_list(const subpath_record* /*path*/, edge_list*& list) {
  list = nullptr;
  return true;
}

STAND_IN page_device_state page_device;
STAND_IN bool in_erasepage() {
  return false;
}

STAND_IN bool save_gstate_before_write(gstate_record* /*gstate*/, bool /*global*/) {
  return true;
}

}  // namespace rip
