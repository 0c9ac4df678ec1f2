/*
 * Tests an allocator that works inside a page its caller supplies and reports damage through the
 * warning callback. The fixture holds the page and gathers the warnings in a global string, so a
 * test formats first, then allocates and releases, and then looks at what was reported.
 */
#include "framework/simpmem.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <utility>

#include "framework/control.h"

namespace rip {
namespace {

std::string reports;

class FencedPage : public testing::Test {
 protected:
  FencedPage() {
    reports.clear();
    FpControlInit({.caption = "", .warning = [](const std::string& text) { reports += text; }});
  }
  ~FencedPage() override { FpControlInit({}); }

  // Keeps the size in bytes, which allocate and release pass on, so this has to come before them.
  size_t format(size_t size) { return simpMformat(page, bytes = size, true); }
  uint32_t* allocate(size_t size) { return static_cast<uint32_t*>(simpMalloc(page, bytes, size)); }
  int64_t release(void* block) { return simpMfree(page, bytes, block); }
  // Empties the string as it reads it, so a later comparison with "" shows that nothing new was
  // reported.
  static bool reported(const char* text) {
    return std::exchange(reports, "").find(text) != std::string::npos;
  }

  uint32_t page[1000] = {};
  size_t bytes = 0;
};

TEST_F(FencedPage, TheSmallestHoldsOneWord) {
  EXPECT_EQ(format(40), 0u);
  EXPECT_TRUE(reported("page smaller than 0xB words (44 bytes)"));
  EXPECT_EQ(format(44), 28u);
  EXPECT_EQ(allocate(5), nullptr);
  uint32_t* block = allocate(4);
  // Five of the 11 words lie before the block and five behind it, which leaves one word to give
  // out.
  EXPECT_EQ(block, page + 5);
  EXPECT_EQ(allocate(1), nullptr);
  EXPECT_EQ(allocate(SIZE_MAX), nullptr);
  // An address outside the page gives 0 without a warning; a second release gives -1 with one.
  EXPECT_EQ(release(&bytes), 0);
  EXPECT_EQ(release(block), 4);
  EXPECT_EQ(reports, "");
  EXPECT_EQ(release(block), -1);
  EXPECT_TRUE(reported("already free"));
}

TEST_F(FencedPage, BlocksNeverOverlapAndJoinAgain) {
  format(sizeof(page));
  std::minstd_rand random(1);
  std::pair<uint32_t*, size_t> blocks[20] = {};
  for (int turn = 0; turn < 5000; turn++) {
    // The last 20 turns visit slots 0 to 19 in order and only release, so the page ends up empty.
    const size_t slot = turn < 4980 ? random() % 20 : size_t(turn % 20);
    auto& [block, words] = blocks[slot];
    if (block) {
      // A block is filled with its slot number, so a write from an overlapping block would lower
      // the count.
      ASSERT_EQ(size_t(std::count(block, block + words, slot)), words);
      ASSERT_GE(release(std::exchange(block, nullptr)), int64_t(words * 4));
    } else if (turn < 4980 && (block = allocate((words = random() % 120 + 1) * 4))) {
      std::fill_n(block, words, slot);
    }
  }
  // 3960 bytes fit only if all the released pieces have joined into one.
  EXPECT_EQ(allocate(sizeof(page) - 40), page + 5);
  EXPECT_EQ(reports, "");
}

TEST_F(FencedPage, DamageIsReportedAndStopsTheWalk) {
  // 400 bytes are 100 words: word 4 is just before the block, 7 just behind its two words, 98 and
  // 99 end the page.
  const std::pair<int, const char*> cases[] = {
      {0, "start fence"},    {1, "saved pageBytes"}, {2, "first block"},     {3, "unreasonable(z)"},
      {4, "corrupted(F/U)"}, {7, "corrupted(..B)"},  {98, "calc pagewords"}, {99, "tail fence"}};
  for (const auto& [word, text] : cases) {
    format(400);
    uint32_t* block = allocate(8);
    page[word] = 0xFFFFFFFF;
    EXPECT_EQ(allocate(8), nullptr);
    EXPECT_TRUE(reported(text)) << text;
    EXPECT_EQ(release(block), -1);
  }
}

}  // namespace
}  // namespace rip
