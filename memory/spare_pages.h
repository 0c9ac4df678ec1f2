// Freed pages soon go back to the system, and taking them anew costs more than most work that is
// done in them.
#pragma once

#include <cstddef>

namespace rip {

// While it lives, so many bytes of them stay: for work that builds and frees large records over and
// over. One at a time.
class SparePages {
 public:
  explicit SparePages(size_t bytes);
  ~SparePages();
  SparePages(const SparePages&) = delete;
  SparePages& operator=(const SparePages&) = delete;
};

}  // namespace rip
