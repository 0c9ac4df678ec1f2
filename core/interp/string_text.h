// The bytes of a string object as text, whichever of the two kinds it is.
#pragma once

#include <string_view>

#include "core/interp/names.h"
#include "core/interp/object.h"

namespace rip {

inline bool is_any_string(const ps_object& object) {
  return object.is(PsType::string) || object.is(PsType::long_string);
}

// The object is a string or a long string.
inline std::string_view string_text(const ps_object& object) {
  const uint8_t* bytes = object.string;
  size_t length = object.length;
  if (object.is(PsType::long_string)) {
    bytes = object.longstring->bytes;
    length = object.longstring->length;
  }
  return {reinterpret_cast<const char*>(bytes), length};
}

// The object is a name, a string or a long string.
inline std::string_view name_or_string_text(const ps_object& object) {
  return object.is(PsType::name) ? object.name->text() : string_text(object);
}

// An executable string that is read where it lies, which is in the program itself.
inline ps_object ps_program(std::string_view text) {
  ps_object program = ps_simple(ps_tag(PsType::string, kReadOnly, true));
  program.length = static_cast<uint16_t>(text.size());
  program.string = reinterpret_cast<uint8_t*>(const_cast<char*>(text.data()));
  return program;
}

// A part of a string object that shares its bytes.
inline ps_object substring(ps_object string, size_t first, size_t length) {
  string.string = length ? string.string + first : nullptr;
  string.length = static_cast<uint16_t>(length);
  return string;
}

}  // namespace rip
