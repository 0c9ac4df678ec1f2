// What the three sets of parameters have in common.
#include "core/interp/parameters/parameters.h"

#include <vector>

#include "core/interp/access.h"
#include "core/interp/errors.h"
#include "core/interp/stack.h"
#include "core/interp/string_text.h"

namespace rip {
namespace {

const Parameter* find_readable(Parameters table, int system_name) {
  for (const Parameter& parameter : table) {
    if (parameter.key.key == system_name && parameter.get) return &parameter;
  }
  return nullptr;
}

bool add_to_dict(const Parameter& parameter, const ps_object& dict) {
  ps_object value = ps_null();
  return parameter.get(value) && dict_insert(dict, sys_name(parameter.key.key), value);
}

template <typename T, typename Make>
bool make_read_only(std::span<const T> values, Make make, ps_object& array) {
  ps_object result;
  if (!make_array(values.size(), result)) return false;
  for (size_t i = 0; i < values.size(); ++i) {
    store_element(result.array[i], make(values[i]), result.flags);
  }
  result.set_access(kReadOnly);
  array = result;
  return true;
}

}  // namespace

bool make_number_array(std::span<const int32_t> numbers, ps_object& array) {
  return make_read_only(numbers, ps_integer, array);
}

bool make_number_array(std::span<const float> numbers, ps_object& array) {
  return make_read_only(numbers, ps_real, array);
}

bool make_boolean_array(std::span<const bool> flags, ps_object& array) {
  return make_read_only(flags, ps_boolean, array);
}

bool check_parameter_dict() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  if (!operand(0).is(PsType::dict)) return raise_error(PsError::typecheck);
  return readable(operand(0)) || raise_error(PsError::invalidaccess);
}

bool apply_parameters(const ps_object& dict, Parameters table) {
  // Copies, because a value may run PostScript that changes the dictionary after it was checked.
  struct Given {
    const Parameter* parameter;
    ps_object value;
  };
  std::vector<Given> given;
  for (const Parameter& parameter : table) {
    if (!parameter.set) continue;
    const ps_object* value;
    if (!dictmatch_key(dict, parameter.key, value)) return false;
    if (value) given.push_back({&parameter, *value});
  }
  for (const Given& one : given) {
    if (!one.parameter->set(one.value)) return false;
  }
  return true;
}

bool get_parameter(Parameters table, int system_name, ps_object& value) {
  const Parameter* parameter = find_readable(table, system_name);
  return parameter ? parameter->get(value) : raise_error(PsError::undefined);
}

bool read_parameter(Parameters table) {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  const ps_object& key = operand(0);
  name_record* name = nullptr;
  if (key.is(PsType::name)) {
    name = key.name;
  } else if (key.is(PsType::string)) {
    if (!readable(key)) return raise_error(PsError::invalidaccess);
    name = cache_name(string_text(key));
    if (!name) return false;
  }
  if (!name || name->system_number < 0) return raise_error(PsError::undefined);
  ps_object value = ps_null();
  if (!get_parameter(table, name->system_number, value)) return false;
  operand(0) = value;
  return true;
}

bool parameters_to_dict(Parameters table, std::span<const sys::Number> keys, ps_object& dict) {
  ps_object result;
  if (!dict_create(static_cast<int>(keys.size()), result)) return false;
  for (sys::Number key : keys) {
    const Parameter* parameter = find_readable(table, key);
    if (parameter && !add_to_dict(*parameter, result)) return false;
  }
  dict = result;
  return true;
}

bool parameters_to_dict(Parameters table, ps_object& dict) {
  ps_object result;
  if (!dict_create(static_cast<int>(table.size()), result)) return false;
  for (const Parameter& parameter : table) {
    if (parameter.get && !add_to_dict(parameter, result)) return false;
  }
  dict = result;
  return true;
}

}  // namespace rip
