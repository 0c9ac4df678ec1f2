// Where the bands of a page buffer lie in its file.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace rip {

// A band that was never written has no bytes; it is paper.
struct StoredBand {
  int64_t position = 0;
  uint32_t bytes = 0;
  bool compressed = false;
};

struct BandTable {
  std::vector<StoredBand> bands;

  // On the disk: the sizes, whose lowest bit tells what is compressed, then the positions.
  static constexpr size_t kBytesOnDisk = 12;  // for each band
  void append_to(std::vector<uint8_t>& data) const;
  void read(std::span<const uint8_t> data);

  int64_t stored_bytes() const;
  // The bands that have bytes, from the front of the file to its end.
  std::vector<StoredBand*> in_order();
  // The smallest gap between `start` and `end` that takes so many bytes, or `end`.
  int64_t find_space(int64_t start, int64_t end, uint32_t bytes);
};

}  // namespace rip
