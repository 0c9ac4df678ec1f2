// Alerts and questions are dialogs like any other.
#include "framework/gui/alerts.h"

#include "framework/control.h"
#include "framework/gui/dialog.h"
#include "framework/gui/gui.h"

namespace rip {
namespace {

void require_kit() {
  if (!FxGuiIsInitialised()) FcControlFatal("FxSysMessageBox failed");
}

bool run_box(FxDialogRecord& box, std::string_view text) {
  while (text.ends_with('\n')) text.remove_suffix(1);
  FxDialogSetTitle(box, FcControlCaption());
  box["message"].field = FxFieldShowing([text] { return std::string(text); });
  return FxDialogRunModal(box) != 0;
}

}  // namespace

void FxSysMessageBox(FxAlertKind, std::string_view text) {
  require_kit();
  FxDialogRecord box("alert");
  run_box(box, text);
}

bool FxSysQuestion(FxAlertKind kind, bool yes_by_default, std::string_view text) {
  require_kit();
  FxDialogRecord box("question");
  if (kind != FxAlertKind::question) box["sign"].image = "information";
  box["yes"].on_activate = [&] { FxDialogEnd(box, 1); };
  box["no"].on_activate = [&] { FxDialogEnd(box, 0); };
  box[yes_by_default ? "yes" : "no"].flags |= kFxDefault | kFxFirstFocus;
  return run_box(box, text);
}

void FxAlertText(FxAlertKind kind, std::string_view text) {
  FxSysMessageBox(kind, FxTextToDisplay(text));
}

bool FxQuestionText(FxAlertKind kind, bool yes_by_default, std::string_view text) {
  return FxSysQuestion(kind, yes_by_default, FxTextToDisplay(text));
}

}  // namespace rip
