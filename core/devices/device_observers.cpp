// Devices that are told all that is written to another one.
#include "core/devices/device_observers.h"

#include <utility>

namespace rip {

// Repeats on other devices what is done to the files of an observed one. Each observer keeps a
// table that turns a handle of the observed device into its own, or -1 where it has no file open.
// Opening fills a slot, writing and seeking go through it and closing empties it, so an observer
// hears of a file only after a successful open. The two lists here are separate, each with its own
// guard against re-entry.
DeviceObservers monitor_observers;
DeviceObservers progress_observers;

ParamResult DeviceObservers::add(const device_entry* observed, const device_param& param) {
  if (param.value_type != ParamType::string) return ParamResult::wrong_type;
  device_entry* device = device_find(param.text());
  if (!device || !device->type || device->type == observed->type) return ParamResult::out_of_range;
  for (const Observer& known : observers_) {
    if (known.device == device) return ParamResult::accepted;
  }
  Observer observer{device, {}};
  // An observer added while files are already open has no handles for them, so their writes pass
  // it by.
  observer.handles.fill(-1);
  observers_.push_back(observer);
  return ParamResult::accepted;
}

template <typename Function>
void DeviceObservers::tell(Function&& function) {
  // A nested call finds true and returns at once; only the outermost one resets the flag.
  if (std::exchange(telling_, true)) return;
  for (Observer& observer : observers_) function(observer);
  telling_ = false;
}

void DeviceObservers::open(int32_t handle, const char* name, int32_t flags) {
  tell([&](Observer& observer) {
    int32_t& theirs = observer.handles[static_cast<size_t>(handle)];
    if (theirs < 0) theirs = observer.device->type->open_file(observer.device, name, flags);
  });
}

void DeviceObservers::write(int32_t handle, const uint8_t* buffer, int32_t size) {
  tell([&](Observer& observer) {
    int32_t& theirs = observer.handles[static_cast<size_t>(handle)];
    device_type* type = observer.device->type;
    // A short write counts as a failure: 100 bytes taken of 512 close the file and empty the slot.
    if (theirs < 0 || type->write_file(observer.device, theirs, buffer, size) == size) return;
    type->close_file(observer.device, std::exchange(theirs, -1));
  });
}

void DeviceObservers::seek(int32_t handle, int64_t position, Whence whence) {
  tell([&](Observer& observer) {
    int32_t theirs = observer.handles[static_cast<size_t>(handle)];
    // seek_file overwrites the position it is given, so each observer gets a fresh copy of the
    // offset.
    int64_t target = position;
    if (theirs >= 0) observer.device->type->seek_file(observer.device, theirs, &target, whence);
  });
}

void DeviceObservers::close(int32_t handle, bool abort) {
  tell([&](Observer& observer) {
    int32_t theirs = std::exchange(observer.handles[static_cast<size_t>(handle)], -1);
    if (theirs < 0) return;
    device_type* type = observer.device->type;
    (abort ? type->abort_file : type->close_file)(observer.device, theirs);
  });
}

void DeviceObservers::forget(const device_entry* device) {
  std::erase_if(observers_, [&](const Observer& observer) { return observer.device == device; });
}

}  // namespace rip
