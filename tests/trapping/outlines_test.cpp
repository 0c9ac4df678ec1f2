// Polygons and outlines paint the pixels that they were made of.
#include <map>
#include <random>
#include <set>

#include "core/dl/member_collector.h"
#include "core/graphics/paths/edge_builder.h"
#include "core/render/render_context.h"
#include "core/separation/trapping/blend_cells.h"
#include "core/separation/trapping/box_tree.h"
#include "core/separation/trapping/widening.h"
#include "tests/interp/fixture.h"

namespace rip {
namespace {

using Pixels = std::set<std::pair<int32_t, int32_t>>;
using Polygons = std::vector<polygon_point>;

// Brings shapes to the same pixels in two ways and compares the results. The random shapes of the
// first two tests end in pixels_of, which scans an edge list into a set within kBox; both ends of
// that box count, so it holds 40 by 40 pixels. The later tests look for gaps between traced
// shapes, and compare a search with a plain look at everything, for the box tree and for the
// members of a blend.
constexpr pixel_box kBox = {10, 10, 49, 49}, kEverywhere = {-999, -999, 999, 999};

class Outlines : public InterpreterTest {
 protected:
  // Both ends can come up. low must not exceed high: if high were one below low, the divisor would
  // be 0.
  int32_t between(int32_t low, int32_t high) {
    return low + int32_t(random_() % uint32_t(high - low + 1));
  }

  Polygons random_polygons() {
    Polygons points;
    for (int32_t count = between(1, 14); count > 0; --count) {
      // The first point has to start a polygon; later ones do so one time in six, so polygons of
      // one or two points turn up too. Coordinates reach about 40 beyond kBox on each side, so
      // edges get cut.
      points.push_back({between(-30, 90), between(-30, 90), points.empty() || between(0, 5) == 0});
    }
    return points;
  }

  static edge_list* edges_of(std::span<const polygon_point> polygons, const pixel_box& box) {
    EdgeBuilder builder(box);
    edge_list* edges = nullptr;
    EXPECT_TRUE(for_polygons(polygons,
                             [&](std::span<const polygon_point> points) {
                               // Beginning at the last point makes the line to the first one close
                               // the polygon.
                               builder.edge_moveto(points.back().x, points.back().y);
                               return std::ranges::all_of(points, [&](auto& p) {
                                 return builder.fill_edge_lineto(p.x, p.y);
                               });
                             }) &&
                builder.edge_list_close(edges));
    return edges;
  }

  static Pixels pixels_of(const edge_list* edges, FillFlags rule) {
    Pixels pixels;
    auto add = [](void* all, int32_t y, int32_t x1, int32_t x2) {
      for (int32_t x = x1; x <= x2; ++x) static_cast<Pixels*>(all)->emplace(x, y);
      return true;
    };
    EXPECT_TRUE(!edges || scan_edge_list(*edges, rule, kBox, add, &pixels));
    return pixels;
  }

  static Pixels pixels_of(const Outline& outline, FillFlags rule) {
    Polygons polygons;
    for (const auto& [at, starts] : outline) {
      // floor picks the pixel that holds the point, also below zero, where a cast alone would turn
      // -0.5 into 0.
      polygons.push_back({int32_t(std::floor(at.x)), int32_t(std::floor(at.y)), starts});
    }
    return pixels_of(edges_of(polygons, kEverywhere), rule);
  }

