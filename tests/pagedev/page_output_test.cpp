// Pages on their whole way: from showpage to a finished page buffer, or to an output device.
#include <algorithm>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "core/boot_settings.h"
#include "core/dl/device_operations.h"
#include "core/interp/vm.h"
#include "core/pagedev/band_geometry.h"
#include "core/pagedev/buffers/page_buffer_device.h"
#include "core/pagedev/buffers/page_header.h"
#include "core/pagedev/output/output_device.h"
#include "core/pagedev/output/page_output_controller.h"
#include "core/pagedev/partial_paint.h"
#include "tests/pagedev/fixture.h"
#include "tests/tools/page_buffer_reader.h"

namespace rip {
namespace {

using Bytes = std::vector<uint8_t>;

// A device that keeps what it gets, and answers what it is told to.
class KeptOutput : public DirectOutput {
 public:
  int open(const PageDescription& page, const Opening& how) override {
    // Each opening starts afresh, so `lines` holds just the latest plate or try. Tests that
    // compare its size rely on this when a page is sent twice.
    lines.clear();
    line_bytes = page.header.bytes_in_line;
    was_asked_again = how.again;
    return next_answer(0);
  }
  // A page handed over whole is turned down without a look, so whatever is in `lines` has come
  // through band().
  int output_page(PageBuffer&) override { return kOutputFailed; }
  int band(const uint8_t* data, int count) override {
    int answer = next_answer(2);  // busy at first
    // kOutputDeviceError counts as a band taken, with something to say about it. Other negative
    // answers leave the data out.
    if (answer >= 0 || answer == kOutputDeviceError) {
      lines.insert(lines.end(), data, data + count * line_bytes);
    }
    return answer;
  }
  int poll() override { return next_answer(0); }
  // Takes nothing from `answers`, so a script need not allow for closings. The two counters tell
  // pages delivered from tries given up.
  int close(bool failed) override {
    (failed ? pages_dropped : pages_done)++;
    return 0;
  }
  std::string message(int& status) override {
    status = 0x123;
    return "out of film";
  }

  Bytes lines;
  int64_t line_bytes = 0;
  bool was_asked_again = false;
  int pages_done = 0, pages_dropped = 0;
  std::vector<int> answers;  // to the next calls; 1 stands for the usual one

 private:
  // open(), band() and poll() draw from the one queue in the order they are called, so {1,
  // kOutputPaintToDisk} opens as usual and fails at the next of these calls. An empty queue gives
  // the usual answer.
  int next_answer(int usual) {
    if (answers.empty()) return usual;
    int answer = answers.front();
    answers.erase(answers.begin());
    return answer == 1 ? usual : answer;
  }
};

// Stands in for the host program: its services hand out page numbers, find the device "Plates" and
// note each finished page. Page files go to the test's own folder through the os device. By
// default pages are queued as files; print_directly() sends them to `output` instead.
class PageOutput : public PageDeviceTest {
 protected:
  PageOutput() {
    // 4 and 8 are byte offsets into kValues, so /Tray is the second word and /Stock fills the last
    // two. The 7 in front has no key, and jobs can't reach it.
    static const ConfigKey kKeys[] = {{ConfigKind::integer, "/Tray", 4, 0, 1, 9},
                                      {ConfigKind::text, "/Stock", 8, 8}};
    static const uint32_t kValues[] = {7, 2, 0, 0};
    // Static, because find_output_device hands out its address long after the constructor has
    // returned.
    static const OutputDevice kDevice = {"Setter", "Maker", "10.0.0.1", kKeys, kValues};
    host_services.find_output_device = [](std::string_view name) {
      return name == "Plates" ? &kDevice : nullptr;
    };
    host_services.next_page_buffer_number = [this] { return ++number; };
    host_services.page_buffer_complete = [this](int, const std::string& name,
                                                const PageDescription& page, bool) {
      finished.push_back(name);
      names.emplace_back(page.header.job_name);
      const uint32_t* values = page.header.device_config;
      // The settings are copied word by word, their size in bytes divided by 4, so a test can look
      // at them after the page is gone.
      device_values.assign(values, values + page.header.device_parameters->size / 4);
    };
    // Reads the member at each call, so print_directly() can change the way in the middle of a
    // test.
    host_services.page_buffering = [this] { return buffering; };
    host_services.report = [this](std::string_view text) { reports += text; };
    mount("pagebuffer", page_output_device_type);
    mount("pages", page_buffer_device_type);
    start_page_device();
    EXPECT_EQ(run("(%pages%) << /IODevice (os) >> setdevparams "
                  "<< /PageSize [64 48] /PageBufferType (Plates) /RasterRDWR (pages) >> "
                  "setpagedevice"),
              "");
  }
  // The settings are global, and some tests change workers and band memory; without this the next
  // test would inherit them.
  ~PageOutput() override { boot_settings = {}; }

