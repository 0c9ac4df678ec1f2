// Finding the range of a code among the tens of thousands that a CMap may have.
#pragma once

#include "core/fonts/composite/cmap.h"

namespace rip {

// An array that begins with two strings of one length: the lowest and the highest value of each
// byte of a code. False when the object is something else.
struct cmap_range {
  [[nodiscard]] bool read(const ps_object& range, size_t elements);
  // How many bytes at the front of the text lie in it.
  size_t matching(ByteSpan text) const;
  bool has(const cmap_code& code) const {
    return length == code.length && matching({code.bytes, code.length}) == length;
  }

  const uint8_t* low;
  const uint8_t* high;
  size_t length;
  const ps_object* target;
};

struct cmap_match {
  const ps_object* block = nullptr;  // its three elements; null when no range has the code
  cmap_range range;
};
// False after raising the error.
[[nodiscard]] bool cmap_find_range(const ps_object& mappings, const cmap_code& code,
                                   cmap_match& match);

bool cmap_indexes_purge(size_t kept);
void cmap_indexes_init();

}  // namespace rip
