// The template formatter. Beside printf's conversions a template may have
//   %[1]s         an argument by its position
//   %t            text that is a message itself and gets translated
//   %(a%|b%|c%)   the alternative that an argument names, from 0
//   %{ ... %}     a passage for when an argument is not 0
// The arguments of alternatives and passages come before all others.
#pragma once

#include <span>
#include <string>
#include <string_view>

#include "framework/plugin_records.h"
#include "framework/text_record.h"

namespace rip {

// Follows each text argument in a message that is still to be translated, so that the translation
// finds the arguments' ends. Such a message is for FwMessageTranslate, never for the eye.
constexpr char kTextMarker = 8;

enum class FormatMode {
  plain,      // for files and PostScript: the same in every locale
  local,      // numbers in the operator's notation
  translate,  // plain, with markers where there are several text arguments
};

// Adds to `out` and answers true; a template that is wrong or asks for other arguments adds
// nothing.
bool format_template(std::string& out, FormatMode mode, std::string_view text,
                     std::span<const FwTextArg> arguments);

// The same with the arguments themselves; nothing comes back from a wrong template.
template <typename... Arguments>
std::string FwFormat(FormatMode mode, std::string_view text, const Arguments&... arguments) {
  const FwTextArg list[] = {FwTextArg(arguments)..., FwTextArg(0)};
  std::string out;
  static_cast<void>(format_template(out, mode, text, {list, sizeof...(arguments)}));
  return out;
}

// For plug-ins: adds to a record and answers how many bytes.
size_t FwStrPrintf(FwStrRecord& record, FormatMode mode, std::string_view text,
                   std::span<const FwTextArg> arguments);

// ---- For the translation, which reads templates backwards ----

struct Conversion {
  static constexpr int kFromArgument = -2;  // a width or precision given as '*'

  std::string_view before;  // the text between the conversion before and this one
  char letter = 0;          // 0 behind the last conversion
  int position = -1;
  bool left = false;
  bool zeros = false;
  bool alternate = false;
  bool half = false;  // a 16-bit number
  char plus = 0;
  int width = -1;
  int precision = -1;
};

// Takes the next conversion off the template; false when it is wrong.
bool next_conversion(std::string_view& text, Conversion& conversion);

}  // namespace rip
