// Files by name: status, deletefile, renamefile, filenameforall, and commands of the host.
#include <algorithm>
#include <utility>

#include "core/devices/device.h"
#include "core/devices/files/file_names.h"
#include "core/devices/files/file_operands.h"
#include "core/devices/name_enumeration.h"
#include "core/interp/access.h"
#include "core/interp/errors.h"
#include "core/interp/operators.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/run.h"
#include "platform/process.h"

namespace rip {

namespace {

constexpr size_t kLongestName = 2047;

// Asks every device that a name without a device part is looked for on, until one says yes.
template <typename Function>
device_entry* search_devices(Function&& found) {
  for (device_entry* device = device_list; device; device = device->next) {
    if (!device->mounted() || !device->has_names()) continue;
    if (system_params.ObeySearchDevice[1] && (device->flags & kDeviceNotSearchable)) continue;
    if (found(device)) return device;
  }
  return nullptr;
}

// ---------------------------------------------------------------- status

device_entry* find_status(const DeviceFilename& name, file_status_record& status) {
  auto has_file = [&](device_entry* device) {
    return device->type && device->type->status_file(device, name.file.c_str(), &status) == 0;
  };
  if (name.kind == DeviceFilename::file_only) return search_devices(has_file);
  if (name.kind != DeviceFilename::device_and_file) return nullptr;
  device_entry* device = device_find(name.device);
  bool asked = device && (device->flags & (kDeviceMounted | kDeviceHasNames));
  return asked && has_file(device) ? device : nullptr;
}

bool file_name_status() {
  const ps_object& string = operand(0);
  if (!readable(string)) return raise_error(PsError::invalidaccess);
  DeviceFilename name = parse_device_filename(string_text(string));
  if (string.length > kLongestName || name.kind == DeviceFilename::too_long) {
    return raise_error(PsError::limitcheck);
  }
  file_status_record file{};
  device_status_record space{};
  device_entry* device = find_status(name, file);
  if (!device || device->type->status_device(device, &space) < 0) {
    operand(0) = ps_boolean(false);
    return true;
  }
  auto integer = [](uint64_t value) {
    return ps_integer(static_cast<int32_t>(std::min<uint64_t>(value, INT32_MAX)));
  };
  uint64_t block = std::max<uint64_t>(space.block_size, 1);
  operand(0) = integer(file.size / block + (file.size % block != 0));
  return push_operand(integer(file.size)) && push_operand(integer(file.referenced)) &&
         push_operand(integer(file.created)) && push_boolean(true);
}

// ---------------------------------------------------------------- deletefile

// After a failure to delete. Many devices delete nothing, and only say that it went wrong.
bool may_have_file(device_entry* device, const char* name, DeviceError failure) {
  file_status_record status;
  return failure == DeviceError::invalidaccess ||
         (failure != DeviceError::undefinedfilename &&
          device->type->status_file(device, name, &status) == 0);
}

// A device that keeps the file ends the search: behind it lies another one of that name.
bool delete_somewhere(const char* name) {
  DeviceError failure = DeviceError::undefinedfilename;
  auto ends_search = [&](device_entry* device) {
    const bool deleted = device->type->delete_file(device, name) >= 0;
    failure = deleted ? DeviceError::none : device->type->last_error(device);
    return deleted || may_have_file(device, name, failure);
  };
  if (!search_devices(ends_search)) return raise_error(PsError::undefinedfilename);
  return failure == DeviceError::none || raise_device_error(failure);
}

// ---------------------------------------------------------------- renamefile

bool raise_for(device_entry* device) {
  return device_error_to_ps(device);
}

// The device that a name stands for; `file` is its name there.
bool device_for(const DeviceFilename& name, device_entry*& device) {
  if (name.kind == DeviceFilename::empty) return raise_error(PsError::undefinedfilename);
  if (name.kind == DeviceFilename::device_only) return raise_error(PsError::invalidfileaccess);
  if (name.kind == DeviceFilename::file_only) return true;
  device = device_find(name.device);
  bool usable = device && device->mounted() && device->has_names();
  return usable || raise_error(PsError::undefinedfilename);
}

// The file to be renamed must be there, which also tells its device.
bool find_old_file(const DeviceFilename& name, device_entry*& device) {
  int32_t handle = -1;
  auto ends_search = [&](device_entry* candidate) {
    handle = candidate->type->open_file(candidate, name.file.c_str(), kOpenRead);
    return handle >= 0 || candidate->type->last_error(candidate) != DeviceError::undefinedfilename;
  };
  if (!device_for(name, device)) return false;
  if (device) {
    static_cast<void>(ends_search(device));
  } else {
    device = search_devices(ends_search);
  }
  if (handle < 0) return raise_error(PsError::undefinedfilename);
  return device->type->close_file(device, handle) >= 0 || raise_for(device);
}

// A file open on its device, closed at the latest when it goes away.
class DeviceFile {
 public:
  DeviceFile(device_entry* device, const std::string& name, int32_t flags)
      : device_(device), handle_(device->type->open_file(device, name.c_str(), flags)) {}
  ~DeviceFile() { close(); }
  DeviceFile(const DeviceFile&) = delete;
  DeviceFile& operator=(const DeviceFile&) = delete;

  bool is_open() const { return handle_ >= 0; }
  int32_t read(std::span<uint8_t> buffer) {
    return device_->type->read_file(device_, handle_, buffer.data(),
                                    static_cast<int32_t>(buffer.size()));
  }
  bool write(const uint8_t* bytes, int32_t count) {
    return device_->type->write_file(device_, handle_, bytes, count) == count;
  }
  bool close() {
    int32_t handle = std::exchange(handle_, -1);
    return handle < 0 || device_->type->close_file(device_, handle) >= 0;
  }

