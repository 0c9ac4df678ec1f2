// A page buffer as the page output controller uses it, through the device for page buffers.
#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "core/devices/device.h"
#include "core/pagedev/buffers/band_compression.h"
#include "core/pagedev/buffers/page_description.h"

namespace rip {

// Each operation answers false when the device refused; `error` says why.
class PageFile {
 public:
  PageFile() = default;
  ~PageFile() { abort(); }
  PageFile(const PageFile&) = delete;
  PageFile& operator=(const PageFile&) = delete;

  // `device` is one for page buffers.
  [[nodiscard]] bool open(device_entry* device, const std::string& name, int32_t flags);
  // The first description makes the header of a new file.
  [[nodiscard]] bool describe(const PageDescription& page, double compression_ratio);
  [[nodiscard]] bool read_description(PageDescription& page);

  [[nodiscard]] bool write(int32_t band, std::span<const uint8_t> data);
  // How bands may be coded beforehand, if at all.
  std::optional<BandCoding> coding();
  [[nodiscard]] bool write_coded(int32_t band, const CodedBand& coded);
  // A band that was never written reads as zeros.
  [[nodiscard]] bool read(int32_t band, std::span<uint8_t> data);
  // `got` is 0 for that, and less than a band for one that is left to a plug-in to decode.
  [[nodiscard]] bool read(int32_t band, std::span<uint8_t> data, size_t& got);
  [[nodiscard]] bool write_line(int32_t band, std::span<const uint8_t> lent_line, bool complete);
  double stored_size();  // of all bands; 0 when it can't be told

  [[nodiscard]] bool close();
  // Deletes a new file.
  void abort();
  // Closes and deletes a file that is open; nothing happens to others.
  void remove();

  bool is_open() const { return handle_ >= 0; }
  DeviceError error() const { return device_->type->last_error(device_); }
  device_entry* device() const { return device_; }
  const std::string& name() const { return name_; }

 private:
  bool control(int32_t code, void* argument);
  bool seek(int64_t band);

  device_entry* device_ = nullptr;
  int32_t handle_ = -1;
  std::string name_;
};

}  // namespace rip
