// PostScript values as the records that device types take, and back.
#include "core/devices/device_params.h"

#include <string>

#include "core/interp/access.h"
#include "core/interp/dict.h"
#include "core/interp/errors.h"
#include "core/interp/names.h"
#include "core/interp/string_text.h"
#include "core/interp/vm.h"
#include "memory/mm.h"

namespace rip {

namespace {

// An array may hold itself, or the same array many times over.
constexpr int kDeepestValue = 16;
// The depth limit alone would not bound the work: arrays of ten elements nested five deep already
// need 10 + 100 + 1,000 + 10,000 + 100,000 = 111,110 records, which is over this limit.
constexpr int kMostRecords = 100'000;

// Turns one value into a tree of records by recursion. After a failure the part already built
// still hangs from the topmost record, whose owner frees it, so nothing here cleans up. One
// converter serves one value, because its count of records runs over the whole tree.
class Converter {
 public:
  bool convert(const ps_object& value, device_param& param, int depth) {
    switch (value.type()) {
      case PsType::boolean:
        param.value_type = ParamType::boolean;
        param.value.boolean = value.integer;
        return true;
      case PsType::integer:
        param.value_type = ParamType::integer;
        param.value.integer = value.integer;
        return true;
      case PsType::real:
        param.value_type = ParamType::real;
        param.value.real = value.real;
        return true;
      case PsType::null:
        param.value_type = ParamType::null;
        return true;
      case PsType::name:
        // Records have no type for names, so a device receives a name and a string of the same
        // characters alike.
        return set_text(param, value.name->text());
      case PsType::string:
      case PsType::long_string:
        return set_text(param, string_text(value));
      case PsType::array:
      case PsType::packed_array:
        return convert_array(value, param, depth);
      case PsType::dict:
        return convert_dict(value, param, depth);
      default:
        return raise_error(PsError::typecheck);
    }
  }

 private:
  static bool set_text(device_param& param, std::string_view text) {
    param.value_type = ParamType::string;
    // Borrowed, not copied: the PostScript value must outlive the record, and free_records leaves
    // the characters alone.
    param.value.string = text.data();
    param.length = static_cast<int32_t>(text.size());
    return true;
  }

  // Records that are all null, so that they can be freed whatever happens next.
  bool make_records(device_param& param, ParamType type, int count, int depth) {
    // Counted before anything is allocated, so a value that goes over the limit costs no further
    // memory. The outermost array has depth 0, so sixteen levels pass and an array that holds
    // itself is stopped at the seventeenth.
    records_ += count;
    if (depth >= kDeepestValue || records_ > kMostRecords) return raise_error(PsError::limitcheck);
    device_param* entries = nullptr;
    if (count > 0) {
      // release hands the memory to the record; free_records later returns it to the same pool,
      // working out the size from the length.
      entries = pool_array<device_param>(mm_pool_temp, static_cast<size_t>(count)).release();
      if (!entries) return raise_error(PsError::VMerror);
      for (int i = 0; i < count; ++i) entries[i].value_type = ParamType::null;
    }
    // Set only after the allocation has succeeded. Until then the record stays null, and
    // free_records won't look for entries in it.
    param.value_type = type;
    param.value.entries = entries;
    param.length = count;
    return true;
  }

  bool convert_array(const ps_object& array, device_param& param, int depth) {
    if (!make_records(param, ParamType::array, array.length, depth)) return false;
    for (int i = 0; i < array.length; ++i) {
      if (!convert(array.array[i], param.value.entries[i], depth + 1)) return false;
    }
    return true;
  }

  bool convert_dict(const ps_object& dict, device_param& param, int depth) {
    int count = 0;
    // A first walk only counts, as the records are allocated in one piece; the comma makes the
    // function answer true each time. The second walk must meet the same number of entries, or it
    // would run past the end.
    dict_each(dict, [&](const ps_object&, ps_object&) { return ++count, true; });
    if (!make_records(param, ParamType::dictionary, count, depth)) return false;
    device_param* next = param.value.entries;
    return dict_each(dict, [&](const ps_object& key, ps_object& value) {
      if (!key.is(PsType::name)) return raise_error(PsError::typecheck);
      next->name = key.name->characters;
      next->name_length = key.name->length;
      // The record's name is filled in before this, and the pointer moves on to the next record
      // even if the conversion fails.
      return convert(value, *next++, depth + 1);
    });
  }

