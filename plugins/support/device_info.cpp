// A device's record of information, for programs of every age.
#include "plugins/support/device_info.h"

#include <algorithm>

#include "plugins/support/output_device.h"

namespace rip::plugin {

void pfi_device_info_copy(DeviceInfo* destination, const DeviceInfo& source, int64_t major,
                          int64_t minor) {
  const auto copy_text = [&](char* DeviceInfo::*text) {
    give_text(source.*text ? source.*text : "", destination->*text, DeviceInfo::kTextSize);
  };
  const int64_t version = major * 100 + minor;
  std::ranges::copy(source.words, destination->words);
  if (version < 1500) return;
  std::ranges::copy(source.more_words, destination->more_words);
  copy_text(&DeviceInfo::first_text);
  std::ranges::copy(source.further_words, destination->further_words);
  copy_text(&DeviceInfo::second_text);
  if (version < 1600) return;
  copy_text(&DeviceInfo::third_text);
  destination->last_word = source.last_word;
}

}  // namespace rip::plugin
