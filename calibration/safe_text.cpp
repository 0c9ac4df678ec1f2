// Harmless comments and strings.
#include "calibration/safe_text.h"

#include "framework/format.h"

namespace rip {
namespace {

bool is_printable(char c) {
  return c >= ' ' && c <= '~';
}

}  // namespace

std::string comment_text(std::string_view text) {
  std::string line;
  for (char c : text) {
    const bool doubles_a_mark = (c == '%' || c == '#') && line.ends_with(c);
    if (doubles_a_mark) line += ' ';
    line += is_printable(c) ? c : '?';
  }
  return line;
}

std::string ascii_string(std::string_view text) {
  std::string literal = "(";
  for (char c : text) {
    if (!is_printable(c) || c == '%' || c == '#') {
      literal += FwFormat(FormatMode::plain, "\\%03o", uint32_t{static_cast<uint8_t>(c)});
      continue;
    }
    if (c == '(' || c == ')' || c == '\\') literal += '\\';
    literal += c;
  }
  return literal + ")";
}

}  // namespace rip
