// A page buffer as the page output controller uses it.
#include "core/pagedev/output/page_file.h"

#include <utility>

#include "core/pagedev/buffers/page_buffer_device.h"

namespace rip {

// The device and name are kept before the open is tried, so error() and name() also serve after a
// refusal. The old handle is overwritten, so a file opened earlier has to be closed first.
bool PageFile::open(device_entry* device, const std::string& name, int32_t flags) {
  device_ = device;
  name_ = name;
  handle_ = device->type->open_file(device, name.c_str(), flags);
  return is_open();
}

bool PageFile::control(int32_t code, void* argument) {
  return device_->type->ioctl && device_->type->ioctl(device_, handle_, code, argument) >= 0;
}

bool PageFile::describe(const PageDescription& page, double compression_ratio) {
  return control(pgb_ioctl_set_description, const_cast<PageDescription*>(&page)) &&
         control(pgb_ioctl_set_compression, &compression_ratio);
}

bool PageFile::read_description(PageDescription& page) {
  const PageDescription* own = nullptr;
  // The device lends a pointer to its own description. It is copied, so the caller's copy doesn't
  // depend on the file staying open.
  if (!control(pgb_ioctl_get_description, &own) || !own) return false;
  page = *own;
  return true;
}

bool PageFile::seek(int64_t band) {
  // A seek counts as done only with a positive answer, whereas reads, writes and closes fail only
  // with a negative one.
  return device_->type->seek_file(device_, handle_, &band, Whence::start) > 0;
}

bool PageFile::write(int32_t band, std::span<const uint8_t> data) {
  auto size = static_cast<int32_t>(data.size());
  return seek(band) && device_->type->write_file(device_, handle_, data.data(), size) >= 0;
}

std::optional<BandCoding> PageFile::coding() {
  std::optional<BandCoding> coding;
  // Empty either when the device refuses the question or when it accepts it and leaves the answer
  // unset.
  return control(pgb_ioctl_get_coding, &coding) ? coding : std::nullopt;
}

bool PageFile::write_coded(int32_t band, const CodedBand& coded) {
  return seek(band) && control(pgb_ioctl_write_coded, const_cast<CodedBand*>(&coded));
}

bool PageFile::read(int32_t band, std::span<uint8_t> data) {
  size_t got = 0;
  return read(band, data, got);
}

bool PageFile::read(int32_t band, std::span<uint8_t> data, size_t& got) {
  auto size = static_cast<int32_t>(data.size());
  size = seek(band) ? device_->type->read_file(device_, handle_, data.data(), size) : -1;
  // After a failure this turns -1 into a huge number, so `got` means something only when the
  // answer is true.
  got = static_cast<size_t>(size);
  return size >= 0;
}

bool PageFile::write_line(int32_t band, std::span<const uint8_t> lent_line, bool complete) {
  // A write carries only bytes, so whether the line is complete has to be told just before it.
  return control(pgb_ioctl_line_complete, &complete) && write(band, lent_line);
}

double PageFile::stored_size() {
  double size = 0;
  return control(pgb_ioctl_stored_size, &size) ? size : 0;
}

bool PageFile::close() {
  // The handle is given up before the result is known. A failed close therefore still leaves the
  // object closed, and the destructor won't abort it.
  return device_->type->close_file(device_, std::exchange(handle_, -1)) >= 0;
}

void PageFile::abort() {
  if (is_open()) device_->type->abort_file(device_, std::exchange(handle_, -1));
}

void PageFile::remove() {
  if (!is_open()) return;
  // abort() clears the handle but not the name, which the deletion still needs.
  abort();
  device_->type->delete_file(device_, name_.c_str());
}

}  // namespace rip
