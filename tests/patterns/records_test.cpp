// What shadings leave for others: records for recombination, flat fills for hooks, and spans of any
// number of channels.
#include "core/dl/device_operations.h"
#include "core/dl/shading/sample_tree.h"
#include "core/dl/shading/shading_group.h"
#include "core/dl/shading/shading_paint.h"
#include "core/dl/shading/shfill_record.h"
#include "core/graphics/gstate.h"
#include "core/render/shaded_spans.h"
#include "tests/patterns/fixture.h"

namespace rip {
namespace {

// Calls the shading code directly and inspects what it leaves on the display list. The constructor
// sets up a page with the identity matrix, so coordinates in records equal those in the
// dictionaries. In the tests of records, record runs a dictionary, has shading_paint record it and
// returns the first member of the group, while tree gives the sampled function of that group.
// These look at the object recorded last, so a test reads them before it records another. The
// remaining tests feed triangles to the flat fills and to the spans and add up what comes back.
class ShadingRecordsTest : public DrawingTest {
 protected:
  ShadingRecordsTest() { run("<< /PageSize [96 96] >> setpagedevice matrix setmatrix"); }

  static const dl_group& last_group() {
    // The newest object of the first band; the cast below is right only after a shading has been
    // recorded.
    const dl_object& object = *dl_page.bands[0].tail->object;
    EXPECT_EQ(object.kind, DlKind::group);
    return static_cast<const dl_group&>(object);
  }
  static dl_object& first_member() { return *last_group().members.first->members()[0].object; }

