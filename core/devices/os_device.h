// What a program can do with devices of the os type besides calling their methods.
#pragma once

#include <string>
#include <string_view>

#include "core/devices/device.h"
#include "platform/files.h"

namespace rip {

// Whoever keeps its files on such a device has a say in its parameters and listings.
class OsDeviceOwner {
 public:
  virtual ~OsDeviceOwner() = default;

  // `Prefix` has been set; the folder ends in a separator.
  virtual void folder_changed(const std::string& folder) = 0;
  // For the names that the device doesn't have itself.
  virtual ParamResult set_param(const device_param& param) = 0;
  virtual std::span<const std::string_view> param_names() const = 0;
  virtual ParamResult get_param(device_param& param) = 0;
  virtual bool lists(std::string_view name) const = 0;
};

// For the device that is or will be mounted under the name.
void set_os_device_owner(std::string_view name, OsDeviceOwner* owner);

// Has the disk begin with what was written to a file before its position, so that kControlSync has
// less to wait for. Nothing happens on a device of another type.
void os_begin_sync(device_entry* device, int32_t handle);

// For threads that read it at positions. Closed for a device of another type.
platform::File os_another_opening(device_entry* device, int32_t handle);

// For HostServices::tick, when a usual period would be too long for what the host waits for.
void os_tick_again_soon();

// While there is one, listings have all names, whatever an owner says.
struct UnfilteredListing {
  UnfilteredListing() { ++count; }
  ~UnfilteredListing() { --count; }
  static inline int count = 0;
};

// While there is one, writes don't wait for disk space, so nothing else runs in the middle of them.
struct WritesWithoutWaiting {
  WritesWithoutWaiting() { ++count; }
  ~WritesWithoutWaiting() { --count; }
  static inline int count = 0;
};

// One that no job can see or change, on a folder of the system. It needs no interpreter.
class PrivateOsDevice {
 public:
  explicit PrivateOsDevice(const std::string& folder);
  ~PrivateOsDevice();
  PrivateOsDevice(const PrivateOsDevice&) = delete;
  PrivateOsDevice& operator=(const PrivateOsDevice&) = delete;

  device_entry* entry() { return &entry_; }

 private:
  device_entry entry_;
};

}  // namespace rip
