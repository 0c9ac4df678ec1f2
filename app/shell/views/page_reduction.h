// Writes a reduced copy beside each page of a view, a band at a time. One that is there and sound
// is used again.
#pragma once

#include "app/shell/rip_configuration.h"
#include "app/shell/views/page_set.h"
#include "core/pagedev/buffers/band_reduction.h"

namespace rip {

// 0 for a page that is too small.
int32_t ChooseReductionFactor(int32_t width, int32_t height, const RipConfiguration& configuration);
std::string ReducedFileName(const std::string& name);

class PageReduction {
 public:
  enum class State { going_on, done, failed };

  PageReduction(RoamPageSet& pages, int32_t factor) : pages_(pages), factor_(factor) {}
  ~PageReduction();  // a file that is not finished does not stay

  State step();

  // In bands of the pages.
  int64_t done() const { return int64_t(page_) * pages_.header().max_band + band_; }
  int64_t total() const { return int64_t(pages_.page_count()) * pages_.header().max_band; }

 private:
  bool begin_page();
  bool reduce_next_band();
  bool end_page();

  RoamPageSet& pages_;
  int32_t factor_;
  size_t page_ = 0;
  int32_t band_ = 0, reduced_band_ = 0;
  std::optional<PageBuffer> file_;
  std::optional<BandReducer> reducer_;
  std::vector<uint8_t> lines_;
};

}  // namespace rip
