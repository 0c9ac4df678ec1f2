// Harmless comments and strings.
#include "calibration/safe_text.h"

#include "framework/format.h"

namespace rip {
namespace {

// Each function copies a text byte by byte and replaces, escapes or splits whatever could end a
// PostScript comment or string early or pass for a marker.
bool is_printable(char c) {
  return c >= ' ' && c <= '~';
}

}  // namespace

std::string comment_text(std::string_view text) {
  std::string line;
  for (char c : text) {
    // Compared with what has been written, so a run is broken throughout: `%%%` becomes `% % %`.
    const bool doubles_a_mark = (c == '%' || c == '#') && line.ends_with(c);
    if (doubles_a_mark) line += ' ';
    line += is_printable(c) ? c : '?';
  }
  return line;
}

std::string ascii_string(std::string_view text) {
  std::string literal = "(";
  for (char c : text) {
    if (!is_printable(c) || c == '%') {
      // Always three digits, so that a digit behind it is not drawn in. Without the cast, byte 233
      // could be sign-extended instead of giving `\351`.
      literal += FwFormat(FormatMode::plain, "\\%03o", uint32_t{static_cast<uint8_t>(c)});
      continue;
    }
    if (c == '(' || c == ')' || c == '\\') literal += '\\';
    literal += c;
  }
  return literal + ")";
}

std::string record_string(std::string_view text) {
  // Paired by position: a line feed, the first, is written as a backslash and `n`.
  constexpr std::string_view kSpecial = "\n\r\\()", kLetters = "nr\\()";
  std::string literal = "(";
  for (char c : text) {
    // An escaped line end stands for nothing, and breaks what might be taken for a marker.
    if (c == '#' && literal.ends_with(c)) literal += "\\\n";
    const size_t special = kSpecial.find(c);
    literal += special == kSpecial.npos ? std::string{c} : std::string{'\\', kLetters[special]};
  }
  return literal + ")";
}

}  // namespace rip
