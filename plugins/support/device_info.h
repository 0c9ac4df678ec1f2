// A device's record of information. It has grown with the interface, so a plug-in fills a whole one
// of its own and hands over as much of it as the program has room for.
#pragma once

#include <cstddef>
#include <cstdint>

namespace rip::plugin {

// What the fields mean is the business of the device.
struct DeviceInfo {
  static constexpr size_t kTextSize = 256;  // of each buffer that the program gives

  int64_t layout;  // the program's
  int64_t words[11];
  // From interface 15 on.
  int64_t more_words[5];
  char* first_text;
  int64_t further_words[3];
  char* second_text;
  // From interface 16 on.
  char* third_text;
  int64_t last_word;
};

void pfi_device_info_copy(DeviceInfo* destination, const DeviceInfo& source, int64_t major,
                          int64_t minor);

}  // namespace rip::plugin
