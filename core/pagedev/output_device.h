// An output device as the operator has set it up: what pages are rendered for.
#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "framework/plugin_records.h"

namespace rip {

struct OutputDevice {
  std::string type;
  std::string plugin;
  std::string address;
  std::span<const ConfigKey> keys;   // of the plug-in's configuration record
  std::span<const uint32_t> values;  // the record itself
};

}  // namespace rip
