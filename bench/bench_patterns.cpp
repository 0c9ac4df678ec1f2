// Patterns beside plain fills, and user paths with their cache and without.
#include "bench/painted_page.h"
#include "core/graphics/user_paths/user_path_cache.h"

using namespace rip;

namespace {

// Of 8 by 8 units of the matrix.
std::string hatching(int paint_type, const std::string& matrix, int tiling_type = 1) {
  // Gives PostScript that builds the pattern and sets it. An uncoloured pattern, of paint type 2,
  // has no colour of its own, so a gray of 0 is pushed first and lies under the pattern when
  // setpattern takes both.
  return std::string(paint_type == 2 ? "0 " : "") + "<< /PaintType" + str(paint_type) +
         "/TilingType" + str(tiling_type) +
         "/BBox [0 0 8 8] /XStep 8 /YStep 8 /PaintProc { pop 0 0 moveto 8 8 lineto stroke } "
         ">> tiling " +
         matrix + " makepattern setpattern ";
}

// Each of the two shapes, the whole page and the small triangle, has a plain row first, which the
// pattern rows are to be read against.
void patterns(PaintedPage& page, const std::string& raster) {
  const std::string whole = "0 0 595 842 rectfill";
  // The fixed seed puts the 10,000 triangles in the same places for each paint, so the rows differ
  // only in the paint.
  const std::string small =
      "1 srand 10000 { rand 580 mod rand 830 mod moveto 6 1 rlineto -2 5 rlineto fill } repeat";
  page.measure(raster + " page, plain", 1, whole);
  page.measure(raster + " page, hatching of 8 points", 1, hatching(2, "matrix") + whole);
  // The matrix makes a cell of 8 units .96 points wide, which is 8 pixels at 600 dpi.
  page.measure(raster + " page, hatching of 8 pixels", 1, hatching(1, "[.12 0 0 .12 0 0]") + whole);
  page.measure(raster + " page, exact steps of 8 points", 1, hatching(1, "matrix", 2) + whole);
  page.measure(raster + " small shape, plain", 10000, small);
  page.measure(raster + " small shape, coloured pattern", 10000, hatching(1, "matrix") + small);
  page.measure(raster + " small shape, uncoloured pattern", 10000, hatching(2, "matrix") + small);
}

// The limits are raised to 1 << 20 before the path is built and painted, so that it is not too
// large for the cache.
void user_paths(PaintedPage& page) {
  upath_cache_init();
  system_params.MaxFontCache = system_params.MaxUPathCache = vm->user.MaxUPathItem = 1 << 20;
  // "at" turns a radius and an angle into x and y. The loop runs from 0 to 358.2 degrees in steps
  // of 1.8, which gives the 200 curves. upath with true puts ucache in front of the path, with
  // false it does not, and cvlit lets the name push the path rather than run it.
  page.must(
      "/at { dup cos exch sin 2 index mul 3 1 roll mul exch } def newpath 20 0 moveto "
      "0 1.8 359 { /a exch def 23 a .6 add at 17 a 1.2 add at 20 a 1.8 add at curveto } for "
      "/cached true upath cvlit def /plain false upath cvlit def newpath");
  for (const char* name : {"plain", "cached"}) {
    // The same path is filled 500 times, each time moved by a little, so a cached shape can be
    // used again at new places.
    page.measure(std::string("user path of 200 curves, ") + name, 500,
                 std::string("50 50 translate 500 { 1 1.3 translate ") + name + " ufill } repeat");
  }
}

}  // namespace

// The user paths run on the device started last, the gray one.
int main() {
  PaintedPage page;
  for (auto [name, device] : {std::pair{"1 bit", kOneBit}, {"CMYK", kCmyk}, {"gray", kGray}}) {
    page.start(device);
    patterns(page, name);
  }
  user_paths(page);
}
