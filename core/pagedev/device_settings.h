// What jobs may change about an output device for their own pages: the keys of its plug-in's
// configuration.
#pragma once

#include <cstdint>
#include <span>

#include "core/devices/device.h"
#include "framework/plugin_records.h"

namespace rip {

// Puts the parameter into the record if one of the keys has its name.
ParamResult set_device_setting(std::span<const ConfigKey> keys, std::span<uint32_t> record,
                               const device_param& param);

}  // namespace rip
