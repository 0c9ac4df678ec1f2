/*
 * Drives the memory pools through their public functions: plain blocks, blocks carved from an open
 * region, blocks cached by size class, typed owners, printed descriptions and the report on a
 * double free. The fixture starts the memory system before each test and shuts it down afterwards,
 * so the built-in pools begin afresh, while a pool that a test creates is destroyed by that test.
 * Callbacks set with mm_set_footing are reset in the test that set them. Many checks compare pool
 * or commit sizes before and after a step, since memory that was lost shows there.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstring>
#include <random>
#include <string>
#include <vector>

#include "memory/mm.h"

namespace rip {
namespace {

constexpr size_t kPoolMegabyte = 0x100000;

class PoolsTest : public testing::Test {
 protected:
  void SetUp() override {
    // 4 GB of address space with a commit limit of 1 GB and no reserve: ample for the blocks used
    // here, while a request of 1 << 40 bytes cannot fit.
    ASSERT_TRUE(mm_init({4096 * kPoolMegabyte, 1024 * kPoolMegabyte, 0, true}));
  }
  void TearDown() override { mm_shutdown(); }
};

TEST_F(PoolsTest, anArenaCostsNothingUntilItIsUsed) {
  EXPECT_LT(mm_committed(), 4 * kPoolMegabyte);
}

// Blocks of all sizes come and go; none overlaps another, and little is committed beyond them.
TEST_F(PoolsTest, mixedUseStaysCompact) {
  struct Block {
    unsigned char* base;
    size_t size;
    unsigned char mark;
  };
  std::vector<Block> blocks;
  std::mt19937 random(7);
  size_t live = 0;
  const size_t before = mm_committed();
  for (int step = 0; step < 400000; ++step) {
    if (blocks.size() < 20000 || random() % 2) {
      const size_t size = random() % 100 == 0 ? random() % 20000 : 1 + random() % 300;
      Block block = {static_cast<unsigned char*>(mm_alloc(mm_pool_temp, size)), size,
                     static_cast<unsigned char>(random())};
      ASSERT_TRUE(block.base);
      memset(block.base, block.mark, size);
      live += size;
      blocks.push_back(block);
    } else {
      // Moving the chosen block to the back makes its removal cheap. Its bytes must still hold the
      // mark, which writing to an overlapping block would disturb.
      std::swap(blocks[random() % blocks.size()], blocks.back());
      const Block& block = blocks.back();
      for (size_t i = 0; i < block.size; ++i) ASSERT_EQ(block.base[i], block.mark);
      live -= block.size;
      mm_free(mm_pool_temp, block.base, block.size);
      blocks.pop_back();
    }
  }
#if !defined(__SANITIZE_ADDRESS__)  // red zones take their share
  EXPECT_LT(mm_committed() - before, live * 13 / 10);
#endif
  for (const Block& block : blocks) mm_free(mm_pool_temp, block.base, block.size);
  EXPECT_LT(mm_committed() - before, 2 * kPoolMegabyte);
}

TEST_F(PoolsTest, aWhollyFreeSegmentGoesBack) {
  const size_t before = mm_pool_size(mm_pool_temp);
  void* block = mm_alloc(mm_pool_temp, 3 * kPoolMegabyte);
  EXPECT_GT(mm_pool_size(mm_pool_temp), before + 3 * kPoolMegabyte - 1);
  mm_free(mm_pool_temp, block, 3 * kPoolMegabyte);
  EXPECT_EQ(mm_pool_size(mm_pool_temp), before);
}

TEST_F(PoolsTest, aResetDropsEverythingAndThePoolGoesOn) {
  ASSERT_TRUE(mm_subregion_open(mm_pool_dl, 1000));
  for (int page = 0; page < 3; ++page) {
    for (int i = 0; i < 10000; ++i) ASSERT_TRUE(mm_alloc(mm_pool_dl, 200));
    EXPECT_GE(mm_pool_size(mm_pool_dl), 2000000u);
    mm_pool_reset(mm_pool_dl);
    EXPECT_EQ(mm_pool_size(mm_pool_dl), 0u);
    // The first reset closes the region opened before the loop, and nothing opens it again.
    EXPECT_EQ(mm_subregion_alloc(mm_pool_dl, 8), nullptr);
  }
}

TEST_F(PoolsTest, severalBlocksComeTogetherOrNotAtAll) {
  const size_t sizes[] = {100, size_t{1} << 40, 200};
  // Filled with a pointer that is not null, so that the test can see the failed call clear them,
  // the last one included, which comes after the size that cannot fit.
  void* blocks[] = {this, this, this};
  const size_t free = mm_pool_free_size(mm_pool_temp);
  EXPECT_FALSE(mm_alloc_many(mm_pool_temp, sizes, blocks));
  for (void* block : blocks) EXPECT_EQ(block, nullptr);
  EXPECT_GE(mm_pool_free_size(mm_pool_temp), free);
  EXPECT_TRUE(mm_alloc_many(mm_pool_temp, {}, {}));
}

TEST_F(PoolsTest, aRegionKeepsWhatWasCarved) {
  mm_pool* pool;
  ASSERT_TRUE(mm_pool_create(pool, PoolType::dl, 0x10000, 0x200, 8));
  // Keeps the segment in use, so that the free sizes below are compared within the same segment.
  void* anchor = mm_alloc(pool, 8);
  const size_t free = mm_pool_free_size(pool);

  ASSERT_TRUE(mm_subregion_open(pool, 1000));
  void* first = mm_subregion_alloc(pool, 20);
  void* second = mm_subregion_alloc(pool, 100);
  EXPECT_EQ(static_cast<char*>(second) - static_cast<char*>(first), 24);
  EXPECT_EQ(mm_subregion_alloc(pool, 1000), nullptr);
  mm_subregion_trim(pool);
  EXPECT_EQ(mm_subregion_alloc(pool, 8), nullptr);
  // 20 and 100 bytes are rounded up to 24 and 104, so 128 stay taken, and the trim has handed back
  // the rest of the region.
  EXPECT_EQ(mm_pool_free_size(pool), free - 128);
  // What was carved can go piece by piece.
  mm_free(pool, first, 20);
  mm_free(pool, second, 100);
  EXPECT_EQ(mm_pool_free_size(pool), free);

  ASSERT_TRUE(mm_subregion_open(pool, 1000));
  mm_subregion_trim(pool);  // nothing carved, nothing kept
  EXPECT_EQ(mm_pool_free_size(pool), free);
  mm_free(pool, anchor, 8);
  mm_pool_destroy(pool);
}

TEST_F(PoolsTest, sizeClassesReuseTheirBlocks) {
  void* block = mm_sac_alloc(mm_pool_color, 100);
  // The size given here leads to the class, so 112 serves for a block that was asked for with 100,
  // and the request for 97 gets it again.
  mm_sac_free(mm_pool_color, block, 112);  // of the same class
  EXPECT_EQ(mm_sac_alloc(mm_pool_color, 97), block);
  mm_sac_free(mm_pool_color, block, 97);

  std::vector<void*> blocks;
  for (size_t size = 0; size < 3000; ++size) {
    blocks.push_back(mm_sac_alloc(mm_pool_color, size));
    ASSERT_TRUE(blocks.back());
    memset(blocks.back(), 0xEE, size);
  }
  for (size_t size = 0; size < 3000; ++size) mm_sac_free(mm_pool_color, blocks[size], size);
  // Hands the cached blocks back to the pool; the size of 0 below shows that the pool has then let
  // go of its segments.
  mm_sac_destroy(mm_pool_color);
  EXPECT_TRUE(mm_sac_absent(mm_pool_color));
  EXPECT_EQ(mm_pool_size(mm_pool_color), 0u);  // nothing was kept or lost
  void* plain = mm_sac_alloc(mm_pool_color, 100);
  ASSERT_TRUE(plain);
  mm_sac_free(mm_pool_color, plain, 100);
}

TEST_F(PoolsTest, ownershipInTheType) {
  static int alive;
  struct Counted {
    Counted() { ++alive; }
    ~Counted() { --alive; }
    int value = 5;
  };
  {
    PoolPtr<Counted> one = pool_new<Counted>(mm_pool_temp);
    PoolArray<Counted> many = pool_array<Counted>(mm_pool_temp, 10);
    EXPECT_EQ(many[9].value, 5);
    EXPECT_EQ(alive, 11);
  }
  EXPECT_EQ(alive, 0);
  LowMemoryMode quiet(kNoVMerror);
  // Four bytes times SIZE_MAX / 2 do not fit a size_t, so the product would wrap; the result must
  // be empty.
  EXPECT_FALSE(pool_array<Counted>(mm_pool_temp, SIZE_MAX / 2));
}

TEST_F(PoolsTest, describeThemselvesOnTheMonitor) {
  static std::string monitor;
  mm_set_footing([](std::string_view text) { monitor += text; }, nullptr);
  mm_pool* pool;
  ASSERT_TRUE(mm_pool_create(pool, PoolType::dl, 0x10000, 0x200, 8));
  void* block = mm_alloc(pool, 0x1000);
  mm_pool_describe(pool);
  // One block of 4096 bytes is taken out of a segment of 65536, which leaves 61440 in one piece.
  EXPECT_NE(monitor.find("  total     65536\n  free      61440\n"), std::string::npos);
  EXPECT_NE(monitor.find(" {61440}\n"), std::string::npos);
  mm_free(pool, block, 0x1000);
  mm_pool_destroy(pool);

  monitor.clear();
  mm_vm_save(1);
  ASSERT_TRUE(mm_vm_alloc_string(mm_vm_local, 100));
  mm_pool_describe(mm_vm_local);
  EXPECT_NE(monitor.find("  save level 1 (max 32)\n"), std::string::npos);
  // 100 bytes round up to 112, seven units of 16: the seven dots before the mark.
  EXPECT_NE(monitor.find("\n  .......>   "), std::string::npos);
  mm_set_footing(nullptr, nullptr);
}

TEST_F(PoolsTest, aBlockFreedTwiceEndsTheProgramWithAReport) {
  // The report goes to stderr, where EXPECT_EXIT looks for the text. _exit flushes no streams, but
  // stderr is not buffered.
  mm_set_footing(nullptr, [](std::string_view report) {
    fwrite(report.data(), 1, report.size(), stderr);
    _exit(41);
  });
  void* block = mm_alloc(mm_pool_temp, 100);
  mm_free(mm_pool_temp, block, 100);
  EXPECT_EXIT(mm_free(mm_pool_temp, block, 100), testing::ExitedWithCode(41),
              "QLN ASSERTION FAILURE.*Condition: memory is freed that is free already");
  mm_set_footing(nullptr, nullptr);
}

#if defined(__SANITIZE_ADDRESS__)
TEST_F(PoolsTest, freedMemoryMustNotBeTouched) {
  volatile char* block = static_cast<char*>(mm_alloc(mm_pool_temp, 100));
  EXPECT_DEATH(block[100] = 1, "use-after-poison");
  mm_free(mm_pool_temp, const_cast<char*>(block), 100);
  EXPECT_DEATH(block[0] = 1, "use-after-poison");
  volatile char* cached = static_cast<char*>(mm_sac_alloc(mm_pool_color, 100));
  mm_sac_free(mm_pool_color, const_cast<char*>(cached), 100);
  EXPECT_DEATH(cached[0] = 1, "use-after-poison");
  mm_vm_save(1);
  volatile char* text = static_cast<char*>(mm_vm_alloc_string(mm_vm_local, 20));
  EXPECT_DEATH(text[20] = 1, "use-after-poison");
  mm_vm_restore(0);
  // Were this to take the place of text, those bytes would be usable again and the write below
  // would go through.
  ASSERT_TRUE(mm_vm_alloc_string(mm_vm_local, 20));  // elsewhere
  EXPECT_DEATH(text[0] = 1, "use-after-poison");
}
#endif

}  // namespace
}  // namespace rip
