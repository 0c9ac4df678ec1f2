// The parameters that both CCITTFax filters share.
#pragma once

#include <cstdint>
#include <vector>

#include "core/interp/errors.h"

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
struct CcittRow {
  static constexpr int kLookAhead = 4;

  std::vector<int32_t> changes;

  void start() { changes.clear(); }
  void finish(int32_t columns) { changes.insert(changes.end(), kLookAhead, columns); }
};

}  // namespace rip
