// Images into their store, and from there into bands.
#include <sys/mman.h>

#include <cmath>
#include <cstring>

#include "bench/bench.h"
#include "core/dl/display_list.h"
#include "core/halftone/cache_sizing.h"
#include "core/images/image_memory.h"
#include "core/interp/vm.h"
#include "core/pagedev/band_geometry.h"
#include "core/render/band_painter.h"
#include "tests/pagedev/fixture.h"

using namespace rip;

namespace {

// Times images in two stages: running a program that reads an image into its store, and painting
// the page's display list into bands. The programs run in the interpreter that `Pictures`
// inherits, and all their samples come from one string, `data`. `reading` starts its own page, but
// before `painting` the caller must call start_page, since the painter works from the global
// raster and display list of the current page. Plain memory copies come first, as a measure for
// the rest.
constexpr const char* kGray = "";
constexpr const char* kOneBit = "/ValuesPerComponent 2";
constexpr const char* kRgb = "/ProcessColorModel /DeviceRGB /InterleavingStyle 2";
constexpr const char* kCmyk = "/ProcessColorModel /DeviceCMYK /InterleavingStyle 2";

class Pictures : public PagesTest {
 public:
  // The shades of a photograph with its grain, as a string that images read round and round.
  Pictures() {
    ps_object data;
    if (!make_string(65000, data)) exit(2);
    uint32_t random = 1;
    for (int i = 0; i < data.length; ++i) {
      random = random * 1664525 + 1013904223;
      // The sine gives 28 to 228 and the top three bits of the random number add 0 to 7, so the
      // sum fits a byte. i % 3 sets the three components of a pixel a radian apart, and the fixed
      // seed gives every run the same data.
      data.string[i] = uint8_t(128 + 100 * std::sin(i / 300.0 + i % 3) + (random >> 29));
    }
    if (!dict_insert_name(userdict, ps_name(cache_name("data")), data)) exit(2);
  }
  // The fixture is a test, and a test can't be created without a body.
  void TestBody() override {}

  void must(const std::string& program) {
    std::string outcome = run(program);
    if (outcome.empty()) return;
    fprintf(stderr, "bench_images: %s\n", outcome.c_str());
    exit(2);
  }

  // Of side by side pixels.
  void start_page(const char* device, int side, int dpi = 72) {
    std::string size = std::to_string(side * 72.0 / dpi), resolution = std::to_string(dpi);
    // The device's keys may be repeated by the defaults behind them, as with one bit, so this
    // relies on `>>` keeping the first of two equal keys. The identity matrix makes a unit of the
    // images a pixel.
    must("<< " + std::string(device) + " /PageSize [" + size + " " + size + "] /HWResolution [" +
         resolution + " " + resolution + "] /ValuesPerComponent 256 /InterleavingStyle 1 " +
         "/ProcessColorModel /DeviceGray >> setpagedevice matrix setmatrix");
  }

  void reading(const char* name, const char* device, const std::string& image, size_t count) {
    start_page(device, 1000);
    // The page is erased in each round, or the images would pile up on it.
    bench(name, count, [&] { must("erasepage " + image); });
  }