  // A failed ASSERT leaves just this helper, not the test that is being set up.
  static void mount(const char* name, device_type& type) {
    device_entry* device = device_entry_create(name);
    ASSERT_TRUE(device && device_entry_set_type(device, &type));
    ASSERT_EQ(type.init_device(device), 0);
    device->flags |= kDeviceMounted;
  }
  void print_directly(PageBuffering how) {
    buffering = how;
    host_services.direct_output = [this] { return &output; };
  }

  std::vector<std::string> files() {
    std::vector<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(folder_.path())) {
      names.push_back(entry.path().filename());
    }
    // A directory lists its entries in no fixed order, so they are sorted before anything is
    // compared.
    std::sort(names.begin(), names.end());
    return names;
  }
  std::string path(const std::string& name) { return folder_.path() + "/" + name; }
  // Lines are counted from the top of the page, against the direction of user y.
  Bytes line(const std::string& name, int y) {
    Bytes samples;
    PageBufferReader(path(name)).read_samples(y, samples);
    return samples;
  }

  // The left half of the page; 255 is ink.
  static constexpr const char* kHalf = "0 setgray 0 0 31 48 rectfill showpage";
  // A rectangle from 0 to 31 touches the pixels at both edges, columns 0 to 31, which makes 32 of
  // the 64.
  static Bytes half_line() {
    Bytes line(64);
    std::fill_n(line.begin(), 32, 255);
    return line;
  }

