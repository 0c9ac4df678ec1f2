// Text that comes in pieces.
#include "framework/text_pieces.h"

#include <algorithm>

#include "framework/text.h"

namespace rip {

size_t unfinished_bytes(std::string_view text) {
  constexpr size_t kMost = 3;
  size_t invalid = 0;
  while (!text.empty()) {
    const TextCharacter character = first_character(text);
    invalid = character.code & kInvalidCode ? invalid + 1 : 0;
    text.remove_prefix(std::max<size_t>(character.length, 1));
  }
  return std::min(invalid, kMost);
}

}  // namespace rip
