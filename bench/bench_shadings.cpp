// Shadings that fill a page, beside a plain fill.
#include "bench/painted_page.h"

using namespace rip;

namespace {

// Times shadings of several types on 1 bit, gray and CMYK rasters, with a plain rectangle as the
// yardstick. Each row is a short PostScript program made by a small lambda that wraps the keys of
// one shading. The triangle row is counted in samples of the raster, so the device has to be
// started before this function reads the raster's size.
void shadings(PaintedPage& page, const std::string& raster) {
  const size_t bytes =
      size_t(page_raster.width) * size_t(page_raster.height) * size_t(page_raster.channels);
  auto shading = [](const std::string& keys) {
    return "<< /ColorSpace /DeviceCMYK " + keys + " >> shfill";
  };
  const std::string ramp = "/Function << /C0 [1 .5 0 0] /C1 [0 .2 1 .3] >> ramp with ";
  page.measure(raster + " page, plain", 1, ".1 .2 .3 .4 setcmykcolor 0 0 595 842 rectfill");
  page.measure(raster + " page, axial across", 1,
               shading(ramp + "/ShadingType 2 /Coords [0 0 595 0]"));
  page.measure(raster + " page, axial down", 1,
               shading(ramp + "/ShadingType 2 /Coords [0 0 0 842]"));
  page.measure(raster + " page, axial slanted", 1,
               shading(ramp + "/ShadingType 2 /Coords [0 0 595 842]"));
  page.measure(raster + " page, radial", 1,
               shading(ramp + "/ShadingType 3 /Coords [300 400 0 300 420 520]"));
  // Two rows of two vertices, each with x, y and four inks, make one cell of two triangles over
  // the page.
  page.measure(
      raster + " triangles, a pixel and channel", bytes,
      shading("/ShadingType 5 /VerticesPerRow 2 /DataSource [0 0 .2 0 0 0  595 0 0 .2 0 .6 "
              "0 842 0 0 .2 .1  595 842 .1 .1 .1 .4]"));
  // A patch is flag 0, 12 points and 16 ink values. Patches stand 25 in a row, 24 points apart and
  // 21 high: number 26 starts at (24, 21). Opposite edges have the same bend, so neighbours fit
  // together.
  page.measure(
      raster + " bent patch, one of 1000", 1000,
      shading(
          "/ShadingType 6 /DataSource [ 0 1 999 { dup 25 mod 24 mul /x exch def 25 idiv 21 mul "
          "/y exch def 0 [[0 0] [2 7] [-2 14] [0 21] [8 23] [16 19] [24 21] [22 14] [26 7] [24 0] "
          "[16 -2] [8 2]] { aload pop y add exch x add exch } forall "
          "16 { rand 99 mod 400 div } repeat } for ]"));
}

}  // namespace

int main() {
  PaintedPage page;
  for (auto [name, device] : {std::pair{"1 bit", kOneBit}, {"gray", kGray}, {"CMYK", kCmyk}}) {
    page.start(device);
    shadings(page, name);
  }
}
