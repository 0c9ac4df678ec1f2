// The bands of a finished page buffer, for threads to read and decompress side by side.
#pragma once

#include "core/pagedev/buffers/page_buffer.h"
#include "platform/files.h"

namespace rip {

class BandSource {
 public:
  // The page buffer is no longer needed.
  explicit BandSource(PageBuffer& file);

  // False for a page of run lines, for one that is to be decompressed by its device, and where no
  // file of the system lies behind it.
  bool is_open() const { return file_.is_open(); }
  size_t count() const { return bands_.size(); }
  // What a device may count on, in each band.
  size_t band_bytes() const { return band_bytes_; }
  // From any thread, and without an alert. False when the band is damaged.
  bool read(int64_t band, std::span<uint8_t> data) const;

 private:
  struct Band {
    StoredBand stored;
    size_t bytes;
  };

  platform::File file_;
  size_t row_bytes_ = 0, band_bytes_ = 0;
  std::vector<Band> bands_;
};

}  // namespace rip
