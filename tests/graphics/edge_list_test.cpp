// Scan conversion against a slow reference: a pixel is painted when an edge touches it, and any
// other by the winding at its place.
#include "core/geometry/edge_list.h"

#include <gtest/gtest.h>

#include <random>
#include <string>
#include <vector>

#include "core/dl/display_list.h"
#include "core/graphics/paths/edge_builder.h"

namespace rip {
namespace {

struct Point {
  int32_t x;
  int32_t y;
};
using Polygon = std::vector<Point>;

// Rows of '#' and '.'.
struct Picture {
  int32_t width;
  int32_t height;
  std::string pixels;

  Picture(int32_t width, int32_t height)
      : width(width), height(height), pixels(size_t(width * height), '.') {}
  // Points outside are dropped, so draw_edge() may walk an edge that leaves the picture.
  void set(int32_t x, int32_t y) {
    if (x >= 0 && x < width && y >= 0 && y < height) pixels[size_t(y * width + x)] = '#';
  }
  // Compares the pixels alone, so both pictures must have the same width.
  bool operator==(const Picture& other) const { return pixels == other.pixels; }
  friend void PrintTo(const Picture& picture, std::ostream* stream) {
    for (int32_t y = 0; y < picture.height; ++y) {
      *stream << "\n" << picture.pixels.substr(size_t(y * picture.width), size_t(picture.width));
    }
  }
};

// Rounds towards minus infinity where C++ rounds towards zero: -3 / 2 gives -1 with remainder -1,
// hence -2. b must be positive.
int64_t floor_divide(int64_t a, int64_t b) {
  return a / b - (a % b < 0);
}
// a / b to the nearest whole, halves down.
int64_t nearest(int64_t a, int64_t b) {
  // This is a / b - 1/2 rounded up. For 1 / 2 it gives 0, the lower neighbour; for 3 / 4 it is
  // -floor(-2 / 8) = 1.
  return -floor_divide(b - 2 * a, 2 * b);
}

// One pixel for every step along the longer side, seen from the upper end; two when the line runs
// half-way between them and isn't thin.
void draw_edge(Picture& picture, Point a, Point b, bool thin) {
  // Starting from the upper end makes an edge paint the same pixels whichever way the polygon runs
  // along it.
  if (a.y > b.y) std::swap(a, b);
  int64_t w = std::abs(int64_t{b.x} - a.x), h = int64_t{b.y} - a.y;
  int sign = b.x < a.x ? -1 : 1;
  for (int64_t i = 0; i <= std::max(w, h); ++i) {
    // A single point has neither width nor height; it takes the 0 here and isn't divided by.
    int64_t across = w > h ? i : h ? nearest(i * w, h) : 0;
    int64_t down = w > h ? nearest(i * h, w) : i;
    picture.set(static_cast<int32_t>(a.x + sign * across), static_cast<int32_t>(a.y + down));
    int64_t longer = std::max(w, h), shorter = std::min(w, h);
    if (thin || !longer || 2 * i * shorter % (2 * longer) != longer) continue;
    (w > h ? down : across) += 1;
    picture.set(static_cast<int32_t>(a.x + sign * across), static_cast<int32_t>(a.y + down));
  }
}

// How often the polygons run around a point that none of their edges passes through.
int winding(const std::vector<Polygon>& polygons, int32_t x, int32_t y, int& crossings) {
  int sum = crossings = 0;
  for (const Polygon& polygon : polygons) {
    for (size_t i = 0; i < polygon.size(); ++i) {
      Point a = polygon[i], b = polygon[(i + 1) % polygon.size()];
      int direction = 1;
      if (a.y > b.y) std::swap(a, b), direction = -1;
      // The upper end belongs to the edge and the lower doesn't, so a corner between two edges
      // that go on downwards counts once, and level edges don't count.
      if (y < a.y || y >= b.y) continue;
      // Negative when the edge passes to the left of the point. For an edge from 0 0 to 0 10 and
      // the point 5 5 it is 0 - 5 * 10 = -50, so it counts. The products are 64 bits wide because
      // coordinates reach 400 million.
      int64_t side = (int64_t{b.x} - a.x) * (y - a.y) - (int64_t{x} - a.x) * (b.y - a.y);
      if (side < 0) sum += direction, ++crossings;
    }
  }
  return sum;
}

Picture reference(const std::vector<Polygon>& polygons, FillFlags rule, Picture picture) {
  for (int32_t y = 0; y < picture.height; ++y) {
    for (int32_t x = 0; x < picture.width; ++x) {
      int crossings;
      int sum = winding(polygons, x, y, crossings);
      if (rule == kFillEvenOdd ? crossings & 1 : sum) picture.set(x, y);
    }
  }
  // The winding takes no account of pixels that an edge merely touches; drawing every edge on top
  // adds them under each rule.
  for (const Polygon& polygon : polygons) {
    for (size_t i = 0; i < polygon.size(); ++i) {
      draw_edge(picture, polygon[i], polygon[(i + 1) % polygon.size()], rule & kFillThinLine);
    }
  }
  return picture;
}

class EdgeListTest : public testing::Test {
 protected:
  void SetUp() override { ASSERT_TRUE(mm_init({size_t{1} << 30, size_t{1} << 28, 0, true})); }
  void TearDown() override { mm_shutdown(); }

