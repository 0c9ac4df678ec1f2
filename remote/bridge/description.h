// Looking things up in what PostScript hands to the bridge. A key or a keyword may be cut short:
// it matches each word that begins with it.
#pragma once

#include <initializer_list>
#include <optional>
#include <span>
#include <string_view>

#include "core/devices/device.h"

namespace rip {

// Thrown where a description is of no use. Without a message nothing is said of it.
struct Refusal {
  const char* message;
};

inline std::span<const device_param> entries_of(const device_param& container) {
  return {container.value.entries, static_cast<size_t>(container.length)};
}

// Refuses with that message where the key is missing, or its value of none of the kinds. No kinds
// stand for all.
const device_param& corba_find_key(const device_param& dictionary, std::string_view key,
                                   std::initializer_list<ParamType> kinds, const char* missing);
// The place of the first word that matches.
std::optional<size_t> corba_match_keyword(std::string_view text,
                                          std::span<const std::string_view> words);

}  // namespace rip
