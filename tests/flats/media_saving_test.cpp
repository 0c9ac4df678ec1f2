// Where pages go on flats, and when flats go out.
#include "app/shell/media_saving/media_saving.h"

#include <gmock/gmock.h>

#include <map>
#include <optional>
#include <random>

#include "tests/flats/page_files.h"
#include "tests/platform/test_folder.h"

namespace rip {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// Hands page files in a test folder to MediaSaving and checks on which flat each lands, where, and
// when flats are queued. The services read the members below at every call, so a test changes the
// clock, the free room or the media by assigning to them, and finds the results in queued,
// warnings and held. Calling start again replaces the object over the same folder, as a restart
// would, and what it still knows has to come from the files there. The members themselves live on,
// so tests clear queued and warnings before they count afresh.
class MediaSavingTest : public testing::Test {
 protected:
  MediaSavingTest() { start(); }

  void start() {
    saving.emplace(folder / "",
                   MediaSavingServices{
                       .media_of = [this](std::string_view) { return media; },
                       .queue_flat = [this](const std::string& name) { queued.push_back(name); },
                       .warn = [this](std::string_view text) { warnings += text; },
                       .clock = [this] { return now; },
                       .hold_page = [this](const std::string&) { return ++held, can_hold; },
                       .view_is_open = [this] { return viewing; },
                       .has_room = [this](uint64_t bytes) { return bytes <= room; }});
  }
  void set(const MediaSavingSettings& settings) { EXPECT_TRUE(saving->set_settings(settings)); }

  // Pages are named by letters, in the order of their coming.
  void add(PageDescription page, const char* ink = "Gray", int32_t number = 0, int32_t job = 1) {
    const std::string name = std::string(1, next_name++) + ".PGB";
    set_page_text(page.header.color_name, ink);
    // next_name has already moved on, so the first page, a.PGB, gets 98, the code of b. Later
    // pages get rising numbers, and 0 can't be asked for.
    page.header.page_number = number ? number : next_name;
    page.header.job_number = job;
    ASSERT_TRUE(write_page(folder / "", name, page));
    saving->AddPGBToMediaSaving(name);
  }
  void add(int32_t width, int32_t height) { add(plain_page(width, height)); }

  // As "1: a 0,0 b 100,0r; 2: ..."
  std::string layout() const {
    std::string text;
    for (const OpenFlat& flat : saving->flats()) {
      text += (text.empty() ? "" : "; ") + std::to_string(flat.number) + ":";
      for (const FlatPage& page : flat.pages) {
        const PagePosition& at = page.position;
        // Positions lose their fractions here, and only the first letter of a name is shown.
        text = text + " " + page.pgb_name.bytes[0] + " " + std::to_string(int(at.x)) + "," +
               std::to_string(int(at.y)) + (at.orientation == PagePosition::kRotate90 ? "r" : "");
      }
    }
    return text;
  }

