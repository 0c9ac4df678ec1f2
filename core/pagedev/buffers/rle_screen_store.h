// The folder "RLE Screens/" beside the page buffers: a file for each screen that run-length pages
// name, in a folder for its spot function. Files are never changed or deleted.
#pragma once

#include <list>
#include <span>
#include <string>
#include <vector>

#include "core/devices/device.h"
#include "core/pagedev/buffers/page_description.h"
#include "framework/run_records.h"

namespace rip {

struct RleScreen {
  rle_screen_record record = {};  // without its addresses, until it is in a list
  std::vector<uint16_t> orders;   // the first, then the second
  std::vector<uint32_t> paper_pixels;
};

// The screens of a page.
class RleScreenList {
 public:
  RleScreenList() = default;
  RleScreenList(const RleScreenList&) = delete;
  RleScreenList& operator=(const RleScreenList&) = delete;

  void push_front(RleScreen screen);
  void clear() { screens_.clear(); }
  const std::list<RleScreen>& all() const { return screens_; }
  const rle_screen_record* first() const {
    return screens_.empty() ? nullptr : &screens_.front().record;
  }

 private:
  std::list<RleScreen> screens_;
};

// In files, and on the way to the device "screeninfo". Its addresses are not among them.
constexpr size_t kRleDescriptionBytes = 64;
std::vector<uint8_t> rle_description_bytes(const rle_screen_description& description);
rle_screen_description rle_description_from(std::span<const uint8_t, kRleDescriptionBytes> bytes);

// A name that stands for a file of the screen cache needs none here.
bool names_cached_screen(std::string_view name);

// Devices that have page buffers. A screen gets the same name on all of them.
using ScreenPlaces = std::span<device_entry* const>;

// `name` is relative to the folder.
[[nodiscard]] DeviceError rle_screen_store(ScreenPlaces places, const RleScreen& screen,
                                           std::string& name);
[[nodiscard]] bool rle_screen_read(device_entry* files, std::string_view name, RleScreen& screen);

// Stores them, and names them in a description that has none.
[[nodiscard]] DeviceError record_rle_screens(ScreenPlaces places, const RleScreenList& screens,
                                             PageDescription& page);
// Those that a page names. False, after a message on the monitor, when one can't be read.
[[nodiscard]] bool load_rle_screens(device_entry* files, const PageHeader& page,
                                    RleScreenList& screens);

}  // namespace rip
