// Alerts and questions, titled with the product's name. Their texts are always plain.
#pragma once

#include <string_view>

#include "framework/format.h"

namespace rip {

// An alert looks the same for all three; a question has a question mark only for the first.
enum class FxAlertKind { question = 1, warning = 2, stop = 3 };

// The text is shown as it is. Without the kit they end the program.
void FxSysMessageBox(FxAlertKind kind, std::string_view text);
bool FxSysQuestion(FxAlertKind kind, bool yes_by_default, std::string_view text);

// The text is translated.
void FxAlertText(FxAlertKind kind, std::string_view text);
bool FxQuestionText(FxAlertKind kind, bool yes_by_default, std::string_view text);

template <typename... Arguments>
void FxAlert(FxAlertKind kind, std::string_view text, const Arguments&... arguments) {
  FxAlertText(kind, FwFormat(FormatMode::translate, text, arguments...));
}
template <typename... Arguments>
bool FxMessageBoxTemplate(FxAlertKind kind, bool yes_by_default, std::string_view text,
                          const Arguments&... arguments) {
  return FxQuestionText(kind, yes_by_default, FwFormat(FormatMode::translate, text, arguments...));
}

}  // namespace rip
