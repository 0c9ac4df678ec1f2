// From the bytes of a job to text.
#include "core/interp/ink_names.h"

#include <algorithm>
#include <cstdint>

#include "core/interp/dict.h"
#include "core/interp/names.h"
#include "core/interp/string_text.h"
#include "framework/blanks.h"
#include "framework/text.h"

namespace rip {

// Brings the spellings of an ink's name to one text, so that the bytes of a job and the name in a
// setup can be compared. ink_name_text drops the blanks around a name, keeps what is valid text
// and converts the rest byte by byte. respell_ink and ink_lookup both build on it.
std::string ink_name_text(std::string_view bytes) {
  const std::string_view name = without_blanks_around(bytes);
  // A name of nothing but blanks stays as it is, rather than becoming empty.
  if (!name.empty()) bytes = name;
  constexpr std::u16string_view kFrom0x80 =
      u"\u20AC\u0081\u201A\u0192\u201E\u2026\u2020\u2021\u02C6\u2030\u0160\u2039\u0152\u008D\u017D"
      u"\u008F\u0090\u2018\u2019\u201C\u201D\u2022\u2013\u2014\u02DC\u2122\u0161\u203A\u0153\u009D"
      u"\u017E\u0178";
  if (FwStrIsValidText(bytes)) return std::string(bytes);
  std::u16string wide;
  for (char byte : bytes) {
    const auto code = static_cast<uint8_t>(byte);
    // 0x99 takes entry 25, U+2122; 0xE9 stands for itself, U+00E9.
    wide += code >= 0x80 && code < 0xA0 ? kFrom0x80[code - 0x80] : char16_t{code};
  }
  return FwStrWideToText(wide);
}

std::string ink_name_text(const ps_object& object) {
  return ink_name_text(name_or_string_text(object));
}

bool respell_ink(ps_object& ink) {
  constexpr size_t kLongestName = 127;
  if (!ink.is(PsType::name) && !ink.is(PsType::string)) return true;
  const std::string text = ink_name_text(ink);
  // With a longer text cache_name would fail with limitcheck, so the ink keeps its spelling and
  // that counts as success.
  if (text == name_or_string_text(ink) || text.size() > kLongestName) return true;
  name_record* name = cache_name(text);
  if (name) ink = ps_name(name);
  return name != nullptr;
}

ps_object* ink_lookup(const ps_object& dict, std::string_view ink) {
  if (ps_object* found = dict_lookup(dict, ink)) return found;
  const std::string text = ink_name_text(ink);
  ps_object* found = dict_lookup(dict, text);
  auto is_ascii = [](char byte) { return static_cast<uint8_t>(byte) < 0x80; };
  // For a pure ASCII name the search ends here; the scan below converts name keys one by one.
  if (found || std::ranges::all_of(ink, is_ascii)) return found;
  dict_each(dict, [&](const ps_object& key, ps_object& value) {
    if (key.is(PsType::name) && ink_name_text(key) == text) found = &value;
    return !found;
  });
  return found;
}

}  // namespace rip
