// Pages of run lines on their way to devices: as lines, as rasters, and through a screening board.
#include <gtest/gtest.h>

#include <span>

#include "tests/server/server.h"

namespace rip {
namespace {

// Prints jobs on test servers and compares the pixels that come out with those of a plain run,
// while the buffering of pages, the kind of page buffer and a screening plug-in vary. printed()
// gives the usual reference: it starts a server of its own, runs one job and returns the pixels.
// accelerate() puts the plug-in into the page setup, and the variable SOFTSCREEN directs its
// behaviour. That variable has to be set before the server starts and cleared again, or a later
// reference run would inherit it. The files in SCRDB show whether screens are still kept for pages
// that wait.
constexpr const char* kModes[] = {"Multiple", "Single (if required)", "Single"};
// The threshold of cell i is i * 37 mod 255 + 1, so cell 7 gets 259 mod 255 + 1 = 5. As 37 and 255
// share no factor, the 9 * 7 = 63 thresholds all differ, and a screen that is lost or shifted
// changes the pixels.
constexpr const char* kScreen =
    "/t 63 string def 0 1 62 { t exch dup 37 mul 255 mod 1 add put } for "
    "<< /HalftoneType 3 /Width 9 /Height 7 /Thresholds t >> sethalftone ";
// Patch i stands in column i mod 10 and row i idiv 10: patch 23 lies at 21 18. Its red rises as i
// / 99 while its green falls, so the hundred patches go through the screen at a hundred different
// levels.
constexpr const char* kTints =
    "0 1 99 { dup 99 div dup 1 exch sub .5 setrgbcolor dup 10 mod 7 mul exch 10 idiv 9 mul 6 8 "
    "rectfill } "
    "for showpage ";

// The mode becomes a PostScript string, in which "Single (if required)" needs no escapes because
// its own parentheses are balanced.
void use_mode(Server& server, const std::string& mode) {
  server.set("ConfigureRIP", "/BandSize 64 /PageBuffering (" + mode + ")");
}

// Of the job's first file.
std::string pixels_of(const Server& server) {
  // A picture has to fit into 1,048,576 bytes for the comparison to cover it whole.
  constexpr size_t kMost = 1 << 20;
  // at() throws if the job has made no file, so the test fails here and not on some odd path.
  const std::string tiff = server.dv / ("Output/Proof/" + server.files("Output").at(0));
  std::string pixels(kMost, 0);
  // The quotes keep a file name with blanks in one piece for the shell. Messages are dropped, so a
  // failed conversion shows itself by too few bytes.
  FILE* pipe = popen(("tifftopnm -quiet '" + tiff + "' 2>/dev/null").c_str(), "r");
  pixels.resize(std::fread(pixels.data(), 1, kMost, pipe));
  pclose(pipe);
  // Two empty results would be equal, so without this a comparison could succeed with no picture
  // at all.
  EXPECT_GT(pixels.size(), 1000u);
  return pixels;
}

// A page setup of that style, with what `change` does to it.
template <typename Change>
std::string printed(int style, const std::string& job, Change&& change) {
  Server server;
  server.set(Server::kProof, "/HWResolution [300 300] /CSSID " + std::to_string(style));
  // Comes after the common settings and before the job, so that what it sets is in force when the
  // job is read.
  change(server);
  server.drop("job", job);
  const std::string said = server.run();
  EXPECT_EQ(count_of(said, "Error"), 0) << said;
  // Once the page is out, nothing may be left of its screens.
  EXPECT_TRUE(server.files("SCRDB").empty());
  return pixels_of(server);
}

// With late the board works when the page is output, otherwise while the job is interpreted. The
// messages of the server call these two users "output" and "interpreter".
void accelerate(Server& server, bool late) {
  server.add_plugin("softscreen", "Screenin");
  server.set(Server::kProof,
             std::string("/AccelerationEnabled true /Device (softscreen) /ScreenOnOutput ") +
                 (late ? "true" : "false"));
}

// The board never gives the first of them back.
void stop_with_pages_left(Server& server) {
  setenv("SOFTSCREEN", "stuck=215", 1);
  server.start();
  // The running server keeps what it was started with, while the next start finds a board that
  // works.
  unsetenv("SOFTSCREEN");
  // An empty Spool means that the jobs have been read to their end. Their pages still wait for the
  // board, so the stop falls between the two.
  server.wait_until([&] { return server.files("Spool").empty(); });
  EXPECT_EQ(server.stop(), 0);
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
      // At 100 dots per inch the square reaches from 0.14 to 9.86 dots, so it touches ten dots
      // each way. Gray 55 of 255 leaves 200 of ink, and 10 * 10 * 200 makes the 20000 expected
      // below.
      server.drop("a", kScreen + std::string("55 255 div setgray .1 .1 7 7 rectfill showpage"));
      const std::string said = lines_after(server.run(), "lines: 1. a ");
      const int lines = std::atoi(said.c_str());
      // The page is 12 inches high, 1200 lines. Trimmed, fewer than 100 may remain.
      EXPECT_EQ(lines < 100, trims) << mode << server.said();
      // The ink begins ten lines before the end in both cases, so trimming takes lines from the
      // top alone. The cell of 63 is the 9 by 7 of the screen, which the device must get along
      // with the lines.
      EXPECT_EQ(said, std::to_string(trims ? lines : 1200) + " lines, ink 20000 from " +
                          std::to_string(lines - 10) + ", cell 63")
          << mode;
    }
  }
}