  int number = 0;
  PageBuffering buffering = PageBuffering::multiple;
  std::vector<std::string> finished, names;
  std::vector<uint32_t> device_values;  // of the last page
  std::string reports;
  KeptOutput output;
};

using Names = std::vector<std::string>;

TEST_F(PageOutput, FinishedPagesQueueUnderTheirNumbers) {
  // The name of number 2 is taken, so the second page moves on to 3 and the file that was there
  // stays.
  std::ofstream(path("00000002.PGB")) << "another page";
  EXPECT_EQ(run(std::string("statusdict /jobname (Cover) put 2 {") + kHalf + "} repeat"), "");
  EXPECT_EQ(finished, Names({"00000001.PGB", "00000003.PGB"}));
  EXPECT_EQ(names, Names({"1. Cover", "2. Cover"}));
  EXPECT_EQ(files(), Names({"00000001.PGB", "00000002.PGB", "00000003.PGB"}));
  for (int y : {0, 20, 47}) EXPECT_EQ(line("00000003.PGB", y), half_line());
  EXPECT_EQ(reports.substr(0, 24), "Painting page to disk...");
  // 64 * 48 bytes are 3072, the 3Kb of the raw size.
  EXPECT_NE(reports.find("Page buffer size: Raw - 3Kb, Compressed - 0Kb, Ratio - "),
            std::string::npos);
}

TEST_F(PageOutput, PlatesAreToldApart) {
  EXPECT_EQ(run("<< /ProcessColorModel /DeviceCMYK /Separations true >> setpagedevice "
                "(%pagebuffer%) << /JobName (App; document: Title) >> setdevparams "
                "1 0 0 0 setcmykcolor 0 0 64 48 rectfill showpage"),
            "");
  ASSERT_EQ(finished.size(), 4u);
  EXPECT_EQ(names[0].substr(0, 3), "1. ");
  EXPECT_EQ(names[0].substr(names[0].size() - 4), " (C)");
  EXPECT_EQ(names[3].substr(names[3].size() - 4), " (K)");
  // The fill is pure cyan, so the first plate is solid and the last, black, is blank.
  EXPECT_EQ(line(finished[0], 5), Bytes(64, 255));
  EXPECT_EQ(line(finished[3], 5), Bytes(64, 0));
}

TEST_F(PageOutput, APageLeavesWithAllItsPlatesOrWithNone) {
  const std::string obstacle = path("00000003.RIP.00000001");
  host_services.next_page_buffer_number = [&] {
    // The folder isn't empty, so a file can't take its place, and the third plate of the page
    // fails.
    if (++number == 3) std::filesystem::create_directories(obstacle + "/full");
    // Numbers are drawn for all plates before the first one is reported. A plate reported earlier
    // couldn't be called back when a later one fails.
    EXPECT_EQ(finished, Names());
    return number;
  };
  const char* plates =
      "<< /ProcessColorModel /DeviceCMYK /Separations true >> setpagedevice "
      "0 0 64 48 rectfill showpage";
  EXPECT_EQ(run(plates).substr(0, 7), "ioerror");
  // The obstacle's own name doesn't end in .RIP and would fail the check below.
  std::filesystem::remove_all(obstacle);
  EXPECT_EQ(finished, Names());
  for (const std::string& name : files()) {
    EXPECT_TRUE(name.ends_with(".RIP")) << name;  // the next page is painted over it
  }
  EXPECT_EQ(run(plates), "");
  // Number 3 went with the failed try, so the four plates of the second one get 4 to 7.
  EXPECT_EQ(finished, Names({"00000004.PGB", "00000005.PGB", "00000006.PGB", "00000007.PGB"}));
}

TEST_F(PageOutput, ColorantsCanBeTakenAwayAndGivenBack) {
  const char* page =
      "[/Separation /Gold /DeviceCMYK { 0 exch dup 0 }] setcolorspace 1 setcolor "
      "0 0 64 48 rectfill showpage";
  EXPECT_EQ(run("<< /ProcessColorModel /DeviceCMYK /Separations true "
                "/SeparationColorNames [/Gold] >> setpagedevice"),
            "");
  EXPECT_EQ(run(page), "");
  ASSERT_EQ(finished.size(), 5u);
  EXPECT_EQ(names[4], "1. Untitled (Gold)");
  // Plates come as C, M, Y, K and then Gold. While Gold has its own plate, magenta at index 1
  // stays blank.
  EXPECT_EQ(line(finished[1], 5), Bytes(64, 0));
  EXPECT_EQ(line(finished[4], 5), Bytes(64, 255));
  EXPECT_EQ(run(std::string("(Gold) removefromseparationcolornames ") + page), "");
  ASSERT_EQ(finished.size(), 9u);
  // Without its plate, Gold goes through the tint procedure: 1 becomes 0 1 1 0. The second page
  // begins at index 5, so 6 is magenta.
  EXPECT_EQ(line(finished[6], 5), Bytes(64, 255));  // as magenta and yellow
  EXPECT_EQ(run(std::string("/Gold addtoseparationcolornames ") + page), "");
  ASSERT_EQ(finished.size(), 14u);
  // The third page has five plates again, from index 9: 10 is magenta and 13 is Gold.
  EXPECT_EQ(line(finished[10], 5), Bytes(64, 0));
  EXPECT_EQ(line(finished[13], 5), Bytes(64, 255));
  for (const char* wrong : {"/None", "/Silver"}) {
    EXPECT_EQ(run(std::string(wrong) + " removefromseparationcolornames").substr(0, 10),
              "rangecheck");
  }
  EXPECT_EQ(run("1 addtoseparationcolornames").substr(0, 9), "typecheck");
}

TEST_F(PageOutput, PagesForNobodyAndForTheScreen) {
  std::vector<bool> done;
  host_services.page_output_done = [&](bool output) { done.push_back(output); };
  EXPECT_EQ(run(std::string("<< /PageBufferType (None) >> setpagedevice ") + kHalf), "");
  EXPECT_EQ(files(), Names());

  static const OutputDevice kScreen = {
      .type = "Window", .plugin = "", .address = "", .is_preview = true};
  host_services.find_output_device = [](std::string_view name) {
    return name == "Preview" ? &kScreen : nullptr;
  };
  Names shown;
  host_services.preview_page = [&](const std::string& name) {
    // Succeeds for the first page alone. Alerts go into the same list, so the check of `shown`
    // also proves that none was raised.
    return shown.push_back(name), shown.size() == 1;
  };
  host_services.alert = [&](std::string_view text) { shown.emplace_back(text); };
  EXPECT_EQ(run(std::string("<< /PageBufferType (Preview) >> setpagedevice ") + kHalf), "");
  EXPECT_EQ(line("FFFFFFFF.RIP", 3), half_line());
  EXPECT_EQ(run(kHalf).substr(0, 7), "ioerror");  // as in a program without windows
  EXPECT_EQ(shown, Names({"FFFFFFFF.RIP", "FFFFFFFF.RIP"}));
  EXPECT_EQ(finished, Names());
  EXPECT_EQ(done, std::vector<bool>({false, false}));
}

TEST_F(PageOutput, JobsMayChangeTheDeviceForTheirPages) {
  EXPECT_EQ(run("(%pagebuffer%) << /Tray 5 /Stock (Art) /Colour 3 >> setdevparams"), "");
  EXPECT_EQ(run(kHalf), "");
  // /Tray lands in the second word. The letters of Art are 0x41, 0x72 and 0x74, with the first in
  // the lowest byte. /Colour isn't a key of this device and is passed over without an error.
  EXPECT_EQ(device_values, std::vector<uint32_t>({7, 5, 0x747241, 0}));
  EXPECT_EQ(run("(%pagebuffer%) << /Tray 10 >> setdevparams").substr(0, 10), "rangecheck");
  // The text has eight characters and is refused, though the field is eight bytes long.
  EXPECT_EQ(run("(%pagebuffer%) << /Stock (Too long) >> setdevparams").substr(0, 10), "rangecheck");
  EXPECT_EQ(run("(%pagebuffer%) << /Tray (5) >> setdevparams").substr(0, 9), "typecheck");
  // Another device, or the same one anew, has its own settings.
  EXPECT_EQ(run("(%pagebuffer%) << /PageBufferType (Plates) >> setdevparams"), "");
  EXPECT_EQ(run(kHalf), "");
  EXPECT_EQ(device_values, std::vector<uint32_t>({7, 2, 0, 0}));
}

TEST_F(PageOutput, TheDeviceLearnsWhatThePageIsToldAndLimitsItsBands) {
  static const ConfigKey kKeys[] = {{ConfigKind::integer, "/XResolution", 0},
                                    {ConfigKind::integer, "/Exposure", 4}};
  static const uint32_t kValues[] = {0, 0};
  static const OutputDevice kDevice = {"Setter", "Maker", "", kKeys, kValues};
  host_services.find_output_device = [](std::string_view) { return &kDevice; };
  host_services.printer_buffer_size = [] { return size_t{4096}; };
  EXPECT_EQ(run("<< /HWResolution [144 144] >> setpagedevice "
                "(%pagebuffer%) << /Exposure 9 >> setdevparams showpage"),
            "");
  // The job never sets /XResolution among the device's settings; its 144 comes from the page.
  EXPECT_EQ(device_values, std::vector<uint32_t>({144, 9}));
  // A band gets at most half of the 4096 bytes. The page is 128 by 96 pixels, far more than that,
  // so the limit does take effect.
  EXPECT_LE(page_raster.plane_bytes(), 2048u);
}

// Colorants one behind the other in every band, or in bands of their own.
TEST_F(PageOutput, EveryArrangementOfChannels) {
  for (int style : {2, 3, 4}) {
    finished.clear();
    EXPECT_EQ(run("<< /ProcessColorModel /DeviceCMYK /InterleavingStyle " + std::to_string(style) +
                  " >> setpagedevice 1 0 0 0.6 setcmykcolor 0 10 64 38 rectfill showpage"),
              "");
    ASSERT_EQ(finished.size(), 1u) << style;
    Bytes top = line(finished[0], 0), bottom = line(finished[0], 47);
    top.resize(8);
    // Whatever the arrangement in the file, the reader gives the samples pixel by pixel: cyan 255,
    // magenta 0, yellow 0 and black 0.6 * 255 = 153.
    EXPECT_EQ(top, Bytes({255, 0, 0, 153, 255, 0, 0, 153})) << style;
    // The fill starts at user y 10, so the last line is paper.
    EXPECT_EQ(bottom, Bytes(64 * 4, 0)) << style;
  }
}

TEST_F(PageOutput, PagesThatFailAreNotFinished) {
  // A folder has the page's name.
  std::filesystem::create_directories(path("00000001.PGB/full"));
  EXPECT_EQ(run(kHalf).substr(0, 7), "ioerror");
  EXPECT_EQ(finished, Names());
  // The disk is full: the band never arrives.
  device_type broken = *device_find("os")->type;
  broken.write_file = [](device_entry*, int32_t, const uint8_t*, int32_t) { return -1; };
  device_entry* device = device_entry_create("broken");
  device->type = &broken;
  device->private_data = device_find("os")->private_data;
  device->flags |= kDeviceMounted;
  EXPECT_EQ(run("(%pages%) << /IODevice (broken) >> setdevparams"), "");
  EXPECT_EQ(run(kHalf).substr(0, 7), "ioerror");
  EXPECT_EQ(finished, Names());
  // The entry isn't removed here, so it must not keep a pointer to the local `broken` or to the
  // data that it shares with os.
  device->type = nullptr;
  device->private_data = nullptr;
  EXPECT_EQ(run("(%pages%) << /IODevice (os) >> setdevparams"), "");
  // And the next page prints.
  EXPECT_EQ(run(kHalf), "");
  EXPECT_EQ(finished.size(), 1u);
  // Pages for a device that nobody has set up.
  EXPECT_EQ(run(std::string("(%pagebuffer%) << /PageBufferType (Gone) >> setdevparams ") + kHalf)
                .substr(0, 10),
            "limitcheck");
}

TEST_F(PageOutput, RedirectedPagesAreNamedAfterTheJob) {
  EXPECT_EQ(run("(%pagebuffer%) << /OutputRedirect true >> setdevparams"), "");
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(run(std::string("statusdict /jobname (../A: B) put ") + kHalf), "");
    // Makes each job start at page 1 again, so that the second one asks for a name that is already
    // taken.
    page_device.pages_rendered = 0;
  }
  EXPECT_EQ(run(std::string("(%pagebuffer%) << /RedirectFileNamedWithJobname false >> "
                            "setdevparams ") +
                kHalf),
            "");
  EXPECT_EQ(finished, Names());
  // The slash of the job name becomes an underscore, which keeps the file in the folder. The
  // second page gets +1 instead of replacing the first, and it sorts ahead because a plus comes
  // before a full stop.
  EXPECT_EQ(files(), Names({".._A: B-1+1.PGB", ".._A: B-1.PGB", "00000000-0001-01.PGB"}));
}

