// What the screening manager is told of pages that come and go.
#include "core/pagedev/runs/screen_control.h"

#include "core/devices/device_stubs.h"
#include "core/pagedev/buffers/device_file.h"
#include "core/pagedev/runs/accelerator.h"
#include "framework/format.h"

namespace rip {
namespace {

constexpr std::string_view kProvisional = "~";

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
  return exists(screen_control_path(control)) ||
         exists(screen_control_path(provisional_control(control)));
}

ScreenControl provisional_control(const ScreenControl& control) {
  return {control.generation, control.name + std::string(kProvisional)};
}

bool is_provisional_control(std::string_view path) {
  return path.ends_with(escaped_path_element("x" + std::string(kProvisional)).substr(1));
}

DeviceError confirm_screen_control(const ScreenControl& control) {
  const std::string path = screen_control_path(control);
  // Of the two there is never more than one, and a name that is not there is looked for in the
  // whole folder: too long for each of the thousands that a start confirms.
  if (control.name.empty() || exists(path)) return DeviceError::none;
  const std::string provisional = screen_control_path(provisional_control(control));
  return exists(provisional) ? replace_device_file(device_list, provisional, path)
                             : DeviceError::none;
}

void doom_screen_control(const ScreenControl& control) {
  const std::string path = screen_control_path(control);
  if (control.name.empty() || !exists(path)) return;
  static_cast<void>(
      replace_device_file(device_list, path, screen_control_path(provisional_control(control))));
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
  const ScreenControl provisional = provisional_control(control);
  const bool loose = exists(screen_control_path(provisional));
  set(manager, string_param("DeleteControl", loose ? provisional.name : control.name));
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

void tidy_screen_database() {
  device_entry* manager = screening_device(Screening::late);
  if (manager) set(manager, integer_param("RleScreenGenNum", -1));
}

}  // namespace rip