 private:
  device_entry* device_;
  int32_t handle_;
};

bool copy_file(device_entry* from, const std::string& old_name, device_entry* to,
               const std::string& new_name) {
  DeviceFile source(from, old_name, kOpenRead);
  if (!source.is_open()) return raise_for(from);
  DeviceFile target(to, new_name, kOpenWrite | kOpenCreate | kOpenTruncate);
  if (!target.is_open()) return raise_for(to);
  uint8_t buffer[4096];
  for (int32_t got; (got = source.read(buffer)) != 0;) {
    if (got < 0) return raise_for(from);
    if (!target.write(buffer, got)) return raise_for(to);
  }
  if (!source.close()) return raise_for(from);
  return target.close() || raise_for(to);
}

bool move_to_device(device_entry* from, const std::string& old_name, device_entry* to,
                    const std::string& new_name) {
  file_status_record existing;
  bool replaced = to->type->status_file(to, new_name.c_str(), &existing) == 0;
  if (replaced) return raise_error(PsError::invalidfileaccess);
  if (!copy_file(from, old_name, to, new_name)) {
    to->type->delete_file(to, new_name.c_str());  // half a file is worse than none
    return false;
  }
  return from->type->delete_file(from, old_name.c_str()) >= 0 || raise_for(from);
}

// A string operand that names a file.
bool name_operand(int n, PsError too_long, DeviceFilename& name) {
  const ps_object& string = operand(n);
  if (!string.is(PsType::string)) return raise_error(PsError::typecheck);
  if (!readable(string)) return raise_error(PsError::invalidaccess);
  if (string.length > kLongestName) return raise_error(too_long);
  name = parse_device_filename(string_text(string));
  return true;
}

}  // namespace

namespace op {

bool status() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  if (operand(0).is(PsType::string)) return file_name_status();
  if (!operand(0).is(PsType::file)) return raise_error(PsError::typecheck);
  operand(0) = ps_boolean(file_is_live(operand(0)));
  return true;
}

bool deletefile() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  DeviceFilename name;
  if (!name_operand(0, PsError::undefinedfilename, name)) return false;
  if (name.kind == DeviceFilename::too_long) return raise_error(PsError::limitcheck);
  if (name.kind == DeviceFilename::file_only) {
    if (!delete_somewhere(name.file.c_str())) return false;
  } else {
    device_entry* device =
        name.kind == DeviceFilename::device_and_file ? device_find(name.device) : nullptr;
    if (device && !device->mounted()) return raise_error(PsError::invalidfileaccess);
    if (!device || device->type->delete_file(device, name.file.c_str()) < 0) {
      return raise_error(PsError::undefinedfilename);
    }
  }
  pop_operands(1);
  return true;
}

bool renamefile() {
  if (operand_count() < 2) return raise_error(PsError::stackunderflow);
  DeviceFilename old_name, new_name;
  if (!name_operand(1, PsError::limitcheck, old_name) ||
      !name_operand(0, PsError::limitcheck, new_name)) {
    return false;
  }
  if (old_name.kind == DeviceFilename::too_long) return raise_error(PsError::limitcheck);
  device_entry* from = nullptr;
  if (!find_old_file(old_name, from)) return false;
  if (new_name.kind == DeviceFilename::too_long) return raise_error(PsError::rangecheck);
  device_entry* to = nullptr;
  if (!device_for(new_name, to)) return false;
  if (to && to != from) {
    if (!move_to_device(from, old_name.file, to, new_name.file)) return false;
  } else if (from->type->rename_file(from, old_name.file.c_str(), new_name.file.c_str()) < 0) {
    return to ? raise_error(PsError::invalidfileaccess) : raise_for(from);
  }
  pop_operands(2);
  return true;
}

bool filenameforall() {
  if (operand_count() < 3) return raise_error(PsError::stackunderflow);
  const ps_object& pattern = operand(2);
  const ps_object& procedure = operand(1);
  const ps_object& scratch = operand(0);
  if (!pattern.is(PsType::string) || !is_procedure_operand(procedure) ||
      !scratch.is(PsType::string)) {
    return raise_error(PsError::typecheck);
  }
  bool executable = !procedure.is_array() || may_execute(procedure);
  if (!readable(pattern) || !writable(scratch) || !executable) {
    return raise_error(PsError::invalidaccess);
  }
  std::vector<std::string> names;
  PsError error = PsError::none;
  if (!collect_file_names(string_text(pattern), scratch.length, names)) error = pending_error;
  HeldOperands held;
  if (!held.take(3) || !run_for_names(names, held[0], held[1])) return false;
  return error == PsError::none || raise_error(error);
}

bool system() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  const ps_object& string = operand(0);
  if (!string.is(PsType::string)) return raise_error(PsError::typecheck);
  if (!readable(string)) return raise_error(PsError::invalidaccess);
  if (string.length == 0) return raise_error(PsError::rangecheck);
  if (string.length > 256) return raise_error(PsError::limitcheck);
  int status;
  bool stopped = false;
  const bool ran = platform::run_shell(std::string(string_text(string)), status, [&] {
                     stopped = stopped || (poll_due() && !(poll() && check_interrupt()));
                     return !stopped;
                   }) == platform::Error::none;
  if (stopped) return false;
  operand(0) = ps_boolean(ran);
  return true;
}

}  // namespace op

}  // namespace rip
