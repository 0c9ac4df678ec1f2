// The dialog of a choice from a list.
#include "app/managers/windows/list_choice.h"

#include "framework/gui/lists.h"

namespace rip {

// Fills a form from the given choice, runs it, and leaves the result in the same object. Most
// callbacks refer to that object instead of copying it, so items, entries and input are read live
// and may change while the dialog is open.
bool RunListChoice(ListChoice& choice) {
  Form form("list_choice");
  FxDialogSetTitle(form, choice.title);
  FxControlSetLabel(form["ok"], choice.button);
  FxControlItem& list = form["list"];
  if (choice.multiple) list.flags |= kFxMultiple;
  list.rows = {.count = [&] { return int(choice.items.size()); },
               .cell = [&](int row, int) { return choice.items[size_t(row)]; }};
  FxListSelect(list, choice.selected);
  // Gives the check box something to bind to when the caller passes no flag; the box is hidden
  // then and its value is dropped.
  bool unused = false;
  form["check"].field = FxFieldOf(choice.long_format ? *choice.long_format : unused);
  FxControlShow(form["check"], choice.long_format);
  // Entries win over the free text: with a label and entries only the choice is shown, though both
  // controls write to the same input.
  const bool has_text = !choice.input_label.empty() && choice.entries.empty();
  for (const char* item : {"text", "choice"}) {
    form[item].field = FxFieldOf(choice.input, kSettingNameSize);
    FxControlSetLabel(form[item], choice.input_label);
  }
  FxControlShow(form["text"], has_text);
  FxControlShow(form["choice"], !choice.entries.empty());
  form.pick_name(
      "choice", [&] { return choice.entries; }, [&] { return choice.input; },
      [&](const std::string& entry) {
        choice.input = entry;
        if (!choice.on_input) return;
        choice.on_input();
        // The callback may have replaced the items, so the rows are counted anew and the old row
        // numbers are deselected.
        FxControlListChanged(list);
        FxListSelect(list, {});
      });
  if (has_text) {
    FxControlFocus(form["text"]);
    form.on_change("list", [&] {
      if (FxListSelectedRow(list) >= 0)
        choice.input = choice.items[size_t(FxListSelectedRow(list))];
    });
  }
  form.on_ok = [&] { return !choice.accepts || choice.accepts(); };
  const bool confirmed = run_dialog(form);
  // Copied back after Cancel too, so the caller has to look at the result first.
  choice.selected = FxListSelection(list);
  return confirmed;
}

}  // namespace rip
