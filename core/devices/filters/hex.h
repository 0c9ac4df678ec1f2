// Hexadecimal digits, the same in every locale.
#pragma once

namespace rip {

constexpr char kHexDigits[] = "0123456789ABCDEF";

// 0 to 15, or -1 for anything else, the end of a file included.
constexpr int hex_value(int character) {
  if (character >= '0' && character <= '9') return character - '0';
  if (character >= 'A' && character <= 'F') return character - 'A' + 10;
  if (character >= 'a' && character <= 'f') return character - 'a' + 10;
  return -1;
}

}  // namespace rip
