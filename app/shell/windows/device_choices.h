// The two lists of the device's menu.
#pragma once

namespace rip {

void ChooseMenuDevice();
void ChooseCassette();  // for that device

}  // namespace rip