  std::mt19937 random_{1};
};

TEST_F(Outlines, TheWalkOfAListThatWasCutPaintsItsPixels) {
  for (int round = 0; round < 3000; ++round) {
    const FillFlags rule = round % 2 ? kFillEvenOdd : kFillNonzero;
    const int32_t more = round % 3;  // it may have been built for a larger box
    const edge_list* edges = edges_of(
        random_polygons(), {kBox.x1 - more, kBox.y1 - more, kBox.x2 + more, kBox.y2 + more});
    if (!edges) continue;
    PixelPolygons walked;
    Outline widened;
    ASSERT_TRUE(edge_list_for_trap_walk(*edges, kBox, walked) &&
                widen_filled(walked, rule, kBox, widened));
    const Pixels wanted = pixels_of(edges, rule);
    ASSERT_TRUE(pixels_of(edges_of(walked, kEverywhere), rule) == wanted) << round;
    ASSERT_TRUE(pixels_of(widened, rule) == wanted) << round;
  }
}

TEST_F(Outlines, TracedPixelsComeBack) {
  for (int round = 0; round < 600; ++round) {
    Pixels wanted = pixels_of(edges_of(random_polygons(), kBox), kFillEvenOdd);
    // Every fourth round has no specks; round 599 has the most, 3 * 599 = 1797 on 1600 pixels. A
    // speck that falls on paint makes a hole.
    for (int specks = round % 4 * round; specks > 0; --specks) {
      const std::pair speck(between(kBox.x1, kBox.x2), between(kBox.y1, kBox.y2));
      if (!wanted.erase(speck)) wanted.insert(speck);
    }
    auto paint = [&](RenderContext& context) {
      // The set is ordered by x first, so neighbours in it can lie in different rows and each
      // pixel has its own row placed before its span.
      for (auto [x, y] : wanted) context.place(y), span_dispatch(context, y, x, x);
      return true;
    };
    PixelPolygons traced;
    Outline widened;
    ASSERT_TRUE(trace_pixels(kBox, false, paint, traced) && widen_clockwise(traced, widened));
    // With the nonzero rule a hole stays open if its outline cancels the winding around it, so
    // this checks directions as well.
    ASSERT_TRUE(pixels_of(widened, kFillNonzero) == wanted) << round;
  }
}

// A gap would be a line of the ground below, with traps of its own.
TEST_F(Outlines, TracedShapesThatAbutMeet) {
  const auto trace = [](Outline& outline, auto&& has_pixel) {
    auto paint = [&](RenderContext& context) {
      for (int32_t y = context.clip.y1; y <= context.clip.y2; ++y) {
        context.place(y);
        for (int32_t x = kBox.x1; x <= kBox.x2; ++x) {
          if (has_pixel(x, y)) span_dispatch(context, y, x, x);
        }
      }
      return true;
    };
    PixelPolygons traced;
    EXPECT_TRUE(trace_pixels(kBox, false, paint, traced) && widen_clockwise(traced, outline));
  };
  // Takes the winding number of the outline around a point. An edge from (5, 0) to (5, 10) gives
  // across 20 for the point (3, 5) and counts; for (7, 5) it gives -20 and does not. A corner
  // level with the point falls on one side of the comparisons, so it isn't counted twice.
  const auto covers = [](const Outline& outline, ps_point at) {
    int winding = 0;
    for_polygons(std::span(outline), [&](std::span<const outline_point> points) {
      ps_point from = points.back().at;
      for (const outline_point& to : points) {
        const double across =
            (to.at.x - from.x) * (at.y - from.y) - (to.at.y - from.y) * (at.x - from.x);
        if (from.y <= at.y && to.at.y > at.y && across > 0) ++winding;
        if (from.y > at.y && to.at.y <= at.y && across < 0) --winding;
        from = to.at;
      }
      return true;
    });
    return winding != 0;
  };
  for (int degrees = 1; degrees < 180; degrees += 2) {
    const double angle = degrees * 0.0174533, wave = degrees % 3 * 0.5;
    const auto is_above = [&](int32_t x, int32_t y) {
      const double along = (x - 30) * std::cos(angle) + (y - 30) * std::sin(angle);
      return (y - 30) * std::cos(angle) - (x - 30) * std::sin(angle) < wave * std::sin(along);
    };
    Outline above, below;
    trace(above, is_above);
    trace(below, [&](int32_t x, int32_t y) { return !is_above(x, y); });
    // The uneven steps put the points in different parts of the pixels. A point that both shapes
    // cover is fine; one that neither covers is the gap.
    for (double y = kBox.y1 + 1.013; y < kBox.y2; y += 0.1717) {
      for (double x = kBox.x1 + 1.017; x < kBox.x2; x += 0.1919) {
        ASSERT_TRUE(covers(above, {x, y}) || covers(below, {x, y}))
            << degrees << " " << x << " " << y;
      }
    }
  }
}

TEST_F(Outlines, TheTreeFindsWhatALookAtAllWould) {
  std::vector<pixel_box> boxes(500);
  BoxTree tree;
  for (uint32_t i = 0; i < boxes.size(); ++i) {
    const int32_t x = between(0, 999), y = between(0, 999);
    // Every ninth box may be wide and every seventh tall; the first may be both.
    boxes[i] = {x, y, x + between(0, i % 9 ? 30 : 900), y + between(0, i % 7 ? 30 : 900)};
    ASSERT_TRUE(tree.add(boxes[i], i));
  }
  tree.build();
  for (int round = 0; round < 500; ++round) {
    const pixel_box& box = boxes[size_t(between(0, round % 2 ? 5 : 499))];
    std::vector<uint32_t> wanted;
    for (uint32_t i = 0; i < boxes.size(); ++i) {
      if (pixel_box both; intersect(box, boxes[i], both)) wanted.push_back(i);
    }
    std::span<const uint32_t> found;
    // The tree is built before it is asked, and must answer in ascending order without repeats.
    ASSERT_TRUE(tree.find(box, found) && std::ranges::equal(found, wanted));
  }
}

// However they lie in each other: those of a radial blend are rings, others are laid over the last.
TEST_F(Outlines, ALetterOnABlendLiesOnTheMembersThatShowThere) {
  constexpr int32_t kMembers = 100;
  const pixel_box page = {-4000, -4000, 4000, 4000};
  dl_clip_element clip = {};
  clip.box = page;
  dl_state state = {};
  state.clip = &clip;
  const auto topmost = [](const auto& members) {
    std::map<std::pair<int32_t, int32_t>, const dl_object*> top;
    for (const dl_object* member : members) {
      const edge_list* edges = static_cast<const dl_fill*>(member)->edges;
      for (const auto& pixel : pixels_of(edges, kFillNonzero)) top[pixel] = member;
    }
    return top;
  };
  for (int round = 0; round < 20; ++round) {
    const int32_t x = between(-999, 999), y = between(-999, 999);
    std::vector<dl_fill> fills(kMembers);
    std::vector<const dl_object*> all;
    dl_member_list blend;
    // The largest diamond reaches 3200 from its centre. No pixel of kBox is farther than 1048 +
    // 1048 = 2096 along the axes, so the blend covers the box in every round.
    int32_t r = 32 * kMembers;
    for (dl_fill& fill : fills) {
      Polygons shape = {{x - r, y, true}, {x, y - r, false}, {x + r, y, false}, {x, y + r, false}};
      r -= 32;
      if (round % 2) {
        // r is already that of the next member, and these points run the other way round, so the
        // nonzero rule leaves a hole where that member goes.
        shape.insert(shape.end(),
                     {{x - r, y, true}, {x, y + r, false}, {x + r, y, false}, {x, y - r, false}});
      }
      fill.state = &state;
      fill.kind = DlKind::fill;
      fill.edges = edges_of(shape, page);
      all.push_back(&fill);
      ASSERT_TRUE(dl_members_add(blend, &fill, page));
    }
    const blend_cells* cells = make_blend_cells(blend, mm_pool_temp);
    GroundObjects found;
    ASSERT_TRUE(cells && add_shown_members(*cells, kBox, found));
    // From corner to corner kBox measures 39 + 39 = 78 along the axes, so just a few steps of 32
    // show there.
    EXPECT_LT(found.size(), kMembers / 4);
    // topmost lets the later member win, so found must keep the painting order.
    EXPECT_TRUE(topmost(found) == topmost(all));
  }
}

}  // namespace
}  // namespace rip
