// Mounting, configuring and listing devices.
#include <algorithm>
#include <string>

#include "core/devices/device.h"
#include "core/devices/device_params.h"
#include "core/devices/name_enumeration.h"
#include "core/devices/wildcard.h"
#include "core/interp/access.h"
#include "core/interp/errors.h"
#include "core/interp/operators.h"
#include "core/interp/parameters/passwords.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/stack.h"
#include "core/interp/string_text.h"

namespace rip {

namespace {

// The name in "%name%", the n-th operand.
bool device_name_operand(int n, PsError otherwise, std::string& name) {
  // Operands count from the top of the stack, 0 being the topmost. Only a bare device name passes:
  // a name that is too long is a limitcheck, while a file name, with or without a device, raises
  // the error the caller chose.
  const ps_object& string = operand(n);
  if (!string.is(PsType::string)) return raise_error(PsError::typecheck);
  if (!readable(string)) return raise_error(PsError::invalidaccess);
  DeviceFilename parts = parse_device_filename(string_text(string));
  if (parts.kind == DeviceFilename::too_long) return raise_error(PsError::limitcheck);
  if (parts.kind != DeviceFilename::device_only) return raise_error(otherwise);
  name = std::move(parts.device);
  return true;
}

bool password_matches(const ps_object& dict) {
  // Without a system password every dictionary passes. With one, a missing Password entry fails
  // just as a wrong one does.
  if (system_params.SystemParamsPassword.empty()) return true;
  const ps_object* given = dict_lookup(dict, sys::Password);
  return given && system_password_check(*given);
}

void set_flag(device_entry* device, uint32_t flag, bool on) {
  device->flags = on ? device->flags | flag : device->flags & ~flag;
}

// True when the dictionary holds the key with a value of this type, and when it lacks it.
bool lookup_typed(const ps_object& dict, int key, PsType type, const ps_object*& value) {
  // A missing key leaves the value null and still answers true, so callers must test the pointer
  // before they use it.
  value = dict_lookup(dict, key);
  return !value || value->is(type) || raise_error(PsError::typecheck);
}

// A device of such a name would be found before the file.
bool is_standard_file(std::string_view name) {
  constexpr std::string_view kNames[] = {"stdin",    "stdout",        "stderr",
                                         "lineedit", "statementedit", "invalidfile"};
  return std::ranges::count(kNames, name) > 0;
}

// A device gets its type once; what comes later is ignored.
bool set_device_type(device_entry* device, const ps_object& dict) {
  const ps_object* number;
  if (!lookup_typed(dict, sys::DeviceType, PsType::integer, number)) return false;
  // DeviceType is required here, since this runs only for an entry that has no type yet. A missing
  // number is invalidaccess, an unknown one rangecheck, and a failure to attach the type VMerror.
  if (!number) return raise_error(PsError::invalidaccess);
  device_type* type = device_type_by_number(number->integer);
  if (!type) return raise_error(PsError::rangecheck);
  return device_entry_set_type(device, type) || raise_error(PsError::VMerror);
}

bool set_device_flags(device_entry* device, const ps_object& dict) {
  const ps_object* value;
  // Both keys drive the one mounted flag. Mounted comes second, so it wins when the two disagree:
  // Enable true with Mounted false leaves the device unmounted. A permanent device refuses false
  // under either key.
  for (int key : {sys::Enable, sys::Mounted}) {
    if (!lookup_typed(dict, key, PsType::boolean, value)) return false;
    if (!value) continue;
    if (!value->integer && (device->flags & kDevicePermanent))
      return raise_error(PsError::invalidaccess);
    set_flag(device, kDeviceMounted, value->integer);
  }
  if (!lookup_typed(dict, sys::Searchable, PsType::boolean, value)) return false;
  if (value) set_flag(device, kDeviceNotSearchable, !value->integer);
  if (!lookup_typed(dict, sys::SearchOrder, PsType::integer, value)) return false;
  // This overrides Searchable when both are given: Searchable true with SearchOrder -1 ends up not
  // searchable. Only the sign is kept, so an order of 5 is later reported as 0.
  if (value) set_flag(device, kDeviceNotSearchable, value->integer < 0);
  return true;
}

// The type's own first look at the device.
bool init_typed_device(device_entry* device) {
  // A negative answer means failure; device_error_to_ps then raises the error and is itself always
  // false, which makes the whole expression false.
  return device->type->init_device(device) >= 0 || device_error_to_ps(device);
}

// ---------------------------------------------------------------- currentdevparams

bool insert_builtin_params(device_entry* device, const ps_object& dict) {
  uint32_t flags = device->flags;
  bool mounted = device->mounted();
  // These ten entries come from the device entry and its type, without asking the device. HasNames
  // is reported as true only while the device is mounted.
  const std::pair<int, ps_object> params[] = {
      {sys::DeviceType, ps_integer(device->type->device_number)},
      {sys::Enable, ps_boolean(mounted)},
      {sys::HasNames, ps_boolean(mounted && device->has_names())},
      {sys::InitializeAction, ps_integer(0)},
      {sys::Mounted, ps_boolean(mounted)},
      {sys::PrepareAction, ps_integer(0)},
      {sys::Removable, ps_boolean(flags & kDeviceRemovable)},
      {sys::Searchable, ps_boolean(!(flags & kDeviceNotSearchable))},
      {sys::SearchOrder, ps_integer(flags & kDeviceNotSearchable ? -1 : 0)},
      {sys::Writeable, ps_boolean(flags & kDeviceWriteable)},
  };
  for (const auto& [key, value] : params) {
    if (!dict_insert_name(dict, key, value)) return false;
  }
  return true;
}

// The kind of a device is a name; a text that is none of the four stays a text.
ps_object device_kind(const device_param& param, const ps_object& text) {
  for (int kind : {sys::Communications, sys::Parameters, sys::FileSystem, sys::Emulator}) {
    // The device's text need only be the beginning of one of these names, so a shortened text is
    // turned into the full name.
    if (system_name(kind)->text().starts_with(param.text())) return sys_name(kind);
  }
  return text;
}

bool insert_device_param(device_entry* device, const ps_object& dict, bool& has_type) {
  // The zeroed record has a null name, which asks for the next parameter. The device keeps its own
  // place in the sequence, so start_param must have been called before the first of these calls.
  device_param param{};
  switch (device->type->get_param(device, &param)) {
    case ParamResult::accepted:
      break;
    case ParamResult::ignored:
      // An ignored parameter is left out of the dictionary, and the listing goes on with the next
      // one.
      return true;
    case ParamResult::failed:
      return device_error_to_ps(device);
    default:
      return raise_error(PsError::unregistered);
  }
  name_record* name = cache_name(param.key());
  ps_object value;
  if (!name || !device_param_to_object(param, value)) return false;
  // Comparing pointers is enough, because the name cache holds one record for each name. The
  // caller learns through has_type that it need not supply a Type of its own.
  if (name == system_name(sys::Type)) {
    has_type = true;
    if (param.value_type == ParamType::string) value = device_kind(param, value);
  }
  return dict_insert_name(dict, ps_name(name), value);
}

// What network jobs ask for on printers that have such a device.
bool push_network_address() {
  constexpr std::string_view kAddress = "0:0:0:0:0:0";
  ps_object dict, address;
  name_record* key = cache_name("EthernetAddress");
  if (!key || !make_string(kAddress.data(), kAddress.size(), address) || !dict_create(1, dict) ||
      !dict_insert_name(dict, ps_name(key), address)) {
    return false;
  }
  // The operand is replaced only when the dictionary is complete, so a failure leaves the device
  // name on the stack.
  operand(0) = dict;
  return true;
}

// ---------------------------------------------------------------- devstatus

int32_t pages(uint64_t bytes) {
  // Rounds up to units of 1024 bytes: 2049 bytes give 2 + 1 = 3. Adding the remainder test after
  // the division avoids the overflow that adding 1023 first could cause near the top of the range.
  // Larger results stop at 0x7fffffff, the greatest PostScript integer.
  return static_cast<int32_t>(std::min<uint64_t>(bytes / 1024 + (bytes % 1024 != 0), 0x7fffffff));
}

int32_t list_position(const device_entry* device) {
  // Counts from 1, so the os device has position 1. The entry must be in the list, as the loop has
  // no other end; the caller gets it from device_find.
  int32_t position = 1;
  for (const device_entry* entry = device_list; entry != device; entry = entry->next) ++position;
  return position;
}

}  // namespace

namespace op {

bool devmount() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  std::string name;
  if (!device_name_operand(0, PsError::undefinedfilename, name)) return false;
  if (is_standard_file(name)) return raise_error(PsError::invalidaccess);
  // Mounting a name that is already known changes nothing and still answers true. A new entry has
  // no type and is not mounted yet; setdevparams does both.
  if (!device_find(name) && !device_entry_create(name)) return raise_error(PsError::VMerror);
  operand(0) = ps_boolean(true);
  return true;
}

bool devdismount() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  std::string name;
  if (!device_name_operand(0, PsError::undefinedfilename, name) || !device_dismount(name)) {
    return false;
  }
  pop_operands(1);
  return true;
}

