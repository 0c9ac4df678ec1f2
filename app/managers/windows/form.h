// A dialog of the managers. Its rules are given once, control by control, and hold from then on.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "framework/config/config_resources.h"
#include "framework/gui/manager_kit.h"

namespace rip {

using Names = std::vector<std::string>;

// The operator's own names are shown as they are, the program's in his language.
std::string shown_name(std::string_view name);
std::string shown_device(std::string_view device);  // also "Press" and "Curves"
std::string shown_color_space(std::string_view space);

// The row of a name, or -1.
int row_of(const Names& names, std::string_view name);

inline FxField FxFieldOf(ConfigFlag& flag) {
  return FxFieldOf({ConfigKind::boolean, "", 0}, &flag);
}
template <size_t size>
FxField FxFieldOf(ConfigText<size>& text) {
  return FxFieldOf(text.bytes, size);
}
FxField with_range(FxField field, double lower, double upper);

class Form : public FxDialogRecord {
 public:
  using Condition = std::function<bool()>;
  using Shown = std::string (*)(std::string_view name);

  explicit Form(std::string_view layout);
  Form(std::string_view layout, const FwCfgRecordDescriptor& descriptor, void* record);

  // Before each refresh, in the order in which they were given.
  void always(std::function<void()> rule);
  void enable_when(std::string_view item, Condition holds);
  void show_when(std::string_view item, Condition holds);
  void show_text(std::string_view item, std::function<std::string()> text);

  void on_press(std::string_view button, std::function<void()> handler);
  void on_change(std::string_view item, std::function<void()> handler);

  // A choice among entries that may change at any time. The row of none is -1.
  void pick_row(std::string_view item, std::function<Names()> entries, std::function<int()> row,
                std::function<void(int row)> choose);
  // The same for one among names.
  void pick_name(std::string_view item, std::function<Names()> names,
                 std::function<std::string()> name,
                 std::function<void(const std::string& name)> choose, Shown shown = shown_name);
  // And for a text that the item is bound to.
  void offer(std::string_view item, std::function<Names()> names, Shown shown = shown_name);
  void offer(std::string_view item, Names names, Shown shown = shown_name);

  // Says why, unless warnings are off, and gives the item the focus. Answers false.
  bool refuse(std::string_view item, std::string_view message = {});

 private:
  std::vector<std::function<void()>> rules_;
};

// What is said of a name for a setting that is missing, and of one that another has.
struct NameMessages {
  const char* empty = "Please enter a name containing some visible characters.";
  const char* taken = "Please enter a unique name.";
  const char* reserved = "Names in '()' are reserved for standard settings.";  // null: it may be
};
// False after the refusal.
bool check_new_name(Form& form, std::string_view item, std::string_view name, bool is_taken,
                    const NameMessages& messages = {});

// Runs the dialog that `bind` makes of a copy. The record changes only when that is confirmed.
template <typename Record, typename Bind>
bool edit_record(std::string_view layout, const FwCfgRecordDescriptor& descriptor, Record& record,
                 const Bind& bind) {
  Record copy = record;
  Form form(layout, descriptor, &copy);
  bind(form, copy);
  if (!run_dialog(form)) return false;
  record = copy;
  return true;
}

}  // namespace rip
