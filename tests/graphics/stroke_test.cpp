// Strokes: widths, joins, caps, dashes, and the two strokers against each other.
#include <random>

#include "core/graphics/paths/charpath.h"
#include "core/graphics/paths/path_flatten.h"
#include "core/graphics/paths/path_shape.h"
#include "core/graphics/strokes/stroke_pen.h"
#include "core/interp/parameters/system_params.h"
#include "tests/graphics/fixture.h"

namespace rip {
namespace {

// Paints lines and curves on the one-bit page and checks single pixels, stretches of a row or the
// number of painted pixels. Most tests run whole programs through paint. The comparison of the two
// strokers instead leaves a path in current_gstate and hands it to each of them through
// stroke_current_path. Coordinates are pixels, so the expected edges follow from line width,
// matrix and dash pattern.
class StrokeTest : public PaintTest {
 protected:
  std::vector<bool> stroke_current_path(bool pieces) {
    page_.assign(kSize * kSize, false);
    stroke_params params = stroke_params_init(current_gstate->path, nullptr, true);
    TemporaryClose close(current_gstate->path);
    StrokePen pen = make_pen(params);
    // Must come before flatten_path, which isn't given a tolerance of its own.
    set_flatness_tolerance(params.line.flatness);
    OwnedPath flat;
    EXPECT_TRUE(flatten_path(current_gstate->path, flat));
    // Both strokers get the same pen and the same flattened path, so a difference in pixels comes
    // from the strokers alone.
    EXPECT_TRUE(pieces ? stroke_pieces(pen, flat.first_subpath, nullptr, nullptr)
                       : stroke_polygon(pen, flat.first_subpath, nullptr));
    return page_;
  }

