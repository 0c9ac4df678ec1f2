// The interpreter with the real page output controller, and a screening board if one is wanted.
#pragma once

#include <cstdlib>
#include <filesystem>

#include "core/boot_settings.h"
#include "core/host_services.h"
#include "core/pagedev/buffers/page_buffer_device.h"
#include "core/pagedev/output/output_device.h"
#include "core/pagedev/output/page_output_controller.h"
#include "core/pagedev/partial_paint.h"
#include "host/plugins/plugin_list.h"
#include "host/screening/screening_devices.h"
#include "platform/process.h"
#include "tests/pagedev/fixture.h"
#include "tests/tools/page_buffer_reader.h"

namespace rip {

using Samples = std::vector<uint8_t>;

// Page buffers are files of the data folder, on the devices "pages" and, as run lines, "lines".
class RunSession : public PageDeviceTest {
 public:
  // The hooks and mounts come before start_page_device(), and the program comes last because it
  // sets parameters on the mounted devices and selects one of them. The output device is static
  // because the hook hands out its address.
  RunSession() {
    static const OutputDevice kDevice = {"Setter", "Maker", ""};
    // Makes partial painting callable from a program, so that scene("paintpart") can force it
    // between objects.
    static operator_entry part = {[] { return partial_paint(); }, system_name(sys::renderbands)};
    define_operator("paintpart", part);
    host_services.find_output_device = [](std::string_view) { return &kDevice; };
    host_services.next_page_buffer_number = [this] { return ++number_; };
    // Names are collected as page buffers complete, and print() returns them.
    host_services.page_buffer_complete = [this](int, const std::string& name,
                                                const PageDescription&,
                                                bool) { pages.push_back(name); };
    register_device_type(&page_buffer_device_type);
    device_mount_own("pagebuffer", page_output_device_type);
    device_mount_own("pages", page_buffer_device_type);
    device_mount_own("lines", run_buffer_device_type);
    start_page_device();
    EXPECT_EQ(run("{ (%pages%) (%lines%) } { << /IODevice (os) >> setdevparams } forall "
                  "<< /PageSize [96 64] /PageBufferType (Plates) /RasterRDWR (pages) >> "
                  "setpagedevice"),
              "");
  }
  ~RunSession() override {
    remove_board();
    // These settings are global, so a test's changes would otherwise reach the next test.
    boot_settings = {};
  }
  // An empty body makes the class concrete, so it can also be created outside a test. TEST_F
  // supplies its own.
  void TestBody() override {}

  using PageDeviceTest::run;

  void add_board(const std::string& moods = "") {
    namespace fs = std::filesystem;
    // A second call starts from a clean state. The copied plugin file may still be there, which is
    // why the copy skips an existing one.
    remove_board();
    fs::create_directories(path("Screenin"));
    fs::copy_file(fs::path(platform::program_path()).parent_path() / "../plugins/softscreen.i32",
                  path("Screenin/softscreen.i32"), fs::copy_options::skip_existing);
    // Set before the plugin is loaded, so that it is in the environment from the plugin's start.
    // An earlier value is overwritten, even by an empty one.
    setenv("SOFTSCREEN", moods.c_str(), 1);
    plugins_load_kind(path(""), PluginKind::screening);
    mount_screening_devices();
  }
  static void remove_board() {
    // The devices go before the plugins are shut down. Without a board none is found and the loop
    // does nothing, so the destructor can call this after any test.
    for (const char* name : {"screeningaccelerator", "screeningmanager"}) {
      if (device_find(name)) static_cast<void>(device_dismount(name));
    }
    plugins_shutdown_all();
  }

  // Within a save. Empty when there is none.
  std::string error_of(const std::string& program) {
    run("/before save def");
    const std::string outcome = run(program);
    // A failed program can leave its own dictionaries on the stack, and restore refuses while one
    // newer than the save is there.
    run("cleardictstack before restore");
    // Keeps the error's name, the part before the first colon. Without a colon, find() gives npos
    // and the whole text stays, so an empty outcome remains empty.
    return outcome.substr(0, outcome.find(':'));
  }
  // The names of its page buffers. The device is as before afterwards.
  std::vector<std::string> print(const std::string& request, const std::string& program) {
    pages.clear();
    // The request is made inside the save, so restore also brings back the page device. A page
    // that goes directly to a device completes no page buffer, and the list is then empty.
    EXPECT_EQ(run("save << " + request + " >> setpagedevice " + program + " showpage restore"), "")
        << request;
    return pages;
  }
  // Of all of them, line after line.
  Samples samples(const std::vector<std::string>& names) const {
    Samples all, line;
    for (const std::string& name : names) {
      PageBufferReader page(path(name));
      for (int y = 0; y < page.height(); ++y) {
        page.read_samples(y, line);
        all.insert(all.end(), line.begin(), line.end());
      }
    }
    return all;
  }

