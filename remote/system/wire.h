// Texts and 64-bit numbers as they travel.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "TsnTypes.hh"

namespace rip {

// Zero bytes are left out, and what is no character becomes U+FFFD.
TsnTypes::UniString uni_string(std::string_view text);
TsnTypes::UniStringList uni_string_list(const std::vector<std::string>& texts);
// Nothing for a text with a zero or half a character in it, which would name something else.
std::optional<std::string> uni_string_text(const TsnTypes::UniString& units);
std::string octet_string_text(const TsnTypes::OctetString& bytes);

inline TsnTypes::Int32x2 to_words(int64_t number) {
  return {static_cast<CORBA::ULong>(number), static_cast<CORBA::Long>(number >> 32)};
}
inline int64_t from_words(const TsnTypes::Int32x2& words) {
  return int64_t{words.high} << 32 | words.low;
}

}  // namespace rip