TEST(RunPages, AnyOtherGetsARaster) {
  const std::string wanted = printed(3, kTints, [](Server&) {});
  for (const char* mode : {"Multiple", "Single (if required)"}) {
    // Compared with == inside EXPECT_TRUE, since EXPECT_EQ would write both pictures into the log.
    EXPECT_TRUE(printed(3, "<< /RunLength true >> setpagedevice " + std::string(kTints),
                        [&](Server& server) { use_mode(server, mode); }) == wanted)
        << mode;
  }
}

TEST(RunPages, NoJobTakesTheNameOfTheDeviceForScreens) {
  Server server;
  // Mounts a device of the very name under which run pages would look for their screens. The page
  // of the next job has to come out nevertheless; this job shows none, hence the one file.
  server.drop("a", "(%screeninfo%) dup devmount pop << /DeviceType 0 >> setdevparams");
  server.drop("b", "<< /RunLength true >> setpagedevice showpage");
  server.run();
  EXPECT_EQ(server.files("Output").size(), 1u) << server.said();
}

TEST(RunPages, ABoardMakesTheSameFileEarlyOrLate) {
  const std::string job = std::string(kScreen) + kTints;
  // Made before SOFTSCREEN is set, so the reference does not depend on it.
  const std::string wanted = printed(1, job, [](Server&) {});
  for (const char* moods : {"", "contone refuse"}) {
    setenv("SOFTSCREEN", moods, 1);
    // With "contone refuse" the first two modes are skipped, which leaves "Single".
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
  // Both failures strike the same page, yet a single error is expected for it.
  setenv("SOFTSCREEN", "fail=208 fail=211", 1);
  const std::string said = server.run();
  unsetenv("SOFTSCREEN");
  EXPECT_EQ(count_of(said, "%%[Error: Screening Accelerator failed to open (output)]%%"), 1)
      << said;
  EXPECT_EQ(count_of(said, "it is held."), 1) << said;
  // The held page can't be screened later without these, so they have to outlive the server.
  EXPECT_FALSE(server.files("SCRDB").empty());
  // No new job is dropped: what comes out now is the page that the first run has held, this time
  // with a board that works.
  server.run();
  EXPECT_TRUE(pixels_of(server) == printed(1, job, [](Server&) {}));
  EXPECT_TRUE(server.files("SCRDB").empty());
}

TEST(RunPages, WhereverTheBoardFailsThePageIsKeptForAnotherTry) {
  const std::string job = std::string(kScreen) + kTints;
  const std::string wanted = printed(1, job, [](Server&) {});
  Server server;
  server.set(Server::kProof, "/HWResolution [300 300] /CSSID 1");
  accelerate(server, true);
  for (int selector : {205, 206, 207, 208, 209, 211, 212, 215}) {
    server.drop("job", job);
    // The failures of 202 and 210 stay the same in each round, and the selector of the round is
    // added to them.
    setenv("SOFTSCREEN", ("fail=202 fail=210 fail=" + std::to_string(selector)).c_str(), 1);
    const std::string said = server.run();
    unsetenv("SOFTSCREEN");
    EXPECT_EQ(count_of(said, "%%[Error: Screening Accelerator failed "), 1) << said;
    // Some failures are overcome within the same run. Where the page is held instead, a second
    // start must print it.
    if (count_of(said, "it is held.") > 0) server.run();
    ASSERT_EQ(server.files("Output").size(), 1u) << said;
    EXPECT_TRUE(pixels_of(server) == wanted) << selector;
    // pixels_of() takes the first file it finds, so the page of this round must not be there in
    // the next.
    fs::remove_all(server.dv / "Output");
  }
}

TEST(RunPages, AJobWithTheBoardDoesNotWaitForTheOutputToFreeTheDisk) {
  Server server;
  server.set(Server::kProof, "/CSSID 1");
  server.set("ConfigureRIP", "/DiskFree 2000000000");
  accelerate(server, true);
  // The job keeps the board and then loops until the file go exists. The output waits for the
  // board, and the board waits for the job; if the job waited for the output to free the disk,
  // none of them could go on.
  server.drop("a",
              "(%screeningaccelerator%) << /InUseEarly true >> setdevparams showpage "
              "{ (%os%go) status { exit } if } loop showpage");
  server.start();
  server.wait_for("to be free (output)");
  server.wait_for("Free disk space gone below");
  // Written after both messages, which proves that the two waits did overlap.
  server.dv.write("go", "");
  server.wait_for_all();
  EXPECT_EQ(server.files("Output").size(), 2u);
}

TEST(RunPages, LatePagesKeepTheirScreensWhereverTheyAre) {
  const std::string job = std::string(kScreen) + kTints;
  const std::string wanted = printed(1, job, [](Server&) {});
  Server server;
  server.set(Server::kProof, "/HWResolution [300 300] /CSSID 1");
  accelerate(server, true);
  auto expect_outputs = [&](size_t count) {
    const std::string said = server.run();
    EXPECT_EQ(count_of(said, "Error"), 0) << said;
    // ASSERT leaves just this lambda. The test itself goes on with its next step.
    ASSERT_EQ(server.files("Output").size(), count) << said;
    for (; count > 0; --count) {
      EXPECT_TRUE(pixels_of(server) == wanted);
      // Removing the file brings the next one to the front for the following pass.
      fs::remove(server.dv / ("Output/Proof/" + server.files("Output")[0]));
    }
  };
  server.drop("a",
              "(%aside%) dup devmount pop << /DeviceType 0 /Enable true /SearchOrder -1 "
              "/Prefix (Aside/) >> setdevparams (%redirect%) dup devmount pop << /DeviceType 30 "
              "/Enable true /IODevice (aside) >> setdevparams (%pagebuffer%) "
              "<< /RasterRedirectRDWR (redirect) /OutputRedirect true >> setdevparams " +
                  job);
  // The page has gone to the folder Aside, so nothing is output yet.
  expect_outputs(0);
  const std::string redirected = server.dv.read("Aside/" + server.files("Aside").at(0));

  // It is printed at a start, and once more by a job, with other pages made in between.
  server.drop("b", job);
  expect_outputs(1);
  server.dv.write("PageBuffers/00000100.PGB", redirected);
  expect_outputs(1);
  server.dv.write("copy", redirected);
  // The loop writes each piece before it looks whether it was the last, so the short one at the
  // end is not lost. The copy is closed before it is queued, as it has to be complete by then.
  server.drop(
      "c",
      "(%os%copy) (r) file (%pagefiles%00000200.PGB) (w) file "
      "{ 1 index 9999 string readstring 2 index 3 -1 roll writestring not { exit } if } loop "
      "closefile (%pagefiles%) << /AddPGBToQueue (00000200.PGB) >> setdevparams " +
          job);
  expect_outputs(2);

  // One that waits in a folder that is not in use for a while, and is then copied there.
  server.drop("d", job);
  stop_with_pages_left(server);
  const std::string held =
      server.dv.read("PageBuffers/" + server.files("PageBuffers", ".PGB").at(0));
  fs::remove(server.dv / ("PageBuffers/" + server.files("PageBuffers", ".PGB")[0]));
  // Runs while the page of d is out of the folder. Its screens have to survive that, or the two
  // copies made below could not be screened.
  server.drop("e", job);
  expect_outputs(1);
  for (const char* name : {"00000300.PGB", "00000301.PGB"}) {
    server.dv.write(std::string("PageBuffers/") + name, held);
  }
  expect_outputs(2);
  // Equal counts mean that no file in SCRDB lies outside G-000001.
  EXPECT_EQ(server.files("SCRDB/G-000001").size(), server.files("SCRDB").size());
}

TEST(RunPages, ARunThatEndsInTheMiddleOfLatePagesLosesNoneAndLeavesNoScreens) {
  const std::string job = std::string(kScreen) + kTints;
  Server server;
  server.set(Server::kProof, "/HWResolution [300 300] /CSSID 1");
  accelerate(server, true);
  // One page from job and three from the added tints, so four are left waiting.
  server.drop("a", job + kTints + kTints + kTints);
  stop_with_pages_left(server);
  std::vector<fs::path> pages, controls;
  for (const std::string& name : server.files("PageBuffers", ".PGB")) {
    pages.push_back(server.dv / ("PageBuffers/" + name));
  }
  for (const auto& one : fs::directory_iterator(server.dv / "SCRDB/G-000001/CONTROL")) {
    controls.push_back(one.path());
  }
  // A directory is listed in no fixed order, and controls[i] has to belong to pages[i].
  std::ranges::sort(controls);
  ASSERT_TRUE(pages.size() == 4 && controls.size() == 4);
  // As if the first had been about to be deleted, the second just deleted, the third still been
  // painted, and the fourth been about to be begun.
  for (size_t page : {0, 1, 3}) fs::rename(controls[page], controls[page].string() + "=7E");
  for (size_t page : {1, 3}) fs::remove(pages[page]);
  fs::rename(pages[2], server.dv / "PageBuffers/00000001.RIP");
  server.run();
  // Just the first is still there as a .PGB, so it alone is printed; the marks and the screens of
  // the others have to be cleared away.
  EXPECT_EQ(server.files("Output").size(), 1u);
  EXPECT_TRUE(pixels_of(server) == printed(1, job, [](Server&) {}));
  EXPECT_TRUE(server.files("SCRDB").empty());
}

// The board keeps the first page until the second job has said that it waits.
TEST(RunPages, TheInterpreterWaitsItsTurn) {
  Server server;
  server.set(Server::kProof, "/HWResolution [300 300] /CSSID 1");
  accelerate(server, true);
  const std::string job = std::string(kScreen) + kTints;
  server.drop("a", job + kTints + kTints);
  // Goes on once the output has the board, and then asks for it itself. Without the loop it might
  // get the board first, and there would be nothing to wait for.
  server.drop("b",
              "{ (%screeningaccelerator%) currentdevparams /InUseLate get { exit } if } loop "
              "<< /ScreeningLate false >> setpagedevice " +
                  job);
  setenv("SOFTSCREEN", "stuck=215", 1);
  // The stuck board lets go when this file appears.
  setenv("SOFTSCREEN_FREED", (server.dv / "go").c_str(), 1);
  server.start();
  unsetenv("SOFTSCREEN");
  unsetenv("SOFTSCREEN_FREED");
  server.wait_for("%%[Warning: Waiting for Screening Accelerator to be free (interpreter)]%%");
  server.dv.write("go", "");
  server.wait_for("%%[Info: Screening Accelerator is now free (interpreter)]%%");
  server.wait_for_all();
  EXPECT_EQ(server.stop(), 0);
  const std::string wanted = printed(1, job, [](Server&) {});
  // Three pages of the first job and one of the second.
  ASSERT_EQ(server.files("Output").size(), 4u) << server.said();
  for (const std::string& name : server.files("Output")) {
    EXPECT_TRUE(pixels_of(server) == wanted) << name;
    fs::remove(server.dv / ("Output/Proof/" + name));
  }
}

// The first job holds the board until the output has said that it waits, and ends without a word.
TEST(RunPages, TheOutputWaitsItsTurn) {
  Server server;
  server.set(Server::kProof, "/HWResolution [300 300] /CSSID 1");
  accelerate(server, true);
  // InUseEarly is not set back by the job, so the board must become free by the end of the job
  // itself.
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
  // Makes the board look taken, so that showpage waits until the timeout of one second. stopped
  // catches that, and its result stays on the stack below the setdevparams until the final if
  // takes it.
  server.drop("a", board + "true >> setdevparams { " + soon + "showpage } stopped " + board +
                       "false >> setdevparams { (given up) = } if");
  server.drop("b", soon + "showpage");
  // Does without the board, and can print although the board is stuck.
  server.drop("c", "<< /ScreeningAccelerator null /ScreeningLate null >> setpagedevice showpage");
  setenv("SOFTSCREEN", "stuck=215", 1);
  const std::string said = server.run();
  unsetenv("SOFTSCREEN");
  EXPECT_EQ(count_of(said, "Waiting for Screening Accelerator to be free (interpreter)"), 1)
      << said;
  EXPECT_GE(count_of(said, "Error: timeout"), 1) << said;
  EXPECT_EQ(server.files("Output").size(), 1u) << said;
}

}  // namespace
}  // namespace rip