  std::string path(const std::string& name) const { return folder_ / name; }
  // Below a folder, in order.
  std::vector<std::string> files(const std::string& folder) const {
    std::vector<std::string> names;
    // With an error code, a folder that does not exist gives an empty list instead of an
    // exception.
    std::error_code none;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(path(folder), none)) {
      // Cutting off the length of path("") leaves names relative to the test's folder, whichever
      // folder was asked for.
      if (entry.is_regular_file()) names.push_back(entry.path().string().substr(path("").size()));
    }
    // Directory order is unspecified, and callers compare two of these lists for equality.
    std::ranges::sort(names);
    return names;
  }
  const TestFolder& folder() const { return folder_; }

  std::vector<std::string> pages;

 private:
  // Incremented before use, so each test numbers its page buffers from 1.
  int number_ = 0;
};

// Every kind of object. `next` runs between them.
inline std::string scene(const std::string& next = "") {
  const char* parts[] = {
      ".2 .7 0 .1 setcmykcolor 3 3 50 40 rectfill",
      "gsave true setoverprint .6 0 0 0 setcmykcolor 20 20 60 30 rectfill grestore",
      "gsave 48 32 25 0 360 arc clip newpath .4 setgray 0 1.5 96 { 0 moveto 9 64 rlineto } for "
      ".3 setlinewidth stroke 30 10 translate 40 40 scale "
      "3 2 8 [3 0 0 2 0 0] <102030 405060 708090 a0b0c0 d0e0f0 ff0080> false 3 colorimage grestore",
      "gsave 60 2 translate 30 20 scale /s 240 string def 0 1 239 { s exch dup 37 mul 256 mod put "
      "} for "
      "20 4 8 [20 0 0 4 0 0] s false 3 colorimage grestore",
      "gsave 10 40 translate 20 rotate 20 20 scale 8 2 true [8 0 0 2 0 0] <a55a> imagemask "
      "1 0 translate 4 2 8 [4 0 0 2 0 0] <00306090c0ff2080> image grestore",
      "gsave << /PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 6 6] /XStep 7 /YStep 6 "
      "/PaintProc { pop .9 .3 .1 setrgbcolor 0 0 3 3 rectfill .5 setgray 2 2 2 3 rectfill } >> "
      "matrix makepattern setpattern 0 0 moveto 40 0 lineto 0 30 lineto fill grestore",
      "gsave 70 30 25 30 rectclip << /ShadingType 2 /ColorSpace /DeviceRGB /Coords [70 30 95 60] "
      "/Function << /FunctionType 2 /Domain [0 1] /N 1 /C0 [1 .2 0] /C1 [0 .5 1] >> >> shfill "
      "grestore",
      "[/Separation /All /DeviceGray { 1 exch sub }] setcolorspace .3 setcolor 44 50 20 9 rectfill",
      "1 setgray 8 8 6 6 rectfill 0 setgray 40 5 5 5 rectfill"};
  std::string text;
  // `next` also follows the last part, so "paintpart" runs nine times for the nine parts. It must
  // leave the stacks and the graphics state as it found them.
  for (const char* part : parts) text += std::string(part) + " " + next + " ";
  return text;
}

constexpr const char* kCmyk = "/ProcessColorModel /DeviceCMYK ";
constexpr const char* kPlates = "/ProcessColorModel /DeviceCMYK /Separations true ";
// Another threshold screen at each call, 9 by 7 pixels.
constexpr const char* kNextScreen =
    "/n where { pop n 1 add } { 1 } ifelse /n exch def /t 63 string def "
    "0 1 62 { t exch dup 37 mul n add n 8 idiv 2 index mul add 255 mod 1 add put } for "
    "<< /HalftoneType 3 /Width 9 /Height 7 /Thresholds t >> sethalftone ";

}  // namespace rip
