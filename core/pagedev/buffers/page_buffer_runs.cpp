// What a page buffer does otherwise when its bands are run lines.
#include <algorithm>
#include <utility>

#include "core/pagedev/buffers/page_buffer.h"

namespace rip {

// Reads and writes the bands of a run-length page. write_run_line opens a band at its first line,
// adds lines to run_writer_ and closes the band when lines_of is reached, so a band's lines must
// come without those of another between them. The first failure stays in failure_ and answers
// later calls too. read_run_band loads the table through check_run_band, while expand_band needs
// the table and the expansion_ of present_as_raster to be there already.
int32_t PageBuffer::lines_of(int64_t band) const {
  const PageHeader& page = page_.header;
  const int64_t bands = (int64_t{page.image_height} + page.band_height - 1) / page.band_height;
  // The remainder lets band numbers run on through further images of the same height: 1000 lines
  // in bands of 256 make 4 bands, and bands 3 and 7 both have 1000 - 768 = 232 lines.
  return int32_t(
      std::min<int64_t>(page.band_height, page.image_height - band % bands * page.band_height));
}

DeviceError PageBuffer::check_run_band(int64_t band) {
  const PageHeader& page = page_.header;
  if (!described_ || !page.run_length || !is_sound_run_page(page) || band < 0 ||
      band >= page.max_band) {
    return DeviceError::ioerror;
  }
  return load_table();
}

bool PageBuffer::present_as_raster(RunPixels pixels) {
  if (!page_.header.run_length || page_.header.image_height == 0) return true;
  if (writes() || !is_sound_run_page(page_.header)) return false;
  expansion_ = std::make_unique<RunExpansion>(page_.header, pixels);
  return true;
}

DeviceError PageBuffer::expand_band(int64_t band, std::span<uint8_t> data) {
  run_reader_.start(file_, table_.bands[size_t(band)]);
  return expansion_->expand(run_reader_, lines_of(band), data);
}

DeviceError PageBuffer::read_run_band(int64_t band, RunBandReader& reader) {
  const DeviceError error = check_run_band(band);
  if (error == DeviceError::none) reader.start(file_, table_.bands[size_t(band)]);
  return error;
}

DeviceError PageBuffer::begin_run_band(int64_t band) {
  DeviceError error = check_run_band(band);
  if (error != DeviceError::none) return error;
  // Each pass leaves the place of the one before empty.
  constexpr int64_t kSlack = 1 << 20;
  if (has_gaps_ && end_ - bands_start() > 2 * table_.stored_bytes() + kSlack) error = compact();
  run_writer_.start(file_, end_, table_.bands[size_t(band)]);
  run_band_ = band;
  return error;
}

DeviceError PageBuffer::end_run_band() {
  StoredBand& band = table_.bands[size_t(std::exchange(run_band_, -1))];
  if (!run_writer_.unwritten().empty()) return store(band, run_writer_.unwritten(), false);
  // Asked before finish fills in the entry: bytes from an earlier pass become a gap, for which
  // begin_run_band may call compact.
  has_gaps_ |= band.bytes > 0;
  table_changed_ = true;
  const DeviceError error = run_writer_.finish(band);
  end_ = std::max(end_, band.position + band.bytes);
  return error;
}

DeviceError PageBuffer::write_run_line(int64_t band, const RunChain& line, bool complete) {
  if (!writes()) return DeviceError::invalidaccess;
  if (run_band_ >= 0 && run_band_ != band) return DeviceError::ioerror;
  if (failure_ == DeviceError::none && run_band_ < 0) failure_ = begin_run_band(band);
  if (failure_ == DeviceError::none) failure_ = run_writer_.add(line, complete);
  if (failure_ == DeviceError::none && run_writer_.lines() == lines_of(band)) {
    failure_ = end_run_band();
  }
  return failure_;
}

}  // namespace rip
