// Checks a dictionary of parameters against a table of the keys that it may have, and hands back
// where their values lie.
//
//   constexpr DictKey kKeys[] = {{sys::Width, {PsType::integer}, kRequired},
//                                {sys::Decode, {{PsType::array, kReadOnly}}}};
//   const ps_object* values[std::size(kKeys)];
//   if (!dictmatch(dict, kKeys, values)) return false;
#pragma once

#include <cstddef>
#include <initializer_list>
#include <span>

#include "core/interp/names.h"
#include "core/interp/object.h"

namespace rip {

struct AllowedType {
  PsType type = PsType::continuation;
  uint8_t access = kNoAccess;  // the least that the value must grant

  constexpr AllowedType() = default;
  constexpr AllowedType(PsType type, uint8_t access = kNoAccess) : type(type), access(access) {}
};

enum KeyPresence : bool { kOptional, kRequired };

struct DictKey {
  sys::Number key;
  KeyPresence presence;
  uint8_t type_count;  // 0: a value of any type
  AllowedType types[9];

  constexpr DictKey(sys::Number key, std::initializer_list<AllowedType> allowed,
                    KeyPresence presence = kOptional)
      : key(key), presence(presence), type_count(static_cast<uint8_t>(allowed.size())), types{} {
    size_t i = 0;
    for (const AllowedType& type : allowed) types[i++] = type;
  }
};

// One value for each key, null where an optional key is absent. Raises `undefined`, `typecheck` or
// `invalidaccess` for the first key that does not fit, with its name in the error information.
[[nodiscard]] bool dictmatch(const ps_object& dict, std::span<const DictKey> keys,
                             std::span<const ps_object*> values);

// The same for a single key.
[[nodiscard]] bool dictmatch_key(const ps_object& dict, const DictKey& key,
                                 const ps_object*& value);

template <size_t N>
[[nodiscard]] bool dictmatch(const ps_object& dict, const DictKey (&keys)[N],
                             const ps_object* (&values)[N]) {
  return dictmatch(dict, std::span<const DictKey>(keys), std::span<const ps_object*>(values));
}

}  // namespace rip
