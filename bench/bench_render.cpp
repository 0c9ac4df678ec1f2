// Objects into the display list, and the display list into bands.
#include <cstring>
#include <random>
#include <vector>

#include "bench/bench.h"
#include "core/dl/clip_states.h"
#include "core/dl/device_operations.h"
#include "core/dl/display_list.h"
#include "core/graphics/gstate.h"
#include "core/graphics/paths/edge_builder.h"
#include "core/interp/run.h"
#include "core/render/band_painter.h"

using namespace rip;

namespace {

constexpr int32_t kWidth = 4960, kHeight = 7016, kLines = 256;  // A4 at 600 dpi

// One bit for a pixel, or eight for each channel: CMYK takes 32 bits. The row length is filled in
// afterwards because it depends on the width and the depth.
BandRaster raster_of(int channels, bool one_bit) {
  BandRaster raster = {kWidth, kHeight, kLines, one_bit, static_cast<int8_t>(channels),
                       false,  0,       0};
  raster.bytes_per_row = row_bytes(kWidth, one_bit ? 1 : 8 * channels);
  return raster;
}

void fail(const char* what) {
  fprintf(stderr, "bench_render: %s\n", what);
  exit(2);
}

// Rounds up to 28 bands, the last of them with only 104 of its 256 lines. The clip box includes
// its last pixel, hence the -1, and must be set before the clip state is prepared from it.
void empty_page() {
  int32_t bands = (kHeight + kLines - 1) / kLines;
  if (!dl_page_reset(bands, kLines, 1, PageReset::new_geometry)) fail("no page");
  current_gstate->clip.box = {0, 0, kWidth - 1, kHeight - 1};
  if (!clip_state_prepare()) fail("no clip");
}

// All four colorants get the same level, so one display list serves both the gray and the CMYK
// rendering.
void set_gray(int level) {
  int32_t colorants[] = {0, 1, 2, 3};
  auto value = static_cast<uint16_t>(level);
  uint16_t levels[] = {value, value, value, value};
  if (!dl_color_make(4, colorants, levels, current_dl_color, kColorKnockout)) fail("no colour");
}

// Squares of 30 pixels, each in a gray of its own, as a page of small marks has them.
void small_rectangles(int count) {
  // The same squares on every call, so the renderings can be compared.
  std::mt19937 random(1);
  for (int i = 0; i < count; ++i) {
    auto x = static_cast<int32_t>(random() % (kWidth - 30));
    // Multiples of 27 from 0 to 6,885. With its 30 lines the lowest square ends at 6,914 and stays
    // on the page, as does the rightmost at 4,958.
    auto y = static_cast<int32_t>(random() % kLines * (kHeight / kLines));
    set_gray(i % 250);
    if (!device_ops.fill_rectangle({x, y, x + 29, y + 29})) fail("no rectangle");
  }
}

// A blend made by hand: each step covers most of the one before.
void blend(int steps, bool slanted) {
  for (int i = 0; i < steps; ++i) {
    set_gray(i % 250);
    // The box shrinks towards the middle: step 1,000 of 2,000 runs from (1240, 1754) to (3719,
    // 5261).
    int32_t x = i * (kWidth / 2) / steps, y = i * (kHeight / 2) / steps;
    int32_t right = kWidth - 1 - x, bottom = kHeight - 1 - y;
    // The four corners of a diamond touching the sides of the same box. The first corner is
    // repeated to close it, so the arrays hold five points for four sides.
    const int32_t across[] = {x, kWidth / 2, right, kWidth / 2, x};
    const int32_t down[] = {kHeight / 2, y, kHeight / 2, bottom, kHeight / 2};
    bool added = slanted ? dl_fill_polygon(across, down, 4, false)
                         : device_ops.fill_rectangle({x, y, right, bottom});
    if (!added) fail("blend");
  }
}

// Paints all bands one after another into the same buffer, each over the last, as only the time
// matters. Setting up and allocating the painter is part of that time. The painter keeps to a
// pointer to the screens, so they must live until the last band is done.
void render(const BandRaster& raster, const ColorantPlane& plane, std::vector<uint8_t>& data) {
  BandPainter painter(raster, [] { return true; });
  const PageScreens only_ink_and_paper;
  painter.use_screens(&only_ink_and_paper);
  if (!painter.allocate()) fail("no memory");
  for (int32_t band = 0; band < raster.band_count(); ++band) {
    if (!painter.paint(dl_page.bands[band].head, band, plane, data.data())) fail("stopped");
  }
}

// Lines between random points cross each other everywhere, which gives many short spans. The
// closed edge list goes to the device and from there into the display list, where main finds it
// again.
void star(int points) {
  EdgeBuilder builder(dl_clip_box);
  std::mt19937 random(2);
  auto place = [&](int32_t size) { return static_cast<int32_t>(random() % uint32_t(size)); };
  builder.edge_moveto(place(kWidth), place(kHeight));
  for (int i = 0; i < points; ++i) {
    if (!builder.fill_edge_lineto(place(kWidth), place(kHeight))) fail("no memory");
  }
  edge_list* edges;
  if (!builder.edge_list_close(edges) || !device_ops.fill_edges(kFillEvenOdd, edges)) fail("fill");
}

}  // namespace

