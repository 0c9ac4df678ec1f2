// Telling the operator how far the files of a job have been read.
#include "core/devices/files/file_progress.h"

#include <string>

#include "core/devices/device.h"
#include "core/devices/files/file_record.h"

namespace rip {

// Keeps a small stack of the files being read, outermost first, and shows them as activities of
// the progress device. A read from a file other than the latest comes to progress_note_other_file,
// which goes down through filters to the file at the bottom and tracks it if it is new;
// progress_update then reports on the innermost file that has an activity. The pointer kept here
// lets repeated reads skip all this, so it is cleared at a close, after which the same record may
// stand for another file.
const file_record* progress_latest_file;

device_entry* progress_device() {
  device_entry* device = device_find("progress");
  return device && device->type && device->mounted() ? device : nullptr;
}

namespace {

constexpr int kDeepest = 3;

struct TrackedFile {
  file_record* file;
  int32_t handle;  // of its activity, or -1
};
TrackedFile tracked[kDeepest];  // the outermost first
int depth = 0;

void close_activity(TrackedFile& top) {
  device_entry* device = top.handle >= 0 ? progress_device() : nullptr;
  if (device) device->type->close_file(device, top.handle);
  top.handle = -1;
}

// Those that it has run are done with.
bool is_tracked(const file_record* file) {
  for (int i = 0; i < depth; ++i) {
    if (tracked[i].file != file) continue;
    while (depth > i + 1) close_activity(tracked[--depth]);
    return true;
  }
  return false;
}

// A file that the device has no interest in takes part without an activity.
bool track(file_record* file, device_entry* device) {
  // With three files on the stack already, the innermost gives way to the new one.
  if (depth == kDeepest) close_activity(tracked[--depth]);
  std::string name = "%" + std::string(file->device->name) + "%" + std::string(file->text());
  int32_t handle = device->type->open_file(device, name.c_str(), kOpenWrite | kOpenCreate);
  tracked[depth++] = {file, handle};
  if (handle < 0) {
    DeviceError error = device->type->last_error(device);
    return error == DeviceError::undefinedfilename || raise_device_error(error);
  }
  int64_t total = 0;
  // seek_file serves to pass on numbers here: the total goes with Whence::end, and progress_update
  // sends the bytes left with current and those done with start.
  if (file->device->type->bytes_file(file->device, file->handle, &total, Bytes::total)) {
    device->type->seek_file(device, handle, &total, Whence::end);
  }
  return true;
}

}  // namespace

bool progress_note_other_file(file_record* file) {
  progress_latest_file = file;
  // What filters read comes from the file at the bottom.
  while (file->is_filter()) {
    file_record* below = file->underlying;
    if (!below || !below->open() || below->generation != file->underlying_generation) return true;
    file = below;
  }
  bool on_device = (file->flags & kFileReal) && file->buffer && file->device;
  if (!on_device || is_tracked(file)) return true;
  device_entry* device = progress_device();
  return !device || track(file, device);
}

void progress_note_file_close(const file_record* file) {
  progress_latest_file = nullptr;
  if (!is_tracked(file)) return;
  progress_update();
  // is_tracked has closed what lay above this file, so it is now the top entry and the one to
  // drop.
  close_activity(tracked[--depth]);
}

void progress_update() {
  int top = depth - 1;
  while (top >= 0 && tracked[top].handle < 0) --top;
  device_entry* device = top >= 0 ? progress_device() : nullptr;
  if (!device) return;
  file_record* file = tracked[top].file;
  int64_t left = 0, done = 0;
  if (file->methods->bytes_available(file, &left)) {
    device->type->seek_file(device, tracked[top].handle, &left, Whence::current);
  }
  if (file->methods->position(file, &done)) {
    device->type->seek_file(device, tracked[top].handle, &done, Whence::start);
  }
}

}  // namespace rip
