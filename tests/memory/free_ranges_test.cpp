#include "memory/free_ranges.h"

#include <gtest/gtest.h>

#include <random>
#include <string>

namespace rip {
namespace {

char* at(size_t offset) {
  return reinterpret_cast<char*>(0x100000) + offset;
}

class FreeRangesTest : public testing::Test {
 protected:
  std::string listed() const {
    std::string text;
    for (AddressRange r = ranges.at_or_after(at(0)); r; r = ranges.at_or_after(r.limit)) {
      text += std::to_string(r.base - at(0)) + "-" + std::to_string(r.limit - at(0)) + " ";
    }
    return text;
  }

  ControlMemory memory;
  FreeRangeNodes nodes{memory};
  FreeRanges ranges{nodes};
};

TEST_F(FreeRangesTest, neighboursGrowTogether) {
  ranges.insert(at(0), at(16));
  ranges.insert(at(32), at(48));
  EXPECT_EQ(listed(), "0-16 32-48 ");
  const AddressRange whole = ranges.insert(at(16), at(32));
  EXPECT_EQ(whole.base, at(0));
  EXPECT_EQ(whole.limit, at(48));
  ranges.remove(at(8), at(40));
  EXPECT_EQ(listed(), "0-8 40-48 ");
  EXPECT_EQ(ranges.total(), 16u);
}

TEST_F(FreeRangesTest, takesFromTheEndThatIsAskedFor) {
  ranges.insert(at(0), at(16));
  ranges.insert(at(100), at(200));
  ranges.insert(at(300), at(400));
  EXPECT_EQ(ranges.take_lowest(20, false), at(100));
  EXPECT_EQ(ranges.take_lowest(20, true), at(180));
  EXPECT_EQ(ranges.take_highest(20), at(380));
  EXPECT_EQ(ranges.take_highest(81), nullptr);
  EXPECT_EQ(ranges.take_lowest(16, true), at(0));
  EXPECT_EQ(listed(), "120-180 300-380 ");
}

TEST_F(FreeRangesTest, freeingTwiceEndsTheProgram) {
  ranges.insert(at(0), at(16));
  EXPECT_DEATH(ranges.insert(at(8), at(24)), "free already");
  EXPECT_DEATH(ranges.remove(at(8), at(24)), "not free");
}

// Against a plain map of bytes.
TEST_F(FreeRangesTest, agreesWithAMapThroughRandomUse) {
  constexpr size_t kSize = 600;
  std::string map(kSize, 'x');  // '.' is free
  std::mt19937 random(1);
  const auto run_at = [&](size_t i) {
    return map.find_first_not_of('.', i) == std::string::npos ? kSize - i
                                                              : map.find_first_not_of('.', i) - i;
  };
  for (int step = 0; step < 40000; ++step) {
    const size_t size = 1 + random() % 20;
    const size_t start = random() % (kSize - size);
    if (random() % 2) {
      if (map.find('.', start) < start + size) continue;
      ranges.insert(at(start), at(start + size));
      map.replace(start, size, size, '.');
    } else if (random() % 3 == 0) {
      if (run_at(start) < size) continue;
      ranges.remove(at(start), at(start + size));
      map.replace(start, size, size, 'x');
    } else {
      const bool lowest = random() % 2;
      const std::string run(size, '.');
      size_t found = lowest ? map.find(run) : map.rfind(run);
      char* block = lowest ? ranges.take_lowest(size, false) : ranges.take_highest(size);
      ASSERT_EQ(block, found == std::string::npos ? nullptr : at(found));
      if (block) map.replace(found, size, size, 'x');
    }
    ASSERT_EQ(ranges.total(), static_cast<size_t>(std::count(map.begin(), map.end(), '.')));
  }
}

}  // namespace
}  // namespace rip
