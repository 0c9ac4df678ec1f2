// Media saving in ripserver, from files in a folder to flats as TIFF.
#include "tests/server/server.h"

#include <gmock/gmock.h>

#include <set>

#include "tests/plugins/tiff_reader.h"

namespace rip {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// Sheets of 144 by 288 points for pages of 72 by 144.
class GangingServer : public Server {
 public:
  // The sizes are in inches: 2 by 4 is 144 by 288 points, two pages across and two down. The keys
  // of a test come last and may set one of these again, as the roll test does with /MediaLength.
  explicit GangingServer(const std::string& keys = "") {
    set(kProof,
        "/MediaSaving true /MediaWidth 2 /MediaLength 4 /MediaCenterPageWidth true " + keys);
    fs::create_directories(dv / "MediaSavingDir");
  }

  // Each is of one gray, by which it is known.
  void drop_pages(int first, int last, const std::string& channel = "Proof") {
    // Both ends are inclusive. Gray n / 255 reads back as sample n, so n must stay below 255,
    // which is bare paper in sheets().
    for (int n = first; n <= last; ++n) {
      drop("job" + std::to_string(n),
           "%!\n" + std::to_string(n) + " 255 div setgray clippath fill showpage", channel);
    }
  }
  // Flats whose time is up go out at the start.
  void finish_flats() {
    // The server must be stopped here, as its state is rewritten for the next start to read. What
    // stands before /Flats gives way to a time of 0.0, so open flats are overdue at once; a state
    // without /Flats goes back unchanged.
    std::string state = dv.read("MediaSavingDir/MESCNTL");
    if (const size_t flats = state.find("/Flats"); flats != state.npos) {
      state = "/MediaSaving << /TimeOut true /Time 0.0 " + state.substr(flats);
    }
    dv.write("MediaSavingDir/MESCNTL", state);
    start();
    wait_for("Publishing");
    wait_until([&] { return files("MediaSavingDir", ".PGB").empty(); });
    wait_for_all();
    EXPECT_EQ(stop(), 0);
  }
  // The grays in the four quarters of each flat.
  std::vector<std::vector<int>> sheets(const std::string& folder = "Output/Proof/") const {
    std::vector<std::vector<int>> all;
    for (const std::string& name : files(folder, ".TIF")) {
      const TiffFile tiff(dv / (folder + name));
      // Width and height in one comparison: 144 * 1000 + 288.
      EXPECT_EQ(tiff.value(256) * 1000 + tiff.value(257), 144288u) << name;
      const std::vector<uint8_t> data = tiff.data();
      all.emplace_back();
      // Offsets into rows of 144 bytes: 71 and 72 lie on either side of the middle of the top row,
      // the other two at the ends of the bottom row. The pair in the middle also shows that the
      // pages meet without a gap.
      for (size_t at : {71, 72, 144 * 287, 144 * 288 - 1}) {
        // Tag 262 is 0 where white is stored as 0; such samples are turned round, so that 255 is
        // bare paper in either kind of file.
        all.back().push_back(tiff.value(262) == 0 ? 255 - data.at(at) : data.at(at));
      }
    }
    return all;
  }
};

TEST(MediaSavingServer, GathersThePagesOfSeveralJobs) {
  for (const char* keys : {"", "/TiffAntiAlias (2x2)", "/LanguageLevel 1"}) {
    GangingServer server(keys);
    server.drop_pages(1, 5);
    server.start();
    // Four pages fill the first flat, which goes out by itself. The fifth stays on an open one
    // until finish_flats(), hence the single file before that.
    server.wait_until([&] { return !server.files("Output/Proof", ".TIF").empty(); });
    server.wait_for_all();
    ASSERT_EQ(server.stop(), 0);
    EXPECT_THAT(server.files("Output/Proof"), ElementsAre("1. Flat 100.TIF")) << keys;
    EXPECT_THAT(server.said(), HasSubstr("Flat 1 has the pages \"1. job1\", \"1. job2\", "));
    server.finish_flats();
    EXPECT_THAT(server.sheets(),
                ElementsAre(ElementsAre(1, 2, 3, 4), ElementsAre(5, 255, 255, 255)))
        << keys;
  }
}

// They may be two customers'.
TEST(MediaSavingServer, PagesForTwoFoldersShareNoSheet) {
  GangingServer server;
  const std::string setups = "Config/Factory Settings/Page Setups/";
  // The copy differs from Proof in its folder alone. Over the two rounds 1 and 3 gather on one
  // sheet, 2 and 4 on the other.
  server.dv.write(setups + "Plates", Server::changed(server.dv.read(setups + "Proof"),
                                                     "/TiffFolder (Output/Plates/)"));
  for (int first : {1, 3}) {  // a sheet that is open at the end goes on after the next start
    server.drop_pages(first, first);
    server.drop_pages(first + 1, first + 1, "Plates");
    server.run();
  }
  server.finish_flats();
  EXPECT_THAT(server.sheets(), ElementsAre(ElementsAre(1, 3, 255, 255)));
  EXPECT_THAT(server.sheets("Output/Plates/"), ElementsAre(ElementsAre(2, 4, 255, 255)));
}

TEST(MediaSavingServer, MediaWithoutALengthIsARoll) {
  GangingServer server("/MediaLength 0.0");
  // The roll is 144 points wide, so the page of 300 by 40 fits only when turned. Then 60 + 40 + 40
  // = 140 points can lie side by side, and the flat is as long as its longest page.
  for (const char* size : {"60 300", "300 40", "40 50"}) {
    server.drop(size, std::string("<< /PageSize [") + size + "] >> setpagedevice showpage");
  }
  server.run();
  server.finish_flats();
  ASSERT_THAT(server.files("Output/Proof"), ElementsAre("1. Flat 100.TIF"));
  const TiffFile sheet(server.dv / "Output/Proof/1. Flat 100.TIF");
  EXPECT_EQ(sheet.value(256), 144u);
  EXPECT_EQ(sheet.value(257), 300u);
}

TEST(MediaSavingServer, APartThatMarginsCutFromAPosterHasASheetOfItsOwn) {
  GangingServer server(
      "/PageSize [2.0 1.0] /Margins [0.0 0.0 -1.5 0.0] /MediaCenterPageWidth false");
  // The margin takes 1.5 inches off the 2, which leaves 36 points. There is no finish_flats()
  // here: this sheet must go out in the same run, where an unfilled flat would wait.
  server.drop("poster", "<< /PageSize [144 72] >> setpagedevice 0 0 30 72 rectfill showpage");
  server.run();
  const std::vector<std::string> sheets = server.files("Output/Proof", ".TIF");
  ASSERT_EQ(sheets.size(), 1u);
  EXPECT_EQ(TiffFile(server.dv / ("Output/Proof/" + sheets[0])).value(256), 36u);
}

TEST(MediaSavingServer, WithoutAQueueFlatsGoStraightToTheDevice) {
  for (const char* buffering : {"(Single)", "(Single \\(if required\\))"}) {
    GangingServer server;
    server.set("ConfigureRIP", std::string("/PageBuffering ") + buffering);
    server.drop_pages(1, 4);
    server.run();
    server.finish_flats();
    EXPECT_THAT(server.sheets(), ElementsAre(ElementsAre(1, 2, 3, 4))) << buffering;
  }
}

TEST(MediaSavingServer, FlatsGoOutWhateverHasBecomeOfThePageSetups) {
  GangingServer server;
  server.drop_pages(1, 3);
  server.run();
  const std::string setup = "Config/Page Setups/Proof";
  // The pages are painted by now and their flat is still open, so the change can touch nothing but
  // the output of the flat.
  server.dv.write(setup, Server::changed(server.dv.read(setup), "/TCMSSetup (Gone)"));
  // The procedures that put them into effect may be older than the program.
  server.dv.write(
      "ProcSet/TsnPageSetup",
      "%!\ncurrentglobal true setglobal /TsnPageSetup << /DoListFontSetup { pop pop } >> "
      "/ProcSet defineresource pop setglobal\n");
  server.finish_flats();
  EXPECT_THAT(server.said(), HasSubstr("Page setup \"Proof\" has lost its color setup"));
  EXPECT_EQ(count_of(server.said(), "gave no page"), 0);
  EXPECT_THAT(server.sheets(), ElementsAre(ElementsAre(1, 2, 3, 255)));
}

TEST(MediaSavingServer, KilledAgainAndAgainItLosesNoPage) {
  constexpr int kPages = 24;
  GangingServer server;
  server.drop_pages(1, kPages);
  for (const char* moment : {"Painting", "Flat", "Page buffer size", "Flat", "Painting"}) {
    server.start();
    // An empty spool ends the wait too, as the word may then never come.
    server.wait_until(
        [&] { return count_of(server.said(), moment) > 0 || server.files("Spool").empty(); });
    server.stop(SIGKILL);
  }
  server.run();
  for (const std::string& name : server.files("ERROR"))  // a job that was hit twice
    fs::rename(server.dv / "ERROR/" + name, server.dv / "Spool/Proof/" + name);
  server.run();  // what the last stop has cut off gets onto a flat again
  server.finish_flats();
  // Bare paper is in the set from the start, so the count is 24 + 1 whether or not a sheet has an
  // empty quarter. A page that comes out twice passes.
  std::set<int> grays = {255};
  for (const std::vector<int>& sheet : server.sheets()) grays.insert(sheet.begin(), sheet.end());
  EXPECT_EQ(grays.size(), kPages + 1u);
}

// The newer may have the corrected pages of the older, whose next try may be far away.
TEST(MediaSavingServer, FlatsArriveInTheirOrderAfterTroubleWithTheirFolder) {
  GangingServer server;
  const std::string folder = server.dv / "Output/Proof", away = server.dv / "away";
  // Pages 1 to 4 make flat 1 and 5 waits. The next drop fills flat 2 with 5 to 8, and the last
  // fills flat 3 with 9 to 12.
  server.drop_pages(1, 5);
  server.start();
  server.wait_for("Page \"1. Flat 1\" of job");
  fs::rename(folder, away);
  server.drop_pages(6, 9);
  server.wait_for("Page \"1. Flat 2\" has failed: it is held.");
  server.drop_pages(10, 13);
  server.wait_for("Page \"1. Flat 3\" comes behind an older one: it is held.");
  fs::rename(away, folder);
  server.wait_for("is out", 3);
  const std::string said = server.said();
  EXPECT_LT(said.find("\"1. Flat 2\" of job"), said.find("\"1. Flat 3\" of job")) << said;
}

TEST(MediaSavingServer, APageThatIsTooLargeIsHeldWhole) {
  GangingServer server("/PageSize [3 5]");
  server.drop_pages(7, 7);
  server.start();
  server.wait_for("Page \"1. job7\" is larger than its flat");
  // The next start must neither print the held page nor forget it. Its width of 216 is the full 3
  // inches, not cut to the 144 of the sheet.
  server.stop();
  server.start();
  server.wait_for("Publishing");
  server.stop();
  EXPECT_THAT(server.dv.read("PageBuffers/CNTL"), HasSubstr("/Held [ 0 ]"));
  EXPECT_THAT(server.dv.read("PageBuffers/00000000.PGB"), HasSubstr("/ImageWidth 216"));
}

TEST(Trimming, LeavesOutBarePaperOnly) {
  const std::string kBar = " 0 1300 72 30 rectfill showpage";
  for (const char* buffering : {"(Multiple)", "(Single)", "(Single \\(if required\\))"}) {
    Server server;
    server.set("ConfigureRIP", std::string("/PageBuffering ") + buffering);
    server.set(Server::kProof, "/TrimPage true /PageSize [1 40] /HWResolution [2400 72]");
    server.drop("bare", kBar);
    server.drop("tinted", "<< /EraseColor { .5 setgray } >> setpagedevice erasepage" + kBar);
    server.run();
    const TiffFile bare(server.dv / "Output/Proof/1. bare00.TIF");
    EXPECT_LT(bare.value(257), 2000u) << buffering;
    // The page could also get shorter by losing paint, so the black samples are counted: 31 full
    // rows of 2400 must be left.
    EXPECT_EQ(std::ranges::count(bare.data(), bare.value(262) == 0 ? 255 : 0), 31 * 2400)
        << buffering;
    EXPECT_EQ(TiffFile(server.dv / "Output/Proof/1. tinted00.TIF").value(257), 2880u) << buffering;
  }
}

}  // namespace
}  // namespace rip
