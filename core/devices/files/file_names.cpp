// The names of files on all mounted devices.
#include "core/devices/files/file_names.h"

#include "core/devices/device.h"
#include "core/devices/wildcard.h"
#include "core/interp/errors.h"
#include "core/interp/parameters/system_params.h"

namespace rip {

namespace {

// Gathers file names device by device, in the order of the device list. The template is split once
// into a device and a file part; each mounted device that the device part selects is then walked
// by list_device, which pushes the names with their prefix into the caller's vector. A list that
// was started is ended on every way out, before an error is raised.
bool list_device(device_entry* device, const std::string& pattern, const std::string& prefix,
                 size_t longest, std::vector<std::string>& names) {
  device_type* type = device->type;
  void* list = type->start_file_list(device, pattern.c_str());
  if (!list) {
    // Some devices have names but no list of them.
    return type->last_error(device) == DeviceError::none || device_error_to_ps(device);
  }
  for (;;) {
    const char* name;
    int32_t length;
    // A result of 1 brings a name, -2 counts as too long, another negative value is a failure, and
    // anything else ends the list.
    int32_t result = type->next_file_list(device, list, pattern.c_str(), &name, &length);
    bool too_long = result == -2;
    if (result == 1) {
      std::string full = prefix + std::string(name, static_cast<size_t>(length));
      too_long = full.size() > longest;
      if (!too_long) names.push_back(std::move(full));
    }
    if (too_long) {
      type->end_file_list(device, list);
      return raise_error(PsError::limitcheck);
    }
    if (result == 1) continue;
    // The error is fetched before end_file_list, which is one more call on the device and could
    // replace it.
    DeviceError error = result < 0 ? type->last_error(device) : DeviceError::none;
    bool ended = type->end_file_list(device, list) >= 0;
    if (result < 0) return raise_device_error(error);
    return ended || device_error_to_ps(device);
  }
}

}  // namespace

bool collect_file_names(std::string_view pattern, size_t longest, std::vector<std::string>& names) {
  DeviceFilename parts = parse_device_filename(pattern);
  if (parts.kind == DeviceFilename::too_long) return raise_error(PsError::limitcheck);
  if (parts.kind == DeviceFilename::empty) return true;
  for (device_entry* device = device_list; device; device = device->next) {
    if (!device->mounted()) continue;
    // A template without a device part is tried on every mounted device, and the names it finds
    // get no prefix.
    bool plain = parts.kind == DeviceFilename::file_only;
    if (!plain && !wildcard_match(parts.device, device->name)) continue;
    std::string device_name = "%" + std::string(device->name) + "%";
    if (parts.kind == DeviceFilename::device_only) {
      if (device_name.size() > longest) return raise_error(PsError::limitcheck);
      names.push_back(device_name);
      continue;
    }
    bool skipped =
        plain && system_params.ObeySearchDevice[0] && (device->flags & kDeviceNotSearchable);
    if (!device->has_names() || skipped) continue;
    if (!list_device(device, parts.file, plain ? "" : device_name, longest, names)) return false;
  }
  return true;
}

}  // namespace rip
