// The dialog "Save Setup".
#include "app/managers/windows/name_dialog.h"

#include "app/managers/windows/list_choice.h"

namespace rip {

// Uses the general list dialog with a text field below the existing names; the callback reads the
// typed name from the list object, and Cancel gives no value.
std::optional<std::string> AskSetupName(const std::vector<std::string>& existing,
                                        const std::function<bool(const std::string&)>& accepts) {
  ListChoice list = {"Save Setup", "Save", existing};
  list.input_label = "Save As:";
  list.accepts = [&] { return accepts(list.input); };
  return RunListChoice(list) ? std::optional(list.input) : std::nullopt;
}

}  // namespace rip
