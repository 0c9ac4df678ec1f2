#include "platform/address_space.h"

#include <gtest/gtest.h>

#include <cstring>

namespace rip::platform {
namespace {

TEST(AddressSpace, isUsableOnceCommittedAndForgetsWhatIsGivenBack) {
  const size_t size = size_t{1} << 36;  // far more than there is memory
  const size_t page = page_size();
  void* base;
  ASSERT_EQ(reserve_address_space(size, base), Error::none);
  char* middle = static_cast<char*>(base) + size / 2;
  EXPECT_DEATH(*middle = 1, "");
  ASSERT_EQ(commit_pages(middle, 4 * page), Error::none);
  for (size_t i = 0; i < 4 * page; ++i) ASSERT_EQ(middle[i], 0);
  memset(middle, 7, 4 * page);
  decommit_pages(middle + page, page);
  ASSERT_EQ(commit_pages(middle + page, page), Error::none);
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

}  // namespace
}  // namespace rip::platform