  // Counted by the byte of the raster, or by the pixel.
  void painting(const char* name, const std::string& image, bool by_pixel) {
    must(image);
    PageScreens screens;
    const int32_t gray[] = {0};
    if (page_raster.one_bit && !halftone_cache_prepare_page(gray, screens)) exit(2);
    BandPainter painter(page_raster, [] { return true; });
    if (!painter.allocate()) exit(2);
    painter.use_screens(&screens);
    ColorantPlane plane;
    for (int i = 0; i < page_raster.channels; ++i) plane.colorants[i] = i;
    std::vector<uint32_t> band(page_raster.plane_bytes() / 4 + 2);
    auto paint = [&] {
      for (int32_t i = 0; i < page_raster.band_count(); ++i) {
        // Several bands of the raster can share one band of the display list: with four to one,
        // bands 0 to 3 paint from list 0 and band 5 from list 1.
        const dl_node* objects = dl_page.bands[i / dl_page.bands_per_dl_band].head;
        if (!painter.paint(objects, i, plane, reinterpret_cast<uint8_t*>(band.data()))) exit(2);
      }
    };
    paint();  // builds the screen's levels
    size_t row = size_t(by_pixel ? page_raster.width : page_raster.bytes_per_row);
    bench(name, row * size_t(page_raster.height) / 1000, paint);
  }
};

std::string picture(int side, int components, const std::string& before = "") {
  // The image matrix is the identity, so a sample covers one unit, and `before` acts inside the
  // gsave, so its scale or transfer function ends with the picture.
  std::string size = std::to_string(side) + " ";
  return "gsave " + before + " " + size + size + "8 matrix data false " +
         std::to_string(components) + " colorimage grestore";
}

// About the middle of a page of that size, which it still covers for the most part.
std::string turned(int side, const std::string& scale = "") {
  // Moving to the middle, turning and moving back leaves the middle in place. The scale comes last
  // and acts on the samples first, so `side` is the size after enlarging: 2000 for 250 samples
  // times 8.
  std::string half = std::to_string(side / 2) + " ";
  return half + half + "translate 15 rotate -" + half + "-" + half + "translate " + scale;
}

void yardsticks() {
  std::vector<uint8_t> from(3000000, 1), to(from.size());
  // Tells the compiler that the memory is read, or it could drop copies that nobody uses.
  auto keep = [&] { asm volatile("" : : "r"(to.data()) : "memory"); };
  bench("memcpy, 1000 bytes", from.size() / 1000,
        [&] { std::memcpy(to.data(), from.data(), to.size()), keep(); });
  bench("memcpy into fresh memory, 1000 bytes", from.size() / 1000, [&] {
    // Mapped anew in each round, so that the kernel's work of supplying each page at its first
    // write is part of the time.
    void* fresh = mmap(nullptr, from.size(), PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    std::memcpy(fresh, from.data(), from.size());
    munmap(fresh, from.size());
  });
  bench("memset, 1000 bytes", from.size() / 1000,
        [&] { std::memset(to.data(), 7, to.size()), keep(); });
}

}  // namespace

int main() {
  yardsticks();
  Pictures p;
  p.reading("read RGB, 1000 bytes", kRgb, picture(1000, 3), 3000);
  // Must follow the reading directly, as it divides what the store holds then by the 3,000,000
  // bytes of the samples.
  bench_value("memory for its samples", image_memory.usage.memory / 3000000, "times");
  p.reading("read RGB into CMYK, a pixel", kCmyk, picture(1000, 3), 1000000);
  // The transform keeps its three inputs and adds the product of the last two: 0.2 0.5 0.4 becomes
  // 0.2 0.5 0.4 0.2.
  p.reading(
      "read through a tint transform, a pixel", kCmyk,
      "[/DeviceN [/A /B /C] /DeviceCMYK {2 copy mul}] setcolorspace << /ImageType 1 /Width 600 "
      "/Height 600 /BitsPerComponent 8 /Decode [0 1 0 1 0 1] /ImageMatrix matrix "
      "/DataSource data >> image",
      360000);

  const struct {
    const char* name;
    const char* device;
    std::string image;
  } rasters[] = {
      {"erase alone, which all these do, 1000 bytes", kRgb, "0 0 1 1 rectfill"},
      {"paint RGB one to one, 1000 bytes", kRgb, picture(2000, 3)},
      {"paint RGB through tables, 1000 bytes", kRgb, picture(2000, 3, "{dup mul} settransfer")},
      {"paint gray through a table, 1000 bytes", kGray, picture(2000, 1, "{dup mul} settransfer")},
      {"paint CMYK one to one, 1000 bytes", kCmyk, picture(2000, 4)},
      {"paint RGB enlarged 8 times, 1000 bytes", kRgb, picture(250, 3, "8 8 scale")},
      {"paint RGB on its side, 1000 bytes", kRgb, picture(2000, 3, "[0 1 1 0 0 0] concat")},
      {"paint RGB turned by 15 degrees, 1000 bytes", kRgb, picture(2000, 3, turned(2000))},
      {"paint RGB enlarged and turned, 1000 bytes", kRgb,
       picture(250, 3, turned(2000, "8 8 scale"))},
  };
  for (const auto& raster : rasters) {
    p.start_page(raster.device, 2000, 300);
    p.painting(raster.name, raster.image, false);
  }
  const std::string screen = "150 45 {dup mul exch dup mul add 1 exch sub} setscreen ";
  p.start_page(kOneBit, 14400, 2400);
  // Three pixels to the right is no whole byte, so the bits can't simply be copied but have to be
  // shifted.
  p.painting("paint a scan of one bit, 1000 bytes", "3 0 translate 14400 14400 1 matrix data image",
             false);
  p.start_page(kOneBit, 4000, 2400);
  p.painting("screen 300 dpi at 2400, 1000 pixels", screen + picture(500, 1, "8 8 scale"), true);
  p.start_page(kOneBit, 4000, 2400);
  p.painting("screen it turned by 15 degrees, 1000 pixels",
             screen + picture(500, 1, turned(4000, "8 8 scale")), true);
  // The largest of these needs 9,000,000 thresholds, more than a string can hold, so they come
  // through a filter whose procedure returns `data` again at each call.
  for (const std::string side : {"256", "1024", "3000"}) {
    p.start_page(kOneBit, 4000, 1200);
    p.painting(("screen it by " + side + " x " + side + " thresholds, 1000 pixels").c_str(),
               "<< /HalftoneType 6 /Width " + side + " /Height " + side +
                   " /Thresholds {data} 0 () /SubFileDecode filter >> sethalftone " +
                   picture(1000, 1, "4 4 scale"),
               true);
  }
}
