// The delivered settings in a data folder of their own, and what calibration says there.
#pragma once

#include "calibration/calprofile.h"
#include "calibration/services.h"
#include "framework/dv_paths.h"
#include "framework/messages.h"
#include "tests/platform/test_folder.h"

namespace rip {

// Copies the delivered Config into a folder of its own and makes that the data folder, so that
// tests write only to the copy. What calibration reports is translated into said, and its
// questions are noted there and answered with no. The services hold a pointer to this object, so
// the destructor resets them.
struct DeliveredFolder {
  explicit DeliveredFolder(const std::string& delivered) {
    std::filesystem::copy(delivered + "/Config", folder / "Config",
                          std::filesystem::copy_options::recursive);
    SetDvFolder(folder / "");
    auto note = [this](std::string_view message) { FwMessageTranslate(message, said); };
    calibration_services = {};
    calibration_services.monitor = calibration_services.alert = note;
    calibration_services.confirm = [=](std::string_view question) { return note(question), false; };
    calibration_services.colorant_names = [](auto, auto) {
      return calprofile_channels_of(calprofile_color_kind::cmyk);
    };
  }
  ~DeliveredFolder() { calibration_services = {}; }

  TestFolder folder;
  std::string said;
};

}  // namespace rip
