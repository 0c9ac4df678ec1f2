// What recombination makes of plates besides their pixels: objects, tags, and what it tells.
#include "core/separation/recombination/recombination.h"

#include <utility>

#include "core/devices/device_stubs.h"
#include "core/dl/display_list.h"
#include "core/dl/member_list.h"
#include "core/graphics/painting_stats.h"
#include "tests/separation/fixture.h"

namespace rip {
namespace {

// Paints small preseparated jobs and looks at what is left once their plates are recombined: the
// objects on the display list, their tags, the events and progress told on the way, and the
// finished raster. Tests of the list go through joined, which paints a Cyan and a Black page, runs
// the end-of-page steps itself and hands out the objects of dl_page. Tests of pixels use page
// instead and read kept_pages. The PostScript procedures that the constructor defines serve both
// kinds.
class RecombinationTest : public PlatesTest {
 protected:
  // plate turns the name before it into the /Separation of the page. strips takes a count n and
  // fills 48 by 30 units from (9, 9) with n touching bars, bar i at 9 + 48i/n in gray i/2n: 12
  // strips are 4 wide and run from gray 0 to 11/24, 8 strips are 6 wide.
  RecombinationTest() {
    run("/plate { << /Separation 3 -1 roll >> setsystemparams } def "
        "/strips { /n exch def 0 1 n 1 sub { dup n div .5 mul setgray 48 mul n div 9 add 9 48 n "
        "div "
        "30 rectfill } for } def /Courier 20 selectfont");
  }

