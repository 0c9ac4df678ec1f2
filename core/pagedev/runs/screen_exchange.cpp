// Asking, reading the answer, and downloading.
#include "core/pagedev/runs/screen_exchange.h"

#include <utility>

#include "framework/format.h"

namespace rip {

ScreenExchange::~ScreenExchange() {
  if (handle_ >= 0) device_->type->abort_file(device_, handle_);
}

bool ScreenExchange::failed() {
  error_ = device_->type->last_error(device_);
  return false;
}

bool ScreenExchange::open_file(const char* prefix, int32_t flags) {
  const std::string name = FwFormat(FormatMode::plain, "%10s%06x", prefix, index_);
  handle_ = device_->type->open_file(device_, name.c_str(), flags);
  return handle_ >= 0 || failed();
}

bool ScreenExchange::open(bool& wants_chunks) {
  int32_t word = -1;
  auto* bytes = reinterpret_cast<uint8_t*>(&word);
  if (!open_file("setup-ask.", kOpenWrite) || !write({bytes, sizeof word}) || !close() ||
      !open_file("setup-res.", kOpenRead)) {
    return false;
  }
  if (device_->type->read_file(device_, handle_, bytes, sizeof word) < 0) return failed();
  wants_chunks = word != 0;
  return close() && open_file("setup-dld.", kOpenWrite);
}

bool ScreenExchange::write(std::span<const uint8_t> bytes) {
  const auto size = static_cast<int32_t>(bytes.size());
  const int32_t taken = device_->type->write_file(device_, handle_, bytes.data(), size);
  if (taken < 0) return failed();
  no_room_ = taken != size;
  if (no_room_) error_ = DeviceError::limitcheck;
  return !no_room_;
}

bool ScreenExchange::close() {
  return device_->type->close_file(device_, std::exchange(handle_, -1)) >= 0 || failed();
}

}  // namespace rip
