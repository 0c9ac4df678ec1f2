// Characters of texts in UTF-8, without regard to any locale.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <string_view>

namespace rip::plugin {

constexpr bool is_digit(char c) {
  return c >= '0' && c <= '9';
}
constexpr bool is_letter(char c) {
  return (c | 0x20) >= 'a' && (c | 0x20) <= 'z';
}

// The bytes of the character that a UTF-8 text begins with.
constexpr size_t character_size(std::string_view text) {
  size_t size = 1;
  while (size < text.size() && (text[size] & 0xC0) == 0x80) size++;
  return size;
}

// As many whole characters as fit into `size` bytes.
constexpr std::string_view whole_characters(std::string_view text, size_t size) {
  if (text.size() <= size) return text;
  while (size > 0 && (text[size] & 0xC0) == 0x80) size--;
  return text.substr(0, size);
}

constexpr std::string_view first_characters(std::string_view text, size_t count) {
  size_t size = 0;
  while (size < text.size() && count-- > 0) size += character_size(text.substr(size));
  return text.substr(0, size);
}

// The text in a field, whether or not it has an end.
template <size_t size>
std::string_view field_text(const char (&field)[size]) {
  return {field, strnlen(field, size)};
}

}  // namespace rip::plugin
