// Which names a volume can keep as they are.
#include "framework/native_names.h"

#include <algorithm>

#include "framework/text.h"

namespace rip {
namespace {

constexpr size_t kShortBase = 8, kShortExtension = 3, kLongestName = 253;

bool is_allowed(char c, NameKind kind) {
  constexpr std::string_view kNever = "\"\\/:<>|*?", kNotInShortNames = " ,;+=[]";
  return static_cast<unsigned char>(c) >= ' ' && kNever.find(c) == kNever.npos &&
         (kind == kLongNames || kNotInShortNames.find(c) == kNotInShortNames.npos);
}

std::string upper_case(std::string_view name) {
  std::string upper(name);
  for (char& c : upper) {
    if (c >= 'a' && c <= 'z') c = static_cast<char>(c - 'a' + 'A');
  }
  return upper;
}

bool is_device_name(std::string_view base) {
  if (base == "AUX" || base == "CON" || base == "NUL" || base == "PRN") return true;
  return base.size() == 4 && (base.starts_with("COM") || base.starts_with("LPT")) &&
         base[3] >= '1' && base[3] <= '9';
}

bool fits_short_form(std::string_view name) {
  size_t dot = name.find('.');
  if (dot == name.npos) return name.size() <= kShortBase;
  return dot > 0 && dot <= kShortBase && dot == name.rfind('.') &&
         name.size() - dot - 1 <= kShortExtension;
}

std::string reduced(std::string_view name, const NameReductions& reductions) {
  std::string result;
  while (!name.empty()) {
    auto found = std::find_if(reductions.rbegin(), reductions.rend(), [&](const auto& pair) {
      return !pair.first.empty() && name.starts_with(pair.first);
    });
    bool replaced = found != reductions.rend();
    result += replaced ? std::string_view(found->second) : name.substr(0, 1);
    name.remove_prefix(replaced ? found->first.size() : 1);
  }
  return result;
}

}  // namespace

std::optional<std::string> CanonicalNameForKind(std::string_view name, NameKind kind) {
  if (name.empty() || name.size() > kLongestName || name.ends_with(' ') || name.ends_with('.') ||
      !FwStrIsValidText(name) ||
      !std::ranges::all_of(name, [&](char c) { return is_allowed(c, kind); })) {
    return {};
  }
  std::string form = upper_case(name);
  if (is_device_name(std::string_view(form).substr(0, form.find('.')))) return {};
  if (kind == kShortNames && (form != name || !fits_short_form(name))) return {};
  return form;
}

std::string MakeShortNameStem(std::string_view name, const NameReductions& reductions) {
  std::string stem = upper_case(reduced(name, reductions));
  std::erase_if(stem, [](char c) { return c == '.' || c == 0x7F || !is_allowed(c, kShortNames); });
  if (!FwStrIsValidText(stem)) std::erase_if(stem, [](char c) { return c & 0x80; });
  stem.resize(FwStrWholeCharacters(stem, kShortBase));
  if (is_device_name(stem)) stem += '~';
  return stem.empty() ? "(NULL)" : stem;
}

}  // namespace rip
