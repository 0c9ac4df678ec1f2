// Files through the methods of their device.
#include "core/pagedev/buffers/device_file.h"

#include <algorithm>
#include <cctype>

#include "core/devices/os_device.h"
#include "framework/format.h"

namespace rip {

// Why the last call failed; a device that can't say is no less broken.
DeviceError DeviceFile::failure() const {
  DeviceError error = device_->type->last_error(device_);
  return error == DeviceError::none ? DeviceError::ioerror : error;
}

// The handle is overwritten, so a file that is still open has to be closed first.
DeviceError DeviceFile::open(device_entry* device, const std::string& name, int32_t flags) {
  device_ = device;
  handle_ = device->type->open_file(device, name.c_str(), flags);
  return handle_ < 0 ? failure() : DeviceError::none;
}

DeviceError DeviceFile::seek(int64_t position) {
  bool done = device_->type->seek_file(device_, handle_, &position, Whence::start) > 0;
  return done ? DeviceError::none : failure();
}

DeviceError DeviceFile::read(int64_t position, std::span<uint8_t> data) {
  DeviceError error = seek(position);
  while (error == DeviceError::none && !data.empty()) {
    // The device counts in 32 bits, so larger spans go in several calls. A call may also move less
    // than it was asked for; the loop goes on behind what it did.
    auto size = static_cast<int32_t>(std::min<size_t>(data.size(), INT32_MAX));
    int32_t got = device_->type->read_file(device_, handle_, data.data(), size);
    if (got < 0) return failure();
    if (got == 0) return DeviceError::ioerror;
    data = data.subspan(static_cast<size_t>(got));
  }
  return error;
}

DeviceError DeviceFile::write(int64_t position, std::span<const uint8_t> data) {
  DeviceError error = seek(position);
  while (error == DeviceError::none && !data.empty()) {
    auto size = static_cast<int32_t>(std::min<size_t>(data.size(), INT32_MAX));
    int32_t put = device_->type->write_file(device_, handle_, data.data(), size);
    if (put < 0) return failure();
    // Without this, a device that takes nothing and reports no error would keep the loop running
    // for ever.
    if (put == 0) return DeviceError::ioerror;
    data = data.subspan(static_cast<size_t>(put));
  }
  return error;
}

DeviceError DeviceFile::size(int64_t& bytes) {
  bool done = device_->type->bytes_file(device_, handle_, &bytes, Bytes::total) > 0;
  return done ? DeviceError::none : failure();
}

DeviceError DeviceFile::sync() {
  // A device without ioctl has nothing to sync, which counts as success.
  bool done =
      !device_->type->ioctl || device_->type->ioctl(device_, handle_, kControlSync, nullptr) >= 0;
  return done ? DeviceError::none : failure();
}

void DeviceFile::begin_sync() {
  os_begin_sync(device_, handle_);
}

platform::File DeviceFile::another_opening() {
  return os_another_opening(device_, handle_);
}

// May be called again: the handle is cleared even when closing fails, so the destructor doesn't
// close it twice. The destructor drops the result, so whoever needs to know whether closing worked
// has to call this first.
DeviceError DeviceFile::close() {
  if (handle_ < 0) return DeviceError::none;
  bool done = device_->type->close_file(device_, handle_) >= 0;
  handle_ = -1;
  return done ? DeviceError::none : failure();
}

// ---------------------------------------------------------------- whole files

namespace {

constexpr int32_t kNewFile = kOpenWrite | kOpenCreate | kOpenTruncate;

}  // namespace

DeviceError replace_device_file(device_entry* device, const std::string& name,
                                const std::string& replaced) {
  const device_type& type = *device->type;
  if (type.rename_file(device, name.c_str(), replaced.c_str()) >= 0) return DeviceError::none;
  // The first attempt may have failed because the device doesn't rename onto a file that exists,
  // so that one is removed. Whether this worked is not asked, since the second rename tells.
  type.delete_file(device, replaced.c_str());
  const bool renamed = type.rename_file(device, name.c_str(), replaced.c_str()) >= 0;
  return renamed ? DeviceError::none : type.last_error(device);
}

DeviceError write_whole_file(device_entry* device, const std::string& name,
                             std::span<const uint8_t> bytes) {
  // The data is written, synced and closed under this name before it gets the real one. If sync
  // came after the rename, a crash could leave the real name on a file whose data never reached
  // the disk.
  const std::string unfinished = name + "~";
  DeviceFile file;
  DeviceError error = file.open(device, unfinished, kNewFile);
  if (error == DeviceError::none) error = file.write(0, bytes);
  if (error == DeviceError::none) error = file.sync();
  // Closed in any case, but an earlier error is the one that is reported.
  if (const DeviceError closed = file.close(); error == DeviceError::none) error = closed;
  if (error == DeviceError::none) error = replace_device_file(device, unfinished, name);
  if (error != DeviceError::none) device->type->delete_file(device, unfinished.c_str());
  return error;
}

DeviceError copy_device_file(device_entry* device, const std::string& name, device_entry* other,
                             const std::string& copy) {
  DeviceFile from, to;
  int64_t size = 0;
  DeviceError error = from.open(device, name, kOpenRead);
  if (error == DeviceError::none) error = from.size(size);
  if (error == DeviceError::none) error = to.open(other, copy, kNewFile);
  std::vector<uint8_t> piece;
  // Steps by the piece just copied. A file of 600000 bytes goes as 262144, 262144 and 75712.
  for (int64_t at = 0; at < size && error == DeviceError::none; at += std::ssize(piece)) {
    piece.resize(size_t(std::min<int64_t>(size - at, 1 << 18)));
    if ((error = from.read(at, piece)) == DeviceError::none) error = to.write(at, piece);
  }
  if (const DeviceError closed = to.close(); error == DeviceError::none) error = closed;
  if (error != DeviceError::none) other->type->delete_file(other, copy.c_str());
  return error;
}

DeviceError list_device_files(device_entry* device, const std::string& pattern,
                              std::vector<std::string>& names) {
  const device_type& type = *device->type;
  const UnfilteredListing all;
  void* list = type.start_file_list(device, pattern.c_str());
  if (!list) return type.last_error(device);
  const char* name = nullptr;
  int32_t length = 0, result;
  // 1 stands for one more name and 0 for the end; anything else is an error, and the names found
  // until then stay in `names`. The list is ended either way.
  while ((result = type.next_file_list(device, list, pattern.c_str(), &name, &length)) == 1) {
    names.emplace_back(name, size_t(length));
  }
  type.end_file_list(device, list);
  return result == 0 ? DeviceError::none : DeviceError::ioerror;
}

// Letters, digits, hyphens and underscores stay, and so does a point that neither comes first nor
// follows another. The rest becomes = and two hex digits, so "a/b*.." turns into "a=2Fb=2A.=2E"
// and ".." can't climb to the parent directory. The equals sign is escaped too, which keeps
// different texts apart.
std::string escaped_path_element(std::string_view text) {
  constexpr size_t kLongest = 64;
  std::string element;
  // Counts characters of the text, each of which may become three. Texts that differ only behind
  // the 64th give the same element.
  for (size_t i = 0; i < std::min(text.size(), kLongest); ++i) {
    const auto c = static_cast<unsigned char>(text[i]);
    const bool inner_point = c == '.' && i > 0 && text[i - 1] != '.';
    const bool plain = (c < 128 && std::isalnum(c)) || c == '-' || c == '_' || inner_point;
    element += plain ? std::string(1, char(c)) : FwFormat(FormatMode::plain, "=%02X", int{c});
  }
  // An empty element would vanish from the path; a lone = can't come from any other text, as an
  // escape has digits behind it.
  return element.empty() ? "=" : element;
}

}  // namespace rip
