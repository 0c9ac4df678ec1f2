// Pages through a screening board, at once or by way of the screen database.
#include "core/pagedev/runs/accelerator.h"

#include <cstring>
#include <numeric>

#include "core/devices/builtin_devices.h"
#include "core/devices/device_stubs.h"
#include "core/interp/run.h"
#include "core/pagedev/buffers/page_buffer.h"
#include "core/pagedev/buffers/run_pool.h"
#include "core/pagedev/runs/band_run.h"
#include "core/pagedev/runs/screen_control.h"
#include "core/pagedev/runs/screen_exchange.h"
#include "framework/config/config_fields.h"
#include "tests/interp/bare_interpreter.h"
#include "tests/runs/fixture.h"

namespace rip {
namespace {

// Prints pages through softscreen, a screening board in software, and compares them with the same
// pages screened by the program itself. The strings here are pieces of page device dictionaries:
// kBoard screens while the page is made, kLate leaves its screens in the database under SCRDB for
// a later upload. add_board() takes words that make the board slow, stuck or failing, and the
// tests then check errors, leftover files and the next page. Claims on the board are shared by the
// early and the late side, so a test that leaves one held would block the pages after it.
const std::string kBoard = "/ScreeningAccelerator (softscreen) ",
                  kLate = kBoard + "/ScreeningLate true ";
using Names = std::vector<std::string>;

// Two values a component without a board is the reference: the program then screens the page
// itself.
const std::string kBits = "/ValuesPerComponent 2 ", kFine = "/HWResolution [150 150] ";

// Each test starts with a board of ordinary behaviour; one that needs another calls add_board()
// again with its words.
class Accelerator : public RunSession {
 protected:
  Accelerator() { add_board(); }

