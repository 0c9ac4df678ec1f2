// The rules of a dialog, and its choices among names.
#include "app/managers/windows/form.h"

#include <algorithm>

#include "app/managers/colorant_families.h"
#include "app/managers/output_devices.h"
#include "app/shell/preferences.h"
#include "calibration/services.h"

namespace rip {

std::string shown_name(std::string_view name) {
  return is_reserved_name(name) ? translated(name) : std::string(name);
}

std::string shown_device(std::string_view device) {
  if (IsMultiDevicePluginDevice(device)) return std::string(device);
  return translated(CalibrationDeviceDisplayName(device));
}

std::string shown_color_space(std::string_view space) {
  return translated(ColorSpaceDisplayName(space));
}

int row_of(const Names& names, std::string_view name) {
  const auto found = std::ranges::find(names, name);
  return found == names.end() ? -1 : int(found - names.begin());
}

FxField with_range(FxField field, double lower, double upper) {
  field.range = [=] { return FxRange{lower, upper}; };
  return field;
}

Form::Form(std::string_view layout) : FxDialogRecord(layout) {
  on_update = [this] {
    for (const auto& rule : rules_) rule();
  };
}

Form::Form(std::string_view layout, const FwCfgRecordDescriptor& descriptor, void* record)
    : Form(layout) {
  FxDialogBindKeys(*this, descriptor.keys, record);
}

void Form::always(std::function<void()> rule) {
  rules_.push_back(std::move(rule));
}

void Form::enable_when(std::string_view name, Condition holds) {
  always([&item = (*this)[name], holds] { FxControlEnable(item, holds()); });
}

void Form::show_when(std::string_view name, Condition holds) {
  always([&item = (*this)[name], holds] { FxControlShow(item, holds()); });
}

void Form::show_text(std::string_view item, std::function<std::string()> text) {
  (*this)[item].field = FxFieldShowing(std::move(text));
}

void Form::on_press(std::string_view button, std::function<void()> handler) {
  (*this)[button].on_activate = std::move(handler);
}

void Form::on_change(std::string_view item, std::function<void()> handler) {
  (*this)[item].on_change = [handler](const FxControlEvent&) { handler(); };
}

void Form::pick_row(std::string_view name, std::function<Names()> entries, std::function<int()> row,
                    std::function<void(int)> choose) {
  FxControlItem& item = (*this)[name];
  item.flags |= kFxRaw | kFxDisplayOnly;
  item.choices = entries;
  item.field = {.type = FxType::integer, .get = [row] { return FxValue(int32_t(row())); }};
  item.on_change = [entries, choose](const FxControlEvent& event) {
    const int chosen = std::get<int32_t>(event.value);
    if (chosen < std::ssize(entries())) choose(chosen);
  };
  always([&item] {
    if (item.choices() != item.shown.entries) FxControlListChanged(item);
  });
}

void Form::pick_name(std::string_view item, std::function<Names()> names,
                     std::function<std::string()> name,
                     std::function<void(const std::string&)> choose, Shown shown) {
  auto entries = [names, shown] {
    Names all = names();
    for (std::string& one : all) one = shown(one);
    return all;
  };
  pick_row(
      item, entries, [=] { return row_of(names(), name()); },
      [=](int row) { choose(names()[size_t(row)]); });
}

void Form::offer(std::string_view item, std::function<Names()> names, Shown shown) {
  const FxField text = (*this)[item].field;
  pick_name(
      item, std::move(names), [text] { return std::get<std::string>(text.get()); },
      [text](const std::string& name) { text.set(name); }, shown);
}

void Form::offer(std::string_view item, Names names, Shown shown) {
  offer(
      item, [names = std::move(names)] { return names; }, shown);
}

bool Form::refuse(std::string_view item, std::string_view message) {
  return FxControlRefuse((*this)[item], ui_preferences.disable_warnings ? "" : message);
}

bool check_new_name(Form& form, std::string_view item, std::string_view name, bool is_taken,
                    const NameMessages& messages) {
  if (name.find_first_not_of(" \t") == name.npos) return form.refuse(item, messages.empty);
  if (messages.reserved && is_reserved_name(name)) return form.refuse(item, messages.reserved);
  return !is_taken || form.refuse(item, messages.taken);
}

}  // namespace rip
