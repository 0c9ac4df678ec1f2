// What the screening manager is told of pages that come and go.
#include "core/pagedev/runs/screen_control.h"

#include "core/devices/device_stubs.h"
#include "core/pagedev/buffers/device_file.h"
#include "core/pagedev/runs/accelerator.h"
#include "framework/format.h"

namespace rip {
namespace {

std::string path_in(const char* folder, const ScreenControl& control) {
  return FwFormat(FormatMode::plain, "SCRDB/G-%06d/%s/", control.generation, folder) +
         escaped_path_element(control.name);
}

// An empty file.
std::string mark_path(const ScreenControl& control) {
  return path_in("KEPT", control);
}

bool exists(const std::string& path) {
  file_status_record status;
  return device_list->type->status_file(device_list, path.c_str(), &status) >= 0;
}

void set(device_entry* manager, const device_param& param) {
  manager->type->set_param(manager, &param);
}

int32_t generation_of(device_entry* manager) {
  device_param param = integer_param("RleScreenGenNum", -1);
  manager->type->get_param(manager, &param);
  return param.value.integer;
}

}  // namespace

std::string screen_control_path(const ScreenControl& control) {
  return path_in("CONTROL", control);
}

bool screen_control_exists(const ScreenControl& control) {
  return exists(screen_control_path(control));
}

DeviceError keep_screen_control(const ScreenControl& control) {
  if (control.name.empty()) return DeviceError::none;
  return write_whole_file(device_list, mark_path(control), {});
}

bool is_screen_control_kept(const ScreenControl& control) {
  return exists(mark_path(control));
}

void delete_screen_control(const ScreenControl& control) {
  device_entry* manager = screening_device(Screening::late);
  if (!manager || control.name.empty()) return;
  device_list->type->delete_file(device_list, mark_path(control).c_str());
  set(manager, integer_param("DeleteGenNum", control.generation));
  set(manager, string_param("DeleteControl", control.name));
}

// Naming a generation drops all from that one on, so the manager first looks for the last it has.
void raise_screen_generation(const ScreenControl& control) {
  device_entry* manager = screening_device(Screening::late);
  if (!manager || control.name.empty() || control.generation == INT32_MAX ||
      generation_of(manager) > control.generation) {
    return;
  }
  set(manager, integer_param("RleScreenGenNum", -1));
  const int32_t free = generation_of(manager);
  if (free >= 0 && free <= control.generation) {
    set(manager, integer_param("RleScreenGenNum", control.generation + 1));
  }
}

}  // namespace rip