  // The painted stretches of a row: "10-20 30-40".
  std::string row(int y) const {
    std::string text;
    for (int x = 0; x < kSize; ++x) {
      if (!at(x, y)) continue;
      // The inner loop moves x to the last painted pixel of the stretch; both numbers are
      // inclusive.
      int first = x;
      while (x + 1 < kSize && at(x + 1, y)) ++x;
      text += (text.empty() ? "" : " ") + std::to_string(first) + "-" + std::to_string(x);
    }
    return text;
  }
};

TEST_F(StrokeTest, AdjustedLinesAreAsWideEverywhere) {
  for (double width : {1.0, 2.0, 3.0, 4.0, 7.0}) {
    // Eight positions from 100 to 100.91: the width in pixels must not depend on where between two
    // pixels the line lies.
    for (double at = 100; at < 101; at += 0.13) {
      std::string w = std::to_string(width), c = std::to_string(at);
      int expected = static_cast<int>(width);
      paint("true setstrokeadjust " + w + " setlinewidth " + c + " 20 moveto " + c +
            " 40 lineto stroke");
      // From 20 to 40 the line touches 21 pixels, both ends included, so a width of 3 gives 63.
      EXPECT_EQ(painted(), expected * 21) << width << " upright at " << at;
      paint("true setstrokeadjust " + w + " setlinewidth 20 " + c + " moveto 40 " + c +
            " lineto stroke");
      EXPECT_EQ(painted(), expected * 21) << width << " level at " << at;
    }
  }
}

TEST_F(StrokeTest, WidthFollowsTheMatrix) {
  auto extent = [&](const std::string& program) {
    paint("true setstrokeadjust " + program);
    return row(60);
  };
  // The pen is scaled with the matrix: 10 units become 20 pixels across an upright line under "2 1
  // scale", but stay 10 under "1 2 scale".
  EXPECT_EQ(extent("2 1 scale 10 setlinewidth 50 40 moveto 50 80 lineto stroke"), "90-109");
  EXPECT_EQ(extent("1 2 scale 10 setlinewidth 100 20 moveto 100 40 lineto stroke"), "95-104");
  // What is squashed flat still shows.
  paint("1 0 scale 4 setlinewidth 20 0 moveto 60 0 lineto stroke");
  EXPECT_GT(painted(), 40);
  paint("50 50 translate 0 0 scale 4 setlinewidth 20 0 moveto 60 0 lineto stroke");
  // Here the whole line collapses into the point 50 50.
  EXPECT_LE(painted(), 1);
}

TEST_F(StrokeTest, JoinsAndCaps) {
  // A right angle has a miter ratio of 1 / sin 45 = 1.414, so a limit of 1.42 keeps the miter and
  // 1.41 cuts it. The miter reaches 160 160. The cut runs where x + y = 310, between 154 154 and
  // 158 158. A round join has radius 10: 156 156 is 8.5 from the corner, 158 158 is 11.3.
  const std::string corner = "20 setlinewidth 50 150 moveto 150 150 lineto 150 50 lineto stroke";
  paint("1.42 setmiterlimit " + corner);
  EXPECT_TRUE(at(158, 158));
  paint("1.41 setmiterlimit " + corner);
  EXPECT_FALSE(at(158, 158));
  EXPECT_TRUE(at(154, 154));
  paint("1 setlinejoin " + corner);
  EXPECT_TRUE(at(156, 156) && !at(158, 158));
  // A line that turns back on itself never grows a spike.
  paint("20 setlinewidth 1000 setmiterlimit 50 150 moveto 150 150 lineto 50 150 lineto stroke");
  EXPECT_FALSE(at(153, 150));

  const std::string line = "20 setlinewidth 50 100 moveto 100 100 lineto stroke";
  paint(line);
  EXPECT_EQ(row(100), "50-100");
  paint("2 setlinecap " + line);
  EXPECT_EQ(row(100), "40-110");
  paint("1 setlinecap " + line);
  EXPECT_EQ(row(100), "40-110");
  // This pixel is 12.8 from the line's end, outside a round cap of radius 10 but inside a square
  // one.
  EXPECT_FALSE(at(110, 92));
  paint("1 setlinecap 20 setlinewidth 100 100 moveto closepath stroke");
  // A closed subpath of a single point gets a round dot of about 3.14 * 10 * 10 = 314 pixels; the
  // open one below paints nothing.
  EXPECT_GT(painted(), 300);
  paint("1 setlinecap 20 setlinewidth 100 100 moveto stroke");
  EXPECT_EQ(painted(), 0);
  // Closed subpaths have corners and no ends.
  paint("10 setlinewidth 50 50 moveto 100 0 rlineto 0 100 rlineto -100 0 rlineto closepath stroke");
  EXPECT_TRUE(at(45, 45) && at(154, 154) && !at(100, 100));
}

// Where a ring comes back to its start, and where one arc takes over from another.
TEST_F(StrokeTest, ArcsMeetWithoutAWedge) {
  auto bare_within = [this](double least, double most) {
    int count = 0;
    for (int y = 0; y < kSize; ++y) {
      for (int x = 0; x < kSize; ++x) {
        const double radius = std::hypot(x - 128, y - 128);
        count += radius > least && radius < most && !at(x, y);
      }
    }
    return count;
  };
  for (int angle : {0, 30, 77}) {
    auto arc = [](int from, int to) {
      // Without the newpath, arc would draw a line from the current point to its start.
      return "newpath 128 128 70 " + std::to_string(from) + " " + std::to_string(to) + " arc ";
    };
    const std::string first = arc(angle, angle + 200), second = arc(angle + 200, angle + 360);
    for (const std::string& ring :
         {arc(angle, angle + 360) + "stroke", first + "stroke " + second + "stroke",
          first + "strokepath fill " + second + "strokepath fill"}) {
      paint("50 setlinewidth " + ring);
      // A pen of 50 on radius 70 covers 45 to 95. The bounds 47 and 92 leave out the edges, where
      // rounding and flattening decide.
      EXPECT_EQ(bare_within(47, 92), 0) << ring;
    }
  }
}

TEST_F(StrokeTest, Dashes) {
  const std::string line = " setdash 0 setlinewidth 0 100 moveto 100 100 lineto stroke";
  auto dashes = [&](const std::string& pattern) {
    paint(pattern + line);
    return row(100);
  };
  // The period is 50, so the next dash would start at 100, where the line ends, and nothing of it
  // shows. An offset of 10 uses up part of the first dash; -10 amounts to 40, with 10 of the gap
  // left; 5010 is a hundred periods and 10. A single 30 serves as dash and gap alike.
  EXPECT_EQ(dashes("[30 20] 0"), "0-30 50-80");
  EXPECT_EQ(dashes("[30 20] 10"), "0-20 40-70 90-100");
  EXPECT_EQ(dashes("[30] 0"), "0-30 60-90");
  EXPECT_EQ(dashes("[30 20] 30"), "20-50 70-100");
  EXPECT_EQ(dashes("[30 20] -10"), "10-40 60-90");
  EXPECT_EQ(dashes("[30 20] 5010"), "0-20 40-70 90-100");
  EXPECT_EQ(dashes("[0.2 0.2] 0"), "0-100");
  // These offsets are too large to have a meaningful place in the pattern; the strokes only have
  // to end.
  dashes("[30 20] 1e30");
  dashes("[3 2 1] -1e30");
  // Each subpath starts the pattern anew, and a corner doesn't.
  paint(
      "[30 20] 0 setdash 0 setlinewidth 0 10 moveto 40 10 lineto 40 40 lineto 0 50 moveto 40 50 "
      "lineto stroke");
  EXPECT_EQ(row(10), "0-30");
  EXPECT_EQ(row(50), "0-30");
  // The corner lies 40 along the path, inside the gap from 30 to 50. The blank thus goes on down
  // to y = 20, and the next dash begins there.
  EXPECT_TRUE(!at(40, 15) && at(40, 25));
  // Dashes out of sight cost nothing, and those in sight lie where they would.
  const std::string pen = "[7 3 5] 0 setdash 4 setlinewidth 1 setlinecap ";
  // The period is 7 + 3 + 5 taken once through as 15, but an odd pattern swaps dashes and gaps
  // each time and repeats after 30. The longer line starts 30000 = 1000 * 30 further left and so
  // meets x = 0 at the same place in the pattern.
  paint(pen + "0 100 moveto 300 100 lineto 10 20 moveto 300 110 lineto stroke");
  std::vector<bool> near = page_;
  paint(pen +
        "-30000 100 moveto 300 100 lineto 10 20 moveto 300 110 lineto 9000 9000 lineto stroke");
  int different = 0;
  for (int p = 0; p < kSize * kSize; ++p) different += near[p] != page_[p];
  EXPECT_LE(different, 30);  // the round start at the page's edge
  paint("[1 1] 0 setdash 4 setlinewidth -1e15 100 moveto 1e15 100 lineto stroke");
  EXPECT_GT(painted(), 500);
}

TEST_F(StrokeTest, BothStrokersPaintTheSameShape) {
  std::mt19937 random(1);
  auto number = [&](int low, int high) {
    return std::to_string(low + static_cast<int>(random() % (high - low + 1))) + " ";
  };
  // Pixels that only one of the two painted and that lie deeper than rounding reaches. What is left
  // are gaps between neighbouring lines that are less than a pixel wide.
  auto deep = [](const std::vector<bool>& in, const std::vector<bool>& out) {
    int count = 0;
    // The bounds keep p + dy * kSize + dx inside the page for dy and dx from -2 to 2.
    for (int p = 2 * kSize + 2; p < kSize * (kSize - 2) - 2; ++p) {
      bool surrounded = in[p] && !out[p];
      for (int dy = -2; surrounded && dy <= 2; ++dy) {
        for (int dx = -2; dx <= 2; ++dx) surrounded = surrounded && in[p + dy * kSize + dx];
      }
      // Counts a pixel only if the whole 5 by 5 square around it is painted in the one page while
      // the pixel itself is bare in the other.
      count += surrounded;
    }
    return count;
  };
  int total = 0;
  for (int i = 0; i < 1000; ++i) {
    std::string program = number(1, 40) + "setlinewidth " + number(0, 2) + "setlinejoin " +
                          number(0, 2) + "setlinecap " + number(60, 200) + number(60, 200) +
                          "moveto ";
    for (int segments = 1 + random() % 5; segments > 0; --segments) {
      bool curve = random() % 3 == 0;
      // A curve takes three points and a line takes one, each relative to the current point.
      for (int k = 0; k < (curve ? 6 : 2); ++k) program += number(-50, 50);
      program += curve ? "rcurveto " : "rlineto ";
    }
    if (random() % 2) program += "closepath";
    run("initgraphics");
    // The program only builds the path and sets the pen; stroke_current_path then reads both from
    // the graphics state.
    ASSERT_EQ(run(program), "");
    std::vector<bool> polygon = stroke_current_path(false), pieces = stroke_current_path(true);
    int differing = deep(pieces, polygon) + deep(polygon, pieces);
    // A few pixels may differ in one shape, but the sum over all thousand has to stay far below 8
    // each.
    ASSERT_LE(differing, 8) << program;
    total += differing;
  }
  EXPECT_LE(total, 100);
}

TEST_F(StrokeTest, OutlinesFillToTheStroke) {
  const std::string star =
      "8 setlinewidth 30 200 moveto 128 20 lineto 226 200 lineto 20 80 lineto 236 80 lineto "
      "closepath 60 230 moveto 100 180 160 250 200 220 curveto ";
  for (std::string style : {"", "1 setlinejoin 1 setlinecap ", "[20 10] 0 setdash "}) {
    paint(style + star + "stroke");
    std::vector<bool> stroke = page_;
    paint(style + star + "strokepath fill");
    int different = 0;
    for (int p = 0; p < kSize * kSize; ++p) different += stroke[p] != page_[p];
    // Allows two percent of the painted pixels, for edges that round differently.
    EXPECT_LT(different, painted() / 50) << style;
  }
  // The failed currentpoint stays on the stack under the true; "exch pop" takes it away.
  EXPECT_EQ(run("newpath strokepath {currentpoint} stopped exch pop"), "true");
}

TEST_F(StrokeTest, CharpathCollectsWhatWouldBePainted) {
  OwnedPath target;
  for (bool strokes : {false, true}) {
    charpath_collector collector{&target, strokes, nullptr};
    charpath_collecting = &collector;
    paint(
        "4 setlinewidth 10 10 moveto 20 10 lineto 20 20 lineto fill 50 50 moveto 90 50 lineto "
        "stroke 100 100 10 10 rectfill");
    // The pointer leads to a local of this loop, so it must be cleared before the collector goes.
    charpath_collecting = nullptr;
    EXPECT_EQ(painted(), 0);
    EXPECT_EQ(path_count_drawn_subpaths(target), 3);
    // The stroke comes as the line itself or as the shape around it.
    const subpath_record* line = target.first_subpath->next;
    // Without strokes, the second subpath has just one line, so its third segment is no lineto; an
    // outline has more sides.
    EXPECT_EQ(line->first->next->next->type == seg_lineto, strokes);
    EXPECT_EQ(path_bbox(target, kBboxAll).x2, 110);
    path_free(target.first_subpath);
    // The target is used again in the next round and must not keep pointers to the freed segments.
    path_init(target);
  }
}

TEST_F(StrokeTest, RectanglesWithAPenOfTheirOwn) {
  paint("true setstrokeadjust 4 setlinewidth 50 50 100 60 rectstroke");
  EXPECT_EQ(row(80), "48-51 148-151");
  paint("true setstrokeadjust 4 setlinewidth 50 50 100 60 [3 0 0 1 0 0] rectstroke");
  // The matrix applies to the pen only: it is 4 * 3 = 12 wide across the upright sides, while the
  // rectangle stays in place.
  EXPECT_EQ(row(80), "44-55 144-155");
}

}  // namespace
}  // namespace rip
