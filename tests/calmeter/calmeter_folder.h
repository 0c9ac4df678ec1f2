// A copy of calmeter whose folder has the stand-in instrument, configured.
#pragma once

#include "calibration/caltarget.h"
#include "platform/process.h"
#include "tests/platform/test_folder.h"
#include "tests/tools/places.h"

namespace rip {

class CalmeterFolder : public TestFolder {
 public:
  CalmeterFolder() {
    namespace fs = std::filesystem;
    fs::create_directory(own());
    fs::copy(in_build("bin/calmeter"), path());
    fs::copy(in_build("bin/calmeter.d/cmmeas"), own());
    fs::copy(in_build("plugins/stand_in_instrument.i32"), own());
    write("calmeter.d/cmconfig",
          "/calmeter << /MeasuringInstrument (Strip reader) /MeasurementType (StatusT) "
          "/Media (Press Paper) /CommsChannel (COM1) /DravinelFolder (DV) >>");
    setenv("INSTRUMENT", path().c_str(), 1);
  }

  std::string own() const { return *this / "calmeter.d/"; }

  // One channel of the target, as a plate of 72 dpi has it.
  void lay_on_instrument(const caltarget& target, size_t channel, const std::string& tiff) const {
    std::string orders;
    for (size_t patch : caltarget_patches_of(target, target.channels[channel])) {
      orders += "printed " + target.patch_names[patch] + " " +
                std::to_string(int(target.patch_origin_x[patch]) + 9) + " " +
                std::to_string(int(target.patch_origin_y[patch]) + 9) + " " + tiff + "\n";
    }
    write("orders", orders);
  }

  int run(std::vector<std::string> arguments) const {
    arguments.insert(arguments.begin(), *this / "calmeter");
    int status = -1;
    platform::run_program(arguments, status);
    return status;
  }
};

}  // namespace rip
