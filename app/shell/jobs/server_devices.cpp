// The server's devices are kept from its jobs.
#include "app/shell/jobs/server_devices.h"

#include <cstdint>
#include <utility>
#include <vector>

#include "core/devices/device.h"
#include "core/pagedev/runs/screen_info_device.h"
#include "host/screening/screening_devices.h"

namespace rip {
namespace {

// Marks a fixed list of devices as permanent and remembers their flags from before, so that the
// marking can be undone. ProtectServerDevices first releases what it held, then mounts the
// screening devices and goes through the names; ReleaseServerDevices writes the old flags back.
constexpr const char* kNames[] = {"os",
                                  "/",
                                  "fs",
                                  "tmp",
                                  "config",
                                  "monitor",
                                  "progress",
                                  "pagebuffer",
                                  "pagefiles",
                                  "tpPGBRDWRDevice",
                                  "mediasaving",
                                  "mediaredirect",
                                  "flatout",
                                  "raster-rdwr-flat",
                                  "remote",
                                  "icc",
                                  "jobicc",
                                  "crdgen",
                                  "keptcrd",
                                  "Calendar",
                                  "tpRLERDWRDevice",
                                  "screeningaccelerator",
                                  "screeningmanager",
                                  "screeninfo"};

// Plain pointers: an entry must live until its flags have been put back.
std::vector<std::pair<device_entry*, uint32_t>> flags_before;

}  // namespace

void ProtectServerDevices() {
  // Without this a second call would save flags that already have the permanent bit, and the
  // release would leave it set.
  ReleaseServerDevices();
  // These mounts come before the loop, which passes over whatever is not mounted.
  mount_screening_devices();
  device_mount_own("screeninfo", screen_info_device_type);
  for (const char* name : kNames) {
    device_entry* device = device_find(name);
    if (!device || !device->mounted()) continue;
    flags_before.emplace_back(device, device->flags);
    device->flags |= kDevicePermanent;
  }
}

void ReleaseServerDevices() {
  // The whole word goes back, so other flags changed meanwhile are undone as well. The list is
  // emptied, so a second release does nothing.
  for (const auto& [device, flags] : std::exchange(flags_before, {})) device->flags = flags;
}

}  // namespace rip
