// The parameters that both CCITTFax filters share.
#pragma once

#include <algorithm>
#include <cstdint>

#include "core/interp/errors.h"
#include "memory/mm.h"

namespace rip {

struct CcittParams {
  int32_t k = 0;  // below 0: every row as changes from the last; 0: none; above: all but one in k
  bool end_of_line = false;
  bool byte_align = false;
  int32_t columns = 1728;
  int32_t rows = 0;  // 0: not known
  bool end_of_block = true;
  bool black_is_1 = false;

  int32_t row_bytes() const { return static_cast<int32_t>((int64_t{columns} + 7) / 8); }
};

// False with the error in `error` or pending.
[[nodiscard]] bool read_ccitt_params(const ps_object* dict, CcittParams& params, PsError& error);

// A row as the positions where its colour changes, the first one from white to black. Behind the
// last one the end of the row stands often enough to look ahead without asking.
class CcittRow {
 public:
  [[nodiscard]] bool allocate(int32_t columns) {
    LowMemoryMode quiet(mm_low_memory_mode | kNoVMerror);
    changes_ = pool_array<int32_t>(mm_pool_temp, static_cast<size_t>(columns) + kLookAhead);
    if (changes_) finish(columns);
    return changes_ != nullptr;
  }

  // No more often than the row has columns, each time further to the right.
  void add(int32_t position) { changes_[count_++] = position; }
  void start() { count_ = 0; }
  void finish(int32_t columns) { std::fill_n(changes_.get() + count_, kLookAhead, columns); }

  size_t count() const { return count_; }
  const int32_t* changes() const { return changes_.get(); }

 private:
  static constexpr size_t kLookAhead = 4;

  PoolArray<int32_t> changes_;
  size_t count_ = 0;
};

}  // namespace rip
