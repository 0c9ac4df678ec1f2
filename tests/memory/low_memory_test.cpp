#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "memory/mm.h"

namespace rip {
namespace {

constexpr size_t kMegabyte = 0x100000;
constexpr size_t kBlock = 0x10000;

// The handler of these tests purges a list of blocks, one at a time.
std::vector<void*> cache;
std::string calls;
bool purge_allowed(uint32_t mode) {
  return !(mode & 0x4);
}

LowMemoryAnswer handler(uint32_t& mode, LowMemoryRequest request) {
  if (request == LowMemoryRequest::succeeded) {
    calls += 's';
    return LowMemoryAnswer::exhausted;
  }
  if (purge_allowed(mode) && !cache.empty()) {
    calls += 'p';
    mm_free(mm_pool_temp, cache.back(), kBlock);
    cache.pop_back();
    return LowMemoryAnswer::retry;
  }
  mode |= 0x4;
  calls += mode & kNoVMerror ? 'x' : 'E';
  return LowMemoryAnswer::exhausted;
}

class LowMemoryTest : public testing::Test {
 protected:
  void start(MemoryConfiguration configuration) {
    ASSERT_TRUE(mm_init(configuration));
    mm_set_low_handler(handler);
  }
  void TearDown() override {
    cache.clear();
    calls.clear();
    mm_set_low_handler(nullptr);
    mm_shutdown();
  }
  // Takes blocks until memory is low or has run out, and keeps them.
  size_t fill(bool to_the_end) {
    const size_t before = kept.size();
    while (void* block = mm_alloc(mm_pool_temp, kBlock)) {
      kept.push_back(block);
      if (!to_the_end && mm_memory_low()) break;
    }
    return kept.size() - before;
  }
  void free_all() {
    for (void* block : kept) mm_free(mm_pool_temp, block, kBlock);
    kept.clear();
  }
  std::vector<void*> kept;
};

TEST_F(LowMemoryTest, purgesThenRaisesTheLimitThenReleasesReserves) {
  start({64 * kMegabyte, 8 * kMegabyte, 4 * kMegabyte, false});
  EXPECT_EQ(mm_ram_size(), 12 * kMegabyte);
  EXPECT_EQ(mm_base_commit(), 8 * kMegabyte);
  for (int i = 0; i < 3; ++i) cache.push_back(mm_alloc(mm_pool_temp, kBlock));
  fill(false);
  // The three cached blocks went first, and nobody heard of an error.
  EXPECT_EQ(calls, "pppxs");
  EXPECT_TRUE(mm_memory_low());
  EXPECT_LE(mm_committed(), 10 * kMegabyte);  // the first step is 2 MB
  const size_t estimate = mm_free_estimate();
  EXPECT_GT(estimate, 3 * kMegabyte);
  EXPECT_LT(estimate, 5 * kMegabyte);

  calls.clear();
  EXPECT_GT(fill(true), 50u);
  EXPECT_EQ(calls.back(), 'E');
  EXPECT_EQ(calls.find('E'), calls.size() - 1);
  EXPECT_GT(mm_committed(), 11 * kMegabyte);
  EXPECT_LE(mm_committed(), 12 * kMegabyte);

  // Everything is taken back as memory is freed.
  free_all();
  EXPECT_FALSE(mm_memory_low());
  calls.clear();
  mm_free(mm_pool_temp, mm_alloc(mm_pool_temp, kBlock), kBlock);
  EXPECT_EQ(calls, "");
}

TEST_F(LowMemoryTest, theModeForbidsEmergencyMemory) {
  start({64 * kMegabyte, 8 * kMegabyte, 4 * kMegabyte, true});
  {
    LowMemoryMode mode(kNoVMerror | kNoCommitLevels | kNoReserves);
    fill(true);
    EXPECT_FALSE(mm_memory_low());
  }
  fill(false);
  EXPECT_TRUE(mm_memory_low());
  EXPECT_TRUE(mm_low_forbidden(kNoCommitLevels));
  EXPECT_FALSE(mm_low_forbidden(kNoWholeArena | kNoReserves));
  // While it is in use, those who may not have it fail at once, whatever else is free.
  cache.push_back(mm_alloc(mm_pool_temp, kBlock));
  calls.clear();
  {
    LowMemoryMode mode(kNoCommitLevels);
    EXPECT_EQ(mm_alloc(mm_pool_temp, 8), nullptr);
    EXPECT_EQ(mm_sac_alloc(mm_pool_color, 8), nullptr);
    EXPECT_EQ(mm_vm_alloc_string(mm_vm_local, 8), nullptr);
  }
  EXPECT_EQ(calls, "EEE");
  EXPECT_EQ(cache.size(), 1u);
  // The whole arena is the last level.
  fill(true);
  EXPECT_GT(mm_committed(), 60 * kMegabyte);
  EXPECT_TRUE(mm_low_forbidden(kNoWholeArena));
}

TEST_F(LowMemoryTest, postScriptMemoryTakesPartAndRestoreEndsIt) {
  start({32 * kMegabyte, 8 * kMegabyte, 4 * kMegabyte, false});
  mm_vm_save(1);
  size_t got = 0;
  while (mm_vm_alloc_string(mm_vm_local, 1000)) got += 1000;
  EXPECT_GT(got, 10 * kMegabyte);
  EXPECT_EQ(calls.back(), 'E');
  EXPECT_TRUE(mm_memory_low());
  mm_vm_restore(0);
  EXPECT_FALSE(mm_memory_low());
}

// Their records take more than the blocks themselves, and are held back by no limit.
TEST_F(LowMemoryTest, holesBeyondTheLimitLockNothingUp) {
  start({256 * kMegabyte, 8 * kMegabyte, 1 * kMegabyte, true});
  std::vector<void*> blocks;
  while (!mm_memory_low()) blocks.push_back(mm_alloc(mm_pool_temp, 8));
  const size_t before = mm_committed();
  for (size_t i = 0; i < blocks.size(); i += 2) mm_free(mm_pool_temp, blocks[i], 8);
  EXPECT_GT(mm_committed(), before + 3 * kMegabyte);
  void* block = mm_alloc(mm_pool_temp, kMegabyte);
  EXPECT_TRUE(block);
  // With the holes their records are gone, too.
  mm_free(mm_pool_temp, block, kMegabyte);
  for (size_t i = 1; i < blocks.size(); i += 2) mm_free(mm_pool_temp, blocks[i], 8);
  EXPECT_LT(mm_committed(), 2 * kMegabyte);
  EXPECT_FALSE(mm_memory_low());
}

TEST_F(LowMemoryTest, whatCanNeverFitPurgesNothing) {
  start({32 * kMegabyte, 8 * kMegabyte, 0, true});
  cache.push_back(mm_alloc(mm_pool_temp, kBlock));
  EXPECT_EQ(mm_alloc(mm_pool_temp, 33 * kMegabyte), nullptr);
  EXPECT_EQ(calls, "E");
}

TEST_F(LowMemoryTest, aFailureIsAlwaysReported) {
  start({32 * kMegabyte, 8 * kMegabyte, 0, false});
  // A handler with actions that no mode bars.
  static int purges;
  purges = 2;
  mm_set_low_handler([](uint32_t& mode, LowMemoryRequest request) {
    return purges-- > 0 ? LowMemoryAnswer::retry : handler(mode, request);
  });
  EXPECT_EQ(mm_alloc(mm_pool_temp, 33 * kMegabyte), nullptr);
  EXPECT_EQ(calls, "E");
}

TEST_F(LowMemoryTest, startsAgainAndMakesDoWithLess) {
  EXPECT_FALSE(mm_init({4096, 4096, 0, false}));
  // More address space than there is.
  start({size_t{1} << 48, 8 * kMegabyte, 0, false});
  EXPECT_EQ(mm_ram_size(), 8 * kMegabyte);
}

}  // namespace
}  // namespace rip