TEST_F(PageOutput, PagesLeaveSmallerThanTheyArePainted) {
  EXPECT_EQ(run("<< /ResamplingFactor 5 >> setpagedevice 0 setgray 0 0 31 48 rectfill showpage"),
            "");
  ASSERT_EQ(finished.size(), 1u);
  // 32 pixels of ink in columns of 5, the last one 4 wide.
  Bytes expected = {255, 255, 255, 255, 255, 255, 102, 0, 0, 0, 0, 0, 0};
  for (int y : {0, 9}) EXPECT_EQ(line(finished[0], y), expected);
}

// The first marks are on the disk when the others come.
TEST_F(PageOutput, PagesPaintedInParts) {
  auto paint = [&](const char* before) {
    EXPECT_EQ(run(std::string(before) + " 0 setgray 0 0 15 48 rectfill"), "");
    EXPECT_TRUE(partial_paint());
    EXPECT_EQ(run("16 0 15 48 rectfill"), "");
    EXPECT_TRUE(partial_paint());
    EXPECT_EQ(run("showpage"), "");
  };
  paint("");
  ASSERT_EQ(finished.size(), 1u);
  EXPECT_EQ(line(finished[0], 30), half_line());
  // Two partial paints and the last one at showpage make three.
  EXPECT_EQ(PageBufferReader(path(finished[0])).number("PaintNo"), 3);

  paint("<< /ResamplingFactor 2 >> setpagedevice");
  ASSERT_EQ(finished.size(), 2u);
  Bytes half(32);
  std::fill_n(half.begin(), 16, 255);
  EXPECT_EQ(line(finished[1], 15), half);

  print_directly(PageBuffering::if_required);
  paint("<< /ResamplingFactor 1 >> setpagedevice");
  ASSERT_EQ(output.lines.size(), 64u * 48);
  EXPECT_EQ(Bytes(output.lines.end() - 64, output.lines.end()), half_line());
  // The page sent straight to the device went by way of the disk too, but its file is gone
  // afterwards.
  EXPECT_EQ(files(), Names({"00000001.PGB", "00000002.PGB"}));
}

