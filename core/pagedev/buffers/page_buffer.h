// A page-buffer file: the header with the page's description, the table of its bands, and the
// bands, compressed where that makes them smaller.
//
// The file lies on another device. Until it is closed, the table of a new file says that nothing is
// there; so what was left behind by a crash is no page.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>

#include "core/devices/device.h"
#include "core/pagedev/buffers/band_compression.h"
#include "core/pagedev/buffers/band_table.h"
#include "core/pagedev/buffers/page_description.h"
#include "core/pagedev/buffers/run_expansion.h"

namespace rip {

class PageBuffer {
 public:
  // A new file gets its header with the first description.
  [[nodiscard]] DeviceError open(device_entry* device, const std::string& name, int32_t flags);
  // Without `sync` a power cut may undo what was changed.
  [[nodiscard]] DeviceError close(bool sync = true);
  // Drops what was changed; a file that was made by `open` is deleted.
  DeviceError abort();

  const std::string& name() const { return name_; }
  int32_t flags() const { return flags_; }
  int32_t version() const { return version_; }  // of the file; the description is always current
  const PageDescription& page() const { return page_; }
  [[nodiscard]] DeviceError set_page(const PageDescription& page);

  // The share of its size that a band may have when it is compressed; else it is stored as it is.
  void set_compression_ratio(double ratio) { ratio_ = ratio; }

  struct BandShape {
    int32_t lines;  // of all channels in the band
    size_t bytes;
  };
  // False for a band that the page does not have.
  bool band_shape(int64_t band, BandShape& shape) const;

  // `got` is 0 for a band that was never written, which reads as zeros.
  [[nodiscard]] DeviceError read_band(int64_t band, std::span<uint8_t> data, size_t& got);
  // For those who read the file themselves: whether bands leave as a raster that is made here,
  // where they lie, and the file once more. That is closed when it is none of the system's.
  bool is_decoded_raster() const;
  [[nodiscard]] bool stored_bands(std::span<const StoredBand>& bands);
  platform::File another_opening() { return file_.another_opening(); }
  [[nodiscard]] DeviceError write_band(int64_t band, std::span<const uint8_t> data);
  // The same in two steps, of which the first is left to the caller.
  std::optional<BandCoding> coding() const;
  [[nodiscard]] DeviceError write_coded(int64_t band, const CodedBand& coded);

  // Pages of run lines; in page_buffer_runs.cpp. The lines of a band come in their order.
  [[nodiscard]] DeviceError write_run_line(int64_t band, const RunChain& line, bool complete);
  [[nodiscard]] DeviceError read_run_band(int64_t band, RunBandReader& reader);
  // From now on such a page is described and read as a raster of 8 bits; others stay as they are.
  // For a file that is only read. False when its numbers are those of no page.
  [[nodiscard]] bool present_as_raster(RunPixels pixels = RunPixels::side_by_side);
  // From now on bands are decoded also where a plug-in was to do that, and damage raises no alert.
  void decode_quietly() { decodes_quietly_ = true; }
  device_entry* files() const { return device_; }

  [[nodiscard]] DeviceError stored_bytes(int64_t& bytes);

 private:
  bool creates() const { return flags_ & (kOpenCreate | kOpenTruncate); }
  bool writes() const { return flags_ & (kOpenWrite | kOpenBoth); }
  int64_t bands_start() const;
  DeviceError read_header();
  DeviceError create_header();
  DeviceError write_front();
  DeviceError grow_header(int64_t area);
  DeviceError load_table();
  bool table_is_sound(int64_t file_size) const;
  DeviceError begin_write(int64_t band, BandShape& shape);
  DeviceError store(StoredBand& band, std::span<const uint8_t> data, bool compressed);
  DeviceError move_band(StoredBand& band, int64_t position);
  DeviceError compact();
  double compression_ratio() const;
  std::span<const uint8_t> compress(std::span<const uint8_t> band);
  int64_t largest_size() const;
  bool has_runs() const { return page_.header.run_length || expansion_; }
  int32_t lines_of(int64_t band) const;
  DeviceError check_run_band(int64_t band);
  DeviceError begin_run_band(int64_t band);
  DeviceError end_run_band();
  DeviceError expand_band(int64_t band, std::span<uint8_t> data);

  device_entry* device_ = nullptr;
  std::string name_;
  int32_t flags_ = 0;
  DeviceFile file_;
  PageDescription page_;
  int32_t version_ = PageHeader::kVersion;
  bool described_ = false;  // the header is there
  bool header_changed_ = false;
  int64_t header_area_ = 0;  // the band table begins behind it
  BandTable table_;
  bool table_loaded_ = false;
  bool table_changed_ = false;
  bool has_gaps_ = false;                    // perhaps, between the bands
  int64_t end_ = 0;                          // of the data
  DeviceError failure_ = DeviceError::none;  // to write a band; the file is not finished then
  double ratio_ = -1;
  bool decodes_quietly_ = false;
  std::vector<uint8_t> scratch_;  // a compressed band

  RunBandWriter run_writer_;
  int64_t run_band_ = -1;  // that is being written
  RunBandReader run_reader_;
  std::unique_ptr<RunExpansion> expansion_;
};

}  // namespace rip
