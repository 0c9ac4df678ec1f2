#include "tests/pagedev/fixture.h"

namespace rip {
namespace {

TEST_F(PagesTest, aRectangle) {
  EXPECT_EQ(run("<< /PageSize [200 100] >> setpagedevice 0 setgray 20 30 50 40 rectfill showpage"),
            "");
  ASSERT_EQ(kept_pages.size(), 1u);
  std::vector<uint8_t> raster = kept_pages[0].raster();
  ASSERT_EQ(raster.size(), 200u * 100u);
  for (int32_t y = 0; y < 100; ++y) {
    for (int32_t x = 0; x < 200; ++x) {
      // User y runs from 30 to 70; both edges belong to it.
      bool inside = x >= 20 && x <= 70 && y >= 30 && y <= 70;
      ASSERT_EQ(raster[size_t(y * 200 + x)], inside ? 255 : 0) << x << " " << y;
    }
  }
}

}  // namespace
}  // namespace rip
