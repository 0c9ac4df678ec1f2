// PostScript values as the records that device types take, and back.
#pragma once

#include "core/devices/device.h"
#include "core/interp/object.h"

namespace rip {

// A value on its way to a device, with all that it holds. Strings stay where they are.
class DeviceParam {
 public:
  DeviceParam() = default;
  ~DeviceParam();
  DeviceParam(const DeviceParam&) = delete;
  DeviceParam& operator=(const DeviceParam&) = delete;

  // False with typecheck, limitcheck or VMerror pending.
  [[nodiscard]] bool convert(const ps_object& key, const ps_object& value);
  const device_param* get() const { return &param_; }

 private:
  device_param param_{};
};

[[nodiscard]] bool device_param_to_object(const device_param& param, ps_object& value);

// Raises what a device's refusal of a parameter comes to; true when there was none. With `failed`
// its last error knows more.
[[nodiscard]] bool param_result_to_ps(ParamResult result);

// Gives one entry of a dictionary to a device.
[[nodiscard]] bool set_one_device_param(device_entry* device, const ps_object& key,
                                        const ps_object& value);

}  // namespace rip