// The steps build on each other: the type comes first because it brings its own flags, among them
// perhaps the permanent one that set_device_flags checks. The device is initialised once its flags
// are final, and the remaining entries go to it last, through its type's set_param.
bool setdevparams() {
  if (operand_count() < 2) return raise_error(PsError::stackunderflow);
  const ps_object dict = operand(0);
  if (!dict.is(PsType::dict)) return raise_error(PsError::typecheck);
  if (!readable(dict)) return raise_error(PsError::invalidaccess);
  std::string name;
  if (!device_name_operand(1, PsError::undefined, name)) return false;
  device_entry* device = device_find(name);
  if (!device) return raise_error(PsError::undefined);
  // Whatever password has been set, the server must be able to say that a job has failed, and the
  // page device to describe its pages. Jobs reach the latter through setpagedevice anyway.
  const bool open_to_all = name == "config" || name == "pagebuffer";
  if (!open_to_all && !password_matches(dict)) return raise_error(PsError::invalidaccess);

  // Taken before the type is attached, since that adds the type's flags. Putting this value back
  // after a failure therefore removes them too.
  const uint32_t flags_before = device->flags;
  bool typed_now = !device->type;
  if (typed_now && !set_device_type(device, dict)) return false;
  if (!set_device_flags(device, dict) || (typed_now && !init_typed_device(device))) {
    device->flags = flags_before;
    // Only a type given by this very call is dropped; a device that had one before keeps it, and
    // the next setdevparams can try a fresh entry again.
    if (typed_now) device_entry_drop_type(device);
    return false;
  }
  // Nothing is undone when an entry is refused: the type, the flags and the parameters already
  // accepted stay in force. Both operands then remain on the stack.
  bool set = dict_each(dict, [&](const ps_object& key, ps_object& value) {
    return set_one_device_param(device, key, value);
  });
  if (!set) return false;
  pop_operands(2);
  return true;
}

