// A page that is screened late names its screens by a control file of the screen database. They
// stay there as long as that does.
#pragma once

#include <string>

#include "core/devices/device.h"
#include "core/pagedev/buffers/page_description.h"

namespace rip {

struct ScreenControl {
  int32_t generation = 0;
  std::string name = {};  // empty for any other page, and then nothing happens to it

  static ScreenControl of(const PageHeader& page) {
    return {page.rle_screen_gen_num, page.rle_screen_control};
  }
  bool operator==(const ScreenControl&) const = default;
};

// On the os device.
std::string screen_control_path(const ScreenControl& control);
bool screen_control_exists(const ScreenControl& control);

// The file's name while its page is painted, and again while that is deleted. So whatever a run
// that was killed has left under such a name belongs to no page, or to one that is still there.
ScreenControl provisional_control(const ScreenControl& control);
bool is_provisional_control(std::string_view path);
// The page is there to stay.
[[nodiscard]] DeviceError confirm_screen_control(const ScreenControl& control);
// The page is about to be deleted.
void doom_screen_control(const ScreenControl& control);

// For a page that leaves the program's hands: nobody can tell how many copies of it there will be,
// so the end of one of them says nothing.
[[nodiscard]] DeviceError keep_screen_control(const ScreenControl& control);
bool is_screen_control_kept(const ScreenControl& control);

// The page is gone, or has never been finished.
void delete_screen_control(const ScreenControl& control);

// A page has turned up that this run may not have made: no later one gets its control's name.
void raise_screen_generation(const ScreenControl& control);

// After all pages that wait have been confirmed: what no page needs is deleted.
void tidy_screen_database();

}  // namespace rip