  // The caller owns the list and frees it with dl_fill_shape_free().
  static edge_list* build(const std::vector<Polygon>& polygons, const pixel_box& clip) {
    EdgeBuilder builder(clip);
    for (const Polygon& polygon : polygons) {
      builder.edge_moveto(polygon[0].x, polygon[0].y);
      // Goes one past the last point to come back to the first. A polygon of one point thereby
      // gets an edge from that point to itself.
      for (size_t i = 1; i <= polygon.size(); ++i) {
        const Point& point = polygon[i % polygon.size()];
        EXPECT_TRUE(builder.fill_edge_lineto(point.x, point.y));
      }
    }
    edge_list* list;
    EXPECT_TRUE(builder.edge_list_close(list));
    return list;
  }

  // In bands of the given height, from the last to the first.
  static Picture scan(const std::vector<Polygon>& polygons, FillFlags rule, Picture picture,
                      int32_t band) {
    pixel_box page = {0, 0, picture.width - 1, picture.height - 1};
    edge_list* list = build(polygons, page);
    // No list means no edges to scan, so the picture stays blank.
    if (!list) return picture;
    // Carries the previous run from one call of span to the next, to check their order.
    struct Last {
      Picture& picture;
      int32_t y, x;
    } last = {picture, -1, 0};
    auto span = [](void* argument, int32_t y, int32_t x1, int32_t x2) {
      Last& last = *static_cast<Last*>(argument);
      EXPECT_LE(x1, x2);
      // At least one blank pixel must lie between two runs of a row: after 2 to 5 the next may
      // start at 7, not at 6, since touching runs should have come as one.
      EXPECT_TRUE(y != last.y || x1 > last.x + 1) << "runs of a row touch or are out of order";
      last.y = y;
      last.x = x2;
      for (int32_t x = x1; x <= x2; ++x) last.picture.set(x, y);
      return true;
    };
    // For height 32 and bands of 7 the first top is 31 / 7 * 7 = 28. That band has only four rows,
    // and the others follow upwards from 21. One list serves all the bands, so a scan must neither
    // use it up nor count on the rows above having been scanned.
    for (int32_t top = (picture.height - 1) / band * band; top >= 0; top -= band) {
      pixel_box box = {0, top, page.x2, std::min(top + band - 1, page.y2)};
      last.y = -1;
      EXPECT_TRUE(scan_edge_list(*list, rule, box, span, &last));
    }
    dl_fill_shape_free(list);
    return picture;
  }

  static void compare(const std::vector<Polygon>& polygons, int32_t width, int32_t height) {
    for (FillFlags rule :
         {FillFlags{kFillNonzero}, FillFlags{kFillEvenOdd}, kFillNonzero | kFillThinLine}) {
      Picture wanted = reference(polygons, rule, Picture(width, height));
      // The whole picture at once, bands that don't divide it evenly, and single rows must all
      // give the same pixels.
      for (int32_t band : {height, 7, 1}) {
        ASSERT_EQ(scan(polygons, rule, Picture(width, height), band), wanted) << "rule " << rule;
      }
    }
  }
};

TEST_F(EdgeListTest, squareIncludesBothEdges) {
  compare({{{10, 10}, {20, 10}, {20, 20}, {10, 20}}}, 32, 32);
}

TEST_F(EdgeListTest, shapesWithoutAreaPaintTheirOutline) {
  compare({{{5, 5}}}, 16, 16);
  compare({{{3, 5}, {12, 5}}}, 16, 16);
  compare({{{3, 2}, {3, 12}}}, 16, 16);
  compare({{{1, 2}, {14, 7}}}, 16, 16);
}

TEST_F(EdgeListTest, randomPolygons) {
  std::mt19937 random(11);
  for (int round = 0; round < 3000; ++round) {
    // Small coordinates make many edges meet, cross and run level.
    int32_t size = round % 3 ? 24 : 90;
    // One to three polygons of one to seven points, so points and bare lines come up among the
    // areas.
    std::vector<Polygon> polygons(1 + random() % 3);
    for (Polygon& polygon : polygons) {
      polygon.resize(1 + random() % 7);
      for (Point& point : polygon) {
        point = {static_cast<int32_t>(random() % uint32_t(size)),
                 static_cast<int32_t>(random() % uint32_t(size))};
      }
    }
    compare(polygons, size, size);
    // A failed ASSERT leaves only compare(), so the loop must stop itself, after printing the
    // points that failed.
    if (HasFatalFailure()) {
      for (const Polygon& polygon : polygons) {
        for (Point point : polygon) printf("(%d,%d) ", point.x, point.y);
        printf("\n");
      }
      return;
    }
  }
}

// What lies beyond the clip on any side is left out of the list and must not change what is inside.
TEST_F(EdgeListTest, polygonsReachingFarOutside) {
  std::mt19937 random(5);
  for (int round = 0; round < 2000; ++round) {
    // Near polygons lie within 60 of the middle pixel. For far ones two points can be 800 million
    // apart, which still fits in 32 bits.
    int32_t reach = round % 2 ? 60 : 400000000;
    std::uniform_int_distribution<int32_t> place(15 - reach, 15 + reach);
    Polygon polygon(3 + random() % 5);
    for (Point& point : polygon) point = {place(random), place(random)};
    // The reference walks whole edges, so it can only be asked about near ones.
    if (reach < 1000) {
      compare({polygon}, 30, 30);
    } else {
      // Here the list is checked against itself in bands of 4, and against the winding at the
      // middle pixel alone. That holds only while no edge touches this pixel, as the winding
      // ignores edges.
      Picture whole = scan({polygon}, kFillNonzero, Picture(30, 30), 30);
      ASSERT_EQ(scan({polygon}, kFillNonzero, Picture(30, 30), 4), whole);
      int crossings;
      bool inside = winding({polygon}, 15, 15, crossings);
      ASSERT_EQ(whole.pixels[15 * 30 + 15] == '#', inside);
    }
    if (HasFatalFailure()) return;
  }
}

}  // namespace
}  // namespace rip
