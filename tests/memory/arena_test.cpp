#include "memory/arena.h"

#include <gtest/gtest.h>

namespace rip {
namespace {

constexpr size_t kPage = Arena::kPage;

class ArenaTest : public testing::Test {
 protected:
  size_t used() const { return arena->committed() - own; }

  std::unique_ptr<Arena> arena = Arena::create(64 * kPage);
  const size_t own = arena->committed();  // the arena's records
};

TEST_F(ArenaTest, findsTheSegmentOfAnAddress) {
  Segment* low = arena->allocate(2 * kPage + 1, false, this);
  Segment* high = arena->allocate(1, true, this);
  EXPECT_EQ(low->size(), 3 * kPage);
  EXPECT_LT(low->base, high->base);
  for (char* address : {low->base, low->base + kPage, low->limit - 1}) {
    EXPECT_EQ(arena->segment_of(address), low);
  }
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
  Segment* segment = arena->allocate(3 * kPage, false, this);
  EXPECT_EQ(arena->allocate(3 * kPage, false, this), nullptr);
  EXPECT_EQ(used(), 3 * kPage);
  EXPECT_FALSE(arena->set_commit_limit(own + 2 * kPage));
  ASSERT_TRUE(arena->set_commit_limit(own + 6 * kPage));
  EXPECT_TRUE(arena->allocate(3 * kPage, false, this));
  arena->free(segment);
  EXPECT_EQ(arena->allocate(62 * kPage, false, this), nullptr);
}

#if !defined(__SANITIZE_ADDRESS__)  // where freed pages are not kept
TEST_F(ArenaTest, sparePagesMakeRoomWhereverTheyLie) {
  arena->set_spare_limit(8 * kPage);
  ASSERT_TRUE(arena->set_commit_limit(own + 8 * kPage));
  Segment* segment = arena->allocate(6 * kPage, false, this);
  segment->base[0] = 1;
  arena->free(segment);
  EXPECT_EQ(used(), 6 * kPage);
  EXPECT_EQ(arena->spare(), 6 * kPage);
  // From the same end they are used as they are; from the other they make way.
  segment = arena->allocate(2 * kPage, false, this);
  EXPECT_EQ(used(), 6 * kPage);
  EXPECT_EQ(arena->spare(), 4 * kPage);
  ASSERT_TRUE(arena->allocate(6 * kPage, true, this));
  EXPECT_EQ(used(), 8 * kPage);
  EXPECT_EQ(arena->spare(), 0u);

  arena->free(segment);
  EXPECT_EQ(arena->spare(), 2 * kPage);
  ASSERT_TRUE(arena->set_commit_limit(own + 6 * kPage));  // down into the spare pages
  EXPECT_EQ(used(), 6 * kPage);
  EXPECT_EQ(arena->spare(), 0u);
}
#endif

}  // namespace
}  // namespace rip
