// User paths: what they may say, what they paint, and what is kept of them.
#include "core/graphics/gstate.h"
#include "core/graphics/user_paths/user_path_cache.h"
#include "core/graphics/user_paths/user_path_writer.h"
#include "core/interp/low_memory.h"
#include "core/interp/vm.h"
#include "tests/images/fixture.h"

namespace rip {
namespace {

// The constructor sets the cache limits and defines walk, which gathers the current path into one
// array, so that 1 2 moveto reads as [1.0 2.0 /m]. Names defined in one run serve the next.
// Between its cases expect resets only the path and the matrix; a line width, for example, carries
// over.
class UserPathsTest : public ImagesTest {
 protected:
  UserPathsTest() {
    upath_cache_init();
    // ucachestatus gives the first limit back as 1048576. The painting test also needs the room,
    // for it counts on every way adding a form and none being pushed out.
    system_params.MaxFontCache = system_params.MaxUPathCache = 1 << 20;
    vm->user.MaxUPathItem = 1 << 16;
    size_ = 96;
    run("/walk { [ { /m } { /l } { /c } { /z } pathforall ] } def");
  }
  void expect(std::initializer_list<std::pair<const char*, const char*>> cases) {
    for (auto [program, left] : cases) {
      run("newpath matrix setmatrix");
      EXPECT_EQ(run(std::string("{") + program + "} exec"), left) << program;
    }
  }
  // Returns the error's name, the text before the first colon, and checks that the failed uappend
  // left the earlier path as it was.
  std::string error_of(const std::string& user_path) {
    std::string outcome = run("newpath 1 2 moveto " + user_path + " uappend");
    EXPECT_EQ(run("walk"), "[1.0 2.0 /m]") << user_path;
    return outcome.substr(0, outcome.find(':'));
  }
};

TEST_F(UserPathsTest, malformedOnesLeaveThePathAlone) {
  // error_of has already set a current point at 1 2, yet a lineto or rmoveto right after setbbox
  // is refused: a user path needs a moveto of its own. Surplus and missing numbers are a typecheck
  // as well.
  for (const char* user_path : {"5",
                                "{1 2 3}",
                                "{0 0 9 9 setbbox 1 1 lineto}",
                                "{0 0 9 9 setbbox 1 1 rmoveto}",
                                "{1 1 moveto 2 2 lineto}",
                                "{0 0 9 9 setbbox ucache}",
                                "{0 ucache 0 9 9 setbbox}",
                                "{0 0 9 9 setbbox 1 2 3 4 5 6 7 8 9 moveto}",
                                "{0 0 9 9 setbbox 1 1 moveto 2}",
                                "{0 0 9 9 setbbox 1 1 1 moveto}",
                                "{0 0 9 9 setbbox 1 1 moveto fill}",
                                "{0 0 9 9 setbbox 1 (1) moveto}",
                                "[[0 0 9 9 1 1] <00 01 21>]",
                                "[[0 0 9 9 1 1] <00 0c>]",
                                "[[0 0 9 9 1 1] <00 20 01>]",
                                "[[0 0 9 9 1 1] <00 22 22 01>]",
                                "[[0 0 9 9 1] <00 01>]",
                                "[[0 0 9 9 1 1 1] <00 01>]",
                                "[(text) <00>]",
                                "[[0 0 9 9] 0]"}) {
    EXPECT_EQ(error_of(user_path), "typecheck") << user_path;
  }
  EXPECT_EQ(error_of("{9 0 0 9 setbbox}"), "rangecheck");
  // Relative steps are held to the box by where they end: 5 5 and another 5 5 reach 10 10, outside
  // 9 9.
  EXPECT_EQ(error_of("{0 0 9 9 setbbox 1 1 moveto 5 5 lineto 5 5 rlineto}"), "rangecheck");
  EXPECT_EQ(error_of("{0 0 9 9 setbbox 1 1 moveto} executeonly"), "invalidaccess");
}

TEST_F(UserPathsTest, appendingAndWriting) {
  // The translate case gives 11 -3 because uappend rounds the translation, 10.5 and -2.5, to whole
  // numbers, halves away from zero. In the ustrokepath case the matrix shapes the pen: width 2
  // times 3 makes the outline 6 high, while its length stays 9.
  expect({
      {"[[0 0 9 9 0 0 1 1 2 2 3 3] <00 01 23 03>] uappend walk",
       "[0.0 0.0 /m 1.0 1.0 /l 2.0 2.0 /l 3.0 3.0 /l]"},
      {"10.5 -2.5 translate {0 0 9 9 setbbox 0 0 moveto} uappend matrix setmatrix walk",
       "[11.0 -3.0 /m]"},
      // A lone moveto gives way, the box does not stay, and the path goes on.
      {"7 7 moveto {0 0 2 2 setbbox 1 1 moveto 2 2 lineto} bind uappend 20 20 lineto walk",
       "[1.0 1.0 /m 2.0 2.0 /l 20.0 20.0 /l]"},
      {"7 7 moveto 8 8 lineto {0 0 2 2 setbbox 1 1 moveto closepath 2 2 moveto} uappend "
       "1 0 rlineto walk",
       "[7.0 7.0 /m 8.0 8.0 /l 1.0 1.0 /m /z 2.0 2.0 /m 3.0 2.0 /l]"},
      {"2 4 scale 1 1 moveto 3 1 lineto closepath 0 2 lineto true upath",
       "{ucache 0.0 1.0 3.0 2.0 setbbox 1.0 1.0 moveto 3.0 1.0 lineto closepath 0.0 2.0 lineto}"},
      {"true upath", "nocurrentpoint: --upath-- | true"},
      {"30 rotate 3 .7 scale 9.1 7.3 3.3 10 300 arc 1 1 moveto 2 9 8 8 1 arct "
       "walk length false upath newpath uappend walk length eq",
       "true"},
      {"2 setlinewidth {0 0 9 9 setbbox 0 0 moveto 9 0 lineto} [1 0 0 3 0 0] ustrokepath pathbbox "
       "3 -1 roll sub round 3 1 roll exch sub round",
       "6.0 9.0"},
  });
  current_gstate->path.outline_marker = 1;
  EXPECT_EQ(run("true upath"), "invalidaccess: --upath-- | true");
}

// Long runs of one operator, and more numbers than a string holds.
TEST_F(UserPathsTest, encodedOnesAreReadBack) {
  for (int lines : {1, 500, 9000}) {
    run("newpath 5 5 3 0 90 arc closepath 0 0 moveto" + str(lines) + "{1 .5 rlineto} repeat");
    const std::string before = run("{} {} {} {} pathforall");
    ps_object encoded;
    ASSERT_TRUE(userpath_write_encoded(current_gstate->path, {}, false, encoded) &&
                push_operand(encoded));
    EXPECT_EQ(encoded.array[0].is(PsType::long_string), lines == 9000);
    // Box, moveto, curve, closepath and moveto take one byte each, 5 in all. A single line adds
    // its operator, making 6. Longer runs take a count byte and an operator byte for up to 255 -
    // 32 = 223 lines: 500 lines need 3 such pairs, 5 + 6 = 11, and 9000 need 41, 5 + 82 = 87.
    EXPECT_EQ(encoded.array[1].length, lines == 1 ? 6 : lines == 500 ? 11 : 87);
    EXPECT_EQ(run("newpath uappend {} {} {} {} pathforall"), before);
  }
}

TEST_F(UserPathsTest, insideness) {
  // Both circles of ring run the same way, so its centre has winding number 2: inside for inufill,
  // outside for inueofill. cvlit makes the names push these arrays instead of running them.
  run("/ring {0 0 40 40 setbbox 20 20 20 0 360 arc 30 20 moveto 20 20 10 0 360 arc} cvlit def "
      "/dot {18 18 22 22 setbbox 20 20 2 0 360 arc} cvlit def "
      "/bar {0 0 40 40 setbbox 19 24 moveto 21 24 lineto} cvlit def /none [0 0 1 1 /setbbox] def");
  // bar lies at y = 24 and dot reaches up to 22. A pen 2 wide covers 23 to 25 and misses it; made
  // three times as high it covers 21 to 27 and touches.
  expect({
      {"20 20 ring inufill 20 20 ring inueofill 35 20 ring inueofill", "true false true"},
      {"dot ring inufill dot ring inueofill none ring inufill", "true false false"},
      {"ring uappend dot infill dot ineofill dot instroke", "true false false"},
      {"2 setlinewidth dot bar inustroke dot bar [1 0 0 3 0 0] inustroke 20 24 bar inustroke",
       "false true true"},
      {"20 {0 0 1 1 setbbox} inufill", "stackunderflow: --inufill-- | 20 {0 0 1 1 setbbox}"},
  });
}

TEST_F(UserPathsTest, cachedOrNotTheyPaintWhatThePathWould) {
  const std::string shape =
      " -20 -20 moveto 20.3 -7 30 30 0 20.6 curveto 10 -15.5 lineto -25 9 lineto closepath "
      "0 0 12.2 0 270 arc -30 -28 moveto 40 0 rlineto 0 3 rlineto ";
  const std::pair<const char*, const char*> ways[] = {
      {"", "fill"},
      {"", "eofill"},
      {"3 setlinewidth", "stroke"},
      {"0 setlinewidth", "stroke"},
      {"true setstrokeadjust 1.4 setlinewidth", "stroke"},
      {"4 setlinewidth 1 setlinecap [2 7] 1 setdash", "stroke"},
      {"4 setlinewidth 1 setlinecap [2 7] 3 setdash", "stroke"},
      {"0 0 25 0 360 arc clip newpath 30 rotate", "fill"},
  };
  for (auto [state, paint] : ways) {
    // The two places lie whole units apart, 43 and -36, and differ in grey, so one cached form can
    // serve both only if it holds neither position nor colour.
    auto twice = [&](const std::string& draw) {
      const std::string once = std::string("gsave translate ") + state + " " + draw + " grestore ";
      return page(kGray, "40 41 " + once + ".5 setgray 83 5 " + once);
    };
    const Bytes8 wanted = twice(shape + paint);
    const int before = upath_cache_usage().forms;
    EXPECT_EQ(twice("{-40 -40 40 40 setbbox" + shape + "} u" + paint), wanted) << state << paint;
    EXPECT_EQ(upath_cache_usage().forms, before);
    EXPECT_EQ(twice("{ucache -40 -40 40 40 setbbox" + shape + "} u" + paint), wanted) << state;
    // Two drawings add one form. Since this holds for every way, fill and eofill cannot share an
    // entry, nor can dash offsets 1 and 3.
    EXPECT_EQ(upath_cache_usage().forms, before + 1) << state << paint;
  }
}

TEST_F(UserPathsTest, theCacheKeepsItsLimitsAndGivesWay) {
  // forms keeps one result of ucachestatus, the number of cached forms, by rolling it below the
  // mark and popping the rest.
  run("<< /PageSize [99 99] >> setpagedevice /forms { ucachestatus pop pop 4 1 roll pop pop pop } "
      "def /disc { gsave dup scale {ucache -1 -1 1 1 setbbox 0 0 1 0 360 arc} ufill grestore } "
      "def");
  EXPECT_EQ(run("10 disc 10 disc 1e4 disc 1e30 disc forms"), "1");
  EXPECT_EQ(run("mark 7 0 setucacheparams 11 disc forms mark 5000 setucacheparams"), "1");
  EXPECT_EQ(run("ucachestatus"),
            "-mark- " + std::to_string(upath_cache_usage().bytes) + " 1048576 1 2147483647 5000");
  system_params.MaxUPathCache = 3000;
  // These are 30 discs of different sizes. The lower bound shows that making room does not empty
  // the cache.
  run("11 1 40 { disc } for");
  EXPECT_GT(upath_cache_usage().bytes, 2000);
  EXPECT_LE(upath_cache_usage().bytes, 3000);
  // Forms painted on the current page are still in use, so the purge frees nothing until showpage
  // has run; after that it empties the cache.
  EXPECT_EQ(handle_low_memory(0, kPurgeFonts), 0) << "the page needs them";
  run("showpage");
  EXPECT_GT(handle_low_memory(0, kPurgeFonts), 0);
  EXPECT_EQ(upath_cache_usage().bytes, 0);
  expect({{"mark -1 setucacheparams", "rangecheck: --setucacheparams-- | -mark- -1"},
          {"mark .5 9 setucacheparams", "typecheck: --setucacheparams-- | -mark- 0.5"},
          {"9 setucacheparams", "unmatchedmark: --setucacheparams--"}});
}

}  // namespace
}  // namespace rip
