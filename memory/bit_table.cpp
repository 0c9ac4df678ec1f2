// Ranges and runs of bits. No search looks at a word more than twice.
#include "memory/bit_table.h"

#include <algorithm>
#include <bit>
#include <new>

namespace rip {

namespace {

// Sets, clears, copies and searches ranges of bits up to 64 at a time. The range writers go
// through for_words, which gives them a mask for each word, so that neighbouring bits keep their
// value. The run searches alternate between two scans, one upward and one downward, and jump past
// whatever breaks a run.
constexpr uint64_t kAll = ~uint64_t{0};

// Calls each(index, mask) for the words that a range touches.
template <typename Function>
void for_words(size_t base, size_t limit, Function each) {
  while (base < limit) {
    const size_t end = std::min(limit, (base | 63) + 1);
    // Bits 5 to 10 give five ones, 0x1F, moved up to 0x3E0. The loop condition keeps the count at
    // 1 or more, so the right shift stays below 64.
    each(base / 64, kAll >> (64 - (end - base)) << base % 64);
    base = end;
  }
}

}  // namespace

bool bit_table::create(size_t length) {
  words_.reset(new (std::nothrow) uint64_t[(length + 63) / 64]());
  return words_ != nullptr;
}

void bit_table::set_range(size_t base, size_t limit) {
  for_words(base, limit, [&](size_t i, uint64_t mask) { words_[i] |= mask; });
}

void bit_table::clear_range(size_t base, size_t limit) {
  for_words(base, limit, [&](size_t i, uint64_t mask) { words_[i] &= ~mask; });
}

void bit_table::copy_inverted_range(const bit_table& source, size_t base, size_t limit) {
  for_words(base, limit, [&](size_t i, uint64_t mask) {
    words_[i] = (words_[i] & ~mask) | (~source.words_[i] & mask);
  });
}

size_t bit_table::first(bool value, size_t base, size_t limit) const {
  for (; base < limit; base = (base | 63) + 1) {
    // Inverting before the shift matters: the zeros that come in at the top then never count as
    // hits.
    const uint64_t word = (words_[base / 64] ^ (value ? 0 : kAll)) >> base % 64;
    if (word) return std::min(limit, base + static_cast<size_t>(std::countr_zero(word)));
  }
  return limit;
}

size_t bit_table::behind_last(bool value, size_t base, size_t limit) const {
  for (; limit > base; limit = (limit - 1) & ~size_t{63}) {
    const size_t top = limit - 1;
    // Brings bit `top` to position 63. With limit 10 and the last hit at bit 6, three leading
    // zeros remain and the result is 7.
    const uint64_t word = (words_[top / 64] ^ (value ? 0 : kAll)) << (63 - top % 64);
    if (word) return std::max(base, limit - static_cast<size_t>(std::countl_zero(word)));
  }
  return base;
}

std::optional<BitRun> bit_table::find_clear_run(size_t base, size_t limit, size_t length) const {
  for (;;) {
    const size_t start = first(false, base, limit);
    if (limit - start < length) return std::nullopt;
    // Stops at the first set bit inside the window, and the next round starts from there, since no
    // run across that bit can do.
    base = first(true, start, start + length);
    if (base == start + length) return BitRun{start, base};
  }
}

std::optional<BitRun> bit_table::find_clear_run_high(size_t base, size_t limit,
                                                     size_t length) const {
  for (;;) {
    const size_t end = behind_last(false, base, limit);
    if (end - base < length) return std::nullopt;
    limit = behind_last(true, end - length, end);
    if (limit == end - length) return BitRun{limit, end};
  }
}

std::optional<BitRun> bit_table::find_longest_clear_run(size_t base, size_t limit,
                                                        size_t least) const {
  std::optional<BitRun> run = find_clear_run(base, limit, least);
  // This extends the lowest run that is long enough; a longer one further up is not looked for.
  if (run) run->limit = first(true, run->limit, limit);
  return run;
}

}  // namespace rip
