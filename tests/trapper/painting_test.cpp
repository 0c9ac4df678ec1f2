// The graphics library's paths, shapes, painting and colour, on a device that wants spans.
#include <gtest/gtest.h>

#include <sstream>

#include "platform/process.h"
#include "plugins/trapper/graphics/arcs.h"
#include "plugins/trapper/graphics/path_bound.h"
#include "plugins/trapper/graphics/path_operators.h"
#include "plugins/trapper/graphics/scan.h"
#include "plugins/trapper/graphics/upath.h"
#include "tests/tools/places.h"
#include "tests/trapper/support/raster_device.h"
#include "tests/trapper/support/scratch_folder.h"
#include "tests/trapper/support/test_host.h"

namespace rip::plugin::trapper {
namespace {

using Spans = std::vector<GPS_span>;

// A copy in a vector can be compared with a list of spans and printed when they differ.
Spans spans_of(const GPS_shape& shape) {
  return {shape.spans.begin(), shape.spans.end()};
}
void set_path(const Figure& figure) {
  GPS_upath_set_current({figure.path()});
}

class GpsPainting : public testing::Test {
 protected:
  GpsPainting() { GPSsetdevice(device_); }

  TestHost host_;
  RasterDevice device_;
};

// The same drawing for the interpreter and for the library.
struct Drawing {
  // Both members must describe the same marks: the text runs in the interpreter and the function
  // calls the library.
  std::string postscript;
  std::function<void()> paint;
};

// The lambda holds its own copy of the figure, so the drawing may outlive it. The figure's text
// ends in a space, so the operator's name can follow directly.
Drawing painted(const Figure& figure, const char* name, int (*operation)()) {
  return {figure.postscript() + name, [=] { set_path(figure), operation(); }};
}

// Runs a before b on both sides, which matters for pens, matrices and clips: they must come before
// what they act on.
Drawing operator+(const Drawing& a, const Drawing& b) {
  return {a.postscript + " " + b.postscript, [=] { a.paint(), b.paint(); }};
}

Drawing pen(double width, int cap, int join, double limit = 10) {
  std::ostringstream text;
  text << width << " setlinewidth " << cap << " setlinecap " << join << " setlinejoin " << limit
       << " setmiterlimit";
  return {text.str(), [=] {
            GPSsetlinewidth(width), GPSsetlinecap(cap), GPSsetlinejoin(join),
                GPSsetmiterlimit(limit);
          }};
}

std::vector<Drawing> drawings() {
  const Figure star = polygon({{50, 95}, {23, 10}, {95, 63}, {5, 63}, {77, 10}});
  const Figure zigzag =
      Figure().move({15, 15}).line({80, 25}).line({30, 50}).curve({30, 90}, {60, 90}, {80, 70});
  const Figure far = Figure().move({-4000, 30}).line({50, 60}).line({3000, -900}).line({900, 5000});
  const Drawing skew = {"[1 .3 -.4 .6 25 5] concat", [] { GPSconcat({1, 0.3, -0.4, 0.6, 25, 5}); }};
  const Drawing mirror = {"[-1 0 0 1 100 0] concat", [] { GPSconcat({-1, 0, 0, 1, 100, 0}); }};
  const Drawing box = {"10.3 20.6 60 45 rectfill", [] { GPSrectfill({10.3, 20.6}, {60, 45}); }};
  // Some of these sit on a limit. A right angle has a miter ratio of 1.414, so the limit of 1.4
  // just cuts the square's corners. The line from (50, 50) to itself has no length, and its round
  // caps leave a dot 20 across. Points far off the page test the clipping of long edges.
  std::vector<Drawing> all = {
      painted(star, "fill", GPSfill),
      painted(star, "eofill", GPSeofill),
      painted(circle(50, 50, 70) + circle(40, 40, 20), "eofill", GPSeofill),
      painted(far, "fill", GPSfill),
      pen(8, 1, 0) + painted(far, "stroke", GPSstroke),
      pen(0, 0, 0) + painted(zigzag, "stroke", GPSstroke),
      pen(12, 0, 0, 1.4) + painted(rectangle(20, 20, 80, 80), "stroke", GPSstroke),
      pen(20, 1, 0) + painted(Figure().move({50, 50}).line({50, 50}), "stroke", GPSstroke),
      pen(8, 2, 0) + painted(zigzag, "strokepath fill", [] { return GPSstrokepath() + GPSfill(); }),
      box,
      skew + box,
      painted(star, "eoclip newpath", GPSeoclip) + painted(circle(50, 50, 35), "clip", GPSclip) +
          box,
      Drawing{"30 10 30 80 rectclip",
              [] {
                GPSrectclip({30, 10}, {30, 80});
              }} +
          pen(7, 0, 1) + painted(star, "stroke", GPSstroke),
      {"50 50 40 90 0 arc 50 50 20 0 200 arcn fill",
       [] {
         // The library takes radians where PostScript takes degrees. From 90 round to 0 the first
         // arc goes counterclockwise through 270 degrees, and arcn goes clockwise from 0 to 200,
         // which is 160.
         GPS_arc(GPS_own_path(), {}, {50, 50}, 40, kPi / 2, 0);
         GPS_arcn(GPS_own_path(), {}, {50, 50}, 20, 0, 200 * kRadiansPerDegree);
         GPSfill();
       }},
      {"10 10 moveto 90 20 40 90 15 arct 40 60 10 95 20 arct 10 95 lineto stroke",
       [] {
         GPS_point first, second;
         GPSmoveto({10, 10});
         GPS_arcto(GPS_own_path(), {}, {90, 20}, {40, 90}, 15, first, second);
         GPS_arcto(GPS_own_path(), {}, {40, 60}, {10, 95}, 20, first, second);
         GPSlineto({10, 95});
         GPSstroke();
       }},
      {star.postscript() + "fill [.5 0 0 .5 50 0] concat " + star.postscript() + "eofill",
       [=] {
         // The same kept path is filled under two matrices, so the shape from the first fill must
         // not serve the second.
         GPS_upath kept = {star.path(), {}, true};
         GPS_upath_fill(kept);
         GPSconcat({0.5, 0, 0, 0.5, 50, 0});
         GPS_upath_eofill(kept);
       }},
  };
  // The remainder picks the cap and the quotient the join, so nine styles cover every pair. The
  // closed figure is drawn skewed for odd styles and mirrored for even ones.
  for (int style = 0; style < 9; style++) {
    const Drawing line = pen(11, style % 3, style / 3);
    all.push_back(line + painted(zigzag, "stroke", GPSstroke));
    all.push_back((style % 2 ? skew : mirror) + line +
                  painted(Figure(zigzag).close(), "stroke", GPSstroke));
  }
  return all;
}

// Painted pixels with none of the other raster's beside them, and bare ones likewise.
int disagreements(const std::vector<bool>& a, const std::vector<bool>& b) {
  int count = 0;
  // A pixel passes when any of the up to nine pixels around it in b has its value. This is
  // one-sided: a mark that only b has is missed unless the rasters are also compared the other way
  // round.
  for (int i = 0; i < 100 * 100; i++) {
    bool matched = false;
    for (int y = std::max(i / 100 - 1, 0); y <= std::min(i / 100 + 1, 99); y++) {
      for (int x = std::max(i % 100 - 1, 0); x <= std::min(i % 100 + 1, 99); x++) {
        matched = matched || b[size_t(y * 100 + x)] == a[size_t(i)];
      }
    }
    count += !matched;
  }
  return count;
}

TEST_F(GpsPainting, AgreesWithTheInterpreterWithinAPixel) {
  const ScratchFolder folder;
  const std::vector<Drawing> all = drawings();
  {
    // The block closes the file, and so writes it out, before the interpreter reads it.
    std::ofstream job(folder.path + "job.ps");
    // Each drawing is a page of its own, so page n + 1 belongs to all[n]. The flatness matches the
    // library's setting below, and stroke adjustment would shift thin lines in the interpreter
    // alone.
    for (const Drawing& drawing : all)
      job << "0.2 setflat false setstrokeadjust " << drawing.postscript << " showpage\n";
  }
  int status = -1;
  ASSERT_EQ(
      platform::run_program({in_build("bin/runjob"), "--raster", "gray", "--dpi", "72", "--size",
                             "100", "100", "--out", folder.path, folder.path + "job.ps"},
                            status),
      platform::Error::none);
  ASSERT_EQ(status, 0);
  GPSsetflat(0.2);
  for (size_t page = 0; page < all.size(); page++) {
    const std::string file = folder.read("job-" + std::to_string(page + 1) + ".pgm");
    // Counted from the end, the pixels are found whatever the length of the header. The file's
    // last row is the lowest, so pixel 0 lies 100 bytes before the end. A zero byte is black,
    // which means painted.
    std::vector<bool> expected;
    for (size_t i = 0; i < 100 * 100; i++)
      expected.push_back(file.at(file.size() - (i / 100 + 1) * 100 + i % 100) == 0);
    device_.clear();
    // showpage resets the matrix, clip and pen between the interpreter's pages, and this does the
    // same for the library.
    GPSinitgraphics();
    all[page].paint();
    // Two empty pages would agree, so each drawing must leave marks.
    EXPECT_GT(device_.count(), 100u) << all[page].postscript;
    EXPECT_EQ(disagreements(device_.painted, expected), 0) << all[page].postscript;
    EXPECT_EQ(disagreements(expected, device_.painted), 0) << all[page].postscript;
  }
}

TEST_F(GpsPainting, LinesThroughTheCornersOfPixels) {
  using Rows = std::vector<std::pair<int, int>>;
  // Gives the first and last column that an edge touches in each row. The first entry stands for
  // first_row, which may be negative.
  const auto rows_of = [](GPS_point from, GPS_point to, int first_row, size_t count) {
    std::vector<RowCover> covers(count);
    dda_edge(from, to, covers, first_row);
    Rows rows;
    for (const RowCover& cover : covers) rows.emplace_back(cover.first, cover.last);
    return rows;
  };
  EXPECT_EQ(rows_of({0, 0}, {1, 1}, 0, 2), (Rows{{0, 0}, {0, 1}}));
  EXPECT_EQ(rows_of({0, 1}, {1, 0}, 0, 2), (Rows{{0, 1}, {0, 0}}));
  EXPECT_EQ(rows_of({0, 0}, {2, 1}, 0, 2), (Rows{{0, 2}, {2, 2}}));
  // The line is y = 2 - 2x, and the entries stand for rows -2 to 2. In row -2 it runs from x = 1.5
  // to 2, so columns 1 and 2 are touched. It passes the corner (1, 0), which adds column 0 to row
  // -1.
  EXPECT_EQ(rows_of({0, 2}, {2, -2}, -2, 5), (Rows{{1, 2}, {0, 1}, {0, 0}, {0, 0}, {0, 0}}));
}

TEST_F(GpsPainting, WhatAnOutlineTouchesIsPainted) {
  const auto bounds_of = [](auto draw) {
    GPS_shape shape;
    GPS_span_target target(shape);
    draw(target);
    return shape.bounds.box();
  };
  // Every pixel that the outline touches counts, including column 4 and row 4, so the area is 4 by
  // 4 and not 3 by 3.
  EXPECT_EQ(GPS_path_shape(rectangle(1, 1, 4, 4).path(), Painting::fill)->area, 16);
  // A polygon without height still paints the row that it lies in: row 3, columns 2 to 9.
  EXPECT_EQ(spans_of(*GPS_path_shape(polygon({{2, 3.5}, {9, 3.5}}).path(), Painting::fill)),
            (Spans{{3, 2, 9}}));
  // A quad that ends exactly at 4 does not paint row 4, but one that reaches 4.5 does. The
  // triangle below paints the row that its base just touches.
  EXPECT_EQ(bounds_of([](auto& t) { GPS_quad_render(t, GPS_box{0, 0, 4, 4}.corners()); }).y1, 3);
  EXPECT_EQ(bounds_of([](auto& t) { GPS_quad_render(t, GPS_box{0, 0, 4, 4.5}.corners()); }).y1, 4);
  EXPECT_EQ(bounds_of([](auto& t) { render_triangle(t, {{{2, 0}, {0, 4}, {4, 4}}}); }).y1, 4);
  EXPECT_EQ(bounds_of([](auto& t) {
              GPS_quad_render(t, GPS_box{-1e30, 5, 1e30, 1e30}.corners());
            }),
            (GPS_box{0, 5, 99, 99}));
}

TEST_F(GpsPainting, Shapes) {
  GPS_shape shape, other, common;
  // Added out of order on purpose. Spans that share a column are joined, as 0..10 and 10..19 are,
  // while 0..9 and 10..19 only adjoin and stay two. The intersection below comes in two pieces for
  // that reason.
  for (const GPS_span span : Spans{{6, 10, 19}, {5, 10, 19}, {6, 0, 10}, {5, 0, 9}})
    GPS_shape_add_span(shape, span);
  GPS_shape_normalise(shape);
  EXPECT_EQ(spans_of(shape), (Spans{{5, 0, 9}, {5, 10, 19}, {6, 0, 19}}));
  GPS_shape_add_span(other, {4, 20, 30});
  EXPECT_FALSE(GPS_shapes_overlap(shape, other));
  GPS_shape_add_span(other, {5, 8, 12});
  GPS_shape_intersect(shape, other, common);
  EXPECT_EQ(spans_of(common), (Spans{{5, 8, 9}, {5, 10, 12}}));
  // Both circles lie far outside the page. Moved by 12 each way, the centres are 17 apart, less
  // than the two radii of 9 together; moved by 16 they are 22.6 apart. The bounding boxes overlap
  // in both cases, so they cannot decide it.
  const auto overlap = [](double x) {
    return GPS_prims_overlap(circle(9e4, 9e4, 9).path(), FillRule::nonzero,
                             circle(9e4 + x, 9e4 + x, 9).path(), FillRule::nonzero);
  };
  EXPECT_TRUE(overlap(12));
  EXPECT_FALSE(overlap(16));
}

TEST_F(GpsPainting, BuildingPaths) {
  EXPECT_EQ(GPSlineto({1, 1}), -1);
  EXPECT_EQ(gps().error, GPSnocurrentpoint);
  GPStranslate({10, 0});
  GPSmoveto({7, 7});
  // A second moveto replaces the first, which leaves a single point.
  GPSmoveto({0, 0});
  EXPECT_TRUE(GPSpathispoint());
  GPSrlineto({4, 0});
  GPSrlineto({0, 3});
  GPSgsave();
  // Three sides are enough for a rectangle, as filling closes the fourth. This point is added
  // after the gsave, so the path is back to three elements after the grestore.
  GPSlineto({0, 3});
  EXPECT_TRUE(GPSpathisrect());
  GPSclosepath();
  GPSclosepath();
  EXPECT_TRUE(GPSpathisrect());
  // The box comes back in user space, without the translation by 10.
  EXPECT_EQ(GPSpathbbox(), (GPS_box{0, 0, 4, 3}));
  // After a closepath the line starts from the subpath's first point, so the walk shows a new
  // moveto to 0 0. It also shows a single closepath for the two calls.
  GPSlineto({-1, -1});
  EXPECT_FALSE(GPSpathisrect());
  Figure walked;
  GPSpathforall([&](const GPS_pathelement& element) { walked.add(element); });
  EXPECT_EQ(walked.postscript(),
            "0 0 moveto 4 0 lineto 4 3 lineto 0 3 lineto closepath 0 0 moveto -1 -1 lineto ");
  GPSgrestore();
  EXPECT_EQ(GPSpathsize(), 3u);
  // No point can be taken back through a matrix of zeros, so there is no current point to tell and
  // filling fails.
  GPSsetmatrix({0, 0, 0, 0, 0, 0});
  EXPECT_FALSE(GPScurrentpoint());
  EXPECT_EQ(GPSfill(), -1);
  EXPECT_EQ(gps().error, GPSundefinedresult);
}

TEST_F(GpsPainting, ArcsFlatteningAndBounding) {
  // An arc takes one curve for each quarter turn that it begins, so a hair more than a quarter
  // needs two. Arcs go counterclockwise: an end at -90 degrees means three quarters.
  for (const auto& [to, curves] :
       {std::pair(0.0, 0u), {kPi / 2, 1u}, {kPi / 2 + 1e-9, 2u}, {-kPi / 2, 3u}}) {
    GPS_path path;
    GPS_arc(path, {}, {}, 1, 0, to);
    EXPECT_EQ(figure_of(path).count(SegmentKind::curveto), curves);
  }
  GPS_point first, second;
  GPSmoveto({0, 0});
  // The three points lie on one line, so there is no corner to round and only the line to it is
  // added. The next call turns at a right angle, and its tangent points lie one radius, 2, from
  // the corner (9, 0).
  GPS_arcto(GPS_own_path(), {}, {5, 0}, {9, 0}, 2, first, second);
  EXPECT_EQ(figure_of(*gstate().path).postscript(), "0 0 moveto 5 0 lineto ");
  GPS_arcto(GPS_own_path(), {}, {9, 0}, {9, -9}, 2, first, second);
  EXPECT_LT(length(first - GPS_point{7, 0}) + length(second - GPS_point{9, -2}), 1e-9);
  // Evenly spaced control points on a line need a single step. With a tolerance of 0 a bent curve
  // could be divided without end, so the number stops at 131072.
  EXPECT_EQ(GPS_curve_steps({{0, 0}, {1, 1}, {2, 2}, {3, 3}}, 0), 1u);
  EXPECT_EQ(GPS_curve_steps({{0, 0}, {1, 9}, {2, 2}, {3, 3}}, 0), 131072u);

  const PathRef inside = rectangle(0, 0, 50, 50).path();
  // A path that needs no cutting is returned as the same object and not as a copy.
  EXPECT_EQ(GPSboundpath(inside).get(), inside.get());
  // What lies far outside is pulled in to 4 beyond the page's 100 pixels, not to its very edge.
  EXPECT_EQ(GPSboundpath(rectangle(0, 0, 1e9, 50).path())->box(), (GPS_box{0, 0, 104, 50}));
  // An open subpath fills as before, and its closing line is still not stroked.
  const Figure open = Figure().move({-300, -280}).line({-200, 500}).line({400, 410});
  const Figure bounded = figure_of(*GPSboundpath(open.path()));
  // The closing line from (400, 410) to (-300, -280) passes x = 50 at y = 65, so the last two
  // points lie close to it on either side.
  for (const GPS_point p : {GPS_point{10, 90}, {90, 10}, {50, 66}, {50, 62}}) {
    EXPECT_EQ(winding_at(bounded.rings(), p), winding_at(open.rings(), p));
  }
  gstate().path = open.path();
  GPSstroke();
  EXPECT_EQ(device_.count(), 0u);
}

TEST_F(GpsPainting, AKeptUserPathBuildsItsShapeOnceWhileNothingChanges) {
  set_path(rectangle(10, 10, 20, 20));
  GPS_upath kept = GPS_upath_from_current(true);
  GPS_upath_stroke(kept);
  const ShapeRef first = kept.shape;
  GPS_upath_render(kept);
  // The pointers are compared, not the outlines: both paintings must hand the device the same
  // shape.
  EXPECT_EQ(device_.shapes, (std::vector<const GPS_shape*>(2, first.get())));
  EXPECT_EQ(GPS_prim_shape(kept, Painting::stroke).get(), first.get());
  // A new clip makes the kept shape stale. The rebuilt one must end at 15.
  GPSrectclip({0, 0}, {15, 99});
  EXPECT_EQ(GPS_prim_shape(kept, Painting::stroke)->bounds.xmax, 15);
  GPStranslate({10, 0});
  GPS_upath_append(kept);
  EXPECT_EQ(gstate().path->box(), (GPS_box{20, 10, 30, 20}));
}

TEST_F(GpsPainting, TheStackAndTheDevicesOnIt) {
  // Each setter refuses a value outside its range with -1, which adds up to -3.
  EXPECT_EQ(GPSsetlinecap(3) + GPSsetlinejoin(-1) + GPSsetmiterlimit(0.5), -3);
  for (int i = 0; i < 100; i++) GPSgsave();
  RasterDevice other;
  GPSsetdevice(other);
  // The other device belongs to the top state alone and is closed once when that goes. The states
  // below still use the first device, which must stay open.
  for (int i = 0; i < 100; i++) GPSgrestore();
  EXPECT_EQ(other.closes, 1);
  EXPECT_EQ(device_.closes, 0);
  // The test has no gsave left to undo here, so these land on the initial state, with a line width
  // of 1 and the null device. The second round must not close the device again.
  for (int i = 0; i < 2; i++) {
    GPSsetlinewidth(-2);
    GPSgrestore();
    EXPECT_EQ(gstate().line_width, 1);
    EXPECT_EQ(gstate().device.get(), &gps().nulldevice);
  }
  EXPECT_EQ(device_.closes, 1);
}

TEST_F(GpsPainting, ColoursInEveryNativeSpace) {
  using Bytes = std::array<int, 8>;
  // All eight channels are compared, so those that a space does not use must be 0.
  const auto told = [&] {
    const GPS_device_color& c = device_.colour;
    return Bytes{c.gray, c.red, c.green, c.blue, c.cyan, c.magenta, c.yellow, c.black};
  };
  const struct {
    ColourSpace space;
    Bytes half_gray, orange;
  } cases[] = {
      {ColourSpace::gray, {127}, {126}},
      {ColourSpace::rgb, {0, 127, 127, 127}, {0, 229, 101, 0}},
      {ColourSpace::cmyk, {0, 0, 0, 0, 0, 0, 0, 128}, {0, 0, 0, 0, 0, 128, 255, 26}},
      {ColourSpace::cmyk_and_extra, {0, 0, 0, 0, 0, 0, 0, 128}, {0, 0, 0, 0, 0, 128, 255, 26}},
      {ColourSpace::cmyk_and_object, {0, 0, 0, 0, 0, 0, 0, 128}, {0, 0, 0, 0, 0, 128, 255, 26}},
  };
  for (const auto& [space, half_gray, orange] : cases) {
    device_.native_space = space;
    GPSsetgray(0.5);
    EXPECT_EQ(told(), half_gray);
    // Values are first clamped, so this is 0, 0.5, 1, 0.1. Red is 1 - 0.1 = 0.9, or 229 after
    // rounding down, and black is 255 - 229 = 26. Gray weighs the inks: 1 - 0.295 - 0.11 - 0.1 =
    // 0.495, or 126.
    GPSsetcmykcolor(-1, 0.5, 2, 0.1);
    EXPECT_EQ(told(), orange);
  }
  device_.native_space = ColourSpace(7);
  EXPECT_EQ(GPSsetgray(0), -1);
  EXPECT_EQ(gps().error, GPSrangecheck);
}

TEST_F(GpsPainting, TransferFunctionsAreCopiedOnWrite) {
  // This is not the library's own identity function, so the check below has to recognise an
  // identity by its values.
  const GPS_function same = [](double x) { return x; }, square = [](double x) { return x * x; };
  GPSsetcolortransfer(same, same, same, same);
  EXPECT_TRUE(GPS_transfer_is_identity(ColourSpace::cmyk));
  // Rounding down must not cost a level: each of the 256 has to come back as itself.
  for (int level = 0; level < 256; level++) {
    GPSsetgray(level / 255.0);
    ASSERT_EQ(device_.colour.gray, level);
  }
  GPSsetgray(0.6);
  GPSgsave();
  EXPECT_EQ(gstate().color.screens->references, 3);
  // Changed after the gsave, so the saved state must keep its own functions. Now 0.6 becomes 0.36,
  // or 91, and the grestore brings back 153.
  GPSsetcolortransfer(same, same, same, square);
  GPSsetblackgeneration(same);
  GPS_set_level(0.2);
  EXPECT_EQ(device_.colour.gray, 91);
  EXPECT_EQ(device_.level, 0.2);
  GPSgrestore();
  EXPECT_EQ(device_.colour.gray, 153);
  EXPECT_EQ(device_.level, 1);
  EXPECT_EQ(gstate().color.functions->black_generation.table[255], 0);
}

}  // namespace
}  // namespace rip::plugin::trapper