  int records_ = 0;
};

void free_records(device_param& param) {
  // Other types own no memory, their strings being borrowed.
  if (param.value_type != ParamType::array && param.value_type != ParamType::dictionary) return;
  // The entries go first, since the memory that holds them is released right after. Those never
  // reached by a failed conversion are still null and return at once.
  for (int i = 0; i < param.length; ++i) free_records(param.value.entries[i]);
  if (param.length > 0) {
    mm_free(mm_pool_temp, param.value.entries,
            sizeof(device_param) * static_cast<size_t>(param.length));
  }
  // Makes a second call on the same record harmless.
  param.value_type = ParamType::null;
}

bool array_of(const device_param& param, ps_object& array) {
  if (!make_array(static_cast<size_t>(param.length), array)) return false;
  for (int32_t i = 0; i < param.length; ++i) {
    ps_object element;
    // Calls back into the function that called this one, so nested arrays and dictionaries are
    // built from the inside out.
    if (!device_param_to_object(param.value.entries[i], element)) return false;
    store_element(array.array[i], element, array.flags);
  }
  return true;
}

bool dictionary_of(const device_param& param, ps_object& dict) {
  if (!dict_create(param.length, dict)) return false;
  for (int32_t index = 0; index < param.length; ++index) {
    const device_param& entry = param.value.entries[index];
    name_record* name = cache_name(entry.key());
    ps_object value;
    if (!name || !device_param_to_object(entry, value)) return false;
    if (!dict_insert_name(dict, ps_name(name), value)) return false;
  }
  return true;
}

}  // namespace

DeviceParam::~DeviceParam() {
  free_records(param_);
}

bool DeviceParam::convert(const ps_object& key, const ps_object& value) {
  if (!key.is(PsType::name)) return raise_error(PsError::typecheck);
  // Null until the conversion succeeds, so that the destructor finds nothing to free if the value
  // is refused at once.
  param_.value_type = ParamType::null;
  param_.name = key.name->characters;
  param_.name_length = key.name->length;
  return Converter().convert(value, param_, 0);
}

bool device_param_to_object(const device_param& param, ps_object& value) {
  switch (param.value_type) {
    case ParamType::boolean:
      value = ps_boolean(param.value.boolean != 0);
      return true;
    case ParamType::integer:
      value = ps_integer(param.value.integer);
      return true;
    case ParamType::real:
      value = ps_real(param.value.real);
      return true;
    case ParamType::string:
      return make_string(param.value.string, static_cast<size_t>(param.length), value);
    case ParamType::dictionary:
      return dictionary_of(param, value);
    case ParamType::array:
      return array_of(param, value);
    case ParamType::null:
      value = ps_null();
      return true;
    default:
      // Reached when a device type fills in a value type outside the enumeration.
      return raise_error(PsError::unregistered);
  }
}

bool param_result_to_ps(ParamResult result) {
  switch (result) {
    case ParamResult::accepted:
    // A parameter the device doesn't know counts as success, so one dictionary may hold entries
    // meant for other devices.
    case ParamResult::ignored:
      return true;
    case ParamResult::wrong_type:
      return raise_error(PsError::typecheck);
    case ParamResult::out_of_range:
      return raise_error(PsError::rangecheck);
    case ParamResult::configuration_error:
      return raise_error(PsError::configurationerror);
    default:
      return raise_error(PsError::unregistered);
  }
}

bool set_one_device_param(device_entry* device, const ps_object& key, const ps_object& value) {
  // These are dealt with by setdevparams itself and would otherwise reach the device as parameters
  // of its own.
  for (int builtin : {sys::Password, sys::DeviceType, sys::Mounted, sys::Enable, sys::Searchable,
                      sys::SearchOrder}) {
    if (is_sys_name(key, builtin)) return true;
  }
  DeviceParam param;
  if (!param.convert(key, value)) return false;
  // Leading a device elsewhere takes it away as surely as dismounting it.
  const std::string_view name = param.get()->key();
  if ((device->flags & kDevicePermanent) && (name == "Prefix" || name == "IODevice"))
    return raise_error(PsError::invalidaccess);
  // The device must have its type by now; setdevparams sees to that before it hands over the
  // entries.
  const ParamResult result = device->type->set_param(device, param.get());
  // Handled apart from the other refusals because this error also reports the offending key and
  // value.
  return result == ParamResult::configuration_error
             ? raise_error_errorinfo(PsError::configurationerror, key, value)
             : param_result_to_ps(result);
}

}  // namespace rip
