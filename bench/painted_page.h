// A page that a program makes and a painter paints into one band after the other.
#pragma once

#include "bench/bench.h"
#include "core/dl/display_list.h"
#include "core/halftone/cache_sizing.h"
#include "core/pagedev/band_geometry.h"
#include "core/render/band_painter.h"
#include "tests/patterns/fixture.h"

namespace rip {

class PaintedPage : public DrawingTest {
 public:
  void TestBody() override {}

  void must(const std::string& program) {
    std::string outcome = run(program);
    if (outcome.empty()) return;
    fprintf(stderr, "bench: %s\n", outcome.c_str());
    exit(2);
  }

  // A4 at 600 dpi.
  void start(const std::string& device) {
    must("<< " + device +
         " /PageSize [595 842] /HWResolution [600 600] /ValuesPerComponent 256 "
         "/InterleavingStyle 1 >> setpagedevice 60 45 { dup mul exch dup mul add 1 exch sub } "
         "setscreen");
  }

  // From the program's text to the last band.
  void measure(const std::string& name, size_t count, const std::string& program) {
    auto whole = [&] {
      must("erasepage gsave " + program + " grestore");
      paint();
    };
    bench(name.c_str(), count, whole);
  }

 private:
  static void paint() {
    PageScreens screens;
    const int32_t gray[] = {0};
    if (page_raster.one_bit && !halftone_cache_prepare_page(gray, screens)) exit(2);
    BandPainter painter(page_raster, [] { return true; });
    if (!painter.allocate()) exit(2);
    painter.use_screens(&screens);
    ColorantPlane plane;
    for (int i = 0; i < page_raster.channels; ++i) plane.colorants[i] = i;
    static std::vector<uint32_t> band;
    band.resize(std::max(band.size(), page_raster.plane_bytes() / 4 + 2));
    for (int32_t i = 0; i < page_raster.band_count(); ++i) {
      const dl_node* objects = dl_page.bands[i / dl_page.bands_per_dl_band].head;
      if (!painter.paint(objects, i, plane, reinterpret_cast<uint8_t*>(band.data()))) exit(2);
    }
  }
};

}  // namespace rip
