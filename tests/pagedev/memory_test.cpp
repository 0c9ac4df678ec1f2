// Pages larger than memory, one after the other.
#include "core/interp/low_memory.h"
#include "memory/mm.h"
#include "tests/pagedev/fixture.h"

namespace rip {
namespace {

TEST_F(PagesTest, memoryComesBackAfterEachPage) {
  const char* page =
      "0 setgray 0 1 5000 { 50 mod dup 7 11 rectfill 3 3 moveto 9 9 lineto 20 7 lineto "
      "fill } for showpage";
  EXPECT_EQ(run("<< /PageSize [200 200] >> setpagedevice"), "");
  EXPECT_EQ(run(page), "");
  size_t objects = mm_pool_size(mm_pool_dl), rest = mm_pool_size(mm_pool_temp);
  for (int i = 0; i < 5; ++i) EXPECT_EQ(run(page), "");
  EXPECT_EQ(mm_pool_size(mm_pool_dl), objects);
  EXPECT_EQ(mm_pool_size(mm_pool_temp), rest);
}

// The fixture's memory holds about half of these edges.
TEST_F(PagesTest, aPageThatMemoryCannotHoldIsPaintedInParts) {
  low_memory_init();
  EXPECT_EQ(run("<< /PageSize [500 500] /HWResolution [72 72] >> setpagedevice 0 setgray "
                "20 20 moveto 1 1 4000 { dup 1 and dup 30 mul 20 add 3 1 roll 3 mul exch 10 idiv "
                "add 20 add lineto } for "
                "1300 { gsave fill grestore } repeat showpage"),
            "");
  ASSERT_EQ(kept_pages.size(), 1u);
  EXPECT_GT(kept_pages[0].times_opened, 1);
  EXPECT_EQ(kept_pages[0].pixel(35, 300), std::vector{255});
}

// Painting so little would free nothing, and each time go over the whole page.
TEST_F(PagesTest, fewMarksAreNotPaintedInPartsAgainAndAgain) {
  low_memory_init();
  EXPECT_EQ(run("<< /PageSize [100 100] >> setpagedevice 0 setgray"), "");
  while (!mm_memory_low()) ASSERT_EQ(run("65535 string pop"), "");
  EXPECT_EQ(run("200 { 1000 string pop 5 5 9 9 rectfill } repeat showpage"), "");
  ASSERT_EQ(kept_pages.size(), 1u);
  EXPECT_LE(kept_pages[0].times_opened, 2);
}

}  // namespace
}  // namespace rip
