// What the three sets of parameters have in common: each is a table of keys, and each key tells how
// a value is stored and how it is read back.
//
// A setting operator checks the whole dictionary first and then applies the keys in the order of
// the table. It stops at the first key that fails; those before it keep their new values.
#pragma once

#include <cstdint>
#include <span>

#include "core/interp/dictmatch.h"
#include "core/interp/errors.h"
#include "core/interp/number.h"

namespace rip {

struct Parameter {
  DictKey key;
  bool (*set)(const ps_object& value);  // null: can only be read
  bool (*get)(ps_object& value);        // null: can't be read
};
using Parameters = std::span<const Parameter>;

// The dictionary on top of the operand stack, with every check but its keys.
[[nodiscard]] bool check_parameter_dict();
[[nodiscard]] bool apply_parameters(const ps_object& dict, Parameters table);

// NAME or string on top of the operand stack: replaced by the value.
[[nodiscard]] bool read_parameter(Parameters table);
[[nodiscard]] bool get_parameter(Parameters table, int system_name, ps_object& value);
// A new dictionary with these keys.
[[nodiscard]] bool parameters_to_dict(Parameters table, std::span<const sys::Number> keys,
                                      ps_object& dict);
// ... and with every key that can be read.
[[nodiscard]] bool parameters_to_dict(Parameters table, ps_object& dict);

// Read-only arrays, for values that are several.
[[nodiscard]] bool make_number_array(std::span<const int32_t> numbers, ps_object& array);
[[nodiscard]] bool make_number_array(std::span<const float> numbers, ps_object& array);
[[nodiscard]] bool make_boolean_array(std::span<const bool> flags, ps_object& array);

// ---------------------------------------------------------------- parameters that are plain fields

// The record in force that a field belongs to; each set of parameters defines its own.
template <typename Record>
Record& parameter_record();

template <auto Field>
struct FieldOf;
template <typename Record, typename T, T Record::*Field>
struct FieldOf<Field> {
  using Type = T;
  static T& value() { return parameter_record<Record>().*Field; }
};

inline void store_value(bool& field, const ps_object& value) {
  field = value.integer != 0;
}
inline void store_value(int32_t& field, const ps_object& value) {
  field = value.integer;
}
inline void store_value(float& field, const ps_object& value) {
  field = static_cast<float>(number_value(value));
}
inline ps_object value_object(bool value) {
  return ps_boolean(value);
}
inline ps_object value_object(int32_t value) {
  return ps_integer(value);
}
inline ps_object value_object(float value) {
  return ps_real(value);
}

template <auto Field>
bool set_field(const ps_object& value) {
  store_value(FieldOf<Field>::value(), value);
  return true;
}
template <auto Field>
bool get_field(ps_object& value) {
  value = value_object(FieldOf<Field>::value());
  return true;
}

constexpr std::initializer_list<AllowedType> kNumber = {PsType::integer, PsType::real};
constexpr std::initializer_list<AllowedType> kAnyArray = {{PsType::array, kReadOnly},
                                                          {PsType::packed_array, kReadOnly}};

template <typename T>
constexpr PsType type_of_field() {
  if constexpr (std::is_same_v<T, bool>) return PsType::boolean;
  if constexpr (std::is_same_v<T, int32_t>) return PsType::integer;
  return PsType::real;
}

// Stored as it comes.
template <auto Field>
constexpr Parameter field(sys::Number key) {
  return {
      {key, {type_of_field<typename FieldOf<Field>::Type>()}}, set_field<Field>, get_field<Field>};
}
// A real that may be given as an integer.
template <auto Field>
constexpr Parameter number_field(sys::Number key) {
  return {{key, kNumber}, set_field<Field>, get_field<Field>};
}
// rangecheck outside the bounds.
template <auto Field, int32_t lowest, int32_t highest = INT32_MAX>
constexpr Parameter bounded_field(sys::Number key) {
  auto set = [](const ps_object& value) {
    if (value.integer < lowest || value.integer > highest) {
      return raise_error(PsError::rangecheck);
    }
    return set_field<Field>(value);
  };
  return {{key, {PsType::integer}}, set, get_field<Field>};
}

}  // namespace rip
