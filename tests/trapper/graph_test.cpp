// The path-composition graph on degenerate input, judged by samples and against Clipper.
#include "plugins/trapper/graphics/graph/graph.h"

#include <gtest/gtest.h>

#include <random>

#include "plugins/trapper/graphics/graph/boolean.h"
#include "plugins/trapper/graphics/graph/orientation.h"
#include "plugins/trapper/graphics/path_cut.h"
#include "plugins/trapper/graphics/path_operators.h"
#include "tests/trapper/support/graph_judge.h"
#include "tests/trapper/support/test_host.h"

namespace rip::plugin::trapper {
namespace {

// Every test gets a fixture of its own, so the random numbers start from the same seed each time
// and a failure repeats, whichever tests ran before. Adding a draw changes all the shapes that
// follow it in that test.
class Graph : public testing::Test {
 protected:
  double uniform() { return double(random_()) / double(random_.max()) * 2 - 1; }

  // One or two rings on a 6 x 6 lattice, each corner moved by up to `jitter`.
  Figure lattice_figure(double jitter) {
    // Three to eight corners on so few lattice points often coincide or line up, which gives
    // repeated points, overlapping sides and rings that cross themselves.
    Rings rings(1 + random_() % 2);
    for (Ring& ring : rings) {
      ring.resize(3 + random_() % 6);
      for (GPS_point& p : ring) {
        p = {double(random_() % 6) + jitter * uniform(),
             double(random_() % 6) + jitter * uniform()};
      }
    }
    return random_() % 2 ? polygons(rings) : polygons(rings).even_odd();
  }

  // Two independent judges check each operation, and an empty string means that they agree with
  // the result. A failed ASSERT leaves only this function, so callers that loop wrap it in
  // ASSERT_NO_FATAL_FAILURE to stop as well.
  static void expect_right(const Figure& a, const Figure& b) {
    for (const SetOperation operation : kSetOperations) {
      const PathRef result = apply(operation, a, b);
      // A lambda, because the shapes are written out only when an assertion fails.
      const auto inputs = [&] { return a.postscript() + "\n" + b.postscript(); };
      ASSERT_TRUE(result) << inputs();
      ASSERT_EQ(judge_by_samples(operation, a, b, figure_of(*result)), "") << inputs();
      ASSERT_EQ(judge_by_clipper(operation, a, b, figure_of(*result)), "") << inputs();
    }
  }