int main() {
  if (!mm_init({size_t{1} << 32, size_t{1} << 30, 0, true}) || !gstate_stack_init()) fail("start");
  poll_countdown = INT32_MAX;
  current_gstate->device_kind = DeviceKind::page;
  select_device_operations(DeviceKind::page);
  // Large enough for the widest raster, a band of CMYK pixels at four bytes each; the gray and
  // one-bit bands use only a part of it.
  std::vector<uint8_t> data(size_t(kWidth) * 4 * kLines + 4);
  // One plane takes the first colorant alone, the other all four for each pixel.
  ColorantPlane gray, pixel;
  gray.colorants[0] = 0;
  for (int i = 0; i < 4; ++i) pixel.colorants[i] = i;

  empty_page();
  int added = 0;
  bench("add a rectangle", 1000, [&] {
    // Empties the page once a million squares are on it, so the list cannot grow without end
    // however often the row is repeated.
    if ((added += 1000) > 1000000) empty_page(), added = 0;
    small_rectangles(1000);
  });

  // A band has 1,269,760 bytes. The shift rounds down to whole megabytes, so the counts are 1 here
  // and 2 for the row that writes the band twice.
  size_t bytes = size_t(kWidth) * kLines;
  // The speed of bare memory, to compare the painter with.
  bench("memset, a megabyte", bytes >> 20, [&] { memset(data.data(), 1, bytes); });
  empty_page();
  set_gray(10);
  if (!device_ops.fill_rectangle({0, 0, kWidth - 1, kHeight - 1})) fail("page");
  BandRaster levels = raster_of(1, false), cmyk = raster_of(4, false), bits = raster_of(1, true);
  BandPainter painter(levels, [] { return true; });
  if (!painter.allocate()) fail("memory");
  bench("erase and fill a band, a megabyte", 2 * bytes >> 20, [&] {
    if (!painter.paint(dl_page.bands[1].head, 1, gray, data.data())) fail("band");
  });

  empty_page();
  small_rectangles(100000);
  bench("A4 with 100000 rectangles, gray", 1, [&] { render(levels, gray, data); });
  bench("A4 with 100000 rectangles, CMYK pixels", 1, [&] { render(cmyk, pixel, data); });

  // Each blend is put into the list once and rendered three ways, so those rows differ only in the
  // raster.
  for (bool slanted : {false, true}) {
    empty_page();
    blend(2000, slanted);
    bench(slanted ? "A4 blend, 2000 diamonds, gray" : "A4 blend, 2000 rectangles, gray", 1,
          [&] { render(levels, gray, data); });
    bench(
        slanted ? "A4 blend, 2000 diamonds, CMYK pixels" : "A4 blend, 2000 rectangles, CMYK pixels",
        1, [&] { render(cmyk, pixel, data); });
    bench(slanted ? "A4 blend, 2000 diamonds, one bit" : "A4 blend, 2000 rectangles, one bit", 1,
          [&] { render(bits, gray, data); });
  }

  empty_page();
  set_gray(0);
  star(200);
  size_t spans = 0;
  // The star is the only object on the fresh page, so the entry after the head is its fill and the
  // cast holds.
  edge_list* edges = static_cast<dl_fill*>(dl_page.bands[0].head->next->object)->edges;
  auto count = [](void* argument, int32_t, int32_t, int32_t) {
    ++*static_cast<size_t*>(argument);
    return true;
  };
  // Scans the star once just to count its spans, which the next two rows divide their time by. The
  // callback returns true to let the scan go on.
  if (!scan_edge_list(*edges, kFillEvenOdd, dl_clip_box, count, &spans)) fail("scan");
  bench("a span of a star, gray", spans, [&] { render(levels, gray, data); });
  bench("a span of a star, one bit", spans, [&] { render(bits, gray, data); });
}
