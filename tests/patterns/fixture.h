// Pages with patterns and shadings on them, in every layout of the raster.
#pragma once

#include "core/interp/vm.h"
#include "tests/images/fixture.h"

namespace rip {

constexpr const char* kPlates =
    "/ProcessColorModel /DeviceCMYK /Separations true /SeparationColorNames [/Gold] "
    "/SeparationOrder [/Cyan /Magenta /Yellow /Black /Gold] ";

inline std::vector<std::string> all_devices() {
  const std::string cmyk = "/ProcessColorModel /DeviceCMYK /InterleavingStyle ";
  return {kGray,      kOneBit,    kRgb,    kCmyk,
          cmyk + "3", cmyk + "4", kPlates, std::string(kPlates) + "/ValuesPerComponent 2"};
}

class DrawingTest : public ImagesTest {
 protected:
  DrawingTest() {
    size_ = 96;
    // The keys of the first dictionary count.
    run("/with { dup length dict copy exch { 2 index 3 1 roll put } forall } def "
        "/tiling { << /PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 10 10] /XStep 10 "
        "  /YStep 10 /PaintProc { pop 0 0 5 5 rectfill } >> with } def "
        "/made { tiling matrix makepattern } def "
        "/ramp << /FunctionType 2 /Domain [0 1] /N 1 >> def "
        "/gray { << /ColorSpace /DeviceGray >> with } def "
        "/axial { << /ShadingType 2 /Coords [10 0 80 0] /Function ramp >> with gray } def "
        "/screened { 12 45 { dup mul exch dup mul add 1 exch sub } setscreen } def");
  }

  // Of a page of one byte a pixel: 0 is full ink.
  int light(const Bytes8& raster, int x, int y) const {
    return 255 - raster[size_t(y * size_ + x)];
  }

  // The name of the error that the program ends with, on a page of its own.
  std::string error_of(const std::string& program) {
    run("<< /PageSize [96 96] >> setpagedevice");
    const std::string outcome = run(program);
    return outcome.substr(0, outcome.find(':'));
  }

  // The inks of a pixel on the five plates.
  std::vector<int> inks_at(int x, int y, const std::string& program) {
    page(kPlates, program);
    std::vector<int> inks;
    for (const KeptPage& plate : kept_pages) inks.push_back(plate.pixel(x, y)[0]);
    return inks;
  }
};

}  // namespace rip