// A page that goes out more than once takes the parts on the disk along each time.
TEST_F(PageOutput, CopiesOfPagesPaintedInParts) {
  auto paint = [&](const char* end) {
    EXPECT_EQ(run("0 setgray 0 0 15 48 rectfill"), "");
    EXPECT_TRUE(partial_paint());
    EXPECT_EQ(run(std::string("16 0 15 48 rectfill ") + end), "");
  };
  // At level 2 copypage keeps the marks, so the parts on the disk must still be there for the next
  // page.
  vm->language_level = 2;
  paint("copypage 32 0 31 48 rectfill showpage showpage");
  ASSERT_EQ(finished.size(), 3u);
  EXPECT_EQ(line(finished[0], 30), half_line());
  // Columns 0 to 31 come from before the copypage and 32 to 63 from after it. The showpage then
  // wipes both, so the third page is blank.
  EXPECT_EQ(line(finished[1], 30), Bytes(64, 255));
  EXPECT_EQ(line(finished[2], 30), Bytes(64, 0));

  for (PageBuffering how : {PageBuffering::if_required, PageBuffering::single}) {
    print_directly(how);
    output.pages_done = 0;
    paint("/#copies 3 def showpage");
    EXPECT_EQ(output.pages_done, 3);
    EXPECT_EQ(Bytes(output.lines.end() - 64, output.lines.end()), half_line());
  }
  EXPECT_EQ(files(), finished);
}

TEST_F(PageOutput, RedirectedPagesPaintedInParts) {
  boot_settings.band_memory = 2000;  // several bands, of which the last part touches one
  EXPECT_EQ(run("(%pagebuffer%) << /OutputRedirect true >> setdevparams "
                "<< /PageSize [64 47] >> setpagedevice 0 setgray 0 0 15 48 rectfill"),
            "");
  EXPECT_TRUE(partial_paint());
  EXPECT_EQ(run("16 0 15 48 rectfill"), "");
  EXPECT_TRUE(partial_paint());
  EXPECT_EQ(run("32 0 32 1 rectfill showpage"), "");
  ASSERT_EQ(files().size(), 1u);
  // The last part marks the bottom of the page alone, so the top line must survive from the parts
  // painted before.
  EXPECT_EQ(line(files()[0], 0), half_line());
  EXPECT_EQ(line(files()[0], 46), Bytes(64, 255));
}

