// Files of a device, for the program's own use: no PostScript error is raised.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "core/devices/device.h"
#include "platform/files.h"

namespace rip {

// An open file, read and written at positions.
class DeviceFile {
 public:
  DeviceFile() = default;
  ~DeviceFile() { static_cast<void>(close()); }
  DeviceFile(const DeviceFile&) = delete;
  DeviceFile& operator=(const DeviceFile&) = delete;

  [[nodiscard]] DeviceError open(device_entry* device, const std::string& name, int32_t flags);
  // A file that ends too early is an ioerror.
  [[nodiscard]] DeviceError read(int64_t position, std::span<uint8_t> data);
  [[nodiscard]] DeviceError write(int64_t position, std::span<const uint8_t> data);
  [[nodiscard]] DeviceError size(int64_t& bytes);
  // On the disk itself, if the device has one.
  [[nodiscard]] DeviceError sync();
  // Does not wait for that; for what lies before the end of the last write.
  void begin_sync();
  // The same file for other threads, which read it at positions; closed if it is none of the
  // system's.
  platform::File another_opening();
  [[nodiscard]] DeviceError close();

 private:
  DeviceError failure() const;
  DeviceError seek(int64_t position);

  device_entry* device_ = nullptr;
  int32_t handle_ = -1;
};

// Under another name first, so that it is never there in part. It takes the place of an older one.
[[nodiscard]] DeviceError write_whole_file(device_entry* device, const std::string& name,
                                           std::span<const uint8_t> bytes);
[[nodiscard]] DeviceError copy_device_file(device_entry* device, const std::string& name,
                                           device_entry* other, const std::string& copy);
[[nodiscard]] DeviceError replace_device_file(device_entry* device, const std::string& name,
                                              const std::string& replaced);
// Also those that the device's owner hides from jobs.
[[nodiscard]] DeviceError list_device_files(device_entry* device, const std::string& pattern,
                                            std::vector<std::string>& names);
// A text of the job's as one element of a path, which leads nowhere else and has no wild cards.
std::string escaped_path_element(std::string_view text);

}  // namespace rip