  TestHost host_;
  std::mt19937 random_{1};
};

TEST_F(Graph, LatticePolygonsAsTheyAreTurnedAndMoved) {
  for (const double jitter : {0.0, 1e-12, 1e-9, 1e-7, 1e-6, 5e-6, 1e-5, 2e-5, 1e-4}) {
    // Turned by 17.3 degrees, corners no longer lie on whole numbers, and sides that overlapped
    // exactly do so only up to rounding.
    for (const double degrees : {0.0, 17.3}) {
      for (int i = 0; i < 25; i++) {
        SCOPED_TRACE(testing::Message() << jitter << " " << degrees << " " << i);
        const auto next = [&] {
          return lattice_figure(jitter).transformed(GPSrotatematrix(degrees));
        };
        const Figure a = next(), b = next(), c = next(), d = next();
        ASSERT_NO_FATAL_FAILURE(expect_right(a, b));
        ASSERT_EQ(judge_common_edges(a, b), "");
        ASSERT_EQ(judge_trap_edges(a, b, c, d), "");
      }
    }
  }
}

TEST_F(Graph, AHundredLinesThroughOnePoint) {
  for (const double jitter : {0.0, 1e-12, 1e-6, 1e-5, 1e-4}) {
    Rings bow_ties[2];
    for (int i = 0; i < 50; i++) {
      // Each ring runs from p to -p and from -q to q, so it has two lines through the centre.
      // Fifty rings, 3.6 degrees apart and with q 1.62 degrees after p, make the hundred, all
      // meeting at (1.1, 2.3) when there is no jitter.
      const GPS_point p = heading(i * kPi / 50) * 3, q = heading((i + 0.45) * kPi / 50) * 3;
      Ring& ring = bow_ties[i % 2].emplace_back(Ring{p, -p, -q, q});
      for (GPS_point& corner : ring)
        corner = corner + GPS_point{1.1, 2.3} + GPS_point{uniform(), uniform()} * jitter;
    }
    SCOPED_TRACE(jitter);
    expect_right(polygons(bow_ties[0]), polygons(bow_ties[1]).even_odd());
  }
}

TEST_F(Graph, AShapeWithItselfAndItsReverse) {
  for (int i = 0; i < 30; i++) {
    const Figure a = lattice_figure(0).transformed(GPSrotatematrix(i));
    Rings reversed = a.rings();
    for (Ring& ring : reversed) std::ranges::reverse(ring);
    // The shape itself, its reverse, the shape twice over, the shape with its reverse so that the
    // windings cancel to zero, and a copy moved so little that the sides nearly coincide.
    for (const Figure& b :
         {a, polygons(reversed), a + a, a + polygons(reversed), a.moved(3e-6, 1e-5)}) {
      ASSERT_NO_FATAL_FAILURE(expect_right(a, b));
    }
  }
}

TEST_F(Graph, Glyphs) {
  for (const char* font : {"NimbusRoman-Bold", "Z003-MediumItalic", "NimbusSans-Regular"}) {
    for (const char* pair : {"Bg", "&8", "@Q", "HE"}) {
      // The curves are turned into lines beforehand, so that the graph and the judges work on the
      // same polygons.
      const Figure a = polygons(glyph_figure(font, pair[0], 10).rings(4));
      const Figure b = polygons(glyph_figure(font, pair[1], 10).rings(4));
      expect_right(a, b);
      // A shift this small leaves long thin slivers between the two outlines.
      expect_right(a, a.moved(0.02, 0));
      EXPECT_EQ(judge_trap_edges(a, b, a.moved(1, 0), b.moved(0, 2)), "");
    }
  }
}

TEST_F(Graph, IslandsInHolesInIslands) {
  Figure nest, confetti;
  // Twelve squares, one in the other. By the even-odd rule they are rings with gaps between, and
  // the middle is empty; by winding they are one full square.
  for (int i = 0; i < 12; i++) nest = nest + rectangle(i, i, 30 - i, 30 - i);
  for (int i = 0; i < 200; i++) {
    // The triangles span 0.25 to 0.75 past a whole number while the squares' sides lie on whole
    // numbers. No lines cross, so the result depends only on finding what lies inside what.
    const double x = i % 15 * 2 + 0.25, y = i / 15 * 2 + 0.25;
    confetti = confetti + polygon({{x, y}, {x + 0.5, y + 0.25}, {x, y + 0.5}});
  }
  expect_right(nest.even_odd(), confetti);
  expect_right(confetti, nest);
}

TEST_F(Graph, ACutCircleComesBackAsCurves) {
  GPSsetflat(0.001);
  const Figure disc = circle(0, 0, 10), bar = rectangle(-4, -20, 20, 7);
  const Figure result = figure_of(*apply(SetOperation::intersect, disc, bar));
  // The bar leaves the arc from about (7.1, 7) round the right side to (-4, -9.2). That is one
  // whole quarter and parts of two others, so three curves, and the two lines come from the bar's
  // left and top sides.
  EXPECT_EQ(result.count(SegmentKind::curveto), 3u);
  EXPECT_EQ(result.count(SegmentKind::lineto), 2u);
  EXPECT_EQ(judge_by_clipper(SetOperation::intersect, polygons(disc.rings(256)), bar,
                             polygons(result.rings(256))),
            "");
  // One curve that crosses itself and closes on itself is two loops.
  const Figure knot = Figure().move({0, 0}).curve({30, 20}, {-20, 20}, {10, 0}).close();
  const Figure untied = figure_of(*GPS_self_union_path(knot.path(), FillRule::nonzero));
  EXPECT_EQ(untied.count(SegmentKind::closepath), 2u);
  EXPECT_LT(area_of_difference(to_clipper(knot.rings(256)), to_clipper(untied.rings(256))), 0.05);
}

TEST_F(Graph, SplitSidesComeBackWhole) {
  const Figure a = rectangle(0, 0, 4, 4), b = rectangle(2, 2, 6, 6), beside = rectangle(4, 1, 8, 3);
  EXPECT_EQ(figure_of(*apply(SetOperation::intersect, a, b)).count(SegmentKind::lineto), 4u);
  const Figure common = figure_of(*GPS_get_common_edges(a.path(), a.rule, beside.path(), a.rule));
  // The sides at x = 4 run from 0 to 4 and from 1 to 3. What they share is one open line of two
  // points, not a closed ring.
  EXPECT_EQ(common.rings(), (Rings{{{4, 3}, {4, 1}}}));
  const PathRef path = a.path();
  // Moved to x = 11 and beyond, b takes nothing away, and the very same path object has to come
  // back, not an equal copy.
  EXPECT_EQ(GPS_difference_paths(path, a.rule, b.moved(9, 0).path(), a.rule).get(), path.get());
}

TEST_F(Graph, SelfUnionFillsEachSubpathOnItsOwn) {
  gstate().path = (rectangle(0, 0, 9, 9) + rectangle(3, 3, 6, 6)).path();
  ASSERT_EQ(GPS_self_union_current_path(), 0);
  // Both squares turn the same way, so the winding here was 2 before. It has to be 1 now: the
  // inner square neither adds to the outer one nor cuts a hole in it.
  EXPECT_EQ(winding_at(figure_of(*gstate().path).rings(), {4, 4}), 1);
}

TEST_F(Graph, IntersectsManyAndUserPaths) {
  GPS_PathComp graph(0, GraphMode::intersect);
  for (int i = 0; i < 3; i++)
    GPS_PathCompAddPath(graph, 1, *rectangle(i, 0, 5 + i, 5).path(), FillRule::nonzero);
  // The three squares share x from 2 to 5. Asking for the result does not close the graph: another
  // path is added below and the result asked for again.
  EXPECT_EQ(GPS_pathcomp_result_path(graph)->box(), (GPS_box{2, 0, 5, 5}));
  // Two points enclose no area, so the intersection with them is empty although the path has
  // lines.
  GPS_PathCompAddPath(graph, 1, *polygon({{3, 3}, {3.001, 3}}).path(), FillRule::nonzero);
  EXPECT_TRUE(GPS_pathcomp_result_path(graph)->empty());

  const GPS_upath a = {rectangle(0, 0, 4, 4).path()},
                  b = {rectangle(4, 4, 12, 12).path(), GPSscalematrix(2, 2)};
  // A user path is taken back through its own matrix and then through the current one. So b's 4 to
  // 12 halves to 2 to 6 and lands on 12 to 16 in x, while a lands on 10 to 14; they share 12 to 14
  // by 2 to 4.
  GPStranslate({10, 0});
  EXPECT_EQ(GPS_intersect_upaths(a, FillRule::nonzero, b, FillRule::nonzero)->path->box(),
            (GPS_box{12, 2, 14, 4}));
  GPS_PathComp both(kGraphTolerance, GraphMode::unite);
  GPS_pathcomp_add_upath(both, 1, a, FillRule::nonzero);
  GPS_pathcomp_add_upath(both, 2, b, FillRule::nonzero);
  EXPECT_EQ(GPS_upath_to_ctm(*GPS_pathcomp_result_upath(both))->box(), (GPS_box{10, 0, 16, 6}));
}

TEST_F(Graph, AnEmptyPathCoversNothing) {
  const PathRef square = rectangle(0, 0, 4, 4).path(), none = GPS_new_path();
  const auto area_with = [&](GraphMode mode) {
    GPS_PathComp graph(0, mode);
    EXPECT_EQ(GPS_PathCompAddPath(graph, 1, *square, FillRule::nonzero), 0);
    // For a subtraction the empty path goes in as 2, to be what is taken away; otherwise it joins
    // the square as a further 1. Adding it is no error in any mode.
    EXPECT_EQ(
        GPS_PathCompAddPath(graph, mode == GraphMode::subtract ? 2 : 1, *none, FillRule::nonzero),
        0);
    return GPS_pathcomp_result_path(graph);
  };
  EXPECT_EQ(area_with(GraphMode::subtract)->box(), square->box());
  EXPECT_EQ(area_with(GraphMode::unite)->box(), square->box());
  EXPECT_TRUE(area_with(GraphMode::intersect)->empty());
}

TEST_F(Graph, AFailureIsNeverAnEmptyResult) {
  const PathRef square = rectangle(0, 0, 1, 1).path();
  for (const double bad : {double(NAN), double(INFINITY), 1e30}) {
    // Cleared in every round, so that the error seen below must come from this call. Note that
    // 1e30 is finite and is refused all the same.
    gps().error = 0;
    EXPECT_FALSE(apply(SetOperation::unite, rectangle(0, 0, 1, 1), rectangle(0, 0, 1, bad)));
    EXPECT_EQ(gps().error, GPSundefined);
  }
  // In each list only the last number is out of place: the ones before it must be accepted and
  // that one refused.
  for (const auto& kinds : std::vector<std::vector<uint32_t>>{
           {1}, {0, 0}, {0, 2}, {0, 1, 4}, {0, 1, 3, 3}, {0, 1, 3, 5}}) {
    GPS_PathComp graph(0, GraphMode::select_traps);
    for (size_t i = 0; i < kinds.size(); i++) {
      EXPECT_EQ(GPS_PathCompAddPath(graph, kinds[i], *square, FillRule::nonzero),
                i + 1 < kinds.size() ? 0 : -1);
    }
    // Once a path was refused the graph answers -1, neither empty nor filled, so a caller cannot
    // take the failure for a result without area.
    EXPECT_EQ(GPS_pathcomp_is_empty(graph), -1);
  }
}

TEST_F(Graph, PointsSnapToTheFirstWithinTheTolerance) {
  VertexSet vertices(0.01);
  // The points lie at least 0.1 apart, ten times the tolerance, so neither their neighbours nor
  // the extra points added at 0.011 can catch a later one.
  for (int i = 0; i < 500; i++) {
    const GPS_point p = {i * 0.1 - 25, uniform()};
    const uint32_t vertex = vertices.find_or_add(p);
    EXPECT_EQ(vertices.find_or_add(p + heading(i) * 0.009), vertex);
    EXPECT_NE(vertices.find_or_add(p + heading(i) * 0.011), vertex);
    // The vertex stays where its first point was; later points that snap to it do not shift it.
    EXPECT_EQ(vertices[vertex], p);
  }
}

TEST_F(Graph, OrientationIsExact) {
  for (int i = -8; i <= 8; i++) {
    // Doubles from 0.5 to 1 are 2^-53 apart, so both coordinates are exact and the point lies i
    // such steps above the diagonal. Rounding in a plain determinant could lose so small a
    // difference, yet the sign must be that of i.
    const GPS_point near_diagonal = {0.5 + 9 * 0x1p-53, 0.5 + (9 + i) * 0x1p-53};
    EXPECT_EQ(orientation(near_diagonal, {12, 12}, {24, 24}), (i > 0) - (i < 0));
  }
}

TEST_F(Graph, ACutKeepsTheWindingsInItsBox) {
  for (int i = 0; i < 1000; i++) {
    // A few long lines, or many.
    const double unit = i % 5 ? 40 : 1;
    Figure figure = circle(3, 3, 40) + circle(3, 3, 1 + i % 7);
    if (i % 5) figure = lattice_figure(0.3).transformed(GPSscalematrix(unit, unit));
    for (int rings = 0; i % 5 == 0 && rings < i % 20; rings++)
      figure = figure + lattice_figure(0.3);
    // The box stays 0.4 by 0.3 while the shapes may be 40 times larger, so it often lies wholly
    // within a shape or wholly outside.
    const GPS_point corner = GPS_point{3 + 4 * uniform(), 3 + 4 * uniform()} * unit;
    const GPS_box box = GPS_box::around(corner, corner + GPS_point{0.4, 0.3});
    const GPS_cut cut = GPS_cut_path(figure.path(), box);
    const Rings whole = figure.rings(), part = figure_of(*cut.path).rings();
    for (const GPS_point p : box.grown(-0.01).corners()) {
      // Right beside a line the curves' flattening may decide the winding, so such points are
      // passed over.
      if (distance_to(whole, p) < 0.01) continue;
      ASSERT_EQ(winding_at(part, p), winding_at(whole, p)) << i;
      // When no edge crosses the box, cut.winding alone must tell how the whole box is wound.
      ASSERT_TRUE(cut.has_edges || cut.winding == winding_at(whole, p)) << i;
    }
  }
}

// The window's sides lie on the lattice, so that lines run along them and through its corners.
TEST_F(Graph, TrimmingKeepsTheWindingsAndNothingSticksOut) {
  for (int i = 0; i < 2000; i++) {
    // Every third round keeps the scale at exactly 1, so that the coordinates stay whole; the
    // others take a scale between 0.2 and 1.2.
    const double unit = i % 3 ? 0.7 + uniform() / 2 : 1;
    const Figure figure = lattice_figure(i % 5 ? 0 : 0.3).transformed(GPSscalematrix(unit, unit));
    const GPS_point corner = {1.0 + random_() % 2, 1.0 + random_() % 3};
    const GPS_box sides = GPS_box::around(corner * unit, (corner + GPS_point{2, 1}) * unit);
    // The window is 1/64 smaller than the sides on the lattice. The cut path may reach past the
    // window, but no further than those sides.
    const GPS_box window = sides.grown(-1.0 / 64);
    const GPS_cut cut = GPS_trim_path(figure.path(), window, kReachBox);
    ASSERT_TRUE(cut.path->empty() || sides.grown(1e-9).contains(cut.path->box())) << i;
    const Rings whole = figure.rings(), part = figure_of(*cut.path).rings();
    for (int sample = 0; sample < 20; sample++) {
      const GPS_point p = window.centre() +
                          GPS_point{uniform() * window.width(), uniform() * window.height()} * 0.5;
      ASSERT_EQ(winding_at(part, p), winding_at(whole, p)) << i;
      ASSERT_TRUE(cut.has_edges || cut.winding == winding_at(whole, p)) << i;
    }
  }
}

TEST_F(Graph, StrokeOutlinesAgreeWithClippersOffsets) {
  using namespace ClipperLib;
  const Figure zigzag =
      Figure().move({0, 0}).line({10, 0}).line({12, 8}).line({20, 3}).line({5, -6}).line({4, 9});
  GPSsetflat(0.0005);
  GPSsetlinewidth(2);
  // The last rectangle is only 1.5 high, less than the pen's 2, so the strokes of its long sides
  // overlap and leave no hole.
  for (const Figure& figure :
       {zigzag, Figure(zigzag).close(), rectangle(0, 0, 9, 5), rectangle(0, 0, 9, 1.5)}) {
    for (int cap = 0; cap < 3; cap++) {
      for (int join = 0; join < 3; join++) {
        GPSsetlinecap(cap);
        GPSsetlinejoin(join);
        // So high a limit that no miter here is cut off; Clipper is given the same 100 below.
        GPSsetmiterlimit(100);
        gstate().path = figure.path();
        ASSERT_EQ(GPSstrokepath(), 0);
        const Rings outline = figure_of(*gstate().path).rings();

        // Clipper has no bevel: that is the lines one by one, and a triangle at each joint.
        const bool closed = figure.count(SegmentKind::closepath) > 0;
        const EndType end = std::array{etOpenButt, etOpenRound, etOpenSquare}[cap];
        const Ring points = figure.rings()[0];
        Paths expected;
        const auto offset = [&](const Ring& line, JoinType joint, EndType ends) {
          // Offsetting by one Clipper unit length on either side matches the line width of 2.
          ClipperOffset offsetter(100, 0.0005 * kClipperUnits);
          offsetter.AddPaths(to_clipper({line}), joint, ends);
          Paths piece;
          offsetter.Execute(piece, kClipperUnits);
          expected.insert(expected.end(), piece.begin(), piece.end());
        };
        if (join < 2) offset(points, join == 0 ? jtMiter : jtRound, closed ? etClosedLine : end);
        for (size_t i = 1; join == 2 && i < points.size(); i++) {
          const GPS_point a = points[i - 1], b = points[i], way = (b - a) * (1 / length(b - a));
          offset({a, b}, jtMiter, etOpenButt);
          // A line of 0.001 at the open end brings in the cap alone, since Clipper would otherwise
          // put caps on every piece. The last point gets the same.
          if (!closed && i == 1) offset({a, a + way * 0.001}, jtRound, end);
          if (!closed && i + 1 == points.size()) {
            offset({b - way * 0.001, b}, jtRound, end);
            continue;
          }
          // In a closed figure the last point repeats the first, so the line that follows the last
          // one goes to points[1].
          const GPS_point out = points[i + 1 < points.size() ? i + 1 : 1] - b;
          // In a left turn the cross product is positive and the gap opens on the right, hence -1
          // times the vector turned left. The wedge fills it from the joint to the two outer
          // corners, each 1 away.
          const double outside = cross(way, out) > 0 ? -1 : 1;
          Path wedge = to_clipper({{b, b + turned_left(way) * outside,
                                    b + turned_left(out) * (outside / length(out))}})[0];
          // All pieces have to wind the same way, or the wedge would cancel the strips it overlaps
          // instead of adding to them.
          if (!Orientation(wedge)) ReversePath(wedge);
          expected.push_back(wedge);
        }
        // The bound grows with the outline: it allows a mean gap of 0.001 along its length.
        EXPECT_LT(area_of_difference(expected, to_clipper(outline)), 0.001 * perimeter(outline))
            << figure.postscript() << cap << join;
      }
    }
  }
}

TEST_F(Graph, StrokeOutlinesOfDotsShortLinesAndLongMiters) {
  GPSsetflat(0.001);
  GPSsetlinewidth(4);
  const auto covers = [](const Figure& figure, GPS_point p) {
    gstate().path = figure.path();
    return GPSstrokepath() == 0 && winding_at(figure_of(*gstate().path).rings(), p) != 0;
  };
  const Figure dot = Figure().move({0, 0}).line({0, 0}),
               corner = Figure().move({-9, 0}).line({0, 0}).line({0, -9});
  EXPECT_FALSE(covers(dot, {1, 1}));
  // Half the width is 2, so the miter's tip is at (2, 2). Its ratio is the root of 2, about 1.414:
  // the limit of 1.4 set next turns it into a bevel along x + y = 2, which leaves (1.1, 1.1)
  // outside.
  EXPECT_TRUE(covers(corner, {1.9, 1.9}));
  GPSsetmiterlimit(1.4);
  EXPECT_FALSE(covers(corner, {1.1, 1.1}));
  // With a round pen a stroke is all that lies near, however short its lines.
  GPSsetlinecap(1);
  GPSsetlinejoin(1);
  EXPECT_TRUE(covers(dot, {1, 1}));
  // So is a small ring, whichever way it turns and wherever it begins.
  for (const double way : {1, -1}) {
    // A unit square with an extra corner in one side, smaller than the pen. A negative way mirrors
    // it, so it turns the other way. The points tested lie at most 1.5 from its sides, within the
    // pen's reach of 2.
    const Figure ring =
        polygon({{-.5, -way / 2}, {0, -way / 2}, {.5, -way / 2}, {.5, way / 2}, {-.5, way / 2}});
    for (const GPS_point p : {GPS_point(), GPS_point{2, 0}, GPS_point{0, -2}})
      EXPECT_TRUE(covers(ring, p)) << way << " " << p.x << " " << p.y;
  }
  for (int i = 0; i < 40; i++) {
    const Figure figure = lattice_figure(i % 2 * 0.1);
    gstate().path = figure.path();
    ASSERT_EQ(GPSstrokepath(), 0);
    const Rings outline = figure_of(*gstate().path).rings(), lines = figure.rings();
    for (int sample = 0; sample < 200; sample++) {
      // Samples run from -2.5 to 7.5, so they take in the lattice and all that a pen reaching 2
      // can cover around it.
      const GPS_point p = {2.5 + 5 * uniform(), 2.5 + 5 * uniform()};
      const double distance = distance_to(lines, p);
      // The winding is compared with a bool, so it must be exactly 1 inside and 0 outside;
      // overlapping parts of the stroke may not count twice. Points within 0.01 of the border are
      // left out, as flattened arcs may fall on either side.
      ASSERT_TRUE(std::abs(distance - 2) < 0.01 || winding_at(outline, p) == (distance < 2))
          << figure.postscript();
    }
  }
}

}  // namespace
}  // namespace rip::plugin::trapper
