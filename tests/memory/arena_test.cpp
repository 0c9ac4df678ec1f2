/*
 * Tests the arena, which hands out segments of whole pages, and the block pool, which cuts blocks
 * from such segments. Segments come from the low or the high end of the address space, and the
 * arena counts what it has committed against a limit. Freed pages may stay committed as spare
 * ones, for reuse or to be given up when room is needed. An arena can also lie in memory lent by
 * the caller, where nothing is kept spare. A pool must go before its arena, which the order of
 * declaration ensures.
 */
#include "memory/arena.h"

#include <gtest/gtest.h>

#include <cstring>
#include <thread>

#include "memory/block_pool.h"

namespace rip {
namespace {

constexpr size_t kPage = Arena::kPage;

class ArenaTest : public testing::Test {
 protected:
  size_t used() const { return arena->committed() - own; }

  std::unique_ptr<Arena> arena = Arena::create(64 * kPage);
  // Must be declared after arena, as it is read from it before any segment exists. Subtracting it
  // leaves the pages of segments alone.
  const size_t own = arena->committed();  // the arena's records
};

TEST_F(ArenaTest, findsTheSegmentOfAnAddress) {
  // One byte over two pages takes a third. The flag chooses the end: false the low one, true the
  // high one.
  Segment* low = arena->allocate(2 * kPage + 1, false, nullptr);
  Segment* high = arena->allocate(1, true, nullptr);
  EXPECT_EQ(low->size(), 3 * kPage);
  EXPECT_LT(low->base, high->base);
  for (char* address : {low->base, low->base + kPage, low->limit - 1}) {
    EXPECT_EQ(arena->segment_of(address), low);
  }
  // The limit is the first address behind the segment, so it belongs to none as long as the space
  // between the two ends is free.
  EXPECT_EQ(arena->segment_of(low->limit), nullptr);
  EXPECT_EQ(arena->segment_of(low->base - 1), nullptr);
  EXPECT_EQ(arena->segment_of(high->limit), nullptr);
  EXPECT_EQ(arena->segment_of(nullptr), nullptr);
  char* freed = low->base;
  arena->free(low);
  EXPECT_EQ(arena->segment_of(freed), nullptr);
}

TEST_F(ArenaTest, commitsNothingBeyondTheLimit) {
  ASSERT_TRUE(arena->set_commit_limit(own + 5 * kPage));
  Segment* segment = arena->allocate(3 * kPage, false, nullptr);
  // 3 + 3 pages would pass the limit of 5. The refusal must leave the count at 3.
  EXPECT_EQ(arena->allocate(3 * kPage, false, nullptr), nullptr);
  EXPECT_EQ(used(), 3 * kPage);
  // A limit below the 3 pages in use cannot be met and is refused.
  EXPECT_FALSE(arena->set_commit_limit(own + 2 * kPage));
  ASSERT_TRUE(arena->set_commit_limit(own + 6 * kPage));
  EXPECT_TRUE(arena->allocate(3 * kPage, false, nullptr));
  arena->free(segment);
  // Three pages are still held, so 62 more fit neither the limit of 6 nor the 64 pages of the
  // arena.
  EXPECT_EQ(arena->allocate(62 * kPage, false, nullptr), nullptr);
}

#if !defined(__SANITIZE_ADDRESS__)  // where freed pages are not kept
TEST_F(ArenaTest, sparePagesMakeRoomWhereverTheyLie) {
  arena->set_spare_limit(8 * kPage);
  ASSERT_TRUE(arena->set_commit_limit(own + 8 * kPage));
  Segment* segment = arena->allocate(6 * kPage, false, nullptr);
  segment->base[0] = 1;
  arena->free(segment);
  // Freed pages still count as committed, which is why used and spare are both 6.
  EXPECT_EQ(used(), 6 * kPage);
  EXPECT_EQ(arena->spare(), 6 * kPage);
  // From the same end they are used as they are; from the other they make way.
  segment = arena->allocate(2 * kPage, false, nullptr);
  EXPECT_EQ(used(), 6 * kPage);
  EXPECT_EQ(arena->spare(), 4 * kPage);
  // 2 in use, 4 spare and 6 new ones would make 12. The spare ones are given up, and 2 + 6 just
  // meets the limit of 8.
  ASSERT_TRUE(arena->allocate(6 * kPage, true, nullptr));
  EXPECT_EQ(used(), 8 * kPage);
  EXPECT_EQ(arena->spare(), 0u);

  arena->free(segment);
  EXPECT_EQ(arena->spare(), 2 * kPage);
  ASSERT_TRUE(arena->set_commit_limit(own + 6 * kPage));  // down into the spare pages
  EXPECT_EQ(used(), 6 * kPage);
  EXPECT_EQ(arena->spare(), 0u);
}
#endif

TEST(BorrowedArenaTest, liesInTheBlocksThatItIsGiven) {
  std::vector<char> memory(40 * kPage, '\xff');
  EXPECT_FALSE(Arena::create(1000, memory.data()));
  // The odd 3 bytes put the block off any page boundary, so the first segment has to start above
  // it.
  char* upper = memory.data() + 20 * kPage + 3;
  std::unique_ptr<Arena> arena = Arena::create(10 * kPage, upper);
  ASSERT_TRUE(arena);
  arena->set_spare_limit(SIZE_MAX);
  Segment* whole = arena->allocate(arena->size(), false, nullptr);
  ASSERT_TRUE(whole);
  EXPECT_TRUE(whole->base > upper && whole->limit <= upper + 10 * kPage);
  EXPECT_FALSE(arena->allocate(1, false, nullptr));

  // A single page is too little for a block. The next one ends exactly where the upper block
  // begins, yet the two remain separate for lookups.
  EXPECT_FALSE(arena->add_block(memory.data(), kPage));
  ASSERT_TRUE(arena->add_block(memory.data(), 20 * kPage + 3));
  Segment* lower = arena->allocate(3 * kPage, true, nullptr);
  ASSERT_TRUE(lower);
  EXPECT_EQ(arena->segment_of(lower->limit - 1), lower);
  EXPECT_EQ(arena->segment_of(lower->base - 1), nullptr);
  EXPECT_EQ(arena->segment_from(nullptr), lower);
  EXPECT_EQ(arena->segment_from(lower->limit), whole);
  EXPECT_EQ(arena->segment_from(whole->limit), nullptr);
  arena->free(whole);
  EXPECT_EQ(arena->spare(), 0u);
  arena.reset();
  EXPECT_EQ(memory[25 * kPage], '\xff');  // nothing was handed back to the system
}

TEST_F(ArenaTest, aPoolOfHighestFitWithAPointAndAMap) {
  BlockPool pool(*arena, {false, false, true}, kPage, 0, 64, 0);
  char* blocks[6];
  for (char*& block : blocks) block = static_cast<char*>(pool.allocate(64));
  pool.free(blocks[1], 64);
  EXPECT_NE(pool.description().find(" O.[==]....."), std::string::npos);
  // The hole at blocks[1] would fit, but the free space highest up is preferred.
  EXPECT_EQ(pool.allocate(64), blocks[5] + 64);

  AddressRange point;
  // The point takes all the free space behind the last block, not just 100 bytes, so only the hole
  // of 64 is left in the pool.
  ASSERT_TRUE(pool.fill(point, 100));
  EXPECT_EQ(point.base, blocks[5] + 128);
  EXPECT_EQ(pool.free_size(), 64u);
  point.base += 128;
  ASSERT_TRUE(pool.fill(point, 2 * kPage));
  EXPECT_GE(point.size(), 2 * kPage);
  pool.empty(point);
  EXPECT_EQ(pool.size(), kPage);
  // Six blocks are in use and the 128 bytes used at the point count as two more. The rest of the
  // point went back, and so did the larger segment.
  EXPECT_EQ(pool.free_size(), kPage - 8 * 64);
}

// Arenas share nothing, so there is nothing to lock.
TEST(TwoArenasTest, workSideBySide) {
  auto work = [](char mark) {
    for (int round = 0; round < 50; ++round) {
      std::unique_ptr<Arena> arena = Arena::create(1024 * kPage);
      BlockPool pool(*arena, {}, kPage, 0, 8, 0);
      std::vector<char*> blocks;
      for (size_t size = 1; size < 300; ++size) {
        blocks.push_back(static_cast<char*>(std::memset(pool.allocate(size), mark, size)));
      }
      for (size_t size = 1; size < 300; ++size) {
        ASSERT_EQ(std::string(blocks[size - 1], size), std::string(size, mark));
        pool.free(blocks[size - 1], size);
      }
      // Once its last block is freed, the pool keeps no segment.
      ASSERT_EQ(pool.size(), 0u);
    }
  };
  // The thread is joined when it goes out of scope, after this thread's own work.
  std::jthread other(work, 'a');
  work('b');
}

}  // namespace
}  // namespace rip
