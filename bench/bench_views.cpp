// Roaming four screened A3 plates at 2400 dpi, of which a strip as high as a screen will do.
#include "app/shell/views/page_picture.h"
#include "app/shell/views/page_reduction.h"
#include "bench/bench.h"
#include "tests/desk/made_page.h"
#include "tests/platform/test_folder.h"

namespace {

using namespace rip;

constexpr int kWidth = 1920, kHeight = 1080, kPlates = 4;

// Stretches of tints between stretches of paper.
void fill_plate(std::vector<uint8_t>& band) {
  constexpr size_t kLine = 3508;
  for (size_t i = 0; i < band.size(); ++i) {
    const size_t x = i % kLine, y = i / kLine;
    band[i] = x / 300 % 3 == 0 ? 0 : uint8_t(0xFF00 >> (y + x / 300 + x % 2 * 5) % 16);
  }
}

}  // namespace

int main() {
  const TestFolder folder;
  std::vector<std::string> names;
  for (int ink = 0; ink < kPlates; ++ink) {
    const MadePage plate = {.width = 28063, .height = 1280, .first_ink = ink};
    if (!plate.write(folder / "", names.emplace_back(std::to_string(ink)), fill_plate)) return 1;
  }
  RoamPageSet pages(folder / "", 1 << 20);
  if (pages.open(names) != RoamError::none) return 1;
  std::vector<uint32_t> screen(kWidth * kHeight);
  auto draw = [&](RoamContext& picture, FxRect area) {
    if (!picture.RoamDraw({area, screen.data(), kWidth})) std::abort();
  };
  auto draw_anew = [&](FxRect area) {  // with no band decoded yet
    RoamPageSet opened(folder / "", 1 << 20);
    if (opened.open(names) != RoamError::none) std::abort();
    RoamContext picture(opened);
    draw(picture, area);
  };
  auto draw_screen = [&] { draw_anew({0, 0, kWidth, kHeight}); };
  bench("roam: a full screen", 1, draw_screen);
  bench("roam: a pixel of a plate, with its decoding", kWidth * kHeight * kPlates, draw_screen);
  bench("roam: a step down, into new tiles", 1, [&] { draw_anew({0, 640, kWidth, 8}); });
  RoamContext before(pages);
  draw(before, {0, 0, kWidth, kHeight});
  bench("roam: a step across, into new tiles", 1, [&] {
    RoamContext picture(pages);
    draw(picture, {2560, 0, 8, kHeight});
  });

  const auto bands = size_t(kPlates * pages.header().max_band);
  bench("roam: a band decoded", bands, [&] {
    for (size_t i = 0; i < bands; ++i) pages.read_band(i % kPlates, int32_t(i / kPlates));
  });
  bench("roam: a band decoded and reduced", bands, [&] {
    for (const std::string& name : names) std::filesystem::remove(folder / (name + ".RP0"));
    PageReduction reduction(pages, 64);
    while (reduction.step() == PageReduction::State::going_on) continue;
  });
}
