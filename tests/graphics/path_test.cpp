// Building paths and taking them apart.
#include "core/graphics/paths/path_flatten.h"
#include "core/graphics/paths/path_shape.h"
#include "core/interp/parameters/system_params.h"
#include "tests/graphics/fixture.h"

namespace rip {
namespace {

// Checks path operators in two ways: through what programs report with pathforall, pathbbox and
// currentpoint, and through the segment lists of the current path. The lists hold device
// coordinates and show what programs can't see, such as the segments that end an open subpath or
// start one after closepath. The conic test builds its path by hand and calls the reversal
// directly.
class PathTest : public GraphicsTest {
 protected:
  // The segments of the current path: "1(0 0) 3(10 0) 13(0 0)" with their type numbers.
  std::string segments() {
    std::string text;
    for (subpath_record* s = current_gstate->path.first_subpath; s; s = s->next) {
      for (path_segment* p = s->first; p; p = p->next) {
        char buffer[80];
        snprintf(buffer, sizeof buffer, "%s%d(%g %g)", text.empty() ? "" : " ", p->type, p->x,
                 p->y);
        text += buffer;
      }
    }
    return text;
  }

  void expect_segments(std::initializer_list<Case> cases) {
    for (const Case& test : cases) {
      run("gsave newpath");
      // The program must leave nothing on the stack. Its path is read before the grestoreall,
      // which would bring back the old one.
      EXPECT_EQ(run(test.program), "") << test.program;
      EXPECT_EQ(segments(), test.left) << test.program;
      run("grestoreall");
    }
  }
};

TEST_F(PathTest, Construction) {
  // A moveto right after another replaces it, and a second closepath adds nothing. Type 13 ends an
  // open subpath when another one follows; 12 starts the subpath that a lineto or curveto needs
  // after closepath. With "2 3 scale 5 6 translate", the point 1 1 is stored as (1 + 5) * 2 = 12
  // and (1 + 6) * 3 = 21.
  expect_segments({
      {"0 0 moveto 10 10 moveto", "1(10 10)"},
      {"0 0 moveto 10 0 lineto 20 20 moveto", "1(0 0) 3(10 0) 13(0 0) 1(20 20)"},
      {"0 0 moveto 10 0 lineto closepath 5 5 lineto", "1(0 0) 3(10 0) 10(0 0) 12(0 0) 3(5 5)"},
      {"0 0 moveto 10 0 lineto closepath 1 1 2 2 3 3 curveto",
       "1(0 0) 3(10 0) 10(0 0) 12(0 0) 5(1 1) 5(2 2) 5(3 3)"},
      {"closepath", ""},
      {"0 0 moveto 1 0 lineto closepath closepath", "1(0 0) 3(1 0) 10(0 0)"},
      {"2 3 scale 5 6 translate 1 1 moveto 1 1 rlineto 1 0 2 0 3 1 rcurveto",
       "1(12 21) 3(14 24) 5(16 24) 5(18 24) 5(20 27)"},
      {"90 rotate 1 2 moveto 3 0 rmoveto 0 4 rlineto", "1(-2 4) 3(-6 4)"},
  });
  expect({
      {"1 1 lineto", "nocurrentpoint: --lineto-- | 1 1"},
      {"1 1 rmoveto", "nocurrentpoint: --rmoveto-- | 1 1"},
      {"0 0 moveto 1 2 3 4 5 curveto", "stackunderflow: --curveto-- | 1 2 3 4 5"},
      {"0 0 moveto 1 2 3 (x) 5 6 curveto", "typecheck: --curveto-- | 1 2 3 (x) 5 6"},
  });
}

TEST_F(PathTest, ComesBackAsItWasBuilt) {
  const std::string program = "1 2 moveto 30 4 lineto 5 6 7 8 9 10 curveto closepath 11 12 lineto ";
  for (const char* matrix :
       {"", "30 rotate 2 3 scale 17 -4 translate ", "[1 0.5 3 -1 100 7] concat ", "90 rotate "}) {
    // Going through the matrix and back leaves small errors, so the procedures round. Each turn of
    // "round cvi 6 1 roll" rounds the top number and sends it to the bottom; after six turns the
    // order is the old one.
    std::string result =
        run("gsave " + std::string(matrix) + program +
            "{exch round cvi exch round cvi /m} {exch round cvi exch round cvi /l} "
            "{6 {round cvi 6 1 roll} repeat /c} {/h} pathforall grestore");
    EXPECT_EQ(result, "1 2 /m 30 4 /l 5 6 7 8 9 10 /c /h 1 2 /m 11 12 /l") << matrix;
  }
}

TEST_F(PathTest, Arcs) {
  auto curves = [&](const char* program) {
    // The 0 is a counter under the operands of pathforall, raised by one for each curve. The
    // result reads: curves, x, y.
    return run("gsave newpath " + std::string(program) +
               " 0 {pop pop} {pop pop} {6 {pop} repeat 1 add} {} pathforall currentpoint 2 {round "
               "cvi exch} repeat grestore");
  };
  // Arcs are cut at the axes, not into equal parts: 45 to 135 spans only 90 degrees but crosses
  // 90, which makes two curves. For arc, an end below the start goes up by full turns, so 90 to 0
  // sweeps 270 degrees, and 360 to 0 sweeps none.
  EXPECT_EQ(curves("0 0 10 0 90 arc"), "1 0 10");
  EXPECT_EQ(curves("0 0 10 0 360 arc"), "4 10 0");
  EXPECT_EQ(curves("0 0 10 45 135 arc"), "2 -7 7");
  EXPECT_EQ(curves("0 0 10 0 720 arc"), "8 10 0");
  EXPECT_EQ(curves("0 0 10 90 0 arc"), "3 10 0");
  EXPECT_EQ(curves("0 0 10 90 0 arcn"), "1 10 0");
  EXPECT_EQ(curves("0 0 10 360 0 arc"), "0 10 0");
  EXPECT_EQ(curves("0 0 10 30 30 arcn"), "0 9 5");
  EXPECT_EQ(curves("0 0 moveto 100 0 100 100 20 arct"), "1 100 20");
  // At a right angle the arc touches both lines one radius from the corner: 100 - 20 = 80 on the
  // first, 20 on the second. Points in one line leave no room for an arc, and both tangent points
  // fall on the corner.
  expect({
      {"0 0 moveto 100 0 100 100 20 arcto", "80.0 0.0 100.0 20.0"},
      {"0 0 moveto 50 0 100 0 20 arcto currentpoint", "50.0 0.0 50.0 0.0 50.0 0.0"},
      {"0 0 moveto 0 0 100 0 20 arct", "undefinedresult: --arct-- | 0 0 100 0 20"},
      {"1 2 3 4 5 arct", "nocurrentpoint: --arct-- | 1 2 3 4 5"},
      // Huge angles end, and a circle stays on its radius.
      {"0 0 10 0 1e30 arc currentpoint dup mul exch dup mul add sqrt 10 sub abs 0.01 lt", "true"},
      {"0 0 10 1e9 -1e9 arc", ""},
  });
}

TEST_F(PathTest, BoundingBoxes) {
  // After a rotation, the box is that of the turned device box, not of the points. The device box
  // from 10 0 to 20 10 has the corner 20 0, which 45 degrees turn into 14 -14; hence -14, although
  // no point of the path lies there.
  expect({
      {"0 0 moveto 10 10 lineto 50 50 moveto pathbbox", "0.0 0.0 10.0 10.0"},
      {"5 6 moveto pathbbox", "5.0 6.0 5.0 6.0"},
      {"pathbbox", "nocurrentpoint: --pathbbox--"},
      {"0 0 moveto 10 5 lineto pathbbox 4 {pop} repeat -20 0 lineto pathbbox",
       "-20.0 0.0 10.0 5.0"},
      {"10 0 moveto 20 10 lineto 45 rotate pathbbox 4 {round cvi 4 1 roll} repeat", "7 -14 21 0"},
      {"0 0 100 100 setbbox 10 10 moveto 20 20 lineto pathbbox 4 {round cvi 4 1 roll} repeat",
       "0 0 100 100"},
      {"0 0 100 100 setbbox 10 10 moveto 20 200 lineto", "rangecheck: --lineto-- | 20 200"},
      {"10 0 0 10 setbbox", "rangecheck: --setbbox-- | 10 0 0 10"},
  });
}

TEST_F(PathTest, ReversalAndFlattening) {
  // A reversed subpath starts at its last point and stays closed if it was closed. The control
  // points of a curve swap places.
  expect_segments({
      {"0 0 moveto 10 0 lineto 10 10 lineto closepath reversepath",
       "1(10 10) 3(10 0) 3(0 0) 10(10 10)"},
      {"0 0 moveto 10 0 lineto 10 10 lineto reversepath", "1(10 10) 3(10 0) 3(0 0)"},
      {"0 0 moveto 1 1 2 2 3 3 curveto 4 4 lineto reversepath",
       "1(4 4) 3(3 3) 5(2 2) 5(1 1) 5(0 0)"},
      {"0 0 moveto 10 0 lineto flattenpath", "1(0 0) 3(10 0)"},
      {"0 0 moveto 1 0 2 0 3 0 curveto flattenpath", "1(0 0) 3(3 0)"},
  });
  // Control points beyond the end count, although they lie on the chord's line.
  EXPECT_EQ(run("newpath 0 0 moveto 90 0 90 0 30 0 curveto flattenpath pathbbox pop exch pop exch "
                "pop 60 gt"),
            "true");
  // A flattened circle keeps to its tolerance.
  EXPECT_EQ(run("newpath 0 0 1000 0 360 arc flattenpath true {pop pop} {dup mul exch dup mul add "
                "sqrt 1000 sub abs 1 lt and} {} {} pathforall"),
            "true");
  // Only has to come to an end; the result isn't checked.
  run("newpath 0 0 moveto 1e30 1e30 -1e30 1e30 0 0 curveto flattenpath");
}

TEST_F(PathTest, ReversedConicsKeepTheirWeights) {
  OwnedPath path;
  auto add = [&](double x, double y, SegmentType type) {
    path_segment* s = path_segment_alloc();
    *s = {x, y, nullptr, type, 0};
    path.last_segment->next = s;
    path.last_segment = s;
  };
  ASSERT_TRUE(path_start({0, 0}, seg_moveto, path));
  // Two conic points are followed by a segment whose x carries the weight: 7 belongs to the curve
  // from 0 to 2, 8 to the one from 2 to 4.
  for (auto [x, y, type] : {std::tuple{1, 0, seg_conic},
                            {2, 0, seg_conic},
                            {7, 0, seg_conic_weight},
                            {3, 0, seg_conic},
                            {4, 0, seg_conic},
                            {8, 0, seg_conic_weight}}) {
    add(x, y, type);
  }
  ASSERT_TRUE(path_close_subpath(seg_closepath, path));
  path_reverse(path);
  std::string text;
  for (path_segment* s = path.first_subpath->first; s; s = s->next) {
    text += std::to_string(s->type) + ":" + std::to_string(int(s->x)) + " ";
  }
  // Each weight must still follow its own curve: 8 comes after 3 and 2, 7 after 1 and 0.
  EXPECT_EQ(text, "1:4 14:3 14:2 15:8 14:1 14:0 15:7 10:4 ");
}

}  // namespace
}  // namespace rip
