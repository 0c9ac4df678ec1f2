// How pages end, begin and are counted.
#include "core/pagedev/page_cycle.h"

#include "core/interp/vm.h"
#include "tests/pagedev/fixture.h"

namespace rip {
namespace {

// Drives a page device through BeginPage and EndPage and checks when a page goes out, what it
// carries and when the count moves on. The fixture defines `device`, whose two procedures append
// to the string `log`; a test installs it with setpagedevice, prints, and reads the trace through
// noted(), which empties it again. Pages that go out land in kept_pages, where inked() counts
// their marks. The trace B0E0/0B1 reads as page 0 begun, page 0 ended for reason 0, page 1 begun.
class PageCycleTest : public PagesTest {
 protected:
  // A PostScript string can't grow, so `say` makes one as long as both, copies the old log and the
  // new piece into it and stores that as `log`. EndPage leaves its reason code on the stack for
  // `output`, which answers true unless the code is 2, the device being replaced. A test that
  // redefines `output` must take that code off the stack too.
  PageCycleTest() {
    // BeginPage and EndPage note what they are told, and leave the answer to `output`.
    EXPECT_EQ(run(R"(
        /log () def
        /say {
          log length 1 index length add string dup 0 log putinterval
          dup log length 4 -1 roll putinterval /log exch def
        } def
        /output { 2 ne } def
        /device <<
          /PageSize [20 20]
          /BeginPage { (B) say 5 string cvs say }
          /EndPage { exch (E) say 5 string cvs say dup (/) say 5 string cvs say output }
        >> def)"),
              "");
  }
  // What has been noted since the last time.
  std::string noted() {
    // run() shows the string with its parentheses, as in (B0E0/0), so the first and the last
    // character are cut off.
    std::string text = run("log /log () def");
    return text.substr(1, text.size() - 2);
  }
  int inked(size_t page) {
    std::vector<uint8_t> raster = kept_pages[page].raster();
    return static_cast<int>(raster.size() - size_t(std::count(raster.begin(), raster.end(), 0)));
  }
  static constexpr const char* kMark = " 0 0 4 4 rectfill ";
};

TEST_F(PageCycleTest, showpageEndsCountsAndBegins) {
  EXPECT_EQ(run("device setpagedevice showpage showpage"), "");
  EXPECT_EQ(noted(), "B0E0/0B1E1/0B2");
  // The answer false keeps the marks, but the next page begins all the same.
  kept_pages.clear();
  EXPECT_EQ(run(std::string("/output { pop false } def") + kMark + "showpage"), "");
  EXPECT_EQ(noted(), "E2/0B3");
  EXPECT_TRUE(kept_pages.empty());
  EXPECT_EQ(run("/output { pop true } def showpage showpage"), "");
  ASSERT_EQ(kept_pages.size(), 2u);
  // The mark is still on the raster from the page that was answered false. The answer true wipes
  // it, so the second page is blank.
  EXPECT_GT(inked(0), 0);
  EXPECT_EQ(inked(1), 0);
}

TEST_F(PageCycleTest, copies) {
  EXPECT_EQ(run("device setpagedevice userdict /#copies 3 put showpage"), "");
  EXPECT_EQ(kept_pages.size(), 3u);
  // NumCopies outranks #copies, which is still 3 in userdict: 3 + 2 = 5 pages. A count of zero or
  // below prints nothing.
  EXPECT_EQ(run("<< /NumCopies 2 >> setpagedevice showpage"), "");
  EXPECT_EQ(kept_pages.size(), 5u);
  EXPECT_EQ(
      run("<< /NumCopies 0 >> setpagedevice showpage << /NumCopies -1 >> setpagedevice showpage"),
      "");
  EXPECT_EQ(kept_pages.size(), 5u);
  // A sheet that isn't full goes out at the end of the job, which has taken them back by then.
  EXPECT_EQ(run(std::string("<< /NumCopies null /Imposition true /EndPage { exch pop 2 eq } >> "
                            "setpagedevice save /#copies 4 def") +
                kMark + "showpage restore"),
            "");
  EXPECT_EQ(kept_pages.size(), 5u);
  EXPECT_TRUE(end_last_page());
  // The sheet goes out with the 4 copies in force at its showpage, 5 + 4 = 9. After the restore
  // #copies is 3 again, which would have given 8.
  EXPECT_EQ(kept_pages.size(), 9u);
}

TEST_F(PageCycleTest, copypageByLanguageLevel) {
  EXPECT_EQ(run(std::string("device setpagedevice") + kMark + "copypage copypage"), "");
  // At level 3 copypage acts as showpage does: the reason is 0, the count moves on and the marks
  // are wiped.
  EXPECT_EQ(noted(), "B0E0/0B1E1/0B2");
  EXPECT_GT(inked(0), 0);
  EXPECT_EQ(inked(1), 0);
  vm->language_level = 2;
  kept_pages.clear();
  EXPECT_EQ(run(std::string(kMark) + "copypage copypage"), "");
  // At level 2 the reason is 1, the count stays at 2 although BeginPage runs again, and both pages
  // carry the same marks.
  EXPECT_EQ(noted(), "E2/1B2E2/1B2");
  EXPECT_GT(inked(0), 0);
  EXPECT_EQ(inked(1), inked(0));
}

TEST_F(PageCycleTest, erasepageAndEraseColor) {
  EXPECT_EQ(run(std::string("device setpagedevice") + kMark + "erasepage showpage"), "");
  EXPECT_EQ(inked(0), 0);
  EXPECT_EQ(
      run("<< /EraseColor { 0.5 setgray } >> setpagedevice 1 setgray 0 0 4 4 rectfill showpage"),
      "");
  // Half grey is 127.5 of 255, cut to 127. Pixel (1, 18) lies under the white rectangle, whose
  // user y from 0 to 4 falls into the last rows of a page 20 high.
  EXPECT_EQ(kept_pages[1].pixel(10, 5), std::vector{127});
  EXPECT_EQ(kept_pages[1].pixel(1, 18), std::vector{0});
  // Colours without any ink are paper.
  EXPECT_EQ(run("<< /EraseColor { [/Separation /None /DeviceGray {}] setcolorspace } >> "
                "setpagedevice showpage << /EraseColor { /Pattern setcolorspace } >> "
                "setpagedevice showpage"),
            "");
  EXPECT_EQ(inked(2) + inked(3), 0);
  // The plate of a spot colour is negative with the others.
  // So it is where the job paints the paper, but not below a ground that is turned by itself.
  const std::string turned = "{ 1 exch sub } settransfer ", cover = "clippath 1 setgray fill ";
  // The transfer function in force when the whole paper is painted decides, not how dark the paint
  // comes out: plain black leaves the plate positive. A rectangle of 19.5 by 19.5 touches all 20
  // rows and columns and counts; one that is 18 high leaves rows 0 and 1 bare and doesn't.
  for (const auto& [paper, ink] : std::vector<std::pair<std::string, int>>{
           {turned + "erasepage", 255},
           {turned + cover, 255},
           {turned + "0 setgray 0 0 19.5 19.5 rectfill", 255},
           {turned + "erasepage " + cover, 255},
           {turned + "1 setgray 0 0 19 18 rectfill", 0},
           {"gsave " + turned + cover + "0 setgray 5 5 1 1 rectfill grestore", 0},
           {"<< /NegativeJob true >> setuserparams " + cover, 255},
           {"clippath 0 setgray fill", 0},
           {cover, 0},
       }) {
    for (const std::string joins : {"null", "<< >>"}) {
      // Transfer functions and user parameters outlive a page, so save and restore keep each case
      // from reaching the next.
      EXPECT_EQ(run("save << /EraseColor null /Separations true /SeparationColorNames [/Gold] "
                    "/BeginPage { pop 2 2 1 1 rectfill } /Preseparation " +
                    joins + " >> setpagedevice " + paper +
                    " [/Separation /Gold /DeviceGray {}] setcolorspace 9 9 1 1 rectfill showpage "
                    "restore"),
                "");
      EXPECT_EQ(kept_pages.back().color_name, "Gold");
      // Pixel (3, 13) is clear of BeginPage's square and of the one in Gold, so it shows the bare
      // plate: 255 if negative, 0 if not.
      EXPECT_EQ(kept_pages.back().pixel(3, 13), std::vector{ink}) << paper << joins;
    }
  }
}

TEST_F(PageCycleTest, anErrorInEndPageIsTheJobsAndThePageStays) {
  // Popping both operands leaves no answer at all; popping one leaves the page count where a
  // boolean is due.
  const std::pair<std::string, std::string> kCases[] = {
      {"{ pop pop }", "undefined: --"},
      {"{ pop }", "typecheck: --"},
  };
  for (const auto& [bad, error] : kCases) {
    for (const char* op : {"showpage", "copypage"}) {
      // The branch for reason 2 gives a proper false, so replacing the device on the next turn
      // doesn't run into the bad part.
      run("device setpagedevice << /EndPage { dup 2 eq { pop pop false } " + bad +
          " ifelse } >> setpagedevice" + kMark);
      EXPECT_EQ(run(std::string(op)), error + op + "--") << bad;
      EXPECT_TRUE(kept_pages.empty()) << bad;
    }
  }
}

TEST_F(PageCycleTest, pageRange) {
  // The range counts pages from 1, though BeginPage is told 0 for the first: pages 2, 4 and 5 go
  // out.
  EXPECT_EQ(
      run("device setpagedevice << /PageRange [2 [4 5]] >> setpagedevice 5 { showpage } repeat"),
      "");
  ASSERT_EQ(kept_pages.size(), 3u);
  // The range goes with its device.
  EXPECT_EQ(run("<< /PageRange null >> setpagedevice "
                "gsave << /PageRange [2] >> setpagedevice showpage showpage grestore showpage"),
            "");
  // Inside the gsave just the second page goes out, as the new device counts from 1 again. After
  // the grestore there is no range: 3 + 1 + 1 = 5.
  EXPECT_EQ(kept_pages.size(), 5u);
  // In turn: out of order, a pair that runs backwards, a page below 1, and three numbers where a
  // pair is due.
  for (const char* bad : {"[1 [3 5] 4]", "[[2 1]]", "[0]", "[[1 2 3]]"}) {
    std::string answer = run(std::string("<< /PageRange ") + bad + " >> setpagedevice");
    EXPECT_EQ(answer.substr(0, 10), "rangecheck") << bad;
  }
}

// A device lives as long as the graphics state that it was installed in.
TEST_F(PageCycleTest, grestoreBringsTheOldDeviceBack) {
  EXPECT_EQ(run("device setpagedevice save gsave 2 2 8 8 rectclip 7 7 moveto"), "-save-");
  noted();
  EXPECT_EQ(run("gsave << /PageSize [50 60] /HWResolution [144 144] >> setpagedevice showpage "
                "grestore currentpagedevice /PageSize get aload pop currentpoint "
                "0 0 100 100 rectfill showpage"),
            "20 20 7.0 7.0");
  ASSERT_EQ(kept_pages.size(), 2u);
  EXPECT_EQ(kept_pages[0].parameters["ImageWidth"], 100);
  EXPECT_EQ(kept_pages[1].parameters["ImageWidth"], 20);
  // The old clip is back as well. It runs from 2 to 10 and touches the pixels at both edges, so 9
  // * 9 = 81 are filled.
  EXPECT_EQ(inked(1), 81);
}

TEST_F(PageCycleTest, requestsThatFailChangeNothing) {
  EXPECT_EQ(run("device setpagedevice save pop"), "");
  // The new PageSize would do by itself, but the bad resolution beside it makes the whole request
  // fail, so the size stays 20 by 20.
  EXPECT_EQ(run("{ << /PageSize [30 30] /HWResolution (x) >> setpagedevice } stopped exch pop "
                "currentpagedevice /PageSize get aload pop"),
            "true 20 20");
  EXPECT_EQ(run("<< /Unheard (of) >> setpagedevice currentpagedevice /Unheard known"), "false");
  // An unknown key is passed over by default; PolicyNotFound 0 turns it into an error.
  EXPECT_EQ(run("<< /Policies << /PolicyNotFound 0 >> >> setpagedevice "
                "{ << /Unheard (of) >> setpagedevice } stopped exch pop"),
            "true");
  EXPECT_EQ(run("showpage"), "");
  EXPECT_EQ(kept_pages.back().parameters["ImageWidth"], 20);
}

// BeginPage places three pages side by side; the job can't tell.
TEST_F(PageCycleTest, imposedPages) {
  // EndPage says true for each third page alone, so the marks of pages 0 and 1 stay on the sheet
  // until page 2 ends.
  EXPECT_EQ(run("<< /PageSize [160 40] /Imposition true "
                "/BeginPage { 3 mod 50 mul 5 translate 0 0 40 30 rectclip } "
                "/EndPage { 2 ne exch 3 mod 2 eq and } >> setpagedevice "
                "3 { 0 0 9 9 rectfill 35 20 30 30 rectfill showpage } repeat "
                "matrix currentmatrix aload pop"),
            "1.0 0.0 0.0 -1.0 0.0 40.0");
  ASSERT_EQ(kept_pages.size(), 1u);
  std::vector<uint8_t> raster = kept_pages[0].raster();
  for (int32_t y = 0; y < 40; ++y) {
    for (int32_t x = 0; x < 160; ++x) {
      // User y is 40 minus device y and each page starts at 5, hence 35 - y. The clip of 40 by 30
      // cuts the second rectangle, which would reach 65 and 50. Columns from 150 on would belong
      // to a fourth page.
      int32_t own_x = x % 50, own_y = 35 - y;  // of the page that the pixel lies on
      bool inside = x < 150 && ((own_x <= 9 && own_y >= 0 && own_y <= 9) ||
                                (own_x >= 35 && own_x <= 40 && own_y >= 20 && own_y <= 30));
      ASSERT_EQ(raster[size_t(y * 160 + x)] == 255, inside) << x << " " << y;
    }
  }
}

TEST_F(PageCycleTest, pagebbox) {
  EXPECT_NE(run("device setpagedevice pagebbox").find("nocurrentpoint"), std::string::npos);
  // The rectangle spans x from 3 to 8 and y from 4 to 10. Pixels touched at the edges count whole,
  // so the box reaches 9 on the right and 3 at the bottom.
  EXPECT_EQ(run("3 4 5 6 rectfill pagebbox"), "3.0 3.0 9.0 10.0");
}

}  // namespace
}  // namespace rip
