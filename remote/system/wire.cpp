// Texts on the wire.
#include "remote/system/wire.h"

#include <algorithm>

#include "framework/code_page.h"
#include "framework/text.h"

namespace rip {
namespace {

// First halves run from D800 to DBFF and second halves from DC00 to DFFF. The top six bits tell
// them apart.
bool is_first_half(char16_t unit) {
  return (unit & 0xFC00) == 0xD800;
}
bool is_second_half(char16_t unit) {
  return (unit & 0xFC00) == 0xDC00;
}

// Files are named in UTF-8 proper, not with an escape for each half.
std::string text_of_pair(char16_t first, char16_t second) {
  if (!code_page().is_utf8) return FwStrWideToText(std::u16string{first, second});
  // Each half carries ten bits: D83D and DE00 give 3D and 200, together F600, and with 10000 added
  // the character 1F600.
  return text_of_character(code_of_unicode(0x10000 + ((first & 0x3FF) << 10 | (second & 0x3FF))));
}

}  // namespace

TsnTypes::UniString uni_string(std::string_view text) {
  std::string visible(text);
  // `uni_string_text` refuses a text with a zero in it, so one that is sent must have none: "a",
  // zero, "b" goes out as "ab".
  std::erase(visible, '\0');
  const std::u16string wide = FwStrTextToWide(visible);
  TsnTypes::UniString units;
  units.length(static_cast<CORBA::ULong>(wide.size()));
  if (!wide.empty()) std::ranges::copy(wide, units.get_buffer());
  return units;
}

TsnTypes::UniStringList uni_string_list(const std::vector<std::string>& texts) {
  TsnTypes::UniStringList list;
  list.length(static_cast<CORBA::ULong>(texts.size()));
  for (CORBA::ULong i = 0; i < list.length(); ++i) list[i] = uni_string(texts[i]);
  return list;
}

// Goes unit by unit, and a pair takes two steps of the index. The units 0041 D83D give nothing at
// all, not "A", since the last one lacks its second half.
std::optional<std::string> uni_string_text(const TsnTypes::UniString& units) {
  std::string text;
  for (CORBA::ULong i = 0; i < units.length(); ++i) {
    const char16_t unit = units[i];
    if (unit == 0 || is_second_half(unit)) return {};
    if (!is_first_half(unit)) {
      text += text_of_character(code_of_unicode(unit));
    } else if (++i < units.length() && is_second_half(units[i])) {
      text += text_of_pair(unit, units[i]);
    } else {
      return {};
    }
  }
  return text;
}

std::string octet_string_text(const TsnTypes::OctetString& bytes) {
  if (bytes.length() == 0) return {};
  // The bytes are taken as they are, zeros included, with no conversion.
  return {bytes.get_buffer(), bytes.get_buffer() + bytes.length()};
}

}  // namespace rip
