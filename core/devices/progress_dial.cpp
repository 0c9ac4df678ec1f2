// One activity that the operator sees on the progress device.
#include "core/devices/progress_dial.h"

#include <utility>

#include "core/devices/device.h"
#include "core/devices/files/file_progress.h"

namespace rip {
namespace {

void report(int32_t handle, int64_t amount, Whence which) {
  device_entry* device = handle >= 0 ? progress_device() : nullptr;
  if (device) device->type->seek_file(device, handle, &amount, which);
}

}  // namespace

void ProgressDial::open(const char* activity, int64_t total) {
  close();
  device_entry* device = progress_device();
  if (!device) return;
  handle_ = device->type->open_file(device, activity, kOpenWrite | kOpenCreate);
  report(handle_, total, Whence::end);
}

void ProgressDial::show(int64_t done) {
  report(handle_, done, Whence::start);
}

void ProgressDial::show_waiting(int64_t amount) {
  report(handle_, amount, Whence::current);
}

void ProgressDial::close() {
  int32_t handle = std::exchange(handle_, -1);
  device_entry* device = handle >= 0 ? progress_device() : nullptr;
  if (device) device->type->close_file(device, handle);
}

}  // namespace rip
