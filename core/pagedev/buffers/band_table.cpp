// Where the bands of a page buffer lie in its file.
#include "core/pagedev/buffers/band_table.h"

#include <algorithm>

namespace rip {

namespace {

// Turns the table of bands into bytes and back, and finds room in the file for a band. Words go
// lowest byte first, whatever the machine, and word_at() reads them alike. append_to() and read()
// have to agree on one layout, and find_space() walks the gaps between the bands that in_order()
// has sorted.
void put_word(std::vector<uint8_t>& data, uint32_t word) {
  for (int shift = 0; shift < 32; shift += 8) data.push_back(static_cast<uint8_t>(word >> shift));
}

uint32_t word_at(std::span<const uint8_t> data, size_t index) {
  uint32_t word = 0;
  for (size_t i = 0; i < 4; ++i) word |= uint32_t{data[4 * index + i]} << 8 * i;
  return word;
}

}  // namespace

void BandTable::append_to(std::vector<uint8_t>& data) const {
  // The flag takes the lowest bit of the size, so sizes have to be even: 4096 bytes, compressed,
  // become 4097.
  for (const StoredBand& band : bands) put_word(data, band.bytes | band.compressed);
  for (const StoredBand& band : bands) {
    put_word(data, static_cast<uint32_t>(band.position));
    put_word(data, static_cast<uint32_t>(band.position >> 32));
  }
}

void BandTable::read(std::span<const uint8_t> data) {
  size_t count = data.size() / kBytesOnDisk;
  bands.assign(count, {});
  for (size_t i = 0; i < count; ++i) {
    uint32_t size = word_at(data, i);
    bands[i].bytes = size & ~1u;
    bands[i].compressed = size & 1;
    // With 3 bands the words 0 to 2 are sizes, and band 1 has its position in words 5 and 6.
    uint64_t low = word_at(data, count + 2 * i), high = word_at(data, count + 2 * i + 1);
    bands[i].position = static_cast<int64_t>(high << 32 | low);
  }
}

int64_t BandTable::stored_bytes() const {
  int64_t sum = 0;
  for (const StoredBand& band : bands) sum += band.bytes;
  return sum;
}

std::vector<StoredBand*> BandTable::in_order() {
  std::vector<StoredBand*> stored;
  for (StoredBand& band : bands) {
    if (band.bytes) stored.push_back(&band);
  }
  std::sort(stored.begin(), stored.end(),
            [](const StoredBand* a, const StoredBand* b) { return a->position < b->position; });
  return stored;
}

int64_t BandTable::find_space(int64_t start, int64_t end, uint32_t bytes) {
  // For 50 bytes from 100 on, with bands at 100 to 200 and 260 to 300, the gap of 60 at 200 is the
  // answer.
  int64_t best = end, smallest = INT64_MAX;
  for (const StoredBand* band : in_order()) {
    int64_t gap = band->position - start;
    if (gap >= bytes && gap < smallest) {
      smallest = gap;
      best = start;
    }
    start = std::max(start, band->position + band->bytes);
  }
  return best;
}

}  // namespace rip