  TestFolder folder;
  std::optional<FlatMedia> media = FlatMedia();
  std::optional<MediaSaving> saving;
  std::vector<std::string> queued;
  std::string warnings;
  int64_t now = 0;
  int held = 0;
  bool can_hold = true;
  bool viewing = false;
  uint64_t room = UINT64_MAX;
  char next_name = 'a';
};

TEST_F(MediaSavingTest, FillsRowsAndSendsAFullFlat) {
  for (int i = 0; i < 3; ++i) add(100, 50);
  add(50, 100);
  add(200, 100);
  // The sheet is 200 by 200. Two pages fill the first row and c begins the second, where d, 50 by
  // 100, fits only when turned. The last page takes the lower half.
  EXPECT_EQ(layout(), "1: a 0,0 b 100,0 c 0,50 d 100,50r e 0,100");
  EXPECT_EQ(saving->flats()[0].coverage, 100);
  // A full flat stays open until a page comes that it can't take.
  add(10, 10);
  EXPECT_EQ(layout(), "2: f 0,0");
  EXPECT_THAT(queued, ElementsAre("Flat 1"));
  EXPECT_THAT(folder.read("Flat 1"),
              HasSubstr("/Filename (d.PGB)\n      /Orientation (Rotate90)\n      /X 100.000000\n"));
}

TEST_F(MediaSavingTest, ARollHasOneRowAsHighAsItsPages) {
  media->roll_fed = true;
  set({.margin = 10});
  PageDescription page = plain_page(90, 300);
  page.header.media_height = 300;  // no matter
  add(page);
  add(90, 500);
  EXPECT_EQ(layout(), "1: a 0,0 b 100,0");
  // The highest page, 500, and the margin of 10. Across, the second page starts at 90 + 10 = 100,
  // and a third would start at 200, the very edge.
  EXPECT_EQ(saving->flats()[0].media_height, 510);
  add(90, 10);
  EXPECT_THAT(queued, ElementsAre("Flat 1"));
  EXPECT_EQ(held, 0);
}

TEST_F(MediaSavingTest, PagesThatDifferGetFlatsOfTheirOwn) {
  // The plus turns each lambda into a function pointer, so that the list has a single type. The
  // first changes nothing and gives the pair to compare with.
  for (auto change : {+[](PageHeader&) {}, +[](PageHeader& page) { page.x_resolution = 144; },
                      +[](PageHeader& page) { page.raster_depth = 8; },
                      +[](PageHeader& page) { page.image_negate = 1; },
                      +[](PageHeader& page) { page.no_copies = 2; },
                      +[](PageHeader& page) { page.media_width = 180; },
                      +[](PageHeader& page) { page.media_height = 180; }}) {
    PageDescription page = plain_page(40, 100);
    change(page.header);
    add(page);
    add(page);
  }
  // Page d lies at 20 and not 40, as 40 pixels at 144 to the inch are 20 points.
  EXPECT_EQ(layout(),
            "1: a 0,0 b 40,0; 2: c 0,0 d 20,0; 3: e 0,0 f 40,0; 4: g 0,0 h 40,0; 5: i 0,0 j 40,0; "
            "6: k 0,0 l 40,0; 7: m 0,0 n 40,0");
}

TEST_F(MediaSavingTest, PlatesKeepTheirPlacesThroughARestartAndAFlatThatHasGone) {
  set({.strategy = kByPagePosition});
  add(plain_page(100, 100), "Cyan", 1);
  add(plain_page(100, 100), "Cyan", 2);
  // The place of page 2 must outlast this, for its Gold plate has to land at 100,0 like the Cyan
  // one.
  start();
  add(plain_page(100, 100), "Gold", 2);
  add(plain_page(100, 100), "Black", 3);
  EXPECT_EQ(layout(), "1: a 0,0 b 100,0; 2: c 100,0; 3: d 0,0");
  saving->OutputFlat(1);
  saving->OutputFlat(2);
  // Both flats that held page 2 are gone by now, yet its Black plate still gets 100,0, with
  // nothing to the left of it.
  add(plain_page(100, 100), "Black", 2);
  EXPECT_EQ(layout(), "3: d 0,0; 4: e 100,0");
}

TEST_F(MediaSavingTest, ASetThatHasLostAFlatTakesNoMorePagesAfterARestart) {
  set({.strategy = kByPagePosition});
  for (const char* ink : {"Cyan", "Black"}) add(plain_page(100, 100), ink, 1);
  for (int page : {2, 3}) add(plain_page(200, 100), "Black", page);
  ASSERT_THAT(queued, ElementsAre("Flat 2"));
  std::filesystem::remove(folder / "b.PGB");
  // Two starts, since what the first finds missing must still hold in the second.
  for (int run = 0; run < 2; ++run) start();
  for (const char* ink : {"Cyan", "Black"}) add(plain_page(100, 100), ink, 4);
  EXPECT_EQ(layout(), "3: d 0,0; 4: e 0,0; 5: f 0,0");
}

TEST_F(MediaSavingTest, AnInkOfFewPagesLeavesWithItsSet) {
  set({.strategy = kByPagePosition});
  for (const char* ink : {"Cyan", "Gold"}) add(plain_page(200, 200), ink, 1, 1);
  for (int job : {2, 3}) add(plain_page(200, 200), "Cyan", 1, job);
  // Each page fills a sheet. The Gold flat gets no second page that would push it out, so it has
  // to go along with the Cyan flat of its set.
  EXPECT_THAT(queued, ElementsAre("Flat 1", "Flat 2", "Flat 3"));
}

TEST_F(MediaSavingTest, APageThatLacksAnInkLeavesAGapOfItsOwnSize) {
  set({.strategy = kByPagePosition});
  for (int page : {1, 2, 3}) {
    if (page != 2) add(plain_page(50, 50), "Cyan", page);
    add(plain_page(50, 50), "Black", page);
  }
  // Page 2 has no Cyan plate. Page d, the Cyan of page 3, therefore skips 50 and lies at 100,0,
  // just where e, its Black plate, does.
  EXPECT_EQ(layout(), "1: a 0,0 d 100,0; 2: b 0,0 c 50,0 e 100,0");
}

// Who prints with the plates of one page has those of all that share a sheet with it.
TEST_F(MediaSavingTest, PagesThatShareASheetInOneInkShareItInAll) {
  set({.strategy = kByPagePosition});
  const char* const kInks[] = {"Cyan", "Magenta", "Yellow", "Black"};
  std::map<std::string, std::string> flat_of;  // of each page file
  // The engine is fixed by the standard, so every run has the same pages.
  std::minstd_rand random(4);
  for (int number = 0; number < 80; ++number) {
    // Mostly cards of one size in all inks, and now and then a page that is larger or lacks some.
    const bool is_card = random() % 4 != 0;
    const int32_t width = is_card ? 50 : 20 + int32_t(random() % 230), height = is_card ? 30 : 90;
    // A bit for each ink: 15 is all four, and the other choice starts at 1, so that no page is
    // without ink.
    const uint32_t inks = random() % 3 != 0 ? 15 : 1 + random() % 15;
    for (int ink = 0; ink < 4; ++ink) {
      if (!(inks >> ink & 1)) continue;
      PageDescription page = plain_page(width, height);
      set_page_text(page.header.color_name, kInks[ink]);
      page.header.page_number = 1;
      page.header.job_number = number + 1;
      const std::string name = std::to_string(number) + "-" + std::to_string(ink) + ".PGB";
      ASSERT_TRUE(write_page(folder / "", name, page));
      // Changes before each plate, so flats may also leave between two inks of one page.
      if (number >= 40) room = random() % 10000;  // the disk is nearly full
      saving->AddPGBToMediaSaving(name);
      // Looked up after every plate, because a flat that goes out is no longer among flats().
      for (const OpenFlat& flat : saving->flats()) {
        for (const FlatPage& one : flat.pages)
          flat_of[one.pgb_name.text()] = flat_name(flat.number);
      }
    }
  }
  std::map<std::string, std::string> partner;  // of a flat, for each other ink
  for (const auto& [page, flat] : flat_of) {
    for (int ink = 0; ink < 4; ++ink) {
      const std::string other = page.substr(0, page.find('-') + 1) + std::to_string(ink) + ".PGB";
      if (!flat_of.contains(other)) continue;
      // The first page of a flat to have a plate in the other ink settles the partner, and insert
      // keeps that entry. If 5-0 is on Flat 1 and 5-3 on Flat 2, the key "Flat 1Black" leads to
      // Flat 2, and every other page on Flat 1 with a Black plate must be there too.
      const auto [known, is_new] = partner.insert({flat + kInks[ink], flat_of[other]});
      EXPECT_EQ(known->second, flat_of[other]) << page << " and " << other;
    }
  }
}

TEST_F(MediaSavingTest, AFlatThatWasNotPrintedStillRegistersWithOneThatWas) {
  set({.strategy = kByPagePosition});
  for (int page : {1, 2, 3}) {
    for (const char* ink : {"Cyan", "Black"}) add(plain_page(200, page == 3 ? 90 : 100), ink, page);
  }
  ASSERT_THAT(queued, ElementsAre("Flat 1", "Flat 2"));
  const std::string black = folder.read("Flat 2");
  // These are the Cyan plates of pages 1 and 2, so Flat 1 counts as printed while Flat 2 still has
  // its pages.
  for (const char* printed : {"a.PGB", "c.PGB"}) std::filesystem::remove(folder / printed);
  for (int run = 0; run < 2; ++run) {
    start();
    set({.strategy = kByPagePosition, .margin = 5});
  }
  queued.clear();
  ASSERT_TRUE(saving->has_unprocessed_pages());
  saving->add_unprocessed_pages();
  EXPECT_THAT(queued, ElementsAre("Flat 2"));
  // The new margin of 5 must not move anything on it, or Black would no longer fit the Cyan that
  // is out.
  EXPECT_EQ(folder.read("Flat 2"), black);
  EXPECT_EQ(layout(), "3: e 0,0; 4: f 0,0");
}

TEST_F(MediaSavingTest, FlatsThatWaitedForTheirJobsKeepTheirOrder) {
  set({.strategy = kByPagePosition});
  for (int page = 1; page <= 24; ++page) add(plain_page(200, 100), "Black", page);
  const std::vector<std::string> before = queued;
  // With more than ten flats the numbers reach two digits, where an order by name would put Flat
  // 10 before Flat 2.
  ASSERT_GT(before.size(), 10u);
  start();
  queued.clear();
  saving->add_unprocessed_pages();
  EXPECT_EQ(queued, before);

  // An unreadable record is reported at the next start only; the one after that is silent.
  folder.write("Queued 3", "");
  warnings.clear();
  start();
  EXPECT_THAT(warnings, testing::HasSubstr("Failed to load"));
  warnings.clear();
  start();
  EXPECT_EQ(warnings, "");
}

TEST_F(MediaSavingTest, JobsAndInksAreKeptApartAsTheOrderSays) {
  set({.strategy = kBySeparation});
  add(plain_page(100, 100), "Cyan", 1, 1);
  add(plain_page(100, 100), "Black", 1, 1);
  add(plain_page(100, 100), "Black", 1, 2);
  set({.strategy = kByJob});
  add(plain_page(100, 100), "Black", 1, 3);
  add(plain_page(100, 100), "Black", 2, 3);
  add(plain_page(100, 100), "Black", 1, 4);
  // By separation, the Black page of job 2 joins that of job 1. By job, the two pages of job 3
  // share a flat and job 4 begins another. The flats of the earlier order stay open beside them.
  EXPECT_EQ(layout(), "1: a 0,0; 2: b 0,0 c 100,0; 3: d 0,0 e 100,0; 4: f 0,0");
}

TEST_F(MediaSavingTest, InksAreToldApartByTheirWholeNames) {
  set({.strategy = kBySeparation});
  const std::string name = "The colour of the house, number ";
  for (const char* number : {"021", "151", "021"}) {
    PageDescription page = plain_page(100, 100);
    set_page_text(page.header.colorants->name, name + number);
    // The header gets only the beginning that all three names share, so the numbers that tell them
    // apart stand in the colorant alone.
    add(std::move(page), name.c_str());
  }
  EXPECT_EQ(layout(), "1: a 0,0 c 100,0; 2: b 0,0");
}

TEST_F(MediaSavingTest, DeletingPacksAgain) {
  for (int i = 0; i < 4; ++i) add(100, 100);
  folder.write("a.RP0", "");
  saving->delete_pages(std::vector<std::string>{"a.PGB"});
  // The rest is packed anew and moves up, and the file a.RP0 goes along with its page.
  EXPECT_EQ(layout(), "1: b 0,0 c 100,0 d 0,100");
  EXPECT_FALSE(std::filesystem::exists(folder / "a.PGB") ||
               std::filesystem::exists(folder / "a.RP0"));
  set({.margin = 10});
  saving->delete_pages(std::vector<std::string>{"b.PGB"});
  // With a margin of 10 two pages need 100 + 10 + 100 = 210 of 200, so c goes out alone on Flat 1
  // and d opens the next.
  EXPECT_EQ(layout(), "2: d 0,0");
  EXPECT_THAT(folder.read("Flat 1"), HasSubstr("c.PGB"));
  saving->delete_pages(std::vector<std::string>{"c.PGB", "d.PGB"});
  add(10, 10);
  EXPECT_EQ(layout(), "3: e 0,0");
  // It was on a flat already sent, and such pages are not deleted.
  EXPECT_TRUE(std::filesystem::exists(folder / "c.PGB"));
}

TEST_F(MediaSavingTest, AFlatGoesWhenItsTimeIsUpAndNoViewIsOpen) {
  // Three days are 4320 minutes, so this is one too many, and the settings are refused.
  EXPECT_FALSE(saving->set_settings({.time = 4321}));
  EXPECT_EQ(warnings, "Time range is 1 minute to 3 days");
  set({.time_out = true, .time = 2});
  add(10, 10);
  // Two minutes are 120000 milliseconds; one less is not yet overdue.
  now = 119999;
  saving->output_overdue_flats();
  EXPECT_EQ(layout(), "1: a 0,0");
  now = 120000;
  viewing = true;
  saving->output_overdue_flats();
  // With a view open the flat is closed to further pages but not queued; ProcessPendingFlats does
  // that once the view has gone.
  EXPECT_EQ(layout(), "");
  EXPECT_TRUE(queued.empty());
  viewing = false;
  saving->ProcessPendingFlats();
  EXPECT_THAT(queued, ElementsAre("Flat 1"));
}

TEST_F(MediaSavingTest, AFlatGoesWhileThereIsRoomToPutItTogether) {
  constexpr uint64_t kPage = 80 * 80 / 8;
  // 2400 bytes, as a page of one bit per pixel has 800. That is enough to keep one page waiting
  // but not two.
  room = 3 * kPage;
  add(80, 80);
  EXPECT_EQ(layout(), "1: a 0,0");
  add(80, 80);
  EXPECT_EQ(layout(), "");
  EXPECT_THAT(queued, ElementsAre("Flat 1"));
}

TEST_F(MediaSavingTest, ItsTimeGoesOnWhileTheProgramIsOff) {
  set({.time_out = true, .time = 60});
  add(10, 10);
  // Hides the member of the same name, which stays at 0: after a start the age of a flat comes
  // from the time of its page file.
  const auto now = std::filesystem::file_time_type::clock::now();
  for (const int minutes : {59, 61}) {
    std::filesystem::last_write_time(folder / "a.PGB", now - std::chrono::minutes(minutes));
    start();
    saving->output_overdue_flats();
    // The comparison gives 0 or 1: nothing is queued after 59 of the 60 minutes, one flat after
    // 61.
    EXPECT_EQ(queued.size(), minutes > 60);
  }
}

TEST_F(MediaSavingTest, OfAStateWithAnErrorAllElseHolds) {
  set({.margin = 10});
  add(50, 50);
  add(50, 50);
  const std::string whole = folder.read("MESCNTL");
  const struct {
    std::string state, fault, pages;
    float time;
  } kCases[] = {
      {"/MediaSaving << /Strategy 1 /TimeOut true /Time 10 >>", "/Time", "", 10},
      {"/MediaSaving << /Strategy 1 /TimeOut true /Time 10.0 /Margin", "", "", 10},
      {std::string(whole).replace(whole.find("/Margin 10.0"), 12, "/Margin 10"), "/Margin",
       "1: a 0,0 b 60,0", 1},
  };
  for (const auto& one : kCases) {
    folder.write("MESCNTL", one.state);
    warnings.clear();
    start();
    EXPECT_THAT(warnings, HasSubstr("Failed to load Media Saving state"));
    EXPECT_THAT(warnings, HasSubstr(one.fault));
    EXPECT_EQ(saving->settings().time, one.time);
    // The two states without pages have strategy 1, the third has 0.
    EXPECT_EQ(saving->settings().strategy, one.pages.empty());
    EXPECT_EQ(layout(), one.pages);
    warnings.clear();
    // By now the state has been written anew, so the same fault is not reported twice.
    start();
    EXPECT_EQ(warnings, "");
    EXPECT_EQ(saving->settings().time, one.time);
  }
  // Each bad state is kept under a name of its own, so a later one doesn't replace the first.
  EXPECT_EQ(folder.read("MESCNTL.bad"), kCases[0].state);
  EXPECT_EQ(folder.read("MESCNTL-2.bad"), kCases[2].state);
}

TEST_F(MediaSavingTest, ANewStartFindsEveryPage) {
  add(200, 200);
  add(100, 100);
  add(100, 100);
  std::filesystem::remove(folder / "b.PGB");
  start();
  // Page c keeps its place though b, to the left of it, is gone. Page a was on a flat already
  // sent, and now waits as unprocessed.
  EXPECT_EQ(layout(), "2: c 100,0");
  EXPECT_FALSE(std::filesystem::exists(folder / "Flat 1"));
  ASSERT_TRUE(saving->has_unprocessed_pages());
  // This state breaks off before any flat, so the pages must be found by their files and are
  // packed from the start.
  folder.write("MESCNTL", "/MediaSaving << /Flats");
  start();
  saving->add_unprocessed_pages();
  EXPECT_EQ(layout(), "2: c 0,0");
  EXPECT_THAT(folder.read("Flat 1"), HasSubstr("a.PGB"));
}

TEST_F(MediaSavingTest, AnAdministratorWritesOnlyWhatHeChanges) {
  folder.write("MESCNTL", "/MediaSaving << /Margin 12.0 >>");
  start();
  add(50, 50);
  add(50, 50);
  // The second page lies at 50 + 12; what the state leaves out stays at its default.
  EXPECT_EQ(layout(), "1: a 0,0 b 62,0");
}

TEST_F(MediaSavingTest, APageThatNoSheetHoldsSendsNoneOut) {
  add(50, 50);
  add(300, 300);
  add(50, 50);
  // The page too large for a sheet is held and gets a flat to itself, while Flat 1 stays open and
  // takes the next page.
  EXPECT_EQ(layout(), "1: a 0,0 c 50,0; 2: b 0,0");
  EXPECT_EQ(held, 1);
}

TEST_F(MediaSavingTest, ACutPageThatCanNotBeHeldStaysInTheFolder) {
  can_hold = false;
  add(300, 300);
  EXPECT_EQ(layout(), "");
  start();
  // The page is on no flat, but its file is still there for a later try.
  EXPECT_TRUE(saving->has_unprocessed_pages());
}

TEST_F(MediaSavingTest, OddPages) {
  PageDescription tiny = plain_page(1, 1);
  // One pixel at 2400 to the inch is 0.03 points, which layout shows as 0 for both pages.
  tiny.header.x_resolution = tiny.header.y_resolution = 2400;
  add(tiny);
  add(tiny);
  EXPECT_EQ(layout(), "1: a 0,0 b 0,0");
  // One point wider than the sheet. The parentheses in the ink's name must be escaped, or they
  // would end the string in the flat's file early.
  add(plain_page(201, 20), ") quit (");
  EXPECT_EQ(held, 1);
  EXPECT_THAT(warnings, HasSubstr("is larger than its flat"));
  saving->OutputFlat(2);
  EXPECT_THAT(folder.read("Flat 2"), HasSubstr("/Color (\\) quit \\()\n"));
  // From here on media_of answers nothing, so the page can't be placed, and its file must stay.
  media.reset();
  add(10, 10);
  EXPECT_THAT(warnings, HasSubstr("can't be put on a flat"));
  EXPECT_TRUE(std::filesystem::exists(folder / "d.PGB"));
}

}  // namespace
}  // namespace rip
