// Pages that come apart into plates.
#pragma once

#include "tests/images/fixture.h"

namespace rip {

// Runs PostScript programs on a device that separates, and turns the rasters collected in the
// shared kept_pages into plate names, ink values and error names that tests can compare.
constexpr const char* kSeparated = "/ProcessColorModel /DeviceCMYK /Separations true ";

class PlatesTest : public ImagesTest {
 protected:
  PlatesTest() {
    size_ = 96;
    // An ink of tint t falls back on cyan t and magenta t/2 where it has no plate, so a full one
    // reads 255 and 127. `at` puts the array below it into a new screen as /Positions.
    run("/spot { [ /Separation 3 -1 roll /DeviceCMYK { dup .5 mul 0 0 } ] setcolorspace } def "
        "/ink { exch spot setcolor } def /box { 10 10 rectfill } def "
        "/dot { dup mul exch dup mul add 1 exch sub } def "
        "/screen { << /HalftoneType 1 /Frequency 9 /Angle 45 /SpotFunction /dot load >> } def "
        "/at { screen dup /Positions 4 -1 roll put } def");
  }

  static std::string details(const std::string& keys) {
    return kSeparated + ("/SeparationDetails << " + keys + " >> ");
  }

  // Their names, in the order in which they have come.
  std::string plates(const std::string& device, const std::string& program) {
    page(device, program);
    std::string names;
    for (const KeptPage& plate : kept_pages) names += (names.empty() ? "" : " ") + plate.color_name;
    return names;
  }

  // Of the plates of the last page.
  static std::vector<int> inks_at(int x, int y) {
    std::vector<int> inks;
    for (const KeptPage& plate : kept_pages) inks.push_back(plate.pixel(x, y)[0]);
    return inks;
  }

  // The save and restore undo the page device again. What stands before the colon is the bare
  // error name, and it is empty if the program succeeds.
  std::string error_of(const std::string& device, const std::string& program) {
    run("/job save def << " + device + " /PageSize [96 96] >> setpagedevice");
    const std::string outcome = run(program);
    run("job restore");
    return outcome.substr(0, outcome.find(':'));
  }
};

}  // namespace rip
