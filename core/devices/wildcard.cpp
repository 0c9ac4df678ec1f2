// Names against patterns. Only the last "*" is ever tried again, so no pattern takes more than
// pattern times name steps.
#include "core/devices/wildcard.h"

#include <string>

namespace rip {

bool wildcard_match(std::string_view pattern, std::string_view name) {
  constexpr size_t kNone = std::string_view::npos;
  size_t p = 0;
  size_t n = 0;
  size_t star = kNone;   // just behind the last "*"
  size_t star_name = 0;  // where its run ends for now
  while (n < name.size()) {
    if (p < pattern.size() && pattern[p] == '*') {
      star = ++p;
      star_name = n;
      continue;
    }
    if (p < pattern.size()) {
      bool escaped = pattern[p] == '\\' && p + 1 < pattern.size();
      size_t at = escaped ? p + 1 : p;
      if (pattern[at] == name[n] || (!escaped && pattern[at] == '?')) {
        p = at + 1;
        ++n;
        continue;
      }
    }
    if (star == kNone) return false;
    p = star;
    n = ++star_name;
  }
  while (p < pattern.size() && pattern[p] == '*') ++p;
  return p == pattern.size();
}

bool wildcard_match_escaped(std::string_view pattern, std::string_view name) {
  if (name.find('\\') == std::string_view::npos) return wildcard_match(pattern, name);
  std::string plain;
  for (size_t i = 0; i < name.size(); ++i) {
    if (name[i] == '\\' && i + 1 < name.size()) ++i;
    plain += name[i];
  }
  return wildcard_match(pattern, plain);
}

}  // namespace rip
