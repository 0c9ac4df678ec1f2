// Pages of run lines on their way to devices: as lines, as rasters, and through a screening board.
#include <gtest/gtest.h>

#include <span>

#include "tests/server/server.h"

namespace rip {
namespace {

constexpr const char* kModes[] = {"Multiple", "Single (if required)", "Single"};
constexpr const char* kScreen =
    "/t 63 string def 0 1 62 { t exch dup 37 mul 255 mod 1 add put } for "
    "<< /HalftoneType 3 /Width 9 /Height 7 /Thresholds t >> sethalftone ";
constexpr const char* kTints =
    "0 1 99 { dup 99 div dup 1 exch sub .5 setrgbcolor dup 10 mod 7 mul exch 10 idiv 9 mul 6 8 "
    "rectfill } "
    "for showpage ";

void use_mode(Server& server, const std::string& mode) {
  server.set("ConfigureRIP", "/BandSize 64 /PageBuffering (" + mode + ")");
}

// Of the job's first file.
std::string pixels_of(const Server& server) {
  constexpr size_t kMost = 1 << 20;
  const std::string tiff = server.dv / ("Output/Proof/" + server.files("Output").at(0));
  std::string pixels(kMost, 0);
  FILE* pipe = popen(("tifftopnm -quiet '" + tiff + "' 2>/dev/null").c_str(), "r");
  pixels.resize(std::fread(pixels.data(), 1, kMost, pipe));
  pclose(pipe);
  EXPECT_GT(pixels.size(), 1000u);
  return pixels;
}

// A page setup of that style, with what `change` does to it.
template <typename Change>
std::string printed(int style, const std::string& job, Change&& change) {
  Server server;
  server.set(Server::kProof, "/HWResolution [300 300] /CSSID " + std::to_string(style));
  change(server);
  server.drop("job", job);
  const std::string said = server.run();
  EXPECT_EQ(count_of(said, "Error"), 0) << said;
  EXPECT_TRUE(server.files("SCRDB").empty());
  return pixels_of(server);
}

void accelerate(Server& server, bool late) {
  server.add_plugin("softscreen", "Screenin");
  server.set(Server::kProof,
             std::string("/AccelerationEnabled true /Device (softscreen) /ScreenOnOutput ") +
                 (late ? "true" : "false"));
}

TEST(RunPages, ADeviceThatTakesThemGetsLinesAndScreens) {
  for (const char* mode : kModes) {
    for (bool trims : {false, true}) {
      Server server;
      server.add_plugin("lines_plugin", "Devices/Lines");
      server.set(Server::kProof,
                 std::string("/PageBufferType (Lines) /HWResolution [100 100] /CurrentCassette 1 "
                             "/PageSize [1 12] /TrimPage ") +
                     (trims ? "true" : "false"));
      use_mode(server, mode);
      server.drop("a", kScreen + std::string("55 255 div setgray .1 .1 7 7 rectfill showpage"));
      const std::string said = lines_after(server.run(), "lines: 1. a ");
      const int lines = std::atoi(said.c_str());
      EXPECT_EQ(lines < 100, trims) << mode << server.said();
      EXPECT_EQ(said, std::to_string(trims ? lines : 1200) + " lines, ink 20000 from " +
                          std::to_string(lines - 10) + ", cell 63")
          << mode;
    }
  }
}

TEST(RunPages, AnyOtherGetsARaster) {
  const std::string wanted = printed(3, kTints, [](Server&) {});
  for (const char* mode : {"Multiple", "Single (if required)"}) {
    EXPECT_TRUE(printed(3, "<< /RunLength true >> setpagedevice " + std::string(kTints),
                        [&](Server& server) { use_mode(server, mode); }) == wanted)
        << mode;
  }
}

TEST(RunPages, ABoardMakesTheSameFileEarlyOrLate) {
  const std::string job = std::string(kScreen) + kTints;
  const std::string wanted = printed(1, job, [](Server&) {});
  for (const char* moods : {"", "contone refuse"}) {
    setenv("SOFTSCREEN", moods, 1);
    for (const char* mode : std::span(kModes).subspan(*moods ? 2 : 0)) {
      for (bool late : {false, true}) {
        auto change = [&](Server& server) { use_mode(server, mode), accelerate(server, late); };
        EXPECT_TRUE(printed(1, job, change) == wanted) << mode << late << moods;
      }
    }
  }
  unsetenv("SOFTSCREEN");
}

TEST(RunPages, ALatePageThatTheBoardFailsIsScreenedAfterARestart) {
  const std::string job = std::string(kScreen) + kTints;
  Server server;
  server.set(Server::kProof, "/HWResolution [300 300] /CSSID 1");
  accelerate(server, true);
  server.drop("job", job);
  setenv("SOFTSCREEN", "fail=208 fail=211", 1);
  const std::string said = server.run();
  unsetenv("SOFTSCREEN");
  EXPECT_EQ(count_of(said, "%%[Error: Screening Accelerator failed to open (output)]%%"), 1)
      << said;
  EXPECT_EQ(count_of(said, "it is held."), 1) << said;
  EXPECT_FALSE(server.files("SCRDB").empty());
  server.run();
  EXPECT_TRUE(pixels_of(server) == printed(1, job, [](Server&) {}));
  EXPECT_TRUE(server.files("SCRDB").empty());
}

// The first job holds the board until the output has said that it waits, and ends without a word.
TEST(RunPages, TheOutputWaitsItsTurn) {
  Server server;
  server.set(Server::kProof, "/HWResolution [300 300] /CSSID 1");
  accelerate(server, true);
  server.drop("a",
              "(%screeningaccelerator%) << /InUseEarly true >> setdevparams showpage "
              "{ (%os%go) status { exit } if } loop");
  server.start();
  server.wait_for("%%[Warning: Waiting for Screening Accelerator to be free (output)]%%");
  server.dv.write("go", "");
  server.drop("b", "<< /ScreeningLate false >> setpagedevice showpage");
  server.wait_for_all();
  EXPECT_EQ(server.stop(), 0);
  EXPECT_EQ(count_of(server.said(), "Screening Accelerator is now free (output)"), 1);
  EXPECT_EQ(server.files("Output").size(), 2u) << server.said();
}

TEST(RunPages, WaitsForTheBoardEndWithTheJob) {
  Server server;
  accelerate(server, false);
  server.set(Server::kProof, "/CSSID 1");
  const std::string board = "(%screeningaccelerator%) << /InUseLate ",
                    soon = "<< /JobTimeout 1 >> setuserparams ";
  server.drop("a", board + "true >> setdevparams { " + soon + "showpage } stopped " + board +
                       "false >> setdevparams { (given up) = } if");
  server.drop("b", soon + "showpage");
  server.drop("c", "<< /ScreeningAccelerator null /ScreeningLate null >> setpagedevice showpage");
  setenv("SOFTSCREEN", "stuck", 1);
  const std::string said = server.run();
  unsetenv("SOFTSCREEN");
  EXPECT_EQ(count_of(said, "Waiting for Screening Accelerator to be free (interpreter)"), 1)
      << said;
  EXPECT_GE(count_of(said, "Error: timeout"), 1) << said;
  EXPECT_EQ(server.files("Output").size(), 1u) << said;
}

}  // namespace
}  // namespace rip