TEST_F(PageOutput, StraightToTheDevice) {
  print_directly(PageBuffering::if_required);
  EXPECT_EQ(run(kHalf), "");
  EXPECT_EQ(output.pages_done, 1);
  ASSERT_EQ(output.lines.size(), 64u * 48);
  EXPECT_EQ(Bytes(output.lines.end() - 64, output.lines.end()), half_line());
  EXPECT_EQ(files(), Names());

  // The device has something to say, twice, and the operator's procedure hears of it.
  output.answers = {1, kOutputDeviceError, kOutputDeviceError};
  // The procedure is called with a number, 0 the first time and 1 the second, and files what it
  // reads under that number in `heard`. The other tests just pop it.
  EXPECT_EQ(run("systemdict /statusdict statusdict put /heard 8 dict def statusdict /printerupset "
                "{ (%pagebuffer%) currentdevparams "
                "dup /PrinterMessage get exch /PrinterStatus get 2 array astore heard 3 1 roll put "
                "} put"),
            "");
  EXPECT_EQ(run(kHalf), "");
  EXPECT_EQ(run("heard 0 get heard 1 get heard length"),
            "[(out of film) 2146996608] [(out of film) 2146996608] 2");
  EXPECT_EQ(run("statusdict /printerupset undef"), "");
  // The size is exactly one page, so a band that was answered with an error isn't sent twice.
  EXPECT_EQ(output.lines.size(), 64u * 48);
  EXPECT_EQ(output.pages_done, 2);
}

TEST_F(PageOutput, DevicesThatCannotKeepUpGetThePageFromDisk) {
  print_directly(PageBuffering::if_required);
  // The device opens and then gives up at once. That try is closed as failed, and the whole page
  // is painted to disk and sent from there.
  output.answers = {1, kOutputPaintToDisk};
  EXPECT_EQ(run(kHalf), "");
  EXPECT_EQ(output.pages_dropped, 1);
  EXPECT_EQ(output.pages_done, 1);
  EXPECT_EQ(output.lines.size(), 64u * 48);
  EXPECT_EQ(Bytes(output.lines.begin(), output.lines.begin() + 64), half_line());
  EXPECT_EQ(files(), Names());

  // Always so, and the device wants the page a second time.
  print_directly(PageBuffering::single);
  // The request comes in the middle of the page. It counts as one page done, as just the try that
  // gets to the end is closed without failure.
  output.answers = {1, 1, 1, 1, kOutputSendAgain};
  EXPECT_EQ(run(kHalf), "");
  EXPECT_EQ(output.pages_done, 2);
  EXPECT_EQ(files(), Names());

  // A job error drops the page quietly: the job sees no error and the count of pages done stands
  // still.
  output.answers = {1, kOutputJobError};
  EXPECT_EQ(run(kHalf), "");
  EXPECT_EQ(output.pages_done, 2);

  // Only when all of it is there does the device say no.
  print_directly(PageBuffering::if_required);
  output.answers = {1, 1, 1, kOutputJobError};
  EXPECT_EQ(run(kHalf), "");
  EXPECT_EQ(output.pages_done, 2);
  EXPECT_EQ(run(kHalf), "");
  EXPECT_EQ(output.pages_done, 3);
}

TEST_F(PageOutput, WhatAJobTellsBetweenTwoTriesChangesNoPage) {
  print_directly(PageBuffering::if_required);
  EXPECT_EQ(run("systemdict /statusdict statusdict put statusdict /printerupset { pop "
                "(%pagebuffer%) << /BandWidth 64 /ImageWidth 9000 "
                "/InterleavingStyle 3 /NumChannels 0 >> setdevparams /told true def } put"),
            "");
  // Being asked to send again calls the operator's procedure as well, which changes the layout
  // between the two tries.
  output.answers = {1, kOutputSendAgain};
  EXPECT_EQ(run(kHalf), "");
  EXPECT_EQ(output.pages_done, 1);
  // Shows that the procedure did run; otherwise the checks of the size would prove nothing.
  EXPECT_EQ(run("told"), "true");
  EXPECT_EQ(output.line_bytes, 64);
  EXPECT_EQ(output.lines.size(), 64u * 48);
}

// The controller is the renderer's; what a job does with it must not matter to others.
TEST_F(PageOutput, JobsCannotWriteToTheController) {
  for (const char* name : {"(%pagebuffer%)", "(%pagebuffer%A)", "(%pages%)", "(%pages%A.PGB)"}) {
    for (const char* access : {"(r)", "(w)", "(r+)"}) {
      // Which error comes depends on the name and the access; what matters is that each attempt
      // ends in one.
      EXPECT_NE(run(std::string(name) + access + "file dup (abcd) writestring closefile"), "");
    }
  }
  EXPECT_EQ(run(kHalf), "");
  EXPECT_EQ(finished.size(), 1u);
}

// ---------------------------------------------------------------- bands side by side

// Plates of many bands, with tints, a clip, a pattern, an image and a shading on each.
class Workers : public PageOutput {
 protected:
  // Makes one setup for a given number of workers; with 0 it gives the reference that the others
  // are compared with. The first setpagedevice puts back the basic raster, so that nothing stays
  // from the turn before, and `more` then changes it.
  void set_up(size_t workers, const std::string& more = "") {
    boot_settings.workers = workers;
    boot_settings.band_memory = 4096;
    finished.clear();
    EXPECT_EQ(
        run("<< /PageSize [200 300] /ProcessColorModel /DeviceCMYK /Separations true "
            "/ValuesPerComponent 2 /InterleavingStyle 1 /ResamplingFactor 1 >> setpagedevice << " +
            more + " >> setpagedevice"),
        "");
    // With fewer bands the workers would hardly run side by side, and the tests would pass without
    // testing much.
    EXPECT_GT(page_raster.band_count(), 10);
  }

