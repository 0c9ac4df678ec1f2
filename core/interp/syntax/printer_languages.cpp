// The languages of a print stream.
#include "core/interp/syntax/printer_languages.h"

#include <algorithm>
#include <charconv>

#include "core/interp/syntax/scanner.h"

namespace rip {
namespace {

constexpr std::string_view kReset = "\033E", kControl = "@PJL";
constexpr std::string_view kCommands = "!R!", kLastCommand = "EXIT";  // a make's own, up to ";"
constexpr std::string_view kPortControl = "\033\1@EJL";  // of ink printers, in lines too

struct FirstBytes {
  std::string_view text;  // '#' stands for a digit
  std::string_view next;  // one of these is behind it, if there are any
  std::string_view language;
};

// Not every program resets the printer first. Letters choose their paper before they draw, so who
// begins with HP-GL has a plot. No PostScript begins with these words of it. Where PCL has a digit
// or small letter, ESC/P has control codes and other letters. Its lists may begin with the width of
// their type.
constexpr FirstBytes kFirstBytes[] = {
    {"%!", "", language::kPostScript},
    {"\1M", "", language::kPostScript},  // in tagged binary form
    {"IN;", "", language::kHpgl},
    {";IN;", "", language::kHpgl},
    {"INSP#", "", language::kHpgl},
    {"IN SP#", "", language::kHpgl},
    {"INPS#", "", language::kHpgl},
    {"INVS#", "", language::kHpgl},
    {"INIP#", "", language::kHpgl},
    {"INPU;", "", language::kHpgl},
    {"IN", "\r\n", language::kHpgl},
    {"SP#;", "", language::kHpgl},
    {"PU;", "", language::kHpgl},
    {"DF;", "", language::kHpgl},
    {"BP", ";0123456789", language::kHpgl},
    {"\033.", "", language::kHpgl},
    {"\033%-1B", "", language::kHpgl},
    {"\033%0B", "", language::kHpgl},
    {"\033%1B", "", language::kHpgl},
    {"\033E\033%-1B", "", language::kHpgl},
    {"\033E\033%0B", "", language::kHpgl},
    {"\033E\033%1B", "", language::kHpgl},
    {kReset, "", language::kPcl},
    {"\033%#", "", language::kPcl},
    {"\033(#", "", language::kPcl},
    {"\033(s#", "", language::kPcl},
    {"\033&", "adfklpsu", language::kPcl},
    {"\033*", "bcoprtv", language::kPcl},
    {"\033", "", language::kEscp},
    {"\017\033", "@012345678MPx", language::kEscp},
    {"\022\033", "@012345678MPx", language::kEscp},
    {"\021\033", "@012345678MPx", language::kEscp},
    {"\030\033", "@012345678MPx", language::kEscp},
    {") HP-PCL XL", "", language::kNone},
    {"%PDF-", "", language::kNone},
    {"\xFF\xD8\xFF", "", language::kNone},
    {"GIF8", "", language::kNone},
    {"\x89PNG", "", language::kNone},
    {"II*", "", language::kNone},
    {"RIFF", "", language::kNone},
    {"8BPS", "", language::kNone},
    {"PK\3\4", "", language::kNone},
    {"\xD0\xCF\x11\xE0", "", language::kNone},
    {"\x1F\x8B\x08", "", language::kNone},
};

bool begins_with(std::string_view bytes, std::string_view text) {
  const auto fits = [](char byte, char wanted) {
    return wanted == '#' ? byte >= '0' && byte <= '9' : byte == wanted;
  };
  return bytes.size() >= text.size() &&
         std::ranges::equal(bytes.substr(0, text.size()), text, fits);
}

std::string_view language_of(std::string_view bytes) {
  for (const FirstBytes& first : kFirstBytes) {
    if (!begins_with(bytes, first.text)) continue;
    const std::string_view rest = bytes.substr(first.text.size());
    if (first.next.empty() || (!rest.empty() && first.next.find(rest[0]) != rest.npos))
      return first.language;
  }
  const bool is_phone_photo = bytes.substr(0, 5).ends_with("ftyp");  // its length is before it
  return is_phone_photo ? language::kNone : std::string_view();
}

// Job control minds neither case nor blanks.
std::string condensed(std::string_view line) {
  std::string text;
  for (char c : line) {
    if (c > ' ') text += c >= 'a' && c <= 'z' ? char(c - 32) : c;
  }
  return text;
}

constexpr std::string_view kEnter = "@PJLENTERLANGUAGE=";

// Names may hold any byte. But the line that the document follows can have lost its end on the way,
// or have a return alone.
size_t length_of_control(std::string_view rest) {
  size_t end = std::min(rest.find('\n'), rest.size() - 1) + 1;
  end = std::min(end, rest.find(kLeaveLanguage));
  const std::string_view line = rest.substr(0, end);
  const size_t odd_end = line.find_first_of("\r\033%");
  if (odd_end == line.npos || !condensed(line.substr(0, odd_end)).starts_with(kEnter)) return end;
  const size_t behind_returns = line.find_first_not_of('\r', odd_end);
  return behind_returns == line.npos || line[behind_returns] == '\n' ? end : behind_returns;
}

std::string entered_language(std::string_view line) {
  constexpr size_t kLongestName = 32;  // more is damaged, and no name to look up
  std::string text = condensed(line);
  if (!text.starts_with(kEnter)) return {};
  text = text.substr(kEnter.size(), kLongestName);
  return text.starts_with(language::kHpgl) ? std::string(language::kHpgl) : text;
}

size_t length_of_commands(std::string_view rest) {
  const std::string_view commands = rest.substr(0, rest.find('\033'));
  const auto same = [](char a, char b) { return (a & ~32) == b; };
  const auto last = std::ranges::search(commands, kLastCommand, same);
  const auto end = std::find(last.begin(), commands.end(), ';');
  return size_t(end - commands.begin()) + (end != commands.end());
}

}  // namespace

std::string_view behind_blanks(std::string_view bytes) {
  const auto is_blank = [](char c) {
    return (character_classes[uint8_t(c)] & (kWhiteSpace | kSerialEnd)) && c != kReset[0];
  };
  return {std::ranges::find_if_not(bytes, is_blank), bytes.end()};
}

int32_t copies_in_control(std::string_view control) {
  constexpr std::string_view kOrders[] = {"@PJLSETQTY=", "@PJLSETCOPIES="};  // sorted sets, or not
  int32_t copies = 1;
  while (!control.empty()) {
    const std::string line = condensed(control.substr(0, control.find('\n')));
    control.remove_prefix(std::min(control.find('\n'), control.size() - 1) + 1);
    for (std::string_view order : kOrders) {
      int32_t ordered = 0;
      if (const size_t at = line.find(order); at != line.npos)
        std::from_chars(line.data() + at + order.size(), line.data() + line.size(), ordered);
      copies = std::max(copies, ordered);
    }
  }
  return copies;
}

DocumentStart find_document(std::string_view bytes, bool in_control) {
  DocumentStart start;
  const auto may_begin_with = [](std::string_view text, std::string_view rest) {
    return !rest.empty() && text.starts_with(rest.substr(0, text.size()));  // `bytes` may break off
  };
  for (;;) {
    const std::string_view rest = behind_blanks(bytes.substr(start.place));
    const size_t at = bytes.size() - rest.size();
    if (rest.starts_with(kLeaveLanguage)) {
      start = {at + kLeaveLanguage.size(), {}};
    } else if ((start.place > 0 || in_control) && start.language.empty() &&
               may_begin_with(kControl, rest)) {
      const std::string_view line = rest.substr(0, length_of_control(rest));
      start = {at + line.size(), entered_language(line)};
      // Its text may begin with blank lines.
      if (!start.language.empty() && start.language != language::kPostScript) return start;
    } else if (rest.starts_with(kPortControl) ||
               (start.place > 0 && rest.starts_with(kPortControl.substr(2)))) {
      start.place = std::min(at + rest.substr(0, rest.find('\n')).size() + 1, bytes.size());
    } else if (rest.starts_with(kCommands) ||
               (start.place > 0 && may_begin_with(kCommands, rest))) {
      start.place = at + length_of_commands(rest);
    } else if (rest.starts_with(kReset) && behind_blanks(rest.substr(2)).starts_with("%!")) {
      start.place = at + kReset.size();
    } else {
      if (rest.empty()) start.place = at;
      if (start.language.empty()) start.language = language_of(rest);
      return start;
    }
  }
}

}  // namespace rip
