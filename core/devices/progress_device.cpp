// The progress device: how PostScript and the program tell the operator what they are doing.
//
// A file on it is an activity ("Output") or a job file that is being read, up to three within each
// other; what is written to it shows in the activity's dial. Its periodic call also runs the clock
// that ends a job which takes too long.
#include <algorithm>
#include <string_view>

#include "core/devices/builtin_devices.h"
#include "core/devices/device_observers.h"
#include "core/devices/device_stubs.h"
#include "core/devices/progress_dials.h"
#include "core/devices/progress_interval.h"
#include "core/host_services.h"
#include "core/interp/job_timer.h"

namespace rip {

ProgressDials progress_dials;

namespace {

using Progress = DeviceStubs<struct ProgressDevice>;

struct Activity {
  std::string_view name;
  int32_t kind;
  int32_t sub_kind;
};
constexpr Activity kActivities[] = {
    {"HalftoneCaching", 1, 0},
    {"Trapping transfer", 2, 0},
    {"Trap generation", 2, 0},
    {"Output", 4, 0},
    {"Recombining Separations", 3, 0},
    {"Throughput", 5, 0},
    {"Paint To Disk", 6, 0},
    {"Reduced Roam", 7, 3},
    {"Reduced Preview", 7, 4},
    {"Publishing", 8, 0},
    {"CRD Generation", 9, 0},
    {"HalftoneInfo", 10, 0},
    {"JobLog", 11, 0},
};
constexpr int32_t kJobFile = 0;
constexpr int32_t kHalftoneInfo = 10;  // this kind and the one above it are text for the monitor
constexpr int32_t kKinds = 12;
constexpr int32_t kDeepestJobFile = 3;

// Files that every job reads: what they hold is no progress.
constexpr std::string_view kSetUpFolders[] = {
    "Config/", "encodings/", "charstrings/", "procsets/", "Page Features/", "Separation Features/",
};

constexpr int32_t kShortestInterval = 500, kLongestInterval = 2000;
int32_t file_interval = 1000;
int32_t open_count[kKinds];
bool in_tickle = false;
bool param_listed = false;

// Whatever a job has asked for, the next must have its time-out, and time for its own work.
int32_t tick_interval() {
  return std::clamp(file_interval, kShortestInterval, kLongestInterval);
}

bool is_set_up_file(std::string_view name) {
  if (name == "%config%" || name.starts_with("%fs%")) return true;
  for (std::string_view device : {"%os%", "%disk0%"}) {
    if (!name.starts_with(device)) continue;
    std::string_view file = name.substr(device.size());
    return std::any_of(std::begin(kSetUpFolders), std::end(kSetUpFolders),
                       [&](std::string_view folder) { return file.starts_with(folder); });
  }
  return false;
}

// Handles 2, 1 and 0 are job files from the outermost in; an activity's is its kind and 2.
struct Place {
  int32_t kind;
  int32_t slot;
  bool valid;
};
Place place_of(int32_t handle) {
  Place place{handle >= 3 ? handle - 2 : kJobFile, handle <= 2 ? 2 - handle : 0, false};
  // Only the innermost job file is at work.
  place.valid = handle >= 0 && place.kind < kKinds && place.slot == open_count[place.kind] - 1;
  return place;
}

int32_t open_job_file(const char* name) {
  if (is_set_up_file(name)) return Progress::refuse(DeviceError::undefinedfilename);
  if (open_count[kJobFile] == kDeepestJobFile) return Progress::refuse(DeviceError::limitcheck);
  int32_t slot = open_count[kJobFile]++;
  if (progress_dials.open) progress_dials.open(name, kJobFile, 0, slot);
  return 2 - slot;
}

int32_t progress_open(device_entry* /*device*/, const char* name, int32_t flags) {
  Progress::accept();
  if (!name) return Progress::refuse(DeviceError::undefinedfilename);
  int32_t handle;
  if (*name == '%') {
    handle = open_job_file(name);
    if (handle < 0) return handle;
  } else {
    const Activity* activity =
        std::find_if(std::begin(kActivities), std::end(kActivities),
                     [&](const Activity& known) { return known.name == name; });
    if (activity == std::end(kActivities)) {
      return Progress::refuse(DeviceError::undefinedfilename);
    }
    handle = activity->kind + 2;
    if (open_count[activity->kind]) return handle;
    open_count[activity->kind] = 1;
    if (progress_dials.open) progress_dials.open(name, activity->kind, activity->sub_kind, 0);
  }
  progress_observers.open(handle, name, flags);
  return handle;
}

int32_t progress_write(device_entry* /*device*/, int32_t handle, const uint8_t* buffer,
                       int32_t size) {
  Place place = place_of(handle);
  if (!place.valid) return Progress::refuse();
  std::string_view text(reinterpret_cast<const char*>(buffer),
                        static_cast<size_t>(std::max(size, 0)));
  if (place.kind < kHalftoneInfo) {
    if (progress_dials.text) progress_dials.text(text, place.kind);
  } else if (place.kind == kHalftoneInfo && host_services.screen_log) {
    host_services.screen_log(text);
  } else if (host_services.monitor) {
    host_services.monitor(text);
  }
  progress_observers.write(handle, buffer, size);
  return Progress::accept(size);
}

int32_t close_place(int32_t handle, bool abort) {
  Place place = place_of(handle);
  if (!place.valid) return Progress::refuse();
  --open_count[place.kind];
  if (progress_dials.close) progress_dials.close(place.kind, place.slot);
  progress_observers.close(handle, abort);
  return Progress::accept();
}

int32_t progress_seek(device_entry* /*device*/, int32_t handle, int64_t* position, Whence whence) {
  Place place = place_of(handle);
  if (!place.valid || place.kind >= kHalftoneInfo) {
    Progress::refuse();
    return 0;
  }
  if (progress_dials.position)
    progress_dials.position(*position, static_cast<int>(whence), place.kind);
  progress_observers.seek(handle, *position, whence);
  return Progress::accept(1);
}

// An integer of 0 or more.
ParamResult check_count(const device_param& param) {
  if (param.value_type != ParamType::integer) return ParamResult::wrong_type;
  return param.value.integer < 0 ? ParamResult::out_of_range : ParamResult::accepted;
}

ParamResult progress_set_param(device_entry* device, const device_param* param) {
  Progress::accept();
  std::string_view name = param->key();
  if (name == "Slave") return progress_observers.add(device, *param);
  if (name == "RingBell" && host_services.ring_bell) host_services.ring_bell();
  if (name != "FileInterval" && name != "Clock") return ParamResult::ignored;
  ParamResult result = check_count(*param);
  if (result != ParamResult::accepted) return result;
  if (name == "Clock") {
    job_timer_start(param->value.integer);
  } else {
    file_interval = param->value.integer;
    progress_device_type.tick_countdown = tick_interval();
  }
  return result;
}

ParamResult progress_get_param(device_entry* /*device*/, device_param* param) {
  constexpr std::string_view kName = "FileInterval";
  Progress::accept();
  if (param->name ? param->key() != kName : param_listed) return ParamResult::ignored;
  if (!param->name) param_listed = true;
  param->name = kName.data();
  param->name_length = static_cast<int32_t>(kName.size());
  param->value_type = ParamType::integer;
  param->value.integer = file_interval;
  return ParamResult::accepted;
}

int32_t progress_tickle(device_type* type, int32_t /*depth*/) {
  if (in_tickle) return kTickleDone;  // the dials may have served the user interface
  in_tickle = true;
  if (progress_dials.refresh) progress_dials.refresh();
  in_tickle = false;
  type->tick_countdown = tick_interval();
  return job_timer_expired() ? kTickleTimeout : kTickleProgress;  // again: the job may catch it
}

}  // namespace

constinit device_type progress_device_type = [] {
  device_type type =
      Progress::type(9, kDeviceHasNames | kDeviceWriteable | kDeviceSmallBuffer | kDeviceLineFlush);
  type.tick_countdown = 1000;
  type.tickle = progress_tickle;
  type.open_file = progress_open;
  type.write_file = progress_write;
  type.close_file = [](device_entry*, int32_t handle) { return close_place(handle, false); };
  type.abort_file = [](device_entry*, int32_t handle) { return close_place(handle, true); };
  type.seek_file = progress_seek;
  type.set_param = progress_set_param;
  type.start_param = [](device_entry*) {
    param_listed = false;
    return Progress::accept(1);
  };
  type.get_param = progress_get_param;
  type.dismount_device = [](device_entry*) { return Progress::accept(); };
  return type;
}();

int32_t progress_interval_get() {
  return file_interval;
}
void progress_interval_set(int32_t interval) {
  file_interval = std::clamp(interval, kShortestInterval, kLongestInterval);
}

}  // namespace rip
