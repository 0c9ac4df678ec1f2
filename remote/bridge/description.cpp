// Keys and keywords.
#include "remote/bridge/description.h"

#include <algorithm>

namespace rip {

const device_param& corba_find_key(const device_param& dictionary, std::string_view key,
                                   std::initializer_list<ParamType> kinds, const char* missing) {
  const std::span<const device_param> entries = entries_of(dictionary);
  // The whole key goes first, or a struct's member x could be sent in the place of its xy.
  auto found = std::ranges::find(entries, key, &device_param::key);
  if (found == entries.end()) {
    found =
        std::ranges::find_if(entries, [&](const auto& one) { return key.starts_with(one.key()); });
  }
  if (found == entries.end()) throw Refusal{missing};
  if (kinds.size() > 0 && std::ranges::count(kinds, found->value_type) == 0) throw Refusal{missing};
  return *found;
}

std::optional<size_t> corba_match_keyword(std::string_view text,
                                          std::span<const std::string_view> words) {
  auto found = std::ranges::find_if(words, [&](auto word) { return word.starts_with(text); });
  if (found == words.end()) return {};
  return found - words.begin();
}

}  // namespace rip
