// The device's menu: its two lists, and its feeds and cuts.
#pragma once

#include <cstdint>
#include <string>

namespace rip {

void ChooseMenuDevice();
void ChooseCassette();  // for that device
void ChooseDeviceOption(const std::string& device, int32_t index);

}  // namespace rip
