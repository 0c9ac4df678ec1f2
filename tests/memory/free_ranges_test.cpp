/*
 * Checks the set of free address ranges by inserting, removing and taking ranges and comparing
 * what it lists, totals or returns. The addresses are offsets from a made-up base and stand for no
 * real memory, which works because the records live in units of a separate pool. The fixture
 * stacks the parts: control memory feeds the unit pool, and the unit pool feeds the ranges. Small
 * cases pin down merging, splitting, the choice of a range and the calls to an observer; a long
 * random run then compares the set with a string that has one character per byte.
 */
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
    // Going on from limit skips nothing, since the next range can start there at the earliest; a
    // false range ends the walk.
    for (AddressRange r = ranges.at_or_after(at(0)); r; r = ranges.at_or_after(r.limit)) {
      text += std::to_string(r.base - at(0)) + "-" + std::to_string(r.limit - at(0)) + " ";
    }
    return text;
  }

  ControlMemory memory;
  UnitPool nodes{memory, sizeof(FreeRange)};
  FreeRanges ranges{nodes};
};

TEST_F(FreeRangesTest, findsWithoutTaking) {
  EXPECT_FALSE(ranges.find_largest());
  for (auto [base, limit] : {std::pair{0, 16}, {32, 96}, {128, 192}, {200, 232}, {240, 248}}) {
    ranges.insert(at(base), at(limit));
  }
  EXPECT_EQ(ranges.find_lowest(17).base, at(32));
  // A tie: 32 to 96 and 128 to 192 both have 64 bytes, and the lower one wins.
  EXPECT_EQ(ranges.find_largest().base, at(32));
  EXPECT_FALSE(ranges.find_lowest(65));
  EXPECT_EQ(ranges.total(), 184u);
  EXPECT_EQ(ranges.take_highest(24, false), at(200));
}

TEST_F(FreeRangesTest, anObserverHearsOfLargeRanges) {
  struct Log : RangeObserver {
    Log() : RangeObserver(32) {}
    void changed(Change change, AddressRange before, AddressRange after) override {
      text += "+><-"[static_cast<int>(change)] + std::to_string(before.size()) + ":" +
              std::to_string(after.size()) + " ";
    }
    std::string text;
  } log;
  FreeRanges watched(nodes, &log);
  // The minimum is 32 bytes: a range of 16 is not reported, and its growth from 16 to 40 counts as
  // a new range.
  watched.insert(at(0), at(16));
  watched.insert(at(16), at(40));
  watched.insert(at(48), at(148));
  EXPECT_EQ(std::exchange(log.text, ""), "+16:40 +0:100 ");
  watched.insert(at(40), at(48));  // the larger one lives on
  EXPECT_EQ(std::exchange(log.text, ""), "-40:0 >100:148 ");
  watched.remove(at(32), at(40));
  EXPECT_EQ(std::exchange(log.text, ""), "<148:108 +0:32 ");
  // Going from 32 bytes to 24, the range drops below the minimum and is reported as gone; clear
  // then names just the other one.
  watched.take_lowest(8, false);
  watched.clear();
  EXPECT_EQ(log.text, "-32:24 -108:0 ");
}

TEST_F(FreeRangesTest, unitsAreRoundedAndUsedAgain) {
  UnitPool units(memory, 20);
  char* first = static_cast<char*>(units.allocate());
  EXPECT_EQ(units.allocate(), first + 24);
  units.free(first);
  EXPECT_EQ(units.allocate(), first);
  EXPECT_NE(units.description().find("  units per segment 42\n"), std::string::npos);
}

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
  // The flag picks the end of the range found: the call before took the low 20 bytes of 100 to
  // 200, and this one takes the top 20 of what is left, from 180.
  EXPECT_EQ(ranges.take_lowest(20, true), at(180));
  EXPECT_EQ(ranges.take_highest(20, true), at(380));
  EXPECT_EQ(ranges.take_highest(81, true), nullptr);
  EXPECT_EQ(ranges.take_lowest(16, true), at(0));
  EXPECT_EQ(listed(), "120-180 300-380 ");
}

TEST_F(FreeRangesTest, freeingTwiceEndsTheProgram) {
  ranges.insert(at(0), at(16));
  // An overlap of 8 bytes is enough to end the program, here and in the removal below.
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
      // The flags match the two searches: rfind returns the last place where the run fits, which
      // is the high end of the highest range that is large enough.
      char* block = lowest ? ranges.take_lowest(size, false) : ranges.take_highest(size, true);
      ASSERT_EQ(block, found == std::string::npos ? nullptr : at(found));
      if (block) map.replace(found, size, size, 'x');
    }
    ASSERT_EQ(ranges.total(), static_cast<size_t>(std::count(map.begin(), map.end(), '.')));
  }
}

}  // namespace
}  // namespace rip
