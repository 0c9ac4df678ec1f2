// The dialog of languages.
#include "app/shell/windows/language_dialog.h"

#include <algorithm>

#include "app/managers/windows/form.h"
#include "app/shell/alerts.h"
#include "app/shell/languages.h"
#include "app/shell/product.h"
#include "app/shell/shutdown.h"
#include "framework/gui/lists.h"
#include "framework/locale.h"

namespace rip {
namespace {

// Lets the operator pick the user-interface language from a modal list, either at start-up when no
// usable language is current or later on request. Both entry points load the list of languages and
// pass it to run_language_dialog, which differs for them only in the question asked. Picking
// another language asks for consent and writes the setting for the next run, and the program is
// then ended once the dialog has closed.
enum Result { kCancelled = 0, kConfirmed = 1, kQuit = 2 };

bool switch_to(const UiLanguage& language, bool changing_later) {
  const char* question = changing_later
                             ? "Switching languages requires %s to be restarted and may cause this "
                               "installation to become corrupted.\n"
                               "Do you wish to continue, causing %s to quit?"
                             : "Selecting this language requires %s to be restarted.\n"
                               "Do you wish to continue, causing %s to quit?";
  if (!confirmf(question, GetProductName(), GetProductName())) return false;
  if (FpLocaleWriteSetting(language.code.text())) {
    alert("RIP will boot into %s on next run. ", language.name.text());
  } else {
    alert("The choice of language could not be saved.");
  }
  // True means that the operator agreed to quit, not that the setting was written.
  return true;
}

void run_language_dialog(const std::vector<UiLanguage>& languages, bool changing_later) {
  Form form("language");
  FxControlItem& list = form["list"];
  list.rows = {.count = [&] { return int(languages.size()); },
               .cell = [&](int row, int) { return languages[size_t(row)].name.text(); }};
  for (size_t row = 0; row < languages.size(); ++row) {
    if (languages[row].code == CurrentLanguageCode()) FxListSelect(list, {int(row)});
  }
  auto chosen = [&] { return languages[size_t(FxListSelectedRow(list))]; };
  // The row is tested first, because chosen() uses it as an index and a negative row would become
  // a huge one.
  form.enable_when("ok", [&] { return FxListSelectedRow(list) >= 0 && chosen().selectable; });
  form.on_press("quit", [&] { FxDialogEnd(form, kQuit); });
  bool restarts = false;
  form.on_ok = [&] {
    if (chosen().code == CurrentLanguageCode()) return true;
    // An assignment, not a comparison: the answer goes back to the dialog and is also kept for the
    // test after it has closed.
    return restarts = switch_to(chosen(), changing_later);
  };
  const int result = FxDialogRunModal(form);
  // Has to come before fatal_exit, and is skipped when the dialog was cancelled or quit.
  if (result == kConfirmed) SaveLanguageList(languages);
  if (restarts || result == kQuit) fatal_exit();
}

}  // namespace

void SelectUiLanguage() {
  const bool is_first_choice = !LanguageListExists();
  const std::vector<UiLanguage> languages = LoadLanguageList();
  // The translation file may have gone bad since the language was chosen.
  auto is_current = [](const UiLanguage& language) {
    return language.selectable && language.code == CurrentLanguageCode();
  };
  if (is_first_choice) {
    alert(
        "Please select the user-interface language. This will bind this installation to the "
        "language chosen.\n\nNote that switching languages later may cause this installation to "
        "become corrupted.");
  } else if (std::ranges::any_of(languages, is_current)) {
    // A list exists and the current language is still selectable, so start-up goes on without a
    // dialog.
    return;
  }
  run_language_dialog(languages, false);
}

void ChangeUiLanguage() {
  run_language_dialog(LoadLanguageList(), true);
}

}  // namespace rip
