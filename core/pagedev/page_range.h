// The pages that a job asks for with PageRange.
#pragma once

#include <cstdint>
#include <vector>

#include "core/interp/object.h"

namespace rip {

class PageRange {
 public:
  // From null or an array of page numbers and pairs [first last], in ascending order. The same
  // pages as before go on counting. False after an error.
  [[nodiscard]] bool parse(const ps_object* value);

  bool given() const { return given_; }
  bool selected() const;  // the page under way is wanted
  void next_page() { ++page_; }
  bool finished() const;  // no further page is

 private:
  struct Run {
    int32_t first;
    int32_t last;
    bool operator==(const Run&) const = default;
  };
  std::vector<Run> runs_;
  int32_t page_ = 1;
  bool given_ = false;
};

extern PageRange page_range;

}  // namespace rip
