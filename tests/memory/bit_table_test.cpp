// Bit tables against a string of 0 and 1.
#include "memory/bit_table.h"

#include <gtest/gtest.h>

#include <random>

namespace rip {
namespace {

TEST(BitTableTest, agreesWithAString) {
  constexpr size_t kLength = 300, kNone = std::string::npos;
  bit_table table, ones;
  ASSERT_TRUE(table.create(kLength) && ones.create(kLength));
  ones.set_range(0, kLength);
  std::string bits(kLength, '0');
  std::minstd_rand random;
  for (int round = 0; round < 20000; ++round) {
    size_t base = random() % (kLength + 1);
    // Odd rounds change at most 7 bits and even ones up to 149, so both narrow and wide changes
    // come up; base may equal limit.
    size_t limit = std::min(kLength, base + random() % (round % 2 ? 8 : 150));
    const auto action = random() % 4;
    if (action < 2) table.set_range(base, limit);
    if (action == 2) table.clear_range(base, limit);
    // ones holds nothing but set bits, so its inverted copy clears the range, and the model takes
    // '0' as for clear_range.
    if (action == 3) table.copy_inverted_range(ones, base, limit);
    bits.replace(base, limit - base, limit - base, action < 2 ? '1' : '0');

    base = random() % (kLength + 1);
    limit = base + random() % (kLength + 1 - base);
    const size_t length = 1 + random() % (round % 3 ? 5 : 100);
    const std::string part = bits.substr(base, limit - base), run(length, '0');
    auto expected = [&](size_t start, size_t end) {
      return start == kNone ? std::nullopt : std::optional(BitRun{base + start, base + end});
    };
    const size_t low = part.find(run), high = part.rfind(run);
    ASSERT_EQ(table.is_clear_range(base, limit), part.find('1') == kNone);
    ASSERT_EQ(table.find_clear_run(base, limit, length), expected(low, low + length));
    ASSERT_EQ(table.find_clear_run_high(base, limit, length), expected(high, high + length));
    // The run expected is the lowest of at least length bits, carried on to the next set bit, not
    // the longest in the range: for 0010000 and length 1, low is 0, the next '1' is at 2, and 0 to
    // 2 is expected, though four clear bits follow.
    ASSERT_EQ(table.find_longest_clear_run(base, limit, length),
              expected(low, std::min(part.find('1', low), part.size())));
  }
}

}  // namespace
}  // namespace rip
