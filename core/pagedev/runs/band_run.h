// A page on its way through the accelerator: its three band files, from their opening to their
// close. Nothing here waits; what the board can't do yet is to be asked again.
#pragma once

#include <span>
#include <vector>

#include "core/devices/device.h"

namespace rip {

struct BandRunShape {
  int32_t width, height, band_lines;
  int32_t planes;  // of a band
  int32_t bits;    // of the levels that go in
  int32_t depth;   // of the pixels that come out
  int32_t slots;   // for bands that wait for their device
  bool has_earlier_bitmaps = false;

  int32_t line_bytes() const { return (width * depth + 31) / 32 * 4; }
  int32_t bands_in_frame() const { return (height + band_lines - 1) / band_lines; }
  int32_t lines_of(int32_t band) const;
  size_t bytes_of(int32_t band) const { return size_t(line_bytes()) * lines_of(band) * planes; }
};

// Bands are numbered from 0 and go in one after the other.
class BandRun {
 public:
  enum class Step { done, later, failed };

  BandRun() = default;
  ~BandRun() { abort(); }
  BandRun(const BandRun&) = delete;
  BandRun& operator=(const BandRun&) = delete;

  [[nodiscard]] bool open(const BandRunShape& shape);
  // `earlier` is what its runs are screened over, or empty.
  Step begin_band(int32_t band, std::span<const uint8_t> earlier = {});
  // The bytes of a LentRunLine, or for a board that wants rasters a line of one plane.
  Step write_line(std::span<const uint8_t> line, bool complete = true);
  Step write_raster_line(std::span<const uint8_t> line, bool holds_light);
  [[nodiscard]] bool end_band();
  // Those that have ended and are still to be read begin with this one.
  int32_t next_to_read() const { return read_; }
  int32_t bands_ended() const { return ended_; }
  Step read_band(std::span<uint8_t> data);
  [[nodiscard]] bool close();
  void abort();

  DeviceError error() const { return error_; }

 private:
  enum File { kRuns, kBitmapsIn, kBitmapsOut, kFiles };

  device_entry* device();
  bool fail();
  bool set_shape(const BandRunShape& shape);
  Step seek(File file, int32_t band);
  Step write(File file, std::span<const uint8_t> data);

  int32_t handles_[kFiles] = {-1, -1, -1};
  int32_t ended_ = 0, read_ = 0;
  bool earlier_written_ = false;
  bool lines_complete_ = true;
  std::vector<uint8_t> inverted_;
  DeviceError error_ = DeviceError::none;
};

}  // namespace rip