  shfill_record& record(const std::string& keys) {
    run_and_keep("<< " + keys + " >> gray");
    // run_and_keep leaves the dictionary on the operand stack, from where it is read and then
    // popped.
    EXPECT_TRUE(shading_paint(operand(0), {.separation = 0})) << keys;
    pop_operands(1);
    EXPECT_EQ(first_member().kind, DlKind::shfill);
    return static_cast<shfill_record&>(first_member());
  }
  static const sample_tree& tree() { return *last_group().info->tables[0].tree; }
};

TEST_F(ShadingRecordsTest, everyTypeIsRecordedAndPaintsNothing) {
  const shfill_record& radial = record(
      "/ShadingType 3 /Coords [1 2 3 4 5 6] /Extend [false true] "
      "/Domain [0 .5] /Function ramp");
  // The coordinates are x, y and radius of one circle, then of the other: 5 is the y of the
  // second, 3 the radius of the first.
  EXPECT_TRUE(radial.axis.ends[1].y == 5 && radial.axis.radii[0] == 3 && radial.axis.extend[1]);
  EXPECT_EQ(last_group().info->domain[0], (Interval{0, .5}));
  EXPECT_EQ(record("/ShadingType 2 /Coords [1 2 3 4] /Function ramp").color->levels()[0], 128);

  const std::string around = "0 0 0 0 3 0 6 0 9 3 9 6 9 9 9 9 6 9 3 9 0 6 0 3 0 ";
  shfill_record& coons =
      record("/ShadingType 6 /Function ramp /DataSource [" + around + "0 .25 .5 1]");
  // Points form a grid of 4 by 4, so index 6 is row 1, column 2, an inner point. A Coons patch
  // does not give it; it is computed from the sides, here as (3, 6).
  EXPECT_TRUE(coons.has_function && coons.corners[2].t == .5f && coons.points()[6].y == 6);
  shfill_record& tensor =
      record("/ShadingType 7 /DataSource [" + around + "1 1 2 2 3 3 4 4 0 .2 .4 1]");
  // Now the inner points are given, and index 6 is the second of them, (2, 2). The color is 0.2 *
  // 255 = 51.
  EXPECT_TRUE(tensor.corners[1].color->levels()[0] == 51 && tensor.points()[6].y == 2);
  EXPECT_TRUE(last_group().info->tables.empty());

  EXPECT_EQ(record("/ShadingType 4 /DataSource [0 0 0 0 0 9 0 .2 0 0 9 .4]").color->levels()[0],
            102);
  EXPECT_EQ(record("/ShadingType 5 /VerticesPerRow 2 /DataSource [0 0 0 9 0 0 0 9 0 9 9 1]").type,
            5);
  EXPECT_EQ(last_group().members.first->count, 2u);

  EXPECT_EQ(record("/ShadingType 1 /Matrix [9 0 0 7 0 0] /Function << /FunctionType 0 /Size [2 2] "
                   "/Domain [0 1 0 1] /Range [0 1] /BitsPerSample 8 /DataSource <00ffff00> >>")
                .points()[3]
                .y,
            7);
  const double inside[] = {.25, .1};
  // The samples are 0 and 1 in a checkerboard, so the value is x(1 - y) + (1 - x)y = 0.3, within
  // two levels of a byte.
  EXPECT_NEAR(shading_sample_lookup(tree(), inside, Side::upper), .25 * .9 + .75 * .1, 2.0 / 255);

  run("showpage");
  // All those records have left bare paper.
  EXPECT_EQ(std::ranges::count(kept_pages.back().raster(), 0), 96 * 96);
  run_and_keep("<< >> axial");
  EXPECT_FALSE(shading_paint(operand(0), {.separation = 9}));
  EXPECT_EQ(pending_error, PsError::configurationerror);
}

TEST_F(ShadingRecordsTest, aTreeGivesItsFunctionBack) {
  for (double smoothness : {0.1, 0.01}) {
    run(str(smoothness) + "setsmoothness");
    record(
        "/ShadingType 2 /Coords [0 0 90 0] /Function << /FunctionType 3 /Domain [0 1] /Bounds "
        "[.25] "
        "/Encode [0 1 0 1] /Functions [<< /N 3 >> ramp with << /N .5 >> ramp with] >>");
    // At most 20 or 200 samples, so the tree is refined where the function bends and not evenly.
    EXPECT_LT(tree().count, 2 / smoothness);
    const function_ptr function = sample_tree_function(tree());
    // Steps of 1/512 are exact in binary, so the loop meets both .25 and 1.
    for (double t = 0, tint; t <= 1; t += 1.0 / 512) {
      ASSERT_TRUE(function->evaluate(&t, &tint, Side::upper));
      EXPECT_NEAR(tint, t < .25 ? std::pow(4 * t, 3) : std::sqrt((t - .25) / .75), smoothness) << t;
    }
    double jump;
    ASSERT_TRUE(shading_sample_discontinuity(tree(), {0, 1}, jump));
    // At .25 the first function ends with 1 and the second begins with 0. The lower side gives the
    // 1, and an interval that merely starts there has no jump inside.
    EXPECT_EQ(jump, .25);
    EXPECT_EQ(shading_sample_lookup(tree(), &jump, Side::lower), 1);
    EXPECT_FALSE(shading_sample_discontinuity(tree(), {.25, 1}, jump));
  }
}

TEST_F(ShadingRecordsTest, flatFillsCoverTheirTriangle) {
  ASSERT_TRUE(set_device_color_space(*current_gstate, kShadingColor, SpaceKind::device_gray) &&
              device_ops.prepare_paint(kShadingColor));
  shading_params params;
  params.components = params.values = 1;
  params.smoothness = 0.1;
  ShadingGroup group(params);
  ASSERT_TRUE(group.begin());
  // The gray depends on x alone, from 0 to 255 over 80 units, which gives the expected level of a
  // piece below.
  shading_vertex a = {{0, 0}, {0}, {0}}, b = {{80, 0}, {1}, {255}}, c = {{0, 80}, {0}, {0}};
  double area = 0;
  EXPECT_TRUE(
      shading_piece_fill_for_hooks({{&a, &b, &c}, {0, 1}}, params, [&](const path_record& path) {
        const path_segment *p = path.first_subpath->first, *q = p->next, *r = q->next;
        // Half the cross product of two sides. The sizes are added without sign, so a gap makes
        // the sum too small and an overlap too large.
        area += std::abs((q->x - p->x) * (r->y - p->y) - (q->y - p->y) * (r->x - p->x)) / 2;
        // 26 levels are the smoothness of 0.1 on a scale of 255.
        EXPECT_NEAR(current_dl_color.entry->levels()[0], p->x * 255 / 80, 26);
        return true;
      }));
  EXPECT_EQ(area, 80 * 80 / 2);
}

TEST(ShadedSpans, manyChannelsOfTenBits) {
  constexpr size_t kChannels = 6;
  // The third vertex repeats the first, so the levels change along x only.
  const uint16_t left[kChannels] = {0, 1023, 500, 0, 300, 7}, right[] = {1000, 23, 500, 10, 400, 8};
  const ShadedTriangle triangle({{0, 0}, {2000, 0}, {0, 50}}, {left, right, left});
  gouraud_channel channels[kChannels];
  for (size_t i = 0; i < kChannels; ++i) channels[i] = triangle.channel(int(i));
  uint16_t room[kChannels];
  int32_t next = 100, runs = 0;
  triangle.for_spans({100, 0, 1500, 0}, [&](int32_t y, int32_t x0, int32_t x1) {
    triangle.gouraud_span(
        channels, room, y, x0, x1, [&](int32_t first, int32_t last, const uint16_t* levels) {
          // A run has to begin right after the one before it, from pixel 100 on.
          EXPECT_EQ(std::exchange(next, last + 1), first);
          ++runs;
          for (size_t i = 0; i < kChannels; ++i) {
            for (int32_t x : {first, last}) {
              // Levels are taken at pixel centers, and rounding may cost half a level.
              EXPECT_NEAR(levels[i], std::lerp(left[i], right[i], (x + .5) / 2000), .501);
            }
          }
        });
  });
  EXPECT_EQ(next, 1501);
  // Over these 1401 pixels channels 0 and 1 step about 700 times, at the same places, channel 4
  // about 70 times and channel 3 about 7. A run must therefore end only where some level changes.
  EXPECT_LT(runs, 800);
}

}  // namespace
}  // namespace rip
