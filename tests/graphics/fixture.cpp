/*
 * Runs small programs against a graphics state and, for painting tests, swaps the device's
 * operations for ones that mark pixels in a grid. Edge lists, polygons and rectangles all end in
 * set_span(), which marks one run of a row. The grid and the counters are static, since the
 * operations are called without a test object. Each paint() empties them first, so painted() and
 * picture() tell of the last program only.
 */
#include "tests/graphics/fixture.h"

#include <algorithm>

#include "core/dl/device_operations.h"
#include "core/dl/display_list.h"
#include "core/graphics/paths/edge_builder.h"

namespace rip {

GraphicsTest::GraphicsTest() {
  EXPECT_TRUE(gstate_stack_init());
  EXPECT_TRUE(gstate_push(PushKind::save));
}

// The grestoreall also undoes any gsave a program leaves open, so cases can't affect each other.
void GraphicsTest::expect(std::initializer_list<Case> cases) {
  for (const Case& test : cases) {
    run("gsave");
    EXPECT_EQ(run(test.program), test.left) << test.program;
    run("grestoreall");
  }
}

std::vector<bool> PaintTest::page_;
int PaintTest::rectangles_;
int PaintTest::edge_lists_;

// The operations are copied before any is replaced, for the destructor to put back. The page size
// comes before init_clip(), and the push after it, so that grestoreall returns to the full page.
PaintTest::PaintTest() : saved_operations_(device_ops) {
  gstate_record& gstate = *current_gstate;
  gstate.device_kind = DeviceKind::page;
  gstate.device.width = gstate.device.height = kSize;
  EXPECT_TRUE(init_clip());
  EXPECT_TRUE(gstate_push(PushKind::save));
  device_ops.prepare_paint = [](int) {
    dl_nothing_to_paint = clip_is_empty(*current_gstate, true);
    return true;
  };
  device_ops.fill_edges = fill_edges;
  device_ops.fill_polygon = fill_polygon;
  device_ops.fill_rectangle = fill_rectangle;
}

PaintTest::~PaintTest() {
  device_ops = saved_operations_;
}

void PaintTest::paint(const std::string& program) {
  page_.assign(kSize * kSize, false);
  rectangles_ = edge_lists_ = 0;
  run("gsave");
  device_operations painting = device_ops;
  EXPECT_EQ(run(program), "") << program;
  run("grestoreall");
  // Whatever the program or grestoreall did to the operations, the next paint() finds these again.
  device_ops = painting;
}

int PaintTest::painted() const {
  return static_cast<int>(std::count(page_.begin(), page_.end(), true));
}

std::string PaintTest::picture(int x1, int y1, int x2, int y2) const {
  std::string text;
  for (int y = y1; y <= y2; ++y) {
    for (int x = x1; x <= x2; ++x) text += at(x, y) ? '#' : '.';
    if (y < y2) text += '/';
  }
  return text;
}

bool PaintTest::set_span(void* /*unused*/, int32_t y, int32_t x1, int32_t x2) {
  EXPECT_TRUE(y >= 0 && y < kSize && x1 >= 0 && x1 <= x2 && x2 < kSize);
  // x2 is part of the run, hence the 1 added to the end.
  std::fill(page_.begin() + y * kSize + x1, page_.begin() + y * kSize + x2 + 1, true);
  return true;
}

bool PaintTest::fill_edges(FillFlags rule, edge_list* edges) {
  if (!edges) return true;
  ++edge_lists_;
  bool ok = scan_edge_list(*edges, rule, current_gstate->clip.box, set_span, nullptr);
  // The list belongs to this function and is freed even when the scan fails.
  dl_fill_shape_free(edges);
  return ok;
}

// Reads x[count] and y[count] too, so the arrays hold one point more than count.
bool PaintTest::fill_polygon(const int32_t* x, const int32_t* y, int count, bool skip_repeats) {
  EdgeBuilder builder(current_gstate->clip.box);
  builder.edge_moveto(x[0], y[0]);
  for (int i = 1; i <= count; ++i) {
    if (skip_repeats && builder.x() == x[i] && builder.y() == y[i]) continue;
    if (!builder.fill_edge_lineto(x[i], y[i])) return false;
  }
  edge_list* edges = nullptr;
  return builder.edge_list_close(edges) && fill_edges(kFillNonzero, edges);
}

bool PaintTest::fill_rectangle(const pixel_box& box) {
  ++rectangles_;
  const pixel_box& clip = current_gstate->clip.box;
  int32_t x1 = std::max(box.x1, clip.x1), x2 = std::min(box.x2, clip.x2);
  // A rectangle beside the clip has x1 > x2 and paints no row, though it has been counted.
  for (int32_t y = std::max(box.y1, clip.y1); x1 <= x2 && y <= std::min(box.y2, clip.y2); ++y) {
    set_span(nullptr, y, x1, x2);
  }
  return true;
}

}  // namespace rip
