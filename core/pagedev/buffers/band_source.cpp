// All that is needed of the page buffer is copied, since that belongs to the interpreter's thread.
#include "core/pagedev/buffers/band_source.h"

#include <algorithm>

namespace rip {

// Copies the list of bands, the unpacked size of each and a second opening of the file, so that
// read() needs nothing more of the page buffer. The opening comes last: each early return leaves
// file_ closed, which is what is_open() reports. read() changes no member and keeps its working
// memory for each thread, so threads can share one source.
BandSource::BandSource(PageBuffer& file) {
  const PageHeader& page = file.page().header;
  std::span<const StoredBand> stored;
  if (!file.is_decoded_raster() || !file.stored_bands(stored)) return;
  for (const StoredBand& band : stored) {
    PageBuffer::BandShape shape;
    if (!file.band_shape(std::ssize(bands_), shape)) return;
    bands_.push_back({band, shape.bytes});
    band_bytes_ = std::max(band_bytes_, shape.bytes);
  }
  band_bytes_ = std::max(band_bytes_, size_t(std::max(page.bytes_in_band, 0)));
  row_bytes_ = size_t(page.bytes_in_line);
  file_ = file.another_opening();
}

bool BandSource::read(int64_t number, std::span<uint8_t> data) const {
  if (number < 0 || number >= std::ssize(bands_)) return false;
  const auto& [stored, bytes] = bands_[size_t(number)];
  if (data.size() < bytes) return false;
  data = data.first(bytes);
  if (stored.bytes == 0) return std::ranges::fill(data, uint8_t{0}), true;
  const auto fetch = [&](std::span<uint8_t> to) {
    size_t got = 0;
    return read_at(file_, stored.position, to.data(), to.size(), got) == platform::Error::none &&
           got == to.size();
  };
  if (!stored.compressed) return stored.bytes == bytes && fetch(data);
  static thread_local std::vector<uint8_t> coded;
  // Grows but never shrinks, so a thread allocates only for a band larger than those before;
  // `room` is then cut to this band's bytes.
  coded.resize(std::max<size_t>(coded.size(), stored.bytes));
  const std::span<uint8_t> room(coded.data(), stored.bytes);
  return fetch(room) && decompress_quietly(room, row_bytes_, data);
}

}  // namespace rip