  // What softscreen says meanwhile.
  template <typename Work>
  static std::string told(Work&& work) {
    // Output can be captured only once at a time, so calls of told() must not be nested.
    testing::internal::CaptureStdout();
    work();
    return testing::internal::GetCapturedStdout();
  }
  // Goes straight to the device type and not through setdevparams, so that the exact result can be
  // seen.
  static ParamResult set(Screening which, const device_param& param) {
    device_entry* device = screening_device(which);
    return device->type->set_param(device, &param);
  }
  PageDescription description_of(const std::string& name) {
    PageBuffer file;
    EXPECT_EQ(file.open(device_list, name, kOpenRead), DeviceError::none);
    return file.page();
  }
  ScreenControl screens_of(const std::string& name) {
    return ScreenControl::of(description_of(name).header);
  }
  // The generation has to be told first, as the control is looked up within it; && keeps the name
  // back if the generation was refused.
  static bool can_upload(const ScreenControl& control) {
    return set(Screening::late, integer_param("UploadGenNum", control.generation)) ==
               ParamResult::accepted &&
           set(Screening::late, string_param("UploadControl", control.name)) ==
               ParamResult::accepted;
  }
  // Only tiles are counted. A control file such as G-000007/CONTROL/a has no /SCR- in its path.
  size_t tiles() const {
    return size_t(std::ranges::count_if(
        files("SCRDB"), [](const std::string& name) { return name.find("/SCR-") != name.npos; }));
  }
};

TEST_F(Accelerator, GivesTheBitsOfTheProgramUnderThresholds) {
  const std::string program =
      std::string("5 3 sethalftonephase ") + kNextScreen + scene(kNextScreen);
  for (const std::string& device :
       {std::string(), std::string(kPlates), kCmyk + std::string("/InterleavingStyle 3 "),
        kCmyk + std::string("/InterleavingStyle 4 ")}) {
    // The reference asks for kBits and the page for the board does not, because the two together
    // are refused.
    const Samples wanted = samples(print(device + kFine + kBits, program));
    for (const char* moods : {"", "refuse cache behind"}) {
      add_board(moods);
      EXPECT_TRUE(samples(print(device + kFine + kBoard, program)) == wanted) << device << moods;
    }
  }
}

TEST_F(Accelerator, JoinedPlatesKeepTheirOwnScreens) {
  for (const std::string marks :
       {".5 setgray 0 0 30 30 rectfill", "40 40 scale 2 2 8 [2 0 0 2 0 0] (a0zP) image",
        "0 1 50 { dup 60 div setgray 0 1 40 rectfill } for"}) {
    const std::string device = kPlates + std::string("/Preseparation << >> ");
    // Each showpage gives one plate, and the second Cyan comes after the first set of inks. forall
    // leaves the name below the mark of <<, and 3 -1 roll lifts it over /Separation to become its
    // value.
    const std::string program =
        "[/Cyan /Magenta /Black /Cyan] { << /Separation 3 -1 roll >> setsystemparams " +
        (kNextScreen + marks) + " showpage } forall";
    const Samples wanted = samples(print(device + kBits, program));
    // Without plates the comparison below would prove nothing.
    ASSERT_FALSE(wanted.empty());
    EXPECT_TRUE(samples(print(device + kBoard, program)) == wanted) << marks;
  }
}

TEST_F(Accelerator, AProcedureBetweenPlatesCannotChangeWhatTheyAre) {
  const std::string program = kNextScreen + scene();
  const Samples wanted = samples(print(kPlates + kBits, program));
  for (const std::string procedure :
       {"<< >> setpagedevice", "(%pagebuffer%) << /RasterDepth 8 >> setdevparams", "grestoreall"}) {
    // This procedure of serverdict runs between the plates, in the middle of showpage, and here it
    // tries to change the device or the graphics state.
    run("systemdict /serverdict << /logprogressseptime { " + procedure + " } >> put");
    EXPECT_TRUE(samples(print(kPlates + kBoard, program)) == wanted) << procedure;
  }
  // A graphics state saved before this page device was set can't be taken up between plates, so
  // the job ends with an error.
  run("/other gstate def serverdict /logprogressseptime { other setgstate } put");
  EXPECT_EQ(error_of("<< " + (kPlates + kBoard) + ">> setpagedevice " + program + "showpage"),
            "undefinedresult");
}

TEST_F(Accelerator, AJobCannotKeepTheBoardFromTheNext) {
  // A job can write the flags that say the board is in use, though no claim stands behind them.
  run("(%screeningaccelerator%) << /InUseEarly true /InUseLate true >> setdevparams");
  const char* flags =
      "(%screeningaccelerator%) currentdevparams dup /InUseEarly get exch /InUseLate get";
  clear_unheld_accelerator_claims();
  EXPECT_EQ(run(flags), "false false");
  AcceleratorClaim output(Screening::late);
  ASSERT_EQ(output.ask(), AcceleratorClaim::Answer::ours);
  clear_unheld_accelerator_claims();
  // The early flag had no holder and is cleared; the late one is held by output and stays.
  EXPECT_EQ(run(flags), "false true");
}

TEST_F(Accelerator, TakesPagesInPartsAndLinesInPiecesHoweverSlowItIs) {
  // 1500 tiny marks on the same few lines cut them into many pieces. For 100 the gray is 100 / 255
  // and x is 700 mod 95 = 35.
  const std::string busy =
      "1 1 1500 { dup 200 mod 255 div setgray 7 mul 95 mod 20 1 2 rectfill } for ";
  // Painted before the memory is cut to 12 KB, so the reference is not subject to that limit.
  const Samples wanted = samples(print(kBits, kNextScreen + scene() + busy));
  boot_settings.band_memory = 12 << 10;
  for (const char* moods : {"slow refuse", "contone", "contone slow"}) {
    add_board(moods);
    // renderbands gives two copies, which must both match. The third page comes after erasepage
    // and is only counted.
    const auto copies =
        print(kBoard, kNextScreen + scene("paintpart") + busy + "2 renderbands erasepage");
    ASSERT_EQ(copies.size(), 3u);
    for (const std::string& copy : {copies[0], copies[1]})
      EXPECT_TRUE(samples({copy}) == wanted) << moods;
  }
}

// Also for the queue, whose own pages have no ring.
TEST_F(Accelerator, GetsARingOfBandsAndItsShareForReading) {
  add_board();
  boot_settings.band_memory = 100 << 10;
  // 144 and 480 lines give a band for each 12 lines, 12 and 40, while a single line still gets 3.
  // The second number is the share for reading, which grows from 1 to 3.
  for (const auto& [height, told] : {std::pair(1, "3 1"), {144, "12 2"}, {480, "40 3"}}) {
    // The parameters are read after restore, when the page of the board is over.
    EXPECT_EQ(run("save << " + std::string(kBoard) + "/PageSize [96 " + std::to_string(height) +
                  "] >> setpagedevice showpage restore (%screeningaccelerator%) currentdevparams "
                  "dup /NumBands get exch /NumReadBitsBands get"),
              told);
  }
}

TEST_F(Accelerator, SpotFunctionsAreWithinALevel) {
  // A cell of 8 by 8 pixels: a level is 1/64 of a patch.
  for (const char* levels : {"", "/ValuesPerComponent 1024 "}) {
    for (int percent = 3; percent < 100; percent += 12) {
      const std::string program = "9 0 { dup mul exch dup mul add 1 exch sub } setscreen " +
                                  std::to_string(percent) + " 100 div setgray clippath fill";
      const Samples own = samples(print(kBits, program)),
                    board = samples(print(kBoard + levels, program));
      // Adds one for each position where the two differ. The second range must be at least as long
      // as the first.
      const int different = std::inner_product(own.begin(), own.end(), board.begin(), 0,
                                               std::plus(), std::not_equal_to());
      // The page of 96 by 64 pixels has 96 cells of 64, and a level is one pixel in each of them.
      EXPECT_LE(different, 96 * 64 / 64) << percent;
    }
  }
}

TEST_F(Accelerator, HoldsItsScreensUntilItIsFull) {
  add_board("tell");
  // Makes count screens beginning with number first, so that two calls can have some screens in
  // common.
  auto screens = [](int first, int count) {
    return "/n " + std::to_string(first) + " def " + std::to_string(count) + " { " + kNextScreen +
           "n 0 sethalftonephase .5 setgray 0 0 9 9 rectfill } repeat ";
  };
  // One screen more than the job makes is sent.
  EXPECT_EQ(told([&] { print(kBoard, screens(0, 200)); }), "softscreen: 201 screens sent\n");
  // Numbers 190 to 199 are still on the board from the page before, so only ten are new.
  EXPECT_EQ(told([&] { print(kBoard, screens(190, 20)); }), "softscreen: 10 screens sent\n");
  // With the 211 sent so far these no longer fit. The board is cleared and gets the whole page
  // anew, also the ten it had.
  EXPECT_EQ(told([&] { print(kBoard, screens(200, 100)); }), "softscreen: 101 screens sent\n");
  // Clearing can't help when one page alone has too many.
  EXPECT_EQ(error_of("<< " + kBoard + ">> setpagedevice " + screens(0, 300) + "showpage"),
            "limitcheck");
}

TEST_F(Accelerator, ABoardWithoutRoomIsClearedOnce) {
  // for leaves its counter on the stack, and 10 mul makes it the x of the square, so each screen
  // has a patch of its own.
  auto marks = [](int first, int count) {
    return "/n " + std::to_string(first) + " def 1 1 " + std::to_string(count) + " { " +
           kNextScreen + ".5 setgray 10 mul 0 9 9 rectfill } for ";
  };
  add_board("small");
  // Three screens fill the small board. The second page has three others, so it fits only after
  // clearing, and four on one page fail.
  for (int first : {0, 10}) {
    EXPECT_TRUE(samples(print(kBoard, marks(first, 3))) == samples(print(kBits, marks(first, 3))));
  }
  EXPECT_EQ(error_of("<< " + kBoard + ">> setpagedevice " + marks(0, 4) + "showpage"),
            "limitcheck");
}

TEST_F(Accelerator, GivesBytesWhenAskedForEightBits) {
  const std::string device = kCmyk + std::string("/InterleavingStyle 3 ");
  const Samples wanted = samples(print(device + kBits, kNextScreen + scene()));
  for (const char* moods : {"", "contone"}) {
    add_board(moods);
    for (const char* between : {"", "paintpart"}) {
      const auto page = print(device + kBoard + "/ScreenBitDepth 8", kNextScreen + scene(between));
      // The header tells of eight bits though the samples equal those of the one-bit page.
      EXPECT_EQ(description_of(page.at(0)).header.raster_depth, 8);
      EXPECT_TRUE(samples(page) == wanted) << moods << between;
    }
  }
}

TEST_F(Accelerator, ADeviceWithKeysOfTheirNamesLearnsOfDepthsAndScreens) {
  // The keys below map these names to the fields. Each text of 8 bytes takes two words, so
  // generation is word 4 and run_screen word 5.
  struct Told {
    ConfigText<8> color_bits, accel_bits;
    int32_t generation, run_screen;
  };
  static constexpr ConfigKey kKeys[] = {
      RIP_KEY(Told, color_bits, "/ColorBits"), RIP_KEY(Told, accel_bits, "/ScreenAccelBits"),
      RIP_KEY(Told, generation, "/ScreenGeneration"), RIP_KEY(Told, run_screen, "/RunScreen")};
  // 99 marks the fields that a page leaves untouched.
  static constexpr uint32_t kValues[] = {0, 0, 0, 0, 99, 99};
  static const OutputDevice kDevice = {"Setter", "Maker", "", kKeys, kValues};
  std::vector<uint32_t> told;
  host_services.find_output_device = [](std::string_view) { return &kDevice; };
  int32_t first_screen = -1;
  // The words are copied here, while the page is being handed over, because the header holds only
  // a pointer to them.
  host_services.page_buffer_complete = [&](int, const std::string&, const PageDescription& page,
                                           bool) {
    const uint32_t* values = page.header.device_parameters->data;
    told.assign(values, values + std::size(kValues));
    first_screen = page.header.rle_screens ? page.header.rle_screens->index : -1;
  };
  using Words = std::vector<uint32_t>;
  const std::string rgb = "/ProcessColorModel /DeviceRGB /InterleavingStyle 3 ";
  // Depths are one byte for each colorant: 0x01010101 is one bit on four plates, 0x0A0A0A ten bits
  // for three colorants. ~0u is -1, for a page of runs that has no screen.
  for (const auto& [request, words] :
       {std::pair(kBits + kPlates, Words{0x01010101, 0, 0, 0, 99, 99}),
        {rgb + kBoard + "/ValuesPerComponent 1024", {1, 0, 0x0A0A0A, 0, 99, 99}},
        {rgb + kLate, {0x080808, 0, 0, 0, 0, 0}},
        {"/RunLength true", {8, 0, 0, 0, 99, ~0u}}}) {
    print(request, "clippath fill");
    EXPECT_EQ(told, words) << request;
  }
  // Erasing with half gray needs a screen, and its index must be the one that the device was told.
  print("/RunLength true /EraseColor { .5 setgray }", kNextScreen + std::string("erasepage"));
  EXPECT_EQ(int32_t(told.at(5)), first_screen);
  EXPECT_GE(first_screen, 0);
}

// ---------------------------------------------------------------- waits

TEST_F(Accelerator, EveryWaitCanBeInterrupted) {
  // Made before interrupts are enabled, so it can't be disturbed.
  const Samples wanted = samples(print(kBits, kNextScreen + scene()));
  bool pressed = false;
  std::optional<AcceleratorClaim> output;
  const char* flags = "(%screeningaccelerator%) currentdevparams /InUseEarly get";
  const std::string device = "<< " + kBoard + ">> setpagedevice ";
  // Only a job that waits for ever is still there by then.
  int beats = 0;
  interrupts_enabled = true;
  // An interrupt comes again until it is cleared, and here is no server to do that.
  static operator_entry handler = {[] { return clear_interrupt(), op::stop(); },
                                   system_name(sys::stop)};
  define_operator("giveup", handler);
  run("errordict /interrupt /giveup load put");
  // Beats count only while pressed is set. The fifth one resets it and gives the interrupt, so it
  // comes once for each press.
  host_services.tick = [&](bool) {
    return pressed && ++beats % 5 == 0 && std::exchange(pressed, false) ? kTickleInterrupt
                                                                        : kTickleDone;
  };
  // The first two wait for a claim that output holds, the others for a call of the board that does
  // not come back.
  for (const std::string wait : {"device", "page", "212", "211", "214", "215"}) {
    add_board("stuck=" + wait);
    run("/before save def");
    // Only the wait called device is for setpagedevice itself, so there it must not have run yet.
    // Call 214 comes into play when a page is painted in parts.
    if (wait != "device") run(device + (wait == "214" ? "0 0 9 9 rectfill paintpart" : ""));
    if (wait == "device" || wait == "page") output.emplace(Screening::late).ask();
    pages.clear();
    pressed = true;
    EXPECT_FALSE(run_text(wait == "device" ? device : "showpage")) << wait;
    // Still being pressed would mean that the job ended by itself and not by the interrupt.
    EXPECT_FALSE(pressed) << wait;
    output.reset();
    EXPECT_TRUE(pages.empty());
    // restore fails while the stacks hold objects newer than the save, so they are emptied first.
    EXPECT_EQ(run("clear cleardictstack before restore"), "");
    EXPECT_EQ(run(flags), "false") << wait;
    setenv("SOFTSCREEN", "", 1);
    // There was no add_board() since, so the board that was interrupted has to screen this page.
    EXPECT_TRUE(samples(print(kBoard, kNextScreen + scene())) == wanted) << wait;
  }
}

TEST_F(Accelerator, WhoeverHasWaitedIsNext) {
  using enum AcceleratorClaim::Answer;
  // emplace() destroys the old claim, which frees the board, and then asks anew. It finds the
  // board busy because the other side asked before it, and gets its turn when that one lets go.
  for (const auto& [one, other] :
       {std::pair(Screening::early, Screening::late), {Screening::late, Screening::early}}) {
    std::optional<AcceleratorClaim> page, waiting;
    EXPECT_EQ(page.emplace(one).ask(), ours);
    EXPECT_EQ(waiting.emplace(other).ask(), busy);
    EXPECT_EQ(page.emplace(one).ask(), busy);
    EXPECT_EQ(waiting->ask(), ours);
    EXPECT_EQ(waiting.emplace(other).ask(), busy);
    EXPECT_EQ(page->ask(), ours);
  }
  AcceleratorClaim output(Screening::late);
  // A job that has the bits of the board open as a file holds it as well, until closefile.
  run("/f (%screeningaccelerator%bitmap-read) (r) file def");
  EXPECT_EQ(output.ask(), busy);
  run("f closefile");
  EXPECT_EQ(output.ask(), ours);
}

// ---------------------------------------------------------------- failures

TEST_F(Accelerator, CallsThatNoPageMakesFailAsErrorsOfTheDevice) {
  add_board("fail=204");
  const std::string query =
      "(%screeningaccelerator%query-ask.000001) (w) file dup (abcd) writestring closefile";
  device_entry* device = screening_device(Screening::early);
  // The failure strikes one call only: the first answer can't be read, the second gives its four
  // bytes. Closing succeeds after both.
  for (int32_t got : {-1, 4}) {
    EXPECT_EQ(run(query), "");
    uint8_t word[4] = {};
    const int32_t handle = device->type->open_file(device, "query-res.000001", kOpenRead);
    EXPECT_EQ(device->type->read_file(device, handle, word, 4), got);
    EXPECT_EQ(device->type->close_file(device, handle), 0);
  }

  // A band whose lines come once more, and a run that is given up.
  add_board("contone fail=213 fail=210");
  // A page brings the board into use before band runs are driven by hand.
  print(kBoard, "");
  const uint8_t line[32] = {};
  // Beginning band 0 again fails the first time and works the second. Each run goes out of scope
  // with its band unfinished, which is how it is given up.
  for (BandRun::Step again : {BandRun::Step::failed, BandRun::Step::done}) {
    BandRun band_run;
    ASSERT_TRUE(band_run.open({32, 8, 8, 1, 8, 1, 1}));
    EXPECT_EQ(band_run.begin_band(0), BandRun::Step::done);
    EXPECT_EQ(band_run.write_line(line), BandRun::Step::done);
    EXPECT_EQ(band_run.begin_band(0), again);
  }

  // The plug-in is closed when the second device lets go of it.
  add_board("fail=202");
  EXPECT_EQ(error_of("(%screeningmanager%) devdismount"), "");
  // The first device to go leaves the plug-in open for the other, so the failure to close shows up
  // only here.
  EXPECT_EQ(error_of("(%screeningaccelerator%) devdismount"), "ioerror");
  EXPECT_EQ(print(kBoard, scene()).size(), 1u);
}

// However far a page has come when the disk is full, nothing of it stays.
TEST_F(Accelerator, ADiskThatFillsAtAnyWriteLeavesNoPage) {
  // A function pointer takes only a lambda without captures, so the counter and the old function
  // are static.
  static int writes_left;
  static const auto write = os_device_type.write_file;
  os_device_type.write_file = [](device_entry* device, int32_t handle, const uint8_t* data,
                                 int32_t size) {
    // Writing 0 bytes stands for a full disk.
    return writes_left-- > 0 ? write(device, handle, data, size) : 0;
  };
  const std::string marks = std::string(kNextScreen) + ".5 setgray 0 0 9 9 rectfill ";
  for (const std::string& request : {kLate, kBoard, std::string("/RunLength true ")}) {
    const std::string job =
        "<< " + request + ">> setpagedevice " + marks + "paintpart " + marks + "showpage";
    std::string error = "ioerror";
    // One more write is allowed at each turn until the job gets through, so the disk fills once at
    // each write in the job. An error other than ioerror ends the loop and is caught after it.
    for (int room = 0; error == "ioerror"; ++room) {
      writes_left = room;
      pages.clear();
      error = error_of(job);
      EXPECT_EQ(pages.size(), size_t{error.empty()}) << request << room;
      // After a failure only these kinds of files may be there; screens whose name still ends in ~
      // may not.
      for (const std::string& name : error.empty() ? Names() : files("")) {
        EXPECT_TRUE(name.starts_with("Screenin/") || name.ends_with(".PGB") ||
                    (name.starts_with("RLE Screens/") && !name.ends_with("~")))
            << request << room << " " << name;
      }
    }
    EXPECT_EQ(error, "") << request;
    writes_left = INT32_MAX;
    const ScreenControl screens = screens_of(pages.at(0));
    EXPECT_TRUE(request != kLate || can_upload(screens));
    // Deletes the screens of the page that succeeded, so that the next request does not find them.
    delete_screen_control(screens);
  }
  // The device type is global, so other tests would go on counting writes.
  os_device_type.write_file = write;
}

TEST_F(Accelerator, AFailureEndsThePageAndFreesTheBoard) {
  const Samples wanted = samples(print(kBits, kNextScreen + scene()));
  for (int selector : {205, 206, 207, 208, 209, 211, 212, 214, 215}) {
    add_board("fail=" + std::to_string(selector));
    pages.clear();
    // Call 214 is reached only when the page is painted in parts.
    EXPECT_EQ(error_of("<< " + kBoard + ">> setpagedevice " +
                       scene(selector == 214 ? "paintpart" : "") + "showpage"),
              "ioerror")
        << selector;
    EXPECT_TRUE(pages.empty());
    EXPECT_EQ(run("(%screeningaccelerator%) currentdevparams /InUseEarly get"), "false");
    // The same board goes on without add_board(), so the failure must have left nothing claimed or
    // half done.
    EXPECT_TRUE(samples(print(kBoard, kNextScreen + scene())) == wanted) << selector;
  }
  // These two already fail while the device is being set up, so there setpagedevice reports them.
  for (const char* moods : {"fail=200", "fail=201"}) {
    add_board(moods);
    EXPECT_EQ(error_of("<< " + kBoard + ">> setpagedevice"), "configurationerror");
  }
}

TEST_F(Accelerator, IsRefusedForWhatItCannotScreen) {
  // In turn: runs instead of a raster, output not by lines, two values a component, inks lying
  // together, and a board of another name.
  for (const std::string& request :
       {kBoard + "/RunLength true", kBoard + "/RunLineOutput false", kBoard + kBits,
        kBoard + kCmyk + "/InterleavingStyle 2", std::string("/ScreeningAccelerator /other")}) {
    EXPECT_EQ(error_of("<< " + request + " >> setpagedevice"), "configurationerror") << request;
  }
  EXPECT_EQ(error_of("<< /ScreeningAccelerator 100 string >> setpagedevice"), "limitcheck");
}

TEST_F(Accelerator, RequestsComeInTheirOrder) {
  device_entry* device = screening_device(Screening::early);
  const device_type& type = *device->type;
  // Expects open_file() to fail and returns the number of the error that the device then reports.
  auto refusal = [&](const char* name, int32_t flags) {
    EXPECT_LT(type.open_file(device, name, flags), 0) << name;
    return int(type.last_error(device));
  };
  EXPECT_EQ(refusal("query-ask.00000a", kOpenRead), 1);
  EXPECT_EQ(refusal("query-ask.0a", kOpenWrite), 5);
  // A download is refused while no setup has been asked for.
  EXPECT_EQ(refusal("setup-dld.00000a", kOpenWrite), 2);
  EXPECT_EQ(refusal("bands", kOpenWrite), 5);
  uint8_t bytes[64] = {};
  int32_t handle = type.open_file(device, "setup-ask.00000a", kOpenWrite);
  // The setup request is still open here, so another request is refused.
  EXPECT_EQ(refusal("rlebnd-write", kOpenWrite), 3);
  EXPECT_EQ(type.write_file(device, handle, bytes, 4), 4);
  EXPECT_EQ(type.close_file(device, handle), 0);
  // The answer must be fetched under the number that the question had, here 00000a.
  EXPECT_EQ(refusal("setup-res.00000b", kOpenRead), 5);
  handle = type.open_file(device, "setup-res.00000a", kOpenRead);
  EXPECT_EQ(type.read_file(device, handle, bytes, 8), -1);
  EXPECT_EQ(type.close_file(device, handle), 0);
  handle = type.open_file(device, "setup-dld.00000a", kOpenWrite);
  EXPECT_EQ(type.write_file(device, handle, bytes, 64), -1);  // rows of no bytes
  EXPECT_EQ(type.close_file(device, handle), 0);
  EXPECT_EQ(refusal("query-ask.00000a", kOpenWrite), 2);
  EXPECT_EQ(type.start_param(device), 32);
  EXPECT_EQ(set(Screening::early, string_param("ColorBits", "abc")), ParamResult::wrong_type);
  device = screening_device(Screening::late);
  EXPECT_EQ(device->type->start_param(device), 18);
  // 256 is past the last number that an exchange can have.
  ScreenExchange beyond_its_table(device, 256);
  bool wanted = false;
  EXPECT_FALSE(beyond_its_table.open(wanted));
  EXPECT_EQ(int(beyond_its_table.error()), 5);
  EXPECT_FALSE(device_mount_own("second", screening_manager_type));
}

// ---------------------------------------------------------------- late

TEST_F(Accelerator, LatePagesShareTheirTilesUntilTheLastIsDeleted) {
  // Names of controls take the last four hexadecimal digits of the job: 0x12345 gives 2345, then
  // come four digits that count up.
  host_services.current_job_number = [] { return 0x12345; };
  const std::string program = kNextScreen + scene();
  const auto first =
      print(kLate + kCmyk + "/InterleavingStyle 3", kNextScreen + scene("paintpart"));
  const size_t count = tiles();
  // The count of pages starts over, yet the second control must not take the name of the first,
  // which is still there; it becomes 0002.
  page_device.pages_rendered = 0;
  const auto second =
      print(kLate + kCmyk + "/InterleavingStyle 3", kNextScreen + scene("paintpart"));
  // The second page has the same screens and adds no tiles.
  EXPECT_EQ(tiles(), count);
  EXPECT_TRUE(samples(first) ==
              samples(print(kCmyk + std::string("/InterleavingStyle 3"), program)));
  EXPECT_TRUE(files("RLE Screens").empty());

  const PageDescription one = description_of(first[0]), other = description_of(second[0]);
  EXPECT_STREQ(one.header.rle_screen_control, "23450001.01");
  EXPECT_STREQ(other.header.rle_screen_control, "23450002.01");
  delete_screen_control(ScreenControl::of(one.header));
  // The tiles are still needed by the other page and go only with its control.
  EXPECT_EQ(tiles(), count);
  EXPECT_EQ(set(Screening::late, integer_param("UploadGenNum", 1)), ParamResult::accepted);
  EXPECT_EQ(set(Screening::late, string_param("UploadControl", "23450002.01")),
            ParamResult::accepted);
  delete_screen_control(ScreenControl::of(other.header));
  EXPECT_TRUE(files("SCRDB").empty());
}

// As the output does while a write waits for disk space.
TEST_F(Accelerator, APageThatIsDeletedMeanwhileTakesNoTilesFromTheNext) {
  const std::string program = kNextScreen + scene();
  for (int turn = 0; turn < 4; ++turn) {
    const ScreenControl earlier = screens_of(print(kLate, program).at(0));
    int writes = 0;
    // Called in the middle of making the second page, which can share tiles with the first. Each
    // turn deletes the first page one write later.
    host_services.wait_for_disk_space = [&] {
      if (writes++ == turn) delete_screen_control(earlier);
      return true;
    };
    const ScreenControl later = screens_of(print(kLate, program).at(0));
    // The function refers to variables of this turn, so it is taken out before they end.
    host_services.wait_for_disk_space = {};
    EXPECT_TRUE(can_upload(later)) << turn;
    // The earlier control may be gone already, or still be there if the page made too few writes.
    for (const ScreenControl& control : {earlier, later}) delete_screen_control(control);
    EXPECT_EQ(files("SCRDB"), Names()) << turn;
  }
}

// At whatever write the operator brings it to the queue.
TEST_F(Accelerator, APageThatTurnsUpMeanwhileLeavesTheScreensOfTheNext) {
  int32_t generation = 10;
  host_services.wait_for_disk_space = [&] {
    raise_screen_generation({generation += 10, "page"});
    return true;
  };
  const ScreenControl made = screens_of(print(kLate, kNextScreen + scene()).at(0));
  host_services.wait_for_disk_space = {};
  // More than 20 means that at least two writes were interrupted this way.
  EXPECT_GT(generation, 20);
  EXPECT_TRUE(can_upload(made));
  delete_screen_control(made);
  EXPECT_EQ(files("SCRDB"), Names());
}

TEST_F(Accelerator, PagesThatTurnUpRaiseTheGenerationAndDropNone) {
  std::vector<ScreenControl> made;
  auto next_generation = [&] {
    return made.emplace_back(screens_of(print(kLate, scene()).at(0))).generation;
  };
  set(Screening::late, integer_param("RleScreenGenNum", 7));
  EXPECT_EQ(next_generation(), 7);
  // A new board moves on by one, from 7 to 8. Having met 20 it goes on with 21, but 5000000 has
  // more than the six digits of a generation and is ignored, so 22 follows. 999999 is the last and
  // stays.
  for (const auto& [turns_up, next] :
       {std::pair(2, 8), {20, 21}, {5000000, 22}, {999998, 999999}, {1, 999999}}) {
    add_board();
    raise_screen_generation({turns_up, "page"});
    EXPECT_EQ(next_generation(), next);
  }
  // Raising the generation must not have dropped the screens of earlier pages.
  for (const ScreenControl& control : made) EXPECT_TRUE(can_upload(control)) << control.generation;
}

TEST_F(Accelerator, WhatAJobToldTheManagerIsNoPartOfTheNextPage) {
  const ScreenControl first = screens_of(print(kLate + "/ValuesPerComponent 1024", "").at(0));
  const ScreenControl second = screens_of(print(kLate, kNextScreen + scene()).at(0));
  // Parameters and an exchange of its own are what a job can leave behind in the manager. The
  // third page must get its screens as if neither had been there.
  EXPECT_EQ(run("(%screeningmanager%) << /RleBits 10 /ScreenId 5 >> setdevparams"), "");
  ScreenExchange exchange(screening_device(Screening::late), 99);
  // The last five words are 0. 64 such chunks of 13 words make 3328 bytes.
  const uint32_t chunk[13] = {48, 0, 0, 1, 32, 1, 4, 4};
  bool wanted = false;
  ASSERT_TRUE(exchange.open(wanted));
  for (int i = 0; i < 64; ++i) {
    EXPECT_TRUE(exchange.write({reinterpret_cast<const uint8_t*>(chunk), sizeof chunk}));
  }
  EXPECT_TRUE(exchange.close());
  const ScreenControl third = screens_of(print(kLate, kNextScreen + scene()).at(0));
  for (const ScreenControl& control : {first, second, third}) {
    EXPECT_TRUE(can_upload(control));
    delete_screen_control(control);
  }
  EXPECT_EQ(files("SCRDB"), Names());
}

TEST_F(Accelerator, PagesForFlatsAreScreenedAtOnce) {
  // dup keeps the name of the device for setdevparams, and pop drops the answer of devmount.
  run("(%mediaredirect%) dup devmount pop << /DeviceType 30 /IODevice (os) >> setdevparams");
  EXPECT_EQ(run("<< " + kLate + "/MediaSaving true >> setpagedevice"), "");
  // Late screening was asked for, but saving media turns it into early screening.
  EXPECT_EQ(page_runs.screening, Screening::early);
}

TEST_F(Accelerator, ALatePageThatFailsLeavesNoScreens) {
  // A directory that is not empty stands where the page is to be written, so the page fails when
  // its screens may already be in the database.
  std::filesystem::create_directories(path("00000001.RIP/in the way"));
  EXPECT_NE(error_of("<< " + kLate + ">> setpagedevice " + scene() + "showpage"), "");
  EXPECT_TRUE(files("SCRDB").empty());
}

TEST_F(Accelerator, TheDatabaseKeepsGenerationsAndRefusesDamagedTiles) {
  // Generation 7 is the highest with a finished control. 9 has only a tile, and the control of 2
  // ends in ~, so the next page gets 7 + 1 = 8.
  for (const char* name : {"G-000003/CONTROL/a", "G-000007/CONTROL/a", "G-000007/SCR-8/0.0",
                           "G-000009/SCR-8/0.0", "G-000002/SCR-8/0.0", "G-000002/CONTROL/a~"}) {
    std::filesystem::create_directories(std::filesystem::path(path("SCRDB/") + name).parent_path());
    folder().write(std::string("SCRDB/") + name, "");
  }
  const PageDescription page = description_of(print(kLate, "")[0]);
  EXPECT_EQ(page.header.rle_screen_gen_num, 8);
  const std::string tile = files("SCRDB").back(), good = folder().read(tile);
  EXPECT_TRUE(tile.starts_with("SCRDB/G-000008/SCR-8/00000000.")) << tile;
  set(Screening::late, integer_param("UploadGenNum", 8));
  device_entry* manager = screening_device(Screening::late);
  // One byte too many and one byte changed at the same length are told apart by their errors.
  for (const auto& [bytes, error] :
       {std::pair(good + "x", 2), {good.substr(0, 276) + "?" + good.substr(277), 4}}) {
    folder().write(tile, bytes);
    EXPECT_EQ(set(Screening::late, string_param("UploadControl", page.header.rle_screen_control)),
              ParamResult::failed);
    EXPECT_EQ(int(manager->type->last_error(manager)), error);
  }
  set(Screening::late, string_param("RleScreenControl", "../../../x"));
  // The steps upwards in the name must not lead out of this folder.
  EXPECT_EQ(files("SCRDB/G-000008/CONTROL").size(), 2u);
  set(Screening::late, integer_param("RleScreenGenNum", 5));
  // Going back to 5 drops the generations above it, 7 and 8, and leaves 3 alone.
  EXPECT_EQ(files("SCRDB"), std::vector<std::string>{"SCRDB/G-000003/CONTROL/a"});
}

}  // namespace
}  // namespace rip
