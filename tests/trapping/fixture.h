// Pages of 32 by 32 pixels that are trapped by the real plug-in. A point is a pixel.
#pragma once

#include <filesystem>

#include "host/plugins/plugin_list.h"
#include "platform/process.h"
#include "tests/images/fixture.h"

namespace rip {

// Mounts the trapping plug-in for a page test and reads the result back as text. A test gives
// PostScript to row, which has the page made with trapping on and spells the last kept page in
// letters. What the interpreter writes to its standard error gathers in said_ for tests that check
// messages.
class TrappingTest : public ImagesTest {
 protected:
  TrappingTest() {
    const std::filesystem::path program = platform::program_path();
    plugins_load_kind(program.parent_path().parent_path() / "dv/", PluginKind::trapping);
    host_services.bind_trapping_plugin = bind_trapping_plugin;
    host_services.monitor = [this](std::string_view text) { said_ += text; };
    run("(%monitor%) dup devmount pop dup << /DeviceType 6 /Enable true >> setdevparams (w) file "
        "setstderr");
    // A bar from 6 to 13 starts at 6.25 and is 7.5 wide, so it ends at 13.75 and touches columns 6
    // to 13.
    run("/ink { setcmykcolor } def /C { 1 0 0 0 ink } def /M { 0 1 0 0 ink } def "
        "/Y { 0 0 1 0 ink } def /K { 0 0 0 1 ink } def "
        "/spot { [ /Separation 3 -1 roll /DeviceCMYK { 0 0 0 } ] setcolorspace 1 setcolor } def "
        // These take the first and the last column.
        "/area { 1 index sub .5 add newpath exch .25 add -9 moveto "
        "  dup 0 rlineto 0 50 rlineto neg 0 rlineto closepath } def "
        "/bar { area fill } def /zone { settrapparams area settrapzone } def "
        "/all { 0 31 3 -1 roll zone } def "
        "<< /TsnTrapWidthRatioLimit 9 >> settrapparams "
        "/picture { gsave 1 index 0 translate exch sub 1 add 32 scale "
        "  1 1 8 matrix <ff000000> false 4 colorimage grestore } def "
        "<< /TrapWidth 2 >> settrapparams");
  }
  // The body runs before said_ is destroyed, which the monitor callback may still write to.
  ~TrappingTest() override { plugins_shutdown_all(); }

  static std::string trapped(const std::string& more = "") {
    return more + " /Trapping true /ProcessColorModel /DeviceCMYK /InterleavingStyle 2";
  }

  // The first columns of a row, as the colours that their inks make; capitals where all are solid.
  static std::string letters(const KeptPage& page) {
    std::string row;
    for (int x = 0; x < 20; ++x) {
      const std::vector<int> inks = page.pixel(x, 16, 4);
      const bool solid = std::ranges::all_of(inks, [](int ink) { return ink % 255 == 0; });
      // Cyan 1, magenta 2, yellow 4 and black 8 add up to the index: cyan with yellow is 5, G. The
      // digits are the same in both strings, so they don't tell solid from light.
      const int which = (inks[0] > 0) + 2 * (inks[1] > 0) + 4 * (inks[2] > 0) + 8 * (inks[3] > 0);
      row += (solid ? ".CMBYGRWK123456#" : ".cmbygrwk123456#")[which];
    }
    return row;
  }

  std::string row(const std::string& program, const std::string& device = "") {
    page(trapped(device), program);
    return kept_pages.empty() ? "no page" : letters(kept_pages.back());
  }

  std::string said_;
};

}  // namespace rip
