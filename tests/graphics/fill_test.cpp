// Filled shapes, pixel by pixel.
#include <random>

#include "tests/graphics/fixture.h"

namespace rip {
namespace {

class FillTest : public PaintTest {};

TEST_F(FillTest, TouchedPixelsArePainted) {
  paint("10 10 moveto 20 10 lineto 20 20 lineto 10 20 lineto fill");
  // Columns and rows 10 to 20 are painted, both ends included, which makes 11 each way.
  EXPECT_EQ(painted(), 11 * 11);
  EXPECT_TRUE(at(10, 10) && at(20, 20) && !at(21, 20) && !at(9, 10));
  // The path must be recognised as a rectangle and not arrive as an edge list.
  EXPECT_EQ(rectangles_, 1);
  // The same square from other corners, as arrays, as encoded numbers and upside down. The last
  // reaches 10.5 + 9.9 = 20.4, still in pixel 20.
  for (const char* same :
       {"10 10 10 10 rectfill", "20 20 -10 -10 rectfill", "[10 10 10 10] rectfill",
        "<950000040000000a0000000a0000000a0000000a> rectfill",
        "<95b0040000002041000020410000204100002041> rectfill", "180 rotate -20 -20 10 10 rectfill",
        "10.5 10.5 9.9 9.9 rectfill"}) {
    paint(same);
    EXPECT_EQ(painted(), 11 * 11) << same;
    EXPECT_TRUE(at(10, 10) && at(20, 20)) << same;
    EXPECT_EQ(rectangles_, 1) << same;
  }
  paint("10 10 moveto 30 10 lineto 20 20 lineto closepath fill");
  // Both sides run at 45 degrees, so each row loses a pixel at either end: 21, 19, then 17.
  EXPECT_EQ(picture(9, 9, 31, 12),
            "......................./.#####################./..###################../"
            "...#################...");
}

TEST_F(FillTest, Rules) {
  const std::string squares =
      "10 10 moveto 30 0 rlineto 0 30 rlineto -30 0 rlineto closepath "
      "20 20 moveto 30 0 rlineto 0 30 rlineto -30 0 rlineto closepath ";
  paint(squares + "fill");
  // Each square is 31 pixels wide, and the 21 by 21 they share, from 20 to 40, counts once.
  EXPECT_EQ(painted(), 2 * 31 * 31 - 21 * 21);
  paint(squares + "eofill");
  EXPECT_TRUE(at(15, 15) && at(45, 45) && !at(30, 30));
  paint("20 20 moveto 20 20 lineto fill");
  EXPECT_EQ(painted(), 1);
  // A lone moveto paints nothing, nor does a triangle that lies wholly outside the clip.
  paint("5 5 moveto fill 10 10 20 20 rectclip 0 0 moveto 8 0 lineto 4 8 lineto fill");
  EXPECT_EQ(painted(), 0);
}

TEST_F(FillTest, SharedEdgesLeaveNoPaper) {
  std::mt19937 random(7);
  std::uniform_real_distribution<double> near(-3, 3);
  for (int i = 0; i < 200; ++i) {
    // A quadrilateral in two triangles, and the whole.
    double x[4] = {20 + near(random), 200 + near(random), 220 + near(random), 30 + near(random)};
    double y[4] = {20 + near(random), 40 + near(random), 180 + near(random), 210 + near(random)};
    auto shape = [&](std::initializer_list<int> list, const char* paint) {
      std::string text;
      for (int c : list) {
        const char* add = text.empty() ? " moveto " : " lineto ";
        text += std::to_string(x[c]) + " " + std::to_string(y[c]) + add;
      }
      return text + "closepath " + paint + " ";
    };
    paint(shape({0, 1, 2, 3}, "fill"));
    // A copy, because the next paint() empties the page.
    std::vector<bool> whole = page_;
    paint(shape({0, 1, 2}, "fill") + shape({0, 2, 3}, "fill"));
    // Asks one way only: the triangles may paint more than the whole, but must not miss any of it.
    for (int p = 0; p < kSize * kSize; ++p) ASSERT_TRUE(page_[p] || !whole[p]) << i;
    // What is filled and then stroked has no gap between the two.
    paint(shape({0, 1, 2, 3}, "fill") + "2 setlinewidth " + shape({0, 1, 2, 3}, "stroke"));
    // One unbroken run changes twice along a row, on and off. A gap between the fill and its
    // stroke would make it four.
    for (int row = 0; row < kSize; ++row) {
      int edges = 0;
      for (int c = 1; c < kSize; ++c) edges += at(c, row) != at(c - 1, row);
      ASSERT_LE(edges, 2) << i;
    }
  }
}

TEST_F(FillTest, TurnedPagesTurnTheirPixels) {
  std::mt19937 random(3);
  // The fraction is .1 plus some eighths, up to .85, and never zero. A whole y would turn into the
  // whole number 256 - y and land one pixel beyond the 255 - y looked for below.
  auto number = [&] { return std::to_string(5.1 + random() % 240 + random() % 7 / 8.0) + " "; };
  for (int i = 0; i < 200; ++i) {
    std::string shape = number() + number() + "moveto ";
    for (int segments = 2 + random() % 3; segments > 0; --segments) {
      bool curve = random() % 2;
      for (int k = 0; k < (curve ? 6 : 2); ++k) shape += number();
      shape += curve ? "curveto " : "lineto ";
    }
    shape += i % 2 ? "fill" : "eofill";
    paint(shape);
    std::vector<bool> upright = page_;
    // The turn takes x y to 256 - y and x, so what was row y is now column 255 - y.
    paint("256 0 translate 90 rotate " + shape);
    int different = 0;
    for (int y = 0; y < kSize; ++y) {
      for (int x = 0; x < kSize; ++x) different += upright[y * kSize + x] != at(255 - y, x);
    }
    ASSERT_EQ(different, 0) << shape;
  }
}

TEST_F(FillTest, PointsInside) {
  const std::string ring = "50 50 40 0 360 arc closepath 50 50 20 0 360 arc closepath ";
  // Both circles run the same way, so the middle has winding 2: inside for infill, outside for
  // ineofill. The point 50 80 is 30 from the middle, within the ring, and 50 95 is 45 away, beyond
  // it.
  EXPECT_EQ(run(ring + "50 50 infill 50 50 ineofill 50 80 ineofill 50 95 infill"),
            "true false true false");
  // The line reaches 5 to either side, up to 15, so 13 is on it and 17 isn't. The current point
  // shows that testing keeps the path.
  EXPECT_EQ(run("newpath 10 10 moveto 90 10 lineto 10 setlinewidth 50 13 instroke 50 17 instroke "
                "currentpoint"),
            "true false 90.0 10.0");
  EXPECT_EQ(run("newpath 1 1 infill"), "false");
  // After the error the operand is still on the stack.
  EXPECT_EQ(run("1 infill"), "stackunderflow: --infill-- | 1");
}

}  // namespace
}  // namespace rip