  // The objects of the page that these plates make.
  std::vector<const dl_object*> joined(const std::string& cyan, const std::string& black,
                                       const std::string& device = "") {
    run(std::string("<< /PageSize [96 96] /Preseparation << >> ") + kCmyk + device +
        " >> setpagedevice << /RecordStats true >> setuserparams");
    // Cleared after the set-up, so that the counts read after a call belong to that call's plates.
    system_stats = {};
    EXPECT_EQ(run("/Cyan plate matrix setmatrix " + cyan +
                  " showpage /Black plate matrix setmatrix " + black + " showpage"),
              "");
    int32_t copies;
    EXPECT_TRUE(recombine_end_page_steps(true, copies));
    std::vector<const dl_object*> objects;
    // The walk begins behind the head of the band, whose own object is not counted. The pointers
    // are borrowed from dl_page and must be used before the next job is run.
    for (const dl_node* node = dl_page.bands[0].head->next; node; node = node->next)
      objects.push_back(node->object);
    return objects;
  }
};

TEST_F(RecombinationTest, aBlendOfSeveralPlatesIsOneVignette) {
  // The pairs differ in where the plates are cut: at the same places, every 4 against every 6
  // units, against one flat box in either order, and against a bar at 13, which is just the second
  // strip (9 + 48/12).
  for (const auto& [cyan, black] : {std::pair("12 strips", "12 strips"),
                                    {"12 strips", "8 strips"},
                                    {"12 strips", "9 9 48 30 rectfill"},
                                    {"9 9 48 30 rectfill", "12 strips"},
                                    {"12 strips", "13 9 4 30 rectfill"}}) {
    const std::vector<const dl_object*> objects = joined(cyan, black);
    ASSERT_EQ(objects.size(), 1u) << cyan << ", " << black;
    ASSERT_EQ(objects[0]->kind, DlKind::group);
    const auto& group = static_cast<const dl_group&>(*objects[0]);
    EXPECT_EQ(group.vignette.step_kind, VignetteStep::move);
    // 9 + 48 = 57 and 9 + 30 = 39: the outline is that of the strips together, even where black
    // marks just 4 units of it.
    EXPECT_EQ(group.outline_trap.edges->extents, (pixel_box{9, 9, 57, 39}));
    EXPECT_EQ(system_stats.Vignettes, 1) << cyan << ", " << black;
  }
  const std::string over_the_page = "0 1 11 { dup 24 div setgray 8 mul 0 8 96 rectfill } for";
  for (const char* black :
       {"0 0 96 96 rectfill", "0 0 moveto 96 0 lineto 96 96 lineto 0 96 lineto fill"})
    EXPECT_EQ(joined(over_the_page, black).size(), 1u) << black;
}

TEST_F(RecombinationTest, whatIsNoBlendOnTheFinishedPageStaysApart) {
  const std::string even = "0 1 11 { 4 mul 9 4 30 rectfill } for";
  // No setgray here, so the twelve touching bars have one colour and there is no blend to find.
  EXPECT_EQ(joined(even, even).size(), 12u);
  EXPECT_EQ(joined("3 strips", "3 strips").size(), 3u);
  // The bars at 13 and 21 lie on strips 1 and 3, counted from 0, so 13 is the twelve strips plus
  // the box that is painted between the bars.
  EXPECT_EQ(joined("12 strips", "13 9 4 30 rectfill 5 5 box 21 9 4 30 rectfill").size(), 13u);
}

TEST_F(RecombinationTest, eventsComeAroundTheBlendOfEachPlate) {
  run("/told 0 def");
  joined("12 strips", "8 strips", " /EndVignette << /a { /told told 1 add def } >>");
  // One for each plate: a third would mean that joining the plates had set off the event anew.
  EXPECT_EQ(run("told"), "2");
}

TEST_F(RecombinationTest, aShadingKeepsTheTagsThatItWasPaintedWith) {
  run("<< /Job << /Width 32 /Tags << /n << /Start 0 /Width 32 /Type /integertype >> >> >> >> "
      "setgstatetagdict");
  // The tag goes to 9 after the shfill, so that members which took the state at the end of the
  // page, and not the one at painting, would show 9.
  const std::string marks =
      "/Job /n 7 setgstatetag << /ShadingType 2 /ColorSpace /DeviceGray /Coords [9 0 50 0] /Extend "
      "[true true] /Function << /FunctionType 2 /Domain [0 1] /N 1 >> >> shfill /Job /n 9 "
      "setgstatetag";
  const std::vector<const dl_object*> objects = joined(marks, marks);
  ASSERT_EQ(objects.size(), 1u);
  static_cast<const dl_group&>(*objects[0]).members.for_members([](const dl_object& member) {
    EXPECT_TRUE(member.state->tags && member.state->tags->words()[0] == 7);
    return true;
  });
}

TEST_F(RecombinationTest, theDialRunsToItsEnd) {
  // Static, since the lambdas below become plain function pointers and can't capture.
  static std::string activity;
  static std::vector<int64_t> amounts;  // the total, then what is done
  static bool closed;
  using Listener = DeviceStubs<struct DialListener>;
  static device_type listener = Listener::type(903, 0);
  listener.open_file = [](device_entry*, const char* name, int32_t) {
    activity = name;
    return Listener::accept(1);
  };
  listener.seek_file = [](device_entry*, int32_t, int64_t* position, Whence) {
    amounts.push_back(*position);
    return Listener::accept(1);
  };
  listener.close_file = [](device_entry*, int32_t) { return closed = true, Listener::accept(); };
  device_entry* entry = device_entry_create("listener");
  ASSERT_TRUE(entry && device_entry_set_type(entry, &listener));
  entry->flags |= kDeviceMounted;
  run("(%progress%) dup devmount pop dup << /DeviceType 9 /Enable true >> setdevparams "
      "<< /Slave (listener) >> setdevparams");
  // More than 1500 objects give the dial enough to report besides a start and an end.
  joined("1500 { 5 5 box } repeat 12 strips", "5 5 box");
  EXPECT_EQ(activity, "Recombining Separations");
  ASSERT_GT(amounts.size(), 3u);
  EXPECT_TRUE(std::is_sorted(amounts.begin() + 1, amounts.end()));
  EXPECT_EQ(amounts.back(), amounts[0]);
  EXPECT_TRUE(closed);
  EXPECT_EQ(run("(%progress%) devdismount"), "");
}

TEST_F(RecombinationTest, aSpotPlateIsKnownByTheListThatItsMarksSaw) {
  // spots lives in a dictionary that is popped before showpage, so the look of Straw must be taken
  // while the box is painted. The byte read is ink 2 of 4 at pixel (8, 8), the yellow that the
  // list gives Straw in full.
  page(kCmyk + std::string(" /Preseparation << >>"),
       "/Straw plate 1 dict begin /spots [[0 0 1 0 (Straw) 1]] def 5 5 box end showpage << "
       "/Preseparation null >> setpagedevice");
  EXPECT_EQ(kept_pages.at(0).raster()[(8 * 96 + 8) * 4 + 2], 255);
}

TEST_F(RecombinationTest, anInkWithoutALookLeavesAProofAsItIs) {
  const std::string image = image_dict(1, 1, 8, "/DataSource <00>");
  // A box, a blend and an image each cover pixel (15, 15), and an ink of 0 0 0 0 must leave the
  // cyan below as it is, not paint it white.
  for (const std::string& white :
       {std::string("12 12 box"), std::string("12 strips"), "40 40 scale " + image + "image"}) {
    page("/ProcessColorModel /DeviceRGB /InterleavingStyle 2 /Preseparation << >>",
         "/Cyan plate 0 0 90 90 rectfill showpage /White plate matrix setmatrix 1 dict begin "
         "/spots [[0 0 0 0 (White) 1]] def 0 setgray " +
             white + " end showpage << /Preseparation null >> setpagedevice");
    EXPECT_EQ(kept_pages.at(0).pixel(15, 15, 3), (std::vector<int>{0, 255, 255})) << white;
  }
}

TEST_F(RecombinationTest, aProofShowsTheProcessInksThatASpotPlateIsMappedTo) {
  page("/ProcessColorModel /DeviceRGB /InterleavingStyle 2 /Preseparation << >>",
       "<< /Brand [/Magenta /Yellow] >> setcolorantmapping /Brand plate 12 12 box showpage "
       "<< /Preseparation null >> setpagedevice");
  EXPECT_EQ(kept_pages.at(0).pixel(15, 15, 3), (std::vector<int>{255, 0, 0}));
}

// As the same art comes out of a composite job.
TEST_F(RecombinationTest, aPlateIsPrintedInTheInksThatItsOwnIsMappedTo) {
  const std::string device =
      details("/Add true") + "/SeparationColorNames [/Gold] /Preseparation << >> ";
  const std::string map =
      "<< /Brand [/Gold] /Old [/Gold] /House [/Silver /Magenta] /Warm [/Yellow] >> "
      "setcolorantmapping ";
  // Each plate knocks out the others, and Old has art that is cut otherwise.
  const std::string inks[] = {"Magenta", "Brand", "Old", "House", "Warm"};
  std::string composite = map, separated = map;
  for (size_t plate = 0; plate < std::size(inks); ++plate) {
    separated += "/" + inks[plate] + " plate matrix setmatrix ";
    for (size_t ink = 0; ink < std::size(inks); ++ink) {
      const std::string place = std::to_string(12 * ink) + " 0 box ";
      // .4 setgray on a plate is .6 ink in the composite job, and 1 setgray clears the place of
      // the other inks as their knockout does.
      separated += (ink == plate ? ".4 setgray " : "1 setgray ") + place;
      if (plate == 0) composite += "/" + inks[ink] + " .6 ink " + place;
    }
    if (inks[plate] == "Old") separated += ".6 setgray 12 20 24 10 rectfill ";
    if (plate + 1 < std::size(inks)) separated += "showpage ";
  }
  composite += "/Old .4 ink 12 20 24 10 rectfill";
  page(details("/Add true") + "/SeparationColorNames [/Gold]", composite);
  // A copy, as the next call of page fills kept_pages anew.
  const std::vector<KeptPage> wanted = kept_pages;
  ASSERT_EQ(wanted.size(), 6u);
  page(device, separated + " showpage << /Preseparation null >> setpagedevice");
  // The plates give more pages than the composite job; the first six are compared, by name and by
  // pixels.
  ASSERT_GT(kept_pages.size(), 6u);
  for (size_t i = 0; i < wanted.size(); ++i) {
    EXPECT_EQ(kept_pages[i].color_name, wanted[i].color_name);
    EXPECT_EQ(kept_pages[i].raster(), wanted[i].raster()) << wanted[i].color_name;
  }
}

}  // namespace
}  // namespace rip
