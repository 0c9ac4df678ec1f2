// Pages that are stored smaller than they were painted: each pixel is the mean of a square of them.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "framework/plugin_records.h"

namespace rip {

// The same page in the size that it has afterwards. Its samples have 8 bits.
void reduce_page(PageHeader& page, int32_t factor);

// Takes the bands of a page of 1 or 8 bits in their order, whatever their height. Lines are summed
// downwards first, which is quick, and across only once for each reduced line.
class BandReducer {
 public:
  static constexpr int32_t kLargestFactor = 4096;  // the total of a square has 32 bits

  // Of the squares that reach beyond the page: the mean of what is inside, or with zeros outside.
  enum class Edges { averaged, filled };
  BandReducer(const PageHeader& page, int32_t factor, Edges edges);

  void add(std::span<const uint8_t> band);
  void add_zeros(size_t bytes);  // for a band of that size, and quicker
  void end_line();               // behind the page's last line

  // Those that are reduced and not taken yet.
  size_t lines() const { return channels_[0].lines.size() / to_bytes_; }
  void take(size_t count, std::vector<uint8_t>& band);

 private:
  struct Channel {
    // Of each byte of a line, since the last reduced line; of bits, so many for each cell.
    std::vector<uint32_t> sums;
    std::vector<uint8_t> lines;
  };

  void add_lines(const uint8_t* first, size_t lines, uint32_t* sums) const;
  void count_rows(size_t count);
  void put_line(const uint32_t* sums, uint8_t* to) const;

  size_t width_, samples_, factor_, from_bytes_, to_bytes_;
  bool has_bits_;
  size_t cell_;        // pixels of one bit that are counted together: no square divides them
  size_t used_bytes_;  // of a line
  Edges edges_;
  std::vector<Channel> channels_;
  size_t rows_ = 0;  // in the sums
  bool has_sums_ = false;
};

// One band of the page as it was described before, whose height is a multiple of the factor.
void reduce_band(const PageHeader& page, int32_t factor, std::span<const uint8_t> band,
                 std::vector<uint8_t>& reduced);

}  // namespace rip
