// In which language a document of a print stream is. Printers go by what a spooler has put before
// it, their job control, and without that by its first bytes.
#pragma once

#include <string>
#include <string_view>

namespace rip {

// Ends a document in any language. Lines of job control may follow.
constexpr std::string_view kLeaveLanguage = "\033%-12345X";

namespace language {
constexpr std::string_view kPostScript = "POSTSCRIPT", kPcl = "PCL", kHpgl = "HPGL", kEscp = "ESCP";
constexpr std::string_view kNone = "-";  // a picture, or another file with a format of its own
}  // namespace language

struct DocumentStart {
  size_t place = 0;      // behind job control; 0 without any, the end where nothing else comes
  std::string language;  // as job control calls it; empty where nobody can tell
};

// `bytes` may begin with white space. `in_control`: lines of job control have come before them.
DocumentStart find_document(std::string_view bytes, bool in_control = false);

// How many copies such lines of job control order.
int32_t copies_in_control(std::string_view control);

// White space, and what ends a job or text.
std::string_view behind_blanks(std::string_view bytes);

}  // namespace rip
