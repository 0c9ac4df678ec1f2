// A row of bits, worked on a word at a time. Ranges are [base, limit).
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>

namespace rip {

struct BitRun {
  size_t base;
  size_t limit;

  bool operator==(const BitRun&) const = default;
};

class bit_table {
 public:
  // All clear. Like the manager's other records it lies outside the arena.
  [[nodiscard]] bool create(size_t length);

  bool test(size_t bit) const { return words_[bit / 64] >> bit % 64 & 1; }
  void set(size_t bit) { words_[bit / 64] |= uint64_t{1} << bit % 64; }
  void clear(size_t bit) { words_[bit / 64] &= ~(uint64_t{1} << bit % 64); }

  void set_range(size_t base, size_t limit);
  void clear_range(size_t base, size_t limit);
  bool is_clear_range(size_t base, size_t limit) const { return first(true, base, limit) == limit; }
  void copy_inverted_range(const bit_table& source, size_t base, size_t limit);

  // The lowest and the highest run of just `length` clear bits, at least 1.
  std::optional<BitRun> find_clear_run(size_t base, size_t limit, size_t length) const;
  std::optional<BitRun> find_clear_run_high(size_t base, size_t limit, size_t length) const;
  // The lowest run of `least` clear bits, with all the clear ones behind it.
  std::optional<BitRun> find_longest_clear_run(size_t base, size_t limit, size_t least) const;

 private:
  size_t first(bool value, size_t base, size_t limit) const;        // `limit` when there is none
  size_t behind_last(bool value, size_t base, size_t limit) const;  // `base` when there is none

  std::unique_ptr<uint64_t[]> words_;
};

}  // namespace rip
