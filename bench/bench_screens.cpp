// Making screens, painting tints with them, and getting a tinted plate into its page buffer.
// links: z
#include <zlib.h>

#include <filesystem>

#include "bench/bench.h"
#include "core/halftone/cache_sizing.h"
#include "core/halftone/tint_levels.h"
#include "core/pagedev/buffers/band_compression.h"
#include "core/render/paint_tint.h"
#include "tests/halftone/fixture.h"

namespace rip {
namespace {

// Times the making of halftone screens, spans painted with a tint through them, and the coding of
// the plate that results. Each measurement sets a screen in PostScript, lets select_tint build a
// paint from the current graphics state, and then paints into one band shared by all of them. The
// program text therefore has to run before select_tint, and select_tint before any painting. The
// width is a multiple of 32, which gives 620 whole words a line.
constexpr int32_t kWidth = 19840, kLines = 512;  // a band of A4 at 2400 dpi

class Screens : public ScreensTest {
 public:
  Screens() { use_device(8, 8, 2400, "/ProcessColorModel /DeviceCMYK /Separations true"); }
  // The fixture's test body is left empty, as main calls the measurements itself.
  void TestBody() override {}

  void making() {
    must(
        "<< /AccurateScreens true >> setsystemparams"
        "/four { 150 15 /Euclidean 150 75 /Euclidean 150 0 /Euclidean 150 45 /Euclidean "
        "setcolorscreen } def");
    bench("four accurate screens at 2400 dpi, from nothing", 1, [&] {
      // Both the screens in memory and those on disk go, or the second round would only find them
      // again.
      forget_screens_in_memory();
      std::filesystem::remove_all(folder_ / "Screens");
      must("four");
    });
    for (const char* function : {"/Euclidean", "{ dup mul exch dup mul .8 mul add 1 exch sub }"}) {
      // The trailing call makes the screen once before the clock starts, so the row shows repeats
      // only.
      must(std::string("/again { 150 15 ") + function + " setscreen } def again");
      bench(function[0] == '/' ? "a named screen again" : "a job's own screen again", 100,
            [&] { must("100 { again } repeat"); });
    }
  }

  void spans(const std::string& name, const std::string& screen) {
    must(screen + " setscreen");
    select_tint();
    bench((name + ": 32 pixels of a wide span").c_str(), kLines * (kWidth / 32),
          [&] { fill_band(); });
    bench((name + ": a span within a word").c_str(), kLines * 20, [&] {
      for (int32_t y = 0; y < kLines; ++y) {
        // Starts are 960 pixels apart, which is 30 words. Each span so covers bits 3 to 23 of its
        // word and never crosses into the next; the last one ends at pixel 18263, inside the line.
        context_.place(y);
        for (int32_t x = 3; x < 20 * 960; x += 960)
          context_.layers[kPaintLayer].span(context_, y, x, x + 20);
      }
    });
  }

  void plate(const std::string& name, const std::string& screen) {
    must(screen + " setscreen");
    select_tint();
    std::vector<uint8_t> coded(band_.size);
    std::span<const uint8_t> band(band_.data, band_.size);
    bench((name + ": a byte of a plate painted and coded").c_str(), band.size(), [&] {
      fill_band();
      (void)compress1PageBuffer(band, size_t(band_.bytes_per_row), coded);
    });
    bench((name + ": the same byte deflated at level 1").c_str(), band.size(), [&] {
      // compress2 reads the room from `size` and writes the coded length back, so it is set anew
      // on each run.
      uLongf size = coded.size();
      compress2(coded.data(), &size, band.data(), band.size(), 1);
    });
  }

 private:
  void must(const std::string& program) {
    if (std::string left = run(program); !left.empty())
      std::printf("%s: %s\n", program.c_str(), left.c_str());
  }

  void select_tint() {
    const int32_t screen = screen_of(*current_gstate), cyan = 0;
    form_prepare_levels(screen, cyan);
    // The hold is let go first, as the next line destroys the screens of the former tint.
    context_.tint.hold.release();
    screens_ = std::make_unique<PageScreens>();
    if (!halftone_cache_prepare_page({&cyan, 1}, *screens_)) std::abort();
    // `found` refers into *screens_, which is a member so that it outlives this method.
    const page_screen& found = screens_->find(screen, cyan);
    context_.target = &band_;
    // Three fifths of the top level, rounded down: a top level of 128 gives 76.
    layer_install(context_, kPaintLayer,
                  screened_paint(context_, found, uint16_t(found.top_level * 3 / 5), false));
  }

  void fill_band() {
    for (int32_t y = 0; y < kLines; ++y) {
      context_.place(y);
      span_dispatch(context_, y, 0, kWidth - 1);
    }
  }

  bitmap_form& band_ = *form_alloc(mm_pool_temp, kWidth, kLines);
  std::unique_ptr<PageScreens> screens_;
  RenderContext context_ = {};
};

}  // namespace
}  // namespace rip

int main() {
  rip::Screens screens;
  screens.spans("16 pixels at 0 degrees", "150 0 /Round");
  screens.spans("24 pixels at 0 degrees", "100 0 /Round");
  screens.spans("45 degrees", "100 45 /Round");
  screens.spans("a small slanted cell", "150 15 /Round");
  // making() leaves AccurateScreens on. The same 15 degree screen is thus measured before it as a
  // small cell and after it as a supercell.
  screens.making();
  screens.spans("a supercell", "150 15 /Round");
  screens.plate("15 degrees", "150 15 /Euclidean");
  screens.plate("45 degrees", "150 45 /Euclidean");
  screens.plate("0 degrees", "150 0 /Euclidean");
}
