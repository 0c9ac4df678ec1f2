// Devices that are told all that is written to another one, as its parameter `Slave` asks.
#pragma once

#include <array>
#include <vector>

#include "core/devices/device.h"

namespace rip {

class DeviceObservers {
 public:
  static constexpr int kHandles = 15;  // that the observed device may give out

  // The value of `Slave`: the name of a device other than the observed one. Another of its type
  // would be the same under a second name.
  ParamResult add(const device_entry* observed, const device_param& param);

  // Each call follows one on the observed device, for one of its handles. An observer that fails
  // misses the rest of that file. One that leads back to the observed device is not told again.
  void open(int32_t handle, const char* name, int32_t flags);
  void write(int32_t handle, const uint8_t* buffer, int32_t size);
  void seek(int32_t handle, int64_t position, Whence whence);
  void close(int32_t handle, bool abort);

  void forget(const device_entry* device);

 private:
  struct Observer {
    device_entry* device;
    std::array<int32_t, kHandles> handles;  // its own, or -1
  };

  // Calls the function for each of them.
  template <typename Function>
  void tell(Function&& function);

  std::vector<Observer> observers_;
  bool telling_ = false;
};

extern DeviceObservers monitor_observers;
extern DeviceObservers progress_observers;

}  // namespace rip
