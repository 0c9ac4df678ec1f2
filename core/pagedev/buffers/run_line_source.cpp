// Stored blocks back into a pool.
#include "core/pagedev/buffers/run_line_source.h"

#include <algorithm>

namespace rip {

// Copies a stored line into the caller's pool and links its blocks there by byte offset. read
// starts the reader when the band changes; read_blocks then takes blocks until the line ends or
// the room is used up. A long line takes several reads, with last_place_ joining them, so the pool
// must keep its earlier blocks. A band without data yields lines of one block that holds only an
// end mark.
DeviceError RunLineSource::read_blocks(size_t place, band_descriptor& to) {
  uint32_t no_runs[] = {8 << 16 | kRunHeader, kRunEnd};
  to.outcome = band_descriptor::kLineGoesOn;
  for (; to.room >= int32_t{kRunBlockWords}; place += kRunBlockWords) {
    if (place < 1 || place > to.pool.size() || place + kRunBlockWords > to.pool.size() ||
        last_place_ >= to.pool.size()) {
      return DeviceError::ioerror;
    }
    uint32_t link = 0;
    std::span<uint32_t> record = no_runs;
    if (!empty_) {
      const DeviceError error = reader_.next_block(link, record);
      if (error != DeviceError::none) return error;
    }
    // Only now is the next block's place known: word 33 becomes link 132.
    if (last_place_) to.pool[last_place_] = uint32_t(place * 4);
    last_place_ = link ? place : 0;
    to.pool[place] = 0;
    std::ranges::copy(record, &to.pool[place + 1]);
    to.pool[place + 1] |= kRunUnreadBits;
    to.room -= int32_t{kRunBlockWords};
    if (link) continue;
    to.outcome = band_descriptor::kLineComplete;
    break;
  }
  return DeviceError::none;
}

DeviceError RunLineSource::read(PageBuffer& file, int64_t band, size_t place, band_descriptor& to) {
  DeviceError error = DeviceError::none;
  if (band != band_ && (error = file.read_run_band(band, reader_)) == DeviceError::none) {
    // Noted only after success, so a failed start is tried again.
    band_ = band;
    empty_ = reader_.at_end();
    last_place_ = 0;
  }
  if (error == DeviceError::none) error = read_blocks(place, to);
  if (error != DeviceError::none) to.outcome = band_descriptor::kFailed;
  return error;
}

}  // namespace rip
