// The files through which a screening device is given one screen, once it has been told of it by
// parameters: it is asked whether it wants the screen's chunks, and gets them if it does.
#pragma once

#include <span>

#include "core/devices/device.h"

namespace rip {

// A chunk is a header and a bitmap. The words of the header: its length in bytes, 0, the sequence
// value, the phase, the bitmap's width and height, the bytes of a row, those of all rows, zeros.
constexpr uint32_t kChunkHeaderWords = 12;
constexpr int32_t chunk_count(int32_t bits) {
  return bits == 8 ? 32 : 64;
}

class ScreenExchange {
 public:
  ScreenExchange(device_entry* device, int32_t index) : device_(device), index_(index) {}
  ~ScreenExchange();
  ScreenExchange(const ScreenExchange&) = delete;
  ScreenExchange& operator=(const ScreenExchange&) = delete;

  [[nodiscard]] bool open(bool& wants_chunks);
  [[nodiscard]] bool write(std::span<const uint8_t> bytes);
  [[nodiscard]] bool close();
  // After a false answer: limitcheck when the device has no room for a chunk.
  DeviceError error() const { return error_; }
  bool found_no_room() const { return no_room_; }

 private:
  bool open_file(const char* prefix, int32_t flags);
  bool failed();

  device_entry* device_;
  int32_t index_;
  int32_t handle_ = -1;
  bool no_room_ = false;
  DeviceError error_ = DeviceError::none;
};

}  // namespace rip