bool currentdevparams() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  std::string name;
  if (!device_name_operand(0, PsError::undefined, name)) return false;
  device_entry* device = device_find(name);
  // Tested only after the search, so a real device of this name takes precedence.
  if (!device && name == "EtherTalk_Pending") return push_network_address();
  if (!device) return raise_error(PsError::undefined);
  if (!device->type) return raise_error(PsError::invalidaccess);
  int32_t count = device->type->start_param(device);
  if (count < 0) return raise_error(PsError::unregistered);

  ps_object dict;
  // Room for the device's own parameters, the ten built-in entries and Type: a count of 4 makes a
  // dictionary for 15.
  if (!dict_create(count + 11, dict) || !insert_builtin_params(device, dict)) return false;
  bool has_type = false;
  for (int32_t n = 0; n < count; ++n) {
    if (!insert_device_param(device, dict, has_type)) return false;
  }
  // A device that names no kind of its own is listed as one of parameters.
  if (!has_type && !dict_insert_name(dict, sys::Type, sys_name(sys::Parameters))) return false;
  operand(0) = dict;
  return true;
}

bool devstatus() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  std::string name;
  if (!device_name_operand(0, PsError::undefinedfilename, name)) return false;
  device_entry* device = device_find(name);
  // An unknown device is no error here: it answers a single false, where a known one answers eight
  // values and a true above them.
  if (!device) {
    operand(0) = ps_boolean(false);
    return true;
  }
  if (!device->type) return raise_error(PsError::invalidaccess);
  device_status_record space{};
  // A device that can't tell its space is shown with sizes of zero. The record is cleared again
  // because the failed call may have filled part of it.
  if (device->type->status_device(device, &space) < 0) space = {};
  const ps_object results[] = {
      ps_boolean(!(device->flags & kDeviceNotSearchable)),
      ps_boolean(device->flags & kDeviceWriteable),
      ps_boolean(device->has_names()),
      ps_boolean(device->mounted()),
      ps_boolean(device->flags & kDeviceRemovable),
      ps_integer(list_position(device)),
      ps_integer(pages(space.free_bytes)),
      ps_integer(pages(space.total_bytes)),
      ps_boolean(true),
  };
  pop_operands(1);
  for (const ps_object& result : results) {
    if (!push_operand(result)) return false;
  }
  return true;
}