  static constexpr const char* kMarks =
      "gsave 100 150 90 0 360 arc clip newpath 0.2 0.4 0.6 0.1 setcmykcolor 0 0 200 300 rectfill "
      "<< /PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 7 7] /XStep 7 /YStep 7 /PaintProc "
      "{ pop 0.5 0 0.5 0.3 setcmykcolor 3 3 3 0 360 arc clip 0 0 7 5 rectfill } >> "
      "matrix makepattern setpattern 0 100 200 60 rectfill grestore "
      "gsave 20 20 translate 80 250 scale 2 2 8 [2 0 0 2 0 0] <10408090a0b0c0d0 2030405060708090> "
      "false 4 colorimage grestore "
      "<< /ShadingType 2 /ColorSpace /DeviceCMYK /Coords [150 0 190 40] /Function << "
      "/FunctionType 2 /Domain [0 1] /N 1 /C0 [0 1 0 1] /C1 [1 0 1 0] >> >> shfill ";

  // Strings the lines of each finished plate together, in the order of `finished`. Samples are
  // compared rather than files, so headers and names play no part.
  std::vector<Bytes> plates() {
    std::vector<Bytes> all;
    for (const std::string& name : finished) {
      PageBufferReader page(path(name));
      Bytes &plate = all.emplace_back(), row;
      for (int y = 0; y < page.height(); ++y) {
        page.read_samples(y, row);
        plate.insert(plate.end(), row.begin(), row.end());
      }
    }
    return all;
  }
};

TEST_F(Workers, PaintOverPartsAndInEveryArrangement) {
  for (const char* raster :
       {"", "/ValuesPerComponent 256 /ResamplingFactor 2",
        "/Separations false /InterleavingStyle 3", "/Separations false /InterleavingStyle 4"}) {
    std::vector<Bytes> pages[2];
    for (size_t workers : {0, 5}) {
      set_up(workers, raster);
      EXPECT_EQ(run(kMarks), "");
      EXPECT_TRUE(partial_paint());
      EXPECT_EQ(run(std::string("50 0 translate copypage ") + kMarks + "showpage"), "");
      // Index 0 is the page without workers, index 1 the one with them.
      pages[workers > 0] = plates();
    }
    // Two pages go out, the one of copypage and the one of showpage, so there are two files even
    // when the colours aren't separated.
    EXPECT_GE(pages[0].size(), 2u) << raster;
    EXPECT_TRUE(pages[0] == pages[1]) << raster;
  }
}

// Blank bands, some that shrink more or less, and noise that does not, follow each other in any
// way.
TEST_F(Workers, BandsOfEverySizeWaitInTheirRooms) {
  // About one row in nine picks a new `noisy` between -100 and 299. Columns below it get noise and
  // the rest white, so a row is blank at 0 or less and all noise at 200 or more. The fixed seed
  // gives each run the same picture, without which they couldn't be compared.
  const std::string stripes =
      "1 srand /row 200 string def /noisy 0 def 200 300 scale 200 300 8 [200 0 0 300 0 0] { "
      "rand 9 mod 0 eq { /noisy rand 400 mod 100 sub def } if "
      "0 1 199 { row exch dup noisy lt { rand 7 idiv 256 mod } { 255 } ifelse put } for row } "
      "image "
      "showpage";
  for (const char* bits : {"0", "3"}) {
    std::vector<Bytes> pages[3];
    for (size_t workers : {0, 1, 2}) {
      set_up(workers, "/ValuesPerComponent 256");
      EXPECT_EQ(run(std::string("(%pagebuffer%) << /MultiLevelBitsPerSample ") + bits +
                    " >> setdevparams " + stripes),
                "");
      pages[workers] = plates();
      // The run without workers comes first, so pages[0] is filled before the others are held
      // against it.
      EXPECT_TRUE(!pages[0].empty() && pages[workers] == pages[0]) << workers << " " << bits;
    }
  }
}

