// Paths, fills and strokes up to the finished edge list.
#include <cmath>
#include <cstdlib>

#include "bench/bench.h"
#include "core/dl/device_operations.h"
#include "core/dl/display_list.h"
#include "core/geometry/edge_list.h"
#include "core/graphics/strokes/stroke.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"
#include "core/interp/vm.h"

namespace {

using namespace rip;

// Stops at the first operator that fails, since the rows after it would time something else.
void must(bool ok) {
  if (!ok) abort();
}

// Pushes x before y, so y lies on top of the stack, where moveto and lineto look for it.
void xy(double x, double y, bool (*operation)()) {
  must(push_real(x) && push_real(y) && operation());
}

// A square with its corner at (1, 1); rectclip takes x, y, width and height in this order and
// intersects with the clip so far.
void clip_to(double size) {
  must(push_real(1) && push_real(1) && push_real(size) && push_real(size) && op::rectclip());
}

// A coast line: it wanders over the page in short steps and crosses itself now and then.
void coast(int segments) {
  uint32_t random = 1;
  double x = 4000, y = 4000, direction = 0;
  xy(x, y, op::moveto);
  for (int i = 0; i < segments; ++i) {
    random = random * 1664525 + 1013904223;
    // The upper 24 bits become a turn from -1 to just under 1 radian, added to the direction so
    // far.
    direction += (random >> 8) / 8388608.0 - 1;
    // A step of 5 units and a pull of 1/2000 of the distance to the middle, which keeps the line
    // from drifting off the page: at x = 6,000 the pull is -1.
    x += 5 * std::cos(direction) + (4000 - x) / 2000;
    y += 5 * std::sin(direction) + (4000 - y) / 2000;
    xy(x, y, op::lineto);
  }
}

// Gear wheels: many closed subpaths with curves.
void gears(int wheels) {
  for (int i = 0; i < wheels; ++i) {
    // 40 wheels to a row and 40 rows, 190 units apart, the outermost reaching 7,700 of 8,000
    // units. From wheel 1,600 on they lie on the first ones again.
    double x = 200 + i % 40 * 190, y = 200 + i / 40 % 40 * 190;
    for (int tooth = 0; tooth < 20; ++tooth) {
      // Twenty steps of a tenth of pi go once round. Each tooth gives two points, so a wheel has
      // 39 lines and the closing one: 2,500 wheels are the 100,000 segments of the rows.
      double a = tooth * 0.314159;
      xy(x + 80 * std::cos(a), y + 80 * std::sin(a), tooth ? op::lineto : op::moveto);
      xy(x + 90 * std::cos(a + 0.1), y + 90 * std::sin(a + 0.1), op::lineto);
    }
    must(op::closepath());
  }
}

// Memory comes first, then the VM, then the stacks, and current_gstate can be used only after
// them. The device gets its size before init_clip, which sets the clip to the device's area.
void start() {
  must(mm_init({size_t{8} << 30, size_t{4} << 30, 0, true}));
  vm_context_init();
  must(stacks_init() && gstate_stack_init());
  gstate_record& gstate = *current_gstate;
  gstate.device_kind = DeviceKind::page;
  gstate.device.width = gstate.device.height = 8000;
  must(init_clip() && gstate_push(PushKind::save));
}

// A device that throws away what it gets. The next restore of a graphics state brings back a real
// one.
void paint_nowhere() {
  device_ops.prepare_paint = [](int) {
    dl_nothing_to_paint = false;
    return true;
  };
  device_ops.fill_rectangle = [](const pixel_box&) { return true; };
  // The edge list is handed over with the call, so it has to be freed here or each fill would
  // leave one behind.
  device_ops.fill_edges = [](FillFlags, edge_list* edges) {
    dl_fill_shape_free(edges);
    return true;
  };
}

}  // namespace

int main() {
  start();
  constexpr size_t kCount = 1000000;
  // lineto needs a current point.
  xy(1, 1, op::moveto);
  bench("lineto, from the operator to the segment", kCount, [] {
    for (size_t i = 0; i < kCount; ++i) xy(static_cast<double>(i % 1000), 7, op::lineto);
  });
  // Drops the million segments, which would otherwise be part of the path in the rows that follow.
  must(op::newpath());

  auto save_and_restore = [] {
    for (size_t i = 0; i < kCount / 10; ++i) must(op::gsave() && op::grestore());
  };
  clip_to(7000);
  bench("gsave grestore under one clip", kCount / 10, save_and_restore);
  // Each square is smaller than the one before, from 6,000 down to 5,962, so every clip cuts
  // something off. With the first one they are 40.
  for (int i = 0; i < 39; ++i) clip_to(6000 - i);
  bench("gsave grestore under 40 clips", kCount / 10, save_and_restore);

  // Has to come after the last row with grestore.
  paint_nowhere();
  // The time for a segment must not grow with their number.
  path_record& path = current_gstate->path;
  // Both lambdas read the path through the reference and leave it in place, so one coast serves
  // the fill, the stroke and any repeated call. newpath and a new shape change what they see.
  auto fill = [&] { must(fill_path_to_dl({path})); };
  auto stroke = [&] { must(stroke_core(stroke_params_init(path, nullptr, true), 0, 0)); };
  coast(10000);
  bench("a segment of a coast of 10,000, filled", 10000, fill);
  bench("a segment of a coast of 10,000, stroked", 10000, stroke);
  must(op::newpath());
  coast(100000);
  bench("a segment of a coast of 100,000, filled", 100000, fill);
  bench("a segment of a coast of 100,000, stroked", 100000, stroke);
  must(op::newpath());
  gears(2500);
  bench("a segment of gear wheels of 100,000, filled", 100000, fill);
  bench("a segment of gear wheels of 100,000, stroked", 100000, stroke);
  return 0;
}