bool devforall() {
  if (operand_count() < 2) return raise_error(PsError::stackunderflow);
  const ps_object& scratch = operand(0);
  if (!scratch.is(PsType::string)) return raise_error(PsError::typecheck);
  // The template is optional and lies between the procedure and the scratch string. A string in
  // second place is taken for the template, which moves the procedure down to third.
  bool has_template = operand(1).is(PsType::string);
  if (has_template && operand_count() < 3) return raise_error(PsError::stackunderflow);
  const ps_object& procedure = operand(has_template ? 2 : 1);
  if (!is_procedure_operand(procedure)) return raise_error(PsError::typecheck);
  if ((has_template && !readable(operand(1))) || !writable(scratch) ||
      (procedure.is_array() && !may_execute(procedure))) {
    return raise_error(PsError::invalidaccess);
  }
  std::string pattern = "*";
  if (has_template) {
    DeviceFilename parts = parse_device_filename(string_text(operand(1)));
    if (parts.kind == DeviceFilename::too_long) return raise_error(PsError::limitcheck);
    if (parts.kind == DeviceFilename::device_and_file) {
      return raise_error(PsError::undefinedfilename);
    }
    // Device names are stored without percent signs, so a template written with them is matched by
    // the part between them.
    pattern = parts.kind == DeviceFilename::file_only ? parts.file : parts.device;
  }
  // The names are copied before any procedure runs, so that one which mounts or dismounts devices
  // can't disturb the walk through the list.
  std::vector<std::string> names;
  for (device_entry* device = device_list; device; device = device->next) {
    bool listed = device->mounted() && !(device->flags & kDeviceNotSearchable);
    if (listed && wildcard_match(pattern, device->name)) {
      names.push_back("%" + std::string(device->name) + "%");
    }
  }
  HeldOperands held;
  if (!held.take(has_template ? 3 : 2)) return false;
  // The held operands keep their numbering: 0 is the scratch string, and the procedure is 2 with a
  // template or 1 without.
  return run_for_names(names, held[0], held[has_template ? 2 : 1]);
}

}  // namespace op

}  // namespace rip
