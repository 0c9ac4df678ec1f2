// The geometry and arithmetic inside the plug-in.
#include <gmock/gmock.h>

#include <random>

#include "plugins/crdmaker/ink_limit.h"
#include "tests/crdmaker/made_device.h"

namespace rip::plugin::crdmaker {
namespace {

using testing::DoubleNear;
using testing::Pointwise;

// Members are built in the order of their declaration: the view needs the measurements, and the
// transform needs the view. In another order one would be built from what isn't there yet.
struct Engine {
  Engine(const MadeDevice& device, TransformKind kind, const Settings& settings = {},
         const char* black = "Medium")
      : measured(device),
        view(crd_profile_view_new(measured, {kD50.x, kD50.y, kD50.z})),
        transform(view, crd_model_build(view, 4, 1), kind, settings, black) {}

  Measured measured;
  crd_profile_view view;
  crd_transform transform;
};

TEST(InkLimit, GrayGoesFirstThenColourAndBlackLast) {
  // With all four full and a limit of 2.8, the 1.2 too much comes off the three colours, 0.4 each.
  // Of {1, 1, 1, 0} at 2.6, 0.2 of gray becomes 0.2 of black, which saves 0.4; with a factor of 0
  // no black replaces it. An ink that runs out leaves the rest to the others: 0.1 ends at 0 and
  // the full one at 0.5. Black yields only when no colour is left.
  struct {
    Inks given;
    double limit, k_factor;
    Inks printed;
  } const cases[] = {
      {{1, 1, 0.5, 0.3}, 2.8, 1, {1, 1, 0.5, 0.3}}, {{1, 1, 1, 1}, 2.8, 1, {0.6, 0.6, 0.6, 1}},
      {{1, 1, 1, 0}, 2.6, 1, {0.8, 0.8, 0.8, 0.2}}, {{1, 1, 1, 0}, 2.4, 0, {0.8, 0.8, 0.8, 0}},
      {{1, 1, 0, 1}, 2.4, 1, {0.7, 0.7, 0, 1}},     {{1, 0.1, 0, 1}, 1.5, 1, {0.5, 0, 0, 1}},
      {{1, 1, 1, 1}, 0.7, 1, {0, 0, 0, 0.7}}};
  for (const auto& [given, limit, k_factor, printed] : cases) {
    EXPECT_THAT(crd_ink_limit(given, limit, k_factor), Pointwise(DoubleNear(1e-9), printed));
  }
}

TEST(Hull, TheIndexLosesNoFacet) {
  const Engine engine({}, TransformKind::plain);
  const crd_hull& hull = engine.transform.hull;
  crd_hull unindexed = hull;
  const Box all = Box().widened(1000);
  // The same huge box for each facet, so that this index rules none out and its answers serve as
  // the reference.
  unindexed.index = BoxIndex(std::vector<Box>(hull.facets.size(), all));
  std::mt19937 random(1);
  const auto any = [&] { return double(random() % 2001) / 20 - 50; };
  int inside = 0;
  for (size_t round = 0; round < 600; ++round) {
    const Lab vertex = hull.facets[random() % hull.facets.size()].vertices[0];
    // Every fifth ray starts on a vertex and every fourth aims at one, where neighbouring facets
    // meet and a lost one would show. Round 15 does both, so its direction is zero.
    const Lab origin = round % 5 ? Lab{any() + 50, any(), any()} : vertex;
    const Lab directions[] = {{any(), any(), any()}, {-1, 0, 0}, {0, any(), 0}, vertex - origin};
    const Lab& direction = directions[round % 4];
    ASSERT_EQ(crd_hull_cast(hull, origin, direction), crd_hull_cast(unindexed, origin, direction));
    ASSERT_EQ(crd_hull_inside(hull, origin), crd_hull_inside(unindexed, origin));
    inside += crd_hull_inside(hull, origin);
    EXPECT_TRUE(origin != vertex || crd_hull_cast(hull, origin, direction) == origin);
  }
  // Both answers have to come up often among the 600 points, or the comparison would say little.
  EXPECT_GT(inside, 150);
  EXPECT_LT(inside, 450);
}

TEST(Hull, AFlatQuadrilateralIsCoveredAndNoMore) {
  // A square, two arrowheads, and two that are triangles.
  const std::pair<std::array<Lab, 4>, double> cases[] = {
      {{{{0, 0, 0}, {0, 4, 0}, {0, 4, 4}, {0, 0, 4}}}, 16},
      {{{{0, 0, 0}, {0, 2, 1}, {0, 4, 0}, {0, 2, 4}}}, 6},
      {{{{0, 0, 0}, {0, 2, 4}, {0, 4, 0}, {0, 2, 1}}}, 6},
      {{{{0, 0, 0}, {0, 0, 0}, {0, 4, 4}, {0, 0, 4}}}, 8},
      {{{{0, 0, 0}, {0, 2, 2}, {0, 4, 4}, {0, 0, 4}}}, 8}};
  for (const auto& [p, area] : cases) {
    std::vector<Facet> facets;
    // The arrowheads have to be cut from the dent to the tip, which gives 3 + 3 = 6. Along the
    // other diagonal the triangles would be 2 and 8, and as areas are summed without a sign, the
    // overlap would show as 10.
    add_quadrilateral(facets, p[0], p[1], p[2], p[3]);
    double covered = 0;
    for (const Facet& f : facets) {
      covered += length(cross(f.vertices[1] - f.vertices[0], f.vertices[2] - f.vertices[0])) / 2;
    }
    EXPECT_DOUBLE_EQ(covered, area) << p[1].a << p[1].b;
  }
}

TEST(GamutMapping, BiasBendsTheBlend) {
  EXPECT_EQ(BiasCurve(0)(0.3), 0.3);
  // The values fit quarter circles: 1 - sqrt(1 - x^2) for a bias of 1, and its mirror image for
  // -1. The point tested for 0.5 lies halfway between (0.5, 0.5) on the straight line and (0.7071,
  // 0.2929) on the circle.
  EXPECT_NEAR(BiasCurve(1)(0.5), 1 - std::sqrt(0.75), 1e-9);
  EXPECT_NEAR(BiasCurve(-1)(0.5), std::sqrt(0.75), 1e-9);
  EXPECT_NEAR(BiasCurve(0.5)(0.60355339), 0.39644661, 1e-6);
}

TEST(Transform, LightnessSpansTheDeviceWhateverTheCurve) {
  // Zero and absurdly large settings are among them: 0 still has to become the lightness of full
  // ink, and 100 that of the paper.
  for (auto [threshold, power] : {std::pair{0.3f, 3.f}, {0.f, 3.f}, {0.3f, 0.f}, {2e9f, 2e9f}}) {
    const Engine engine({}, TransformKind::relative,
                        {.luminance_threshold = threshold, .luminance_compression = power});
    const crd_transform& transform = engine.transform;
    EXPECT_NEAR(crd_style_lightness(transform, 0), MadeDevice().lab({1, 1, 1, 1}).l, 1e-9);
    EXPECT_NEAR(crd_style_lightness(transform, 100), MadeDevice().lab({}).l, 1e-9);
  }
}

TEST(Transform, BlackFadesOutOfLightColours) {
  const auto black = [](const char* name, double lightness) {
    Engine engine({}, TransformKind::plain, {}, name);
    return crd_convert(engine.transform, {lightness, 0, 0}).inks[kBlack];
  };
  EXPECT_GT(black("Maximum", 65), 0.3);
  EXPECT_NEAR(black("Light", 65), black("Maximum", 65) / 4, 0.01);
  EXPECT_EQ(black("Minimum", 65), 0);
  EXPECT_EQ(black("Maximum", 80), 0);
}

TEST(Overrides, EachMovesTheMiddleOfItsAxis) {
  const Overrides overrides({50, 1, -2}, {10, -20, 5}, 100);
  EXPECT_NEAR(length(overrides.apply({50, 1, -2}) - Lab{60, -19, 3}), 0, 1e-9);
  for (const Lab& end : {kLowestLab, kHighestLab}) {
    EXPECT_NEAR(length(overrides.apply(end) - end), 0, 1e-9);
  }
  EXPECT_NEAR(length(overrides.undo(overrides.apply({20, 70, -90})) - Lab{20, 70, -90}), 0, 1e-9);
  // White boxes would show.
  const Lab paper = {95, 0, -2};
  // Though the shift is 20 in both a and b, nothing moves at the lightness of 95 that is given as
  // the last argument.
  EXPECT_NEAR(length(Overrides({50, 0, 0}, {0, 20, 20}, 95).apply(paper) - paper), 0, 1e-9);
}

TEST(GridPlan, LinesGoThroughPaperAndYellow) {
  const Landmarks press = {.black = {8, 0, 0},
                           .white = {95, 0, -2},
                           .least_a = {50, -65, 27},
                           .most_a = {48, 74, -3},
                           .least_b = {55, -37, -50},
                           .most_b = {89, -5, 93},
                           .yellow = {89, -5, 93},
                           .ramp_least_a = {91, -7, 60},
                           .ramp_most_a = {95, 0, -2}};
  const auto steps = [](const Landmarks& marks, int size) {
    std::string text;
    // 33 values make 32 steps, and the counts of each axis add up to that: 1 + 25 + 2 + 3 + 1.
    // With only 8 values each axis stays a single even run.
    for (const GridAxis& axis : planned_grid({size, size, size}, marks)) {
      EXPECT_EQ(std::ssize(axis_values(axis)), size);
      for (const AxisSegment& segment : axis) text += std::to_string(segment.steps) + " ";
      text += "| ";
    }
    return text;
  };
  EXPECT_EQ(steps(press, 33), "1 25 2 3 1 | 1 12 2 2 14 1 | 1 10 13 7 1 | ");
  EXPECT_EQ(steps(press, 8), "7 | 7 | 7 | ");

  Landmarks ideal = press;
  // A device that spans 0 to 100 gets no single steps at the ends of the lightness, and with
  // yellow at a = 0 like the paper, the second axis has two segments fewer.
  ideal.black.l = 0;
  ideal.white.l = 100;
  ideal.yellow.a = ideal.ramp_least_a.a = 0;
  EXPECT_EQ(steps(ideal, 33), "24 8 | 1 14 16 1 | 1 10 20 1 | ");

  Landmarks wide = press;
  wide.most_a.a = 140;
  EXPECT_THAT(steps(wide, 33), testing::HasSubstr("| 32 |"));
}

}  // namespace
}  // namespace rip::plugin::crdmaker
