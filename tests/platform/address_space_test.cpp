/*
 * Follows a range of addresses from reservation through commit and decommit to release, and checks
 * what its memory holds at each stage. Further tests cover sizes that must be refused and the
 * bounds of memory_limit, also under a lowered RLIMIT_AS.
 */
#include "platform/address_space.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <cstring>

namespace rip::platform {
namespace {

TEST(AddressSpace, isUsableOnceCommittedAndForgetsWhatIsGivenBack) {
  const size_t size = size_t{1} << 36;  // far more than there is memory
  const size_t page = page_size();
  void* base;
  ASSERT_EQ(reserve_address_space(size, base), Error::none);
  char* middle = static_cast<char*>(base) + size / 2;
  // The write dies in a child process, so this one can go on to commit the same address.
  EXPECT_DEATH(*middle = 1, "");
  ASSERT_EQ(commit_pages(middle, 4 * page), Error::none);
  for (size_t i = 0; i < 4 * page; ++i) ASSERT_EQ(middle[i], 0);
  memset(middle, 7, 4 * page);
  decommit_pages(middle + page, page);
  ASSERT_EQ(commit_pages(middle + page, page), Error::none);
  // The neighbours' nearest bytes keep their 7; only the page given back reads as zero.
  EXPECT_EQ(middle[page - 1], 7);
  EXPECT_EQ(middle[page], 0);
  EXPECT_EQ(middle[2 * page], 7);
  release_address_space(base, size);
}

TEST(AddressSpace, refusesWhatThereIsNot) {
  void* base;
  EXPECT_EQ(reserve_address_space(0, base), Error::invalid);
  EXPECT_EQ(reserve_address_space(size_t{1} << 60, base), Error::no_memory);
  EXPECT_EQ(base, nullptr);
}

TEST(AddressSpace, theMemoryLimitIsPlausible) {
  EXPECT_GT(memory_limit(), size_t{64} << 20);
  EXPECT_LT(memory_limit(), size_t{1} << 50);
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // these need all addresses
TEST(AddressSpace, aLimitOfItLeavesRoomForThreadsAndHeap) {
  rlimit before;
  getrlimit(RLIMIT_AS, &before);
  // Only the soft limit drops, so it can be raised again before the check. Of 512 MB at most half
  // may be reported.
  const rlimit small = {size_t{512} << 20, before.rlim_max};
  setrlimit(RLIMIT_AS, &small);
  const size_t limit = memory_limit();
  setrlimit(RLIMIT_AS, &before);
  EXPECT_LE(limit, size_t{256} << 20);
}
#endif

}  // namespace
}  // namespace rip::platform
