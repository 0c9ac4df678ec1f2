// Pages through a screening board, at once or by way of the screen database.
#include "core/pagedev/runs/accelerator.h"

#include <cstring>
#include <numeric>

#include "core/devices/device_stubs.h"
#include "core/pagedev/buffers/page_buffer.h"
#include "tests/runs/fixture.h"

namespace rip {
namespace {

const std::string kBoard = "/ScreeningAccelerator (softscreen) ",
                  kLate = kBoard + "/ScreeningLate true ";
const std::string kBits = "/ValuesPerComponent 2 ", kFine = "/HWResolution [150 150] ";

class Accelerator : public RunSession {
 protected:
  Accelerator() { add_board(); }

  // What softscreen says meanwhile.
  template <typename Work>
  static std::string told(Work&& work) {
    testing::internal::CaptureStdout();
    work();
    return testing::internal::GetCapturedStdout();
  }
  static ParamResult set(Screening which, const device_param& param) {
    device_entry* device = screening_device(which);
    return device->type->set_param(device, &param);
  }
  PageDescription description_of(const std::string& name) {
    PageBuffer file;
    EXPECT_EQ(file.open(device_list, name, kOpenRead), DeviceError::none);
    return file.page();
  }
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
    const Samples wanted = samples(print(device + kFine + kBits, program));
    for (const char* moods : {"", "refuse cache"}) {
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
    const std::string program =
        "[/Cyan /Magenta /Black /Cyan] { << /Separation 3 -1 roll >> setsystemparams " +
        (kNextScreen + marks) + " showpage } forall";
    const Samples wanted = samples(print(device + kBits, program));
    ASSERT_FALSE(wanted.empty());
    EXPECT_TRUE(samples(print(device + kBoard, program)) == wanted) << marks;
  }
}

TEST_F(Accelerator, AJobCannotKeepTheBoardFromTheNext) {
  run("(%screeningaccelerator%) << /InUseEarly true /InUseLate true >> setdevparams");
  const char* flags =
      "(%screeningaccelerator%) currentdevparams dup /InUseEarly get exch /InUseLate get";
  clear_unheld_accelerator_claims();
  EXPECT_EQ(run(flags), "false false");
  AcceleratorClaim output(Screening::late);
  ASSERT_EQ(output.ask(), AcceleratorClaim::Answer::ours);
  clear_unheld_accelerator_claims();
  EXPECT_EQ(run(flags), "false true");
}

TEST_F(Accelerator, TakesPagesInPartsAndLinesInPiecesHoweverSlowItIs) {
  const std::string busy =
      "1 1 1500 { dup 200 mod 255 div setgray 7 mul 95 mod 20 1 2 rectfill } for ";
  const Samples wanted = samples(print(kBits, kNextScreen + scene() + busy));
  boot_settings.band_memory = 12 << 10;
  for (const char* moods : {"slow refuse", "contone", "contone slow"}) {
    add_board(moods);
    const auto copies =
        print(kBoard, kNextScreen + scene("paintpart") + busy + "2 renderbands erasepage");
    ASSERT_EQ(copies.size(), 3u);
    for (const std::string& copy : {copies[0], copies[1]})
      EXPECT_TRUE(samples({copy}) == wanted) << moods;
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
      const int different = std::inner_product(own.begin(), own.end(), board.begin(), 0,
                                               std::plus(), std::not_equal_to());
      EXPECT_LE(different, 96 * 64 / 64) << percent;
    }
  }
}

TEST_F(Accelerator, HoldsItsScreensUntilItIsFull) {
  add_board("tell");
  auto screens = [](int first, int count) {
    return "/n " + std::to_string(first) + " def " + std::to_string(count) + " { " + kNextScreen +
           "n 0 sethalftonephase .5 setgray 0 0 9 9 rectfill } repeat ";
  };
  EXPECT_EQ(told([&] { print(kBoard, screens(0, 200)); }), "softscreen: 201 screens sent\n");
  EXPECT_EQ(told([&] { print(kBoard, screens(190, 20)); }), "softscreen: 10 screens sent\n");
  EXPECT_EQ(told([&] { print(kBoard, screens(200, 100)); }), "softscreen: 101 screens sent\n");
  EXPECT_EQ(error_of("<< " + kBoard + ">> setpagedevice " + screens(0, 300) + "showpage"),
            "limitcheck");
}

TEST_F(Accelerator, AFailureEndsThePageAndFreesTheBoard) {
  const Samples wanted = samples(print(kBits, kNextScreen + scene()));
  for (int selector : {205, 206, 207, 208, 209, 211, 212, 214, 215}) {
    add_board("fail=" + std::to_string(selector));
    pages.clear();
    EXPECT_EQ(error_of("<< " + kBoard + ">> setpagedevice " +
                       scene(selector == 214 ? "paintpart" : "") + "showpage"),
              "ioerror")
        << selector;
    EXPECT_TRUE(pages.empty());
    EXPECT_EQ(run("(%screeningaccelerator%) currentdevparams /InUseEarly get"), "false");
    EXPECT_TRUE(samples(print(kBoard, kNextScreen + scene())) == wanted) << selector;
  }
  for (const char* moods : {"fail=200", "fail=201"}) {
    add_board(moods);
    EXPECT_EQ(error_of("<< " + kBoard + ">> setpagedevice"), "configurationerror");
  }
}

TEST_F(Accelerator, IsRefusedForWhatItCannotScreen) {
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
  auto refusal = [&](const char* name, int32_t flags) {
    EXPECT_LT(type.open_file(device, name, flags), 0) << name;
    return int(type.last_error(device));
  };
  EXPECT_EQ(refusal("query-ask.00000a", kOpenRead), 1);
  EXPECT_EQ(refusal("query-ask.0a", kOpenWrite), 5);
  EXPECT_EQ(refusal("setup-dld.00000a", kOpenWrite), 2);
  EXPECT_EQ(refusal("bands", kOpenWrite), 5);
  uint8_t bytes[64] = {};
  int32_t handle = type.open_file(device, "setup-ask.00000a", kOpenWrite);
  EXPECT_EQ(refusal("rlebnd-write", kOpenWrite), 3);
  EXPECT_EQ(type.write_file(device, handle, bytes, 4), 4);
  EXPECT_EQ(type.close_file(device, handle), 0);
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
  EXPECT_FALSE(device_mount_own("second", screening_manager_type));
}

// ---------------------------------------------------------------- late

TEST_F(Accelerator, LatePagesShareTheirTilesUntilTheLastIsDeleted) {
  host_services.current_job_number = [] { return 0x12345; };
  const std::string program = kNextScreen + scene();
  const auto first =
      print(kLate + kCmyk + "/InterleavingStyle 3", kNextScreen + scene("paintpart"));
  const size_t count = tiles();
  page_device.pages_rendered = 0;
  const auto second =
      print(kLate + kCmyk + "/InterleavingStyle 3", kNextScreen + scene("paintpart"));
  EXPECT_EQ(tiles(), count);
  EXPECT_TRUE(samples(first) ==
              samples(print(kCmyk + std::string("/InterleavingStyle 3"), program)));
  EXPECT_TRUE(files("RLE Screens").empty());

  const PageDescription one = description_of(first[0]), other = description_of(second[0]);
  EXPECT_STREQ(one.header.rle_screen_control, "23450001.01");
  EXPECT_STREQ(other.header.rle_screen_control, "23450002.01");
  delete_screen_control(one.header.rle_screen_gen_num, one.header.rle_screen_control);
  EXPECT_EQ(tiles(), count);
  EXPECT_EQ(set(Screening::late, integer_param("UploadGenNum", 1)), ParamResult::accepted);
  EXPECT_EQ(set(Screening::late, string_param("UploadControl", "23450002.01")),
            ParamResult::accepted);
  delete_screen_control(1, other.header.rle_screen_control);
  EXPECT_TRUE(files("SCRDB").empty());
}

TEST_F(Accelerator, ALatePageThatFailsLeavesNoScreens) {
  std::filesystem::create_directories(path("00000001.RIP/in the way"));
  EXPECT_NE(error_of("<< " + kLate + ">> setpagedevice " + scene() + "showpage"), "");
  EXPECT_TRUE(files("SCRDB").empty());
}

TEST_F(Accelerator, TheDatabaseKeepsGenerationsAndRefusesDamagedTiles) {
  for (const char* name :
       {"G-000003/CONTROL/a", "G-000007/CONTROL/a", "G-000007/SCR-8/0.0", "G-000009/SCR-8/0.0"}) {
    std::filesystem::create_directories(std::filesystem::path(path("SCRDB/") + name).parent_path());
    folder().write(std::string("SCRDB/") + name, "");
  }
  const PageDescription page = description_of(print(kLate, "")[0]);
  EXPECT_EQ(page.header.rle_screen_gen_num, 8);
  const std::string tile = files("SCRDB").back(), good = folder().read(tile);
  EXPECT_TRUE(tile.starts_with("SCRDB/G-000008/SCR-8/00000000.")) << tile;
  set(Screening::late, integer_param("UploadGenNum", 8));
  device_entry* manager = screening_device(Screening::late);
  for (const auto& [bytes, error] :
       {std::pair(good + "x", 2), {good.substr(0, 276) + "?" + good.substr(277), 4}}) {
    folder().write(tile, bytes);
    EXPECT_EQ(set(Screening::late, string_param("UploadControl", page.header.rle_screen_control)),
              ParamResult::failed);
    EXPECT_EQ(int(manager->type->last_error(manager)), error);
  }
  set(Screening::late, string_param("RleScreenControl", "../../../x"));
  EXPECT_EQ(files("SCRDB/G-000008/CONTROL").size(), 2u);
  set(Screening::late, integer_param("RleScreenGenNum", 5));
  EXPECT_EQ(files("SCRDB"), std::vector<std::string>{"SCRDB/G-000003/CONTROL/a"});
}

}  // namespace
}  // namespace rip