// On the second page the characters lie in several objects, as after a poll.
TEST_F(Workers, RunLinesAreTheSameBytesWhereverTextIsCut) {
  uint32_t words[2] = {0xff000000};
  const bitmap_form dash = {FormKind::bitmap, 8, 1, 4, 0, 4, reinterpret_cast<uint8_t*>(words)};
  std::string stored[2];
  for (size_t workers : {0, 5}) {
    boot_settings.workers = workers;
    boot_settings.band_memory = 100000;
    finished.clear();
    EXPECT_EQ(
        run("<< /PageSize [200 300] /ValuesPerComponent 256 /RunLength true >> setpagedevice"), "");
    EXPECT_EQ(run("0 0 1 1 rectfill"), "");  // leaves the paint prepared
    // The five dashes at x 0, 20, 40, 60 and 80 share an object on the first page and are spread
    // over several on the second.
    EXPECT_TRUE(dl_commit_object(workers ? 2 : 5));
    for (int32_t x = 0; x < 100; x += 20) EXPECT_TRUE(device_ops.add_form(&dash, x, 99));
    EXPECT_EQ(run("showpage"), "");
    ASSERT_EQ(finished.size(), 1u);
    std::ostringstream file;
    file << std::ifstream(path(finished[0]), std::ios::binary).rdbuf();
    // Compares the stored bytes and not just the samples, since run lengths could differ and still
    // give the same picture. The header belongs to the single page, so the comparison begins where
    // it ends.
    stored[workers > 0] = file.view().substr(file.view().find(kPageHeaderEnd));
  }
  EXPECT_TRUE(stored[0] == stored[1]);
}

// The procedure paints while workers are ahead of the device.
TEST_F(Workers, ADeviceThatStumblesGetsItsBandsInOrder) {
  print_directly(PageBuffering::if_required);
  // The strip has no ink and lies in column 199, while the marks are clipped to end at 190.
  // Painting it while bands are on their way must therefore leave the picture as it was.
  EXPECT_EQ(run("statusdict /printerupset { pop 0 0 0 0 setcmykcolor 199 0 0 300 rectfill } put"),
            "");
  for (int factor : {1, 2}) {
    Bytes lines[2];
    for (size_t workers : {0, 3}) {
      set_up(workers, std::string("/Separations false /InterleavingStyle 4") +
                          (factor > 1 ? " /ValuesPerComponent 256 /ResamplingFactor 2" : ""));
      // The page stumbles once and is later asked for again. As the other answers are the usual
      // ones, both runs meet these events at the same calls.
      output.answers = {1, 1, 1, kOutputDeviceError, 1, 1, 1, 1, kOutputSendAgain};
      EXPECT_EQ(run(std::string("0 0 190 300 rectclip ") + kMarks + "initclip showpage"), "");
      lines[workers > 0] = output.lines;
    }
    // Two pages for each factor, and the counter runs on: 2 after the first turn, 4 after the
    // second.
    EXPECT_EQ(output.pages_done, 2 * factor);
    // Each of the four colorants has bands of its own, so there are 4 * 300 lines, or half as many
    // at factor 2. The try before the last has been cleared by open().
    EXPECT_EQ(lines[0].size(), size_t(4 * 300 / factor * output.line_bytes));
    EXPECT_TRUE(lines[0] == lines[1]);
  }
}

// They have begun it while it was opened; the sanitizers would see them go on.
TEST_F(Workers, LetGoOfAPlateThatTheDeviceRefuses) {
  print_directly(PageBuffering::if_required);
  set_up(3);
  EXPECT_EQ(run(std::string(kMarks) + "showpage"), "");
  output.answers = {kOutputJobError, kOutputJobError};
  EXPECT_EQ(run(std::string(kMarks) + "showpage"), "");
  // Four plates of the first page and two of the second. Each of the two answers refuses one plate
  // at its opening, and the plates after them still go out.
  EXPECT_EQ(output.pages_done, 6);
}

TEST_F(Workers, AFullDiskOrAnInterruptLeavesNothingAndTheNextPagePrints) {
  // Static because the functions below become plain function pointers and can't capture anything.
  static int writes_left;
  static DeviceError failure;
  static device_type* sound;
  device_entry* disk = device_find("os");
  sound = disk->type;
  device_type failing = *sound;
  failing.last_error = [](device_entry*) { return failure; };
  failing.write_file = [](device_entry* device, int32_t file, const uint8_t* data, int32_t size) {
    // Once the count is used up every further write fails, as on a disk that stays full.
    return writes_left-- > 0 ? sound->write_file(device, file, data, size) : -1;
  };
  for (auto [error, name] :
       {std::pair{DeviceError::ioerror, "ioerror"}, {DeviceError::interrupt, "interrupt"}}) {
    set_up(7);
    // Near the end of the first plate, when the second has been begun.
    writes_left = page_raster.band_count() - 4;
    failure = error;
    disk->type = &failing;
    EXPECT_TRUE(run(std::string(kMarks) + "showpage").starts_with(name));
    // `failing` is local and the os device outlives it, so the sound type must be back before the
    // test goes on.
    disk->type = sound;
    // Plates begun by the workers are removed too, not just the one whose write failed.
    EXPECT_EQ(files(), Names());
  }
  set_up(7);
  EXPECT_EQ(run(std::string(kMarks) + "showpage"), "");
  EXPECT_EQ(finished.size(), 4u);
}

}  // namespace
}  // namespace rip
