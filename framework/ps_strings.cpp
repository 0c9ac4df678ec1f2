// String literals as PostScript reads them.
#include "framework/ps_strings.h"

#include <algorithm>

namespace rip {
namespace {

bool is_octal(std::string_view text) {
  return !text.empty() && text[0] >= '0' && text[0] <= '7';
}

char take(std::string_view& text) {
  char first = text[0];
  text.remove_prefix(1);
  return first;
}

char take_escaped(std::string_view& text) {
  if (!is_octal(text)) return take(text);
  unsigned code = 0;
  // Three digits at most, so \0501 is '(' and then the digit 1. A code above 255 keeps its low
  // eight bits.
  for (int digits = 0; digits < 3 && is_octal(text); ++digits) code = code * 8 + (take(text) - '0');
  return static_cast<char>(code);
}

}  // namespace

void skip_white_space(std::string_view& text) {
  text.remove_prefix(std::min(text.find_first_not_of(" \t\n\v\f\r"), text.size()));
}

std::string PutPsString(std::string_view text) {
  std::string literal = "(";
  for (char c : text) {
    // Bytes from 128 on are negative where char is signed, and pass unchanged. Three digits are
    // written each time, so that a digit of the text after them isn't read as part of the code.
    if (c >= 0 && c < ' ') {
      literal += {'\\', '0', static_cast<char>('0' + c / 8), static_cast<char>('0' + c % 8)};
      continue;
    }
    if (c == '(' || c == ')' || c == '\\') literal += '\\';
    literal += c;
  }
  return literal + ")";
}

std::optional<std::string> ParsePsString(std::string_view& text) {
  // Works on a copy, so the caller's text stays as it was when no whole literal is found.
  std::string_view rest = text;
  skip_white_space(rest);
  if (rest.empty() || take(rest) != '(') return {};
  std::string value;
  for (int depth = 1; !rest.empty();) {
    char c = take(rest);
    if (c == '\\' && rest.empty()) break;
    // Only bare parentheses count; take_escaped has already consumed those behind a backslash.
    depth += (c == '(') - (c == ')');
    if (depth == 0) {
      text = rest;
      return value;
    }
    value += c == '\\' ? take_escaped(rest) : c;
  }
  return {};
}

}  // namespace rip
