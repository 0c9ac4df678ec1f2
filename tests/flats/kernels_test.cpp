// The row kernels against a pixel at a time, and placement along an axis.
#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "core/pagedev/slots/flat_placement.h"
#include "core/pagedev/slots/row_kernels.h"

namespace rip {
namespace {

// Checks the row kernels on random words against pixel, a slow reader that takes one bit at a
// time, and placement against a table of worked cases. The kernel tests go through all these
// formats, since the order of bits and the number of pixels to a word differ between them. The
// generator has a fixed seed and is shared, so a test's data depends on which tests ran before it.
constexpr PixelFormat kFormats[] = {{1, 1}, {8, 1}, {8, 3}, {8, 4},  {2, 1},
                                    {4, 1}, {1, 3}, {4, 3}, {16, 1}, {16, 3}};

using Row = std::vector<uint32_t>;
std::mt19937 chance(1);

Row random_words(size_t count) {
  Row row(count);
  for (uint32_t& word : row) word = uint32_t(chance());
  return row;
}

// With one bit per component the first pixel is the highest bit of its word, otherwise the lowest.
// The bits are gathered first to last, so a deeper sample comes out reversed; that does no harm,
// as values are only compared, joined by OR or all ones.
uint64_t pixel(const uint32_t* row, int64_t x, PixelFormat format) {
  uint64_t value = 0;
  for (int64_t bit = x * format.bits(); bit < (x + 1) * format.bits(); ++bit) {
    value = value << 1 |
            (row[bit / 32] >> (format.bits_per_component == 1 ? 31 - bit % 32 : bit % 32) & 1);
  }
  return value;
}

// The rows end with their runs, so that the sanitizer sees a word too many.
TEST(RowKernels, MoveTheirRunAndNothingElse) {
  for (PixelFormat format : kFormats) {
    for (int trial = 0; trial < 300; ++trial) {
      // Odd trials have at most 39 pixels, to stay within a few words; even ones get longer runs.
      // A count of 0 occurs too and must change nothing.
      const int64_t count = int64_t(chance() % (trial % 2 ? 40 : 700 / format.bits() + 40));
      const RowRun run = {int64_t(chance() % 70), int64_t(chance() % 70), count, chance() % 2 == 0};
      const bool adds = chance() % 2, light = chance() % 2;
      const Row source = random_words(format.words(run.from + count));
      const Row before = random_words(format.words(run.to + count));
      Row combined = before, cleared = before;
      row_combine(combined.data(), source.data(), run,
                  adds ? RowOperation::add : RowOperation::overwrite, format);
      row_clear(cleared.data(), run.to, count, format, light);
      // Goes over the whole row, so that a pixel changed before or after the run is found as well.
      for (int64_t x = 0; x < std::ssize(before) * 32 / format.bits(); ++x) {
        const int64_t i = x - run.to;
        uint64_t wanted = pixel(before.data(), x, format), bare = wanted;
        if (i >= 0 && i < count) {
          // Adding is an OR with what was there. A mirrored run reads its source from the end: of
          // 5 pixels the first comes from from + 4.
          wanted = (adds ? wanted : 0) |
                   pixel(source.data(), run.from + (run.mirrored ? count - 1 - i : i), format);
          bare = light ? (uint64_t{1} << format.bits()) - 1 : 0;
        }
        ASSERT_EQ(pixel(combined.data(), x, format), wanted) << format.bits() << " " << trial;
        ASSERT_EQ(pixel(cleared.data(), x, format), bare) << format.bits() << " " << trial;
      }
    }
  }
}

TEST(RowKernels, Transpose) {
  // Both are multiples of 32, so rows fill whole words in every format and the turned block needs
  // just as many words as the source.
  constexpr int64_t kColumns = 160, kRows = 64;
  for (PixelFormat format : kFormats) {
    const Row source = random_words(format.words(kColumns) * kRows);
    Row turned = random_words(source.size());
    const RowBlock<const uint32_t> from = {source.data(), format.words(kColumns)};
    const RowBlock<uint32_t> to = {turned.data(), format.words(kRows)};
    block_transpose(to, from, kColumns, kRows, format);
    for (int64_t i = 0; i < kColumns * kRows; ++i) {
      const int64_t x = i % kColumns, y = i / kColumns;
      ASSERT_EQ(pixel(to.row(x), y, format), pixel(from.row(y), x, format)) << format.bits();
    }
  }
}

TEST(FlatPlacement, CutsAndLeavesGaps) {
  using enum AxisPosition;
  using enum MarginPolicy;
  // The wanted values are the cuts at start and end, the gaps at start and end, and the length
  // left. Centring 600 in 1001 leaves 401, and the odd one goes to the end: 200 and 201. A page of
  // 50 with 10 cut off its start keeps 40 and leaves 60. Negative margins become gaps: 100 - 10 -
  // 20 = 70.
  const struct {
    AxisExtents extents;
    MarginPolicy policy;
    AxisPosition position;
    axis_placement wanted;
  } kCases[] = {
      {{1000, 600, 0, 0}, ignore, start, {0, 0, 0, 400, 600}},
      {{1000, 600, 0, 0}, ignore, end, {0, 0, 400, 0, 600}},
      {{1001, 600, 0, 0}, ignore, centre, {0, 0, 200, 201, 600}},
      {{100, 200, 10, 20}, use_all, start, {10, 20, 0, 0, 100}},
      {{100, 50, 10, 20}, use_all, start, {10, 0, 0, 60, 40}},
      {{100, 50, 10, 20}, use_all, end, {0, 20, 70, 0, 30}},
      {{100, 200, -10, -20}, use_all, start, {0, 0, 10, 20, 70}},
      {{100, 200, 10, 20}, use_positioning, end, {0, 20, 0, 0, 100}},
  };
  for (const auto& one : kCases) {
    EXPECT_EQ(place_on_axis(one.extents, one.policy, one.position), one.wanted) << &one - kCases;
  }
}

}  // namespace
}  // namespace rip
