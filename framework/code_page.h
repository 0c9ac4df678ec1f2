// How the bytes of a text form characters: UTF-8, or a code page of one or two bytes a character.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace rip {

struct CodePage {
  static constexpr char16_t kNone = 0;

  bool is_utf8 = true;  // then the rest is empty
  // Indexed by the bytes of a character, the first in the high half: the character, or kNone.
  std::vector<char16_t> characters;
  // The bytes that begin a character of two.
  std::vector<bool> leads;
  // Indexed by the character: its bytes, or 0.
  std::vector<uint16_t> bytes;
};

// UTF-8 until another is set, which happens at start-up, before there is a second thread.
const CodePage& code_page();
// Takes a name as the C library knows it, such as "ISO-8859-1". False for one that is not known;
// the code page is UTF-8 then.
bool set_code_page(const std::string& name);

}  // namespace rip
