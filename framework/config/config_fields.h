// The types of a configuration record's fields, from which its keys follow:
//   struct Settings { ConfigName device = "TIFF"; ConfigFlag mirror = false; float size[2]; };
//   constexpr ConfigKey kKeys[] = {RIP_KEY(Settings, device, "/Device"), ...};
#pragma once

#include <concepts>
#include <cstddef>
#include <string>
#include <string_view>
#include <type_traits>

#include "framework/plugin_records.h"
#include "framework/text_record.h"

namespace rip {

struct ConfigFlag {
  constexpr ConfigFlag(bool on = false) : word(on) {}
  constexpr operator bool() const { return word != 0; }

  int32_t word;
};

template <typename Text>
concept TextLike = std::convertible_to<const Text&, std::string_view>;

// A longer text is cut at a whole character.
template <size_t size>
struct ConfigText {
  ConfigText() = default;
  template <TextLike Text>
  ConfigText(const Text& text) {
    FwStrNCpy(bytes, text, size);
  }

  operator std::string_view() const { return bytes; }
  std::string text() const { return bytes; }
  bool empty() const { return bytes[0] == 0; }
  template <TextLike Text>
  bool operator==(const Text& other) const {
    return std::string_view(bytes) == std::string_view(other);
  }

  char bytes[size] = {};
};
using ConfigName = ConfigText<32>;

// What a field for a name holds when it names nothing.
constexpr const char* kNoName = "(None)";

// Names in parentheses belong to the program.
constexpr bool is_reserved_name(std::string_view name) {
  return name.starts_with('(') && name.ends_with(')');
}

// For keys that came later than files which must still open, or that nobody has to write.
constexpr ConfigKey optional_key(ConfigKey key) {
  key.optional = true;
  return key;
}

template <typename Field>
constexpr ConfigKey config_key(const char* key, size_t offset, int32_t lower = 0,
                               int32_t upper = 0) {
  using Element = std::remove_extent_t<Field>;
  constexpr bool kMany = std::is_array_v<Field>;
  ConfigKey result = {ConfigKind::text,     key,   static_cast<uint32_t>(offset),
                      std::extent_v<Field>, lower, upper};
  if constexpr (std::is_same_v<Element, int32_t>) {
    result.kind = kMany ? ConfigKind::integers : ConfigKind::integer;
  } else if constexpr (std::is_same_v<Element, float>) {
    result.kind = kMany ? ConfigKind::reals : ConfigKind::real;
  } else if constexpr (std::is_same_v<Element, ConfigFlag>) {
    result.kind = kMany ? ConfigKind::booleans : ConfigKind::boolean;
  } else {
    result.size = sizeof Field::bytes;
  }
  return result;
}

// The bounds that dialogs hold the value to may follow the key.
#define RIP_KEY(record, field, key, ...) \
  config_key<decltype(record::field)>(key, offsetof(record, field) __VA_OPT__(, ) __VA_ARGS__)

}  // namespace rip
