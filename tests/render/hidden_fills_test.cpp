// Leaving out what later fills hide changes no pixel: not in any layout of the raster, nor in bands
// of any height, nor where pages are painted in parts.
#include <cstring>

#include "core/boot_settings.h"
#include "core/dl/device_operations.h"
#include "core/geometry/bitmap_form.h"
#include "core/pagedev/partial_paint.h"
#include "tests/pagedev/fixture.h"

namespace rip {
namespace {

// Stacks of large marks, with what can't be held back between them: stencils, small marks and
// colours that leave inks alone.
constexpr const char* kHidingJob = R"(
  1234 srand
  /upto { rand exch mod } def
  /tint { 4 { rand 256 mod 900 div } repeat setcmykcolor } def
  /step {
    rand 3 mod 0 eq
    { 250 upto 50 sub 350 upto 50 sub 400 upto 400 upto rectfill }
    { 100 upto 300 upto moveto 300 upto 200 add 400 upto lineto
      rand 1 and 0 eq { 300 upto 400 upto lineto }
      { 400 upto 400 upto 400 upto 400 upto 400 upto 400 upto curveto } ifelse eofill } ifelse
  } def
  25 {
    gsave
    rand 3 mod 0 eq { 150 200 200 upto 20 add 0 360 arc clip newpath } if
    rand 4 mod 0 eq { 50 20 moveto 300 100 lineto 0 300 lineto 300 390 lineto 150 0 lineto
                      closepath eoclip newpath } if
    6 { rand 4 mod 0 eq { 9 90 upto { add 2 div } setscreen } if tint step } repeat
    rand 3 mod 0 eq { tint 200 upto 300 upto 20 30 rectfill } if
    rand 3 mod 0 eq { tint stencil } if
    grestore
    rand 3 mod 0 eq {
      gsave true setoverprint [/Separation /Magenta /DeviceCMYK { 0 exch 0 0 }] setcolorspace
      rand 256 mod 255 div setcolor step grestore } if
    rand 8 mod 0 eq { paintpart } if
  } repeat
  showpage)";

class HiddenFillsTest : public PagesTest {
 protected:
  HiddenFillsTest() {
    static operator_entry part = {
        [] { return !in_parts_ || partial_paint() || pending_error == PsError::none; },
        system_name(sys::renderbands)};
    define_operator("paintpart", part);
    static operator_entry stencil = {
        [] { return device_ops.prepare_paint(0) && device_ops.add_form(form_, 120, 170); },
        system_name(sys::renderbands)};
    define_operator("stencil", stencil);
    form_ = form_alloc(mm_pool_temp, 90, 90);
    for (int32_t y = 0; y < 90; ++y) std::memset(form_->row(y), y * 7, 9);
  }
  ~HiddenFillsTest() override {
    form_free(mm_pool_temp, form_);
    boot_settings = {};
  }

  using Bands = std::map<int64_t, std::vector<uint8_t>>;
  std::vector<Bands> painted(const std::string& device, bool omit) {
    boot_settings.omit_hidden_fills = omit;
    kept_pages.clear();
    EXPECT_EQ(run("<< " + device +
                  " /PageSize [300 400] /HWResolution [100 100] >> setpagedevice " + kHidingJob),
              "");
    std::vector<Bands> all;
    for (const KeptPage& page : kept_pages) all.push_back(page.bands);
    return all;
  }

  static inline bool in_parts_ = false;
  static inline bitmap_form* form_ = nullptr;
};

TEST_F(HiddenFillsTest, noPixelChanges) {
  const char* devices[] = {
      "/ProcessColorModel /DeviceGray", "/ProcessColorModel /DeviceRGB /InterleavingStyle 2",
      "/ProcessColorModel /DeviceRGB /InterleavingStyle 3",
      "/ProcessColorModel /DeviceRGB /InterleavingStyle 4",
      "/ProcessColorModel /DeviceCMYK /InterleavingStyle 2",
      "/ProcessColorModel /DeviceCMYK /InterleavingStyle 3",
      "/ProcessColorModel /DeviceCMYK /InterleavingStyle 4",
      "/ProcessColorModel /DeviceCMYK /InterleavingStyle 1 /Separations true",
      // Spans of one bit a pixel are held only when they are very long.
      "/ValuesPerComponent 2 /HWResolution [3000 50]",  // and the others after it, so this comes
                                                        // last
  };
  for (const char* device : devices) {
    for (size_t memory : {20000, 100000, 8000000}) {
      boot_settings.band_memory = memory;
      in_parts_ = memory == 100000;
      std::vector<Bands> wanted = painted(device, false);
      ASSERT_FALSE(wanted.empty() || wanted[0].empty());
      ASSERT_EQ(painted(device, true), wanted) << device << " " << memory;
    }
  }
}

}  // namespace
}  // namespace rip
