// The list of mounted devices, the types that are known, and the names of both.
#include "core/devices/device.h"

#include <cstring>
#include <vector>

#include "core/devices/activation.h"
#include "core/devices/builtin_devices.h"
#include "core/devices/device_observers.h"
#include "core/devices/emulators/emulators.h"
#include "core/devices/files/file_lists.h"
#include "core/interp/errors.h"
#include "core/interp/fatal.h"
#include "memory/mm.h"

namespace rip {

// Keeps the mounted devices as a linked list, in the order of mounting, and finds devices by name
// and types by number. An entry is created without a type and joins the list at once;
// device_entry_set_type then adds the type and its zeroed private data. init_os_device must run
// first: it empties the list and makes the os device its head, which device_dismount refuses to
// remove. Entries, names and private data come from mm_pool_temp and go back with the sizes they
// were taken with.
device_entry* device_list = nullptr;

namespace {

constexpr size_t kLongestDeviceName = 49;
constexpr size_t kLongestFileName = 2048;

// The os device comes first in the periodic calls too.
std::vector<device_type*>& device_types() {
  // init_os_device hands this list to activation_start, which copies from it. A type registered
  // later is found by number but gets no periodic calls until activation_start runs again.
  static std::vector<device_type*> types = {&os_device_type, &monitor_device_type,
                                            &progress_device_type, &calendar_device_type};
  return types;
}

device_entry* last_device() {
  device_entry* entry = device_list;
  while (entry && entry->next) entry = entry->next;
  return entry;
}

// The sizes are worked out anew from the type and the name, so neither may change while the entry
// lives, and the type must still be set here.
void free_entry(device_entry* entry) {
  if (entry->private_data) {
    mm_free(mm_pool_temp, entry->private_data, static_cast<size_t>(entry->type->private_size));
  }
  mm_free(mm_pool_temp, entry->name, std::strlen(entry->name) + 1);
  mm_free(mm_pool_temp, entry, sizeof(device_entry));
}

void mount_at_start(std::string_view name, device_type& type, uint32_t flags) {
  device_entry* entry = device_entry_create(name);
  if (!entry || !device_entry_set_type(entry, &type)) fatal_stop("Failed to initialize devices");
  // This replaces the flags that device_entry_set_type has just merged in from the type. Whoever
  // wants those must pass them, as init_os_device does.
  entry->flags = flags;
}

}  // namespace

void register_device_type(device_type* type) {
  for (device_type* known : device_types()) {
    if (known == type) return;
  }
  device_types().push_back(type);
}

device_type* device_type_by_number(int32_t number) {
  if (number == 128) return nullptr;  // what external filters say for "internal callers only"
  for (device_type* type : device_types()) {
    if (type->device_number == number) return type;
  }
  // Registered types were searched first, so one of them with the same number wins over these.
  for (device_type* type :
       {&null_device_type, &boot_device_type, &single_file_device_type, &absolute_device_type,
        &resource_device_type, &hpgl_device_type, &escp_device_type, &pcl_device_type}) {
    if (type->device_number == number) return type;
  }
  return nullptr;
}

device_entry* device_find(std::string_view name) {
  for (device_entry* entry = device_list; entry; entry = entry->next) {
    if (name == entry->name) return entry;
  }
  return nullptr;
}

// The new entry goes to the end, with no type and no flags. Names aren't checked for duplicates:
// device_find would return the earlier entry, so callers look first.
device_entry* device_entry_create(std::string_view name) {
  void* entry_block = mm_alloc(mm_pool_temp, sizeof(device_entry));
  void* name_block = entry_block ? mm_alloc(mm_pool_temp, name.size() + 1) : nullptr;
  // The name is only allocated once the entry is, so this one test covers both failures.
  if (!name_block) {
    if (entry_block) mm_free(mm_pool_temp, entry_block, sizeof(device_entry));
    return nullptr;
  }
  char* copy = static_cast<char*>(name_block);
  std::memcpy(copy, name.data(), name.size());
  copy[name.size()] = 0;
  device_entry* entry = new (entry_block) device_entry{0, copy, nullptr, nullptr, nullptr};
  if (device_entry* last = last_device()) {
    last->next = entry;
  } else {
    device_list = entry;
  }
  return entry;
}

// On failure the entry is unchanged and still has no type. It must not hold private data yet,
// since the pointer is overwritten.
bool device_entry_set_type(device_entry* entry, device_type* type) {
  if (type->private_size > 0) {
    size_t size = static_cast<size_t>(type->private_size);
    void* data = mm_alloc(mm_pool_temp, size);
    if (!data) return false;
    std::memset(data, 0, size);
    entry->private_data = data;
  }
  entry->type = type;
  entry->flags |= type->flags;
  return true;
}

// The entry stays in the list under its name and can be given a type again.
void device_entry_drop_type(device_entry* entry) {
  if (entry->private_data) {
    mm_free(mm_pool_temp, entry->private_data, static_cast<size_t>(entry->type->private_size));
    entry->private_data = nullptr;
  }
  entry->type = nullptr;
}

bool device_dismount(std::string_view name) {
  device_entry* entry = device_find(name);
  if (!entry) return raise_error(PsError::undefinedfilename);
  // The head is refused whatever its flags say. The search for the entry before this one relies on
  // that, as the head has none.
  if (entry == device_list || (entry->flags & kDevicePermanent) || !device_files_closed(entry)) {
    return raise_error(PsError::invalidaccess);
  }
  // The type may refuse with a negative answer, and then the device stays mounted. A device
  // without a type has nobody to ask.
  if (entry->type && entry->type->dismount_device(entry) < 0) return device_error_to_ps(entry);
  device_entry* before = device_list;
  while (before->next != entry) before = before->next;
  before->next = entry->next;
  // The observers have to let go of the entry before its memory is freed.
  monitor_observers.forget(entry);
  progress_observers.forget(entry);
  free_entry(entry);
  return true;
}

// "%os%a/b" gives device "os" and file "a/b"; "%os%" and "%os" give the device alone; "a/b" gives
// only a file.
DeviceFilename parse_device_filename(std::string_view name) {
  DeviceFilename result{DeviceFilename::empty, {}, {}};
  // Devices take names that end at a zero byte, so one inside would name another file.
  if (name.find('\0') != std::string_view::npos) return {DeviceFilename::too_long, {}, {}};
  if (name.empty()) return result;
  if (name.front() != '%') {
    if (name.size() > kLongestFileName) return {DeviceFilename::too_long, {}, {}};
    return {DeviceFilename::file_only, {}, std::string(name)};
  }
  size_t at = 1;
  while (at < name.size() && name[at] != '%') {
    // A backslash takes the next character along, so an escaped percent sign doesn't end the name.
    // The backslash itself stays: "%a\%b%c" gives device "a\%b" and file "c".
    if (name[at] == '\\' && at + 1 < name.size()) result.device += name[at++];
    result.device += name[at++];
    if (result.device.size() > kLongestDeviceName) return {DeviceFilename::too_long, {}, {}};
  }
  result.kind = DeviceFilename::device_only;
  // Something must follow the closing percent sign for there to be a file.
  if (at + 1 < name.size()) {
    result.file = name.substr(at + 1);
    result.kind = DeviceFilename::device_and_file;
    if (result.file.size() > kLongestFileName) return {DeviceFilename::too_long, {}, {}};
  }
  return result;
}

bool raise_device_error(DeviceError error) {
  switch (error) {
    case DeviceError::none:  // a device that failed and can't say why
    case DeviceError::ioerror:
      return raise_error(PsError::ioerror);
    case DeviceError::invalidaccess:
      return raise_error(PsError::invalidaccess);
    case DeviceError::limitcheck:
      return raise_error(PsError::limitcheck);
    case DeviceError::undefinedfilename:
      return raise_error(PsError::undefinedfilename);
    case DeviceError::interrupt:
      return raise_error(PsError::interrupt);
    case DeviceError::VMerror:
      return raise_error(PsError::VMerror);
    case DeviceError::timeout:
      return raise_error(PsError::timeout);
    default:
      return raise_error(PsError::unregistered);
  }
}

// The entry must have a type, since the type's method is what supplies the error.
bool device_error_to_ps(device_entry* entry) {
  return raise_device_error(entry->type->last_error(entry));
}

void init_os_device() {
  device_list = nullptr;
  mount_at_start("os", os_device_type, os_device_type.flags | kDeviceMounted);
  // The list was empty before the mount, so its head is the os device.
  if (os_device_type.init_device(device_list) < 0) fatal_stop("Cannot initialise os device");
  activation_start(device_types());
}

void init_standard_devices() {
  mount_at_start("null", null_device_type, 0);
  standard_files_use_device(device_find("null"));
  mount_at_start("boot", boot_device_type, kDeviceMounted | kDeviceHasNames);
}

// Files are closed while their devices still exist, and the periodic calls end before any device
// is dismounted, so that no type is called for a device already gone.
void shut_down_devices() {
  close_all_files();
  activation_stop();
  for (device_entry* entry = device_list; entry; entry = entry->next) {
    if (entry->type && !(entry->flags & kDevicePermanent)) entry->type->dismount_device(entry);
  }
  device_list = nullptr;
}

// Gives back the device if it already has this type, without a second init_device. A name held by
// another type gives null, and an entry without a type is taken over.
device_entry* device_mount_own(std::string_view name, device_type& type) {
  device_entry* entry = device_find(name);
  if (!entry) entry = device_entry_create(name);
  if (entry && !entry->type && device_entry_set_type(entry, &type)) {
    entry->flags |= type.flags | kDeviceMounted | kDeviceNotSearchable;
    // After a failed start the entry remains without a type, so the answer is null and a later
    // call can try again.
    if (type.init_device(entry) < 0) device_entry_drop_type(entry);
  }
  return entry && entry->type == &type ? entry : nullptr;
}

}  // namespace rip
