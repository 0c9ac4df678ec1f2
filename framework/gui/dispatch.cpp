// What becomes of the operator's actions: values are converted, checked and stored, and the owner
// is told. Whatever calls a handler or shows an alert does so last or looks for its window again,
// because the dialog may be gone afterwards.
#include <algorithm>
#include <cmath>
#include <utility>

#include "framework/format.h"
#include "framework/gui/alerts.h"
#include "framework/gui/lists.h"
#include "framework/gui/toolkit.h"
#include "framework/integers.h"
#include "framework/paths.h"

namespace rip {
namespace {

constexpr double kStepsOfSlider = 200;

// By value: the handler may delete the record that it is part of.
template <typename Handler, typename... Arguments>
void call(Handler handler, Arguments&&... arguments) {
  if (handler) handler(std::forward<Arguments>(arguments)...);
}

std::string caption_in_message(const FxControlItem& item) {
  std::string caption = FxControlCaption(item);
  if (caption.ends_with(':')) caption.pop_back();
  return caption;
}

std::string range_message(const FxControlItem& item, FxRange range) {
  constexpr FormatMode kMode = FormatMode::translate;
  const std::string caption = caption_in_message(item);
  const std::string_view name = caption;
  if (item.kind == FxKind::integer) {
    const int32_t lower = integer_from_double<int32_t>(range.lower);
    const int32_t upper = integer_from_double<int32_t>(range.upper);
    if (name.empty()) {
      return FwFormat(kMode, "Value out of range: It should be between %d and %d", lower, upper);
    }
    return FwFormat(kMode, "Value out of range: \"%s\" should be between %d and %d", name, lower,
                    upper);
  }
  if (name.empty()) {
    return FwFormat(kMode, "Value out of range: It should be between %.*f and %.*f", item.decimals,
                    range.lower, item.decimals, range.upper);
  }
  return FwFormat(kMode, "Value out of range: \"%s\" should be between %.*f and %.*f", name,
                  item.decimals, range.lower, item.decimals, range.upper);
}

bool check_range(FxControlItem& item) {
  if (item.kind != FxKind::integer && item.kind != FxKind::real) return true;
  if (!item.field.get || item.has(kFxUnset | kFxReadOnly) || !FxControlIsUsable(item)) return true;
  const FxRange range = FxControlRange(item);
  const double value = FxValueNumber(item.field.get());
  // A bound that was typed exactly must pass, after its way through single precision and a factor.
  const double slack = item.field.type == FxType::real ? std::fabs(value) * 2e-7 : 0;
  if (range.lower == range.upper) return true;
  if (value + slack >= range.lower && value - slack <= range.upper) return true;
  return FxControlRefuse(item, range_message(item, range));
}

// ---- New values ----

// Entries reach the owner as it gave them, whatever language they were shown in.
void map_back_entry(const FxControlItem& item, FxControlEvent& event) {
  const auto* text = std::get_if<std::string>(&event.value);
  if (!text || text->empty()) return;
  const std::vector<std::string>& entries = item.shown.entries;
  const auto shows = [&](const std::string& entry) {
    return FxControlTranslate(item, entry) == *text;
  };
  if (size_t(event.row) >= entries.size() || !shows(entries[size_t(event.row)])) {
    const auto found = std::ranges::find_if(entries, shows);
    event.row = found == entries.end() ? -1 : int(found - entries.begin());
  }
  if (event.row < 0) {
    if (item.kind == FxKind::choice) event.value = {};  // the entry has gone meanwhile
    return;
  }
  const bool is_row = item.kind == FxKind::choice && !item.has(kFxNumbers) &&
                      (item.field.type == FxType::integer || item.field.type == FxType::truth);
  event.value = is_row ? FxValue(event.row) : FxValue(entries[size_t(event.row)]);
}

// A slider's events count in its range.
FxValue slider_value(const FxControlItem& item, const FxControlEvent& event) {
  const FxRange range = FxControlRange(item);
  const double span = range.upper - range.lower;
  const double amount = FxValueNumber(event.value);
  const bool whole = item.field.type != FxType::real;
  double value = std::round((range.lower + amount * span) * 100) / 100;
  if (event.kind == FxEvent::step) {
    double step = amount * span / kStepsOfSlider;
    if (whole) step = std::copysign(std::max(std::fabs(step), 1.0), step);
    value = std::clamp(FxValueNumber(item.field.get()), range.lower, range.upper) + step;
  }
  value = std::clamp(value, range.lower, range.upper);
  return whole ? FxValue(integer_from_double<int32_t>(std::round(value))) : FxValue(float(value));
}

// Brings the control's own form of a value into that of its field's kind.
void interpret(const FxControlItem& item, FxControlEvent& event) {
  auto* text = std::get_if<std::string>(&event.value);
  if (item.kind == FxKind::check) {
    event.value = (FxValueNumber(event.value) != 0) != item.has(kFxInverted);
  } else if (item.kind == FxKind::slider) {
    event.value = slider_value(item, event);
  } else if (item.kind == FxKind::choice || item.kind == FxKind::combo) {
    map_back_entry(item, event);
  } else if (item.kind == FxKind::folder && text) {
    FwFileEnsureTrailingSeparator(*text);
  }
  event.kind = FxEvent::changed;
}

// False for a path that does not fit: cut, it would name another file or folder.
bool fit_into_field(const FxControlItem& item, FxValue& value) {
  auto* text = std::get_if<std::string>(&value);
  if (!text || item.field.size == 0 || text->size() < item.field.size) return true;
  if (item.field.is_path || item.kind == FxKind::file || item.kind == FxKind::folder) return false;
  text->resize(FwStrWholeCharacters(*text, item.field.size - 1));
  return true;
}

void change_value(FxControlItem& item, FxControlEvent event) {
  item.shown.changes |= kFxValueChanged;  // whatever comes of it, the control shows the outcome
  if (!item.field.get || item.has(kFxReadOnly)) return;
  interpret(item, event);
  const bool stores = !item.has(kFxDisplayOnly);
  if (item.has(kFxMayBeEmpty) && event.value == FxValue(std::string())) {
    if (item.has(kFxUnset)) return;
    if (stores) FxControlSetUnset(item, true);
    event.value = {};
    return call(item.on_change, event);
  }

  // A real that reads as it did keeps the digits that are not shown.
  const FxValue present = item.field.get();
  const bool is_set = !item.has(kFxUnset);
  const bool reads_same = event.value == FxValue(FxValueText(present, item.decimals));
  if (is_set && reads_same) return;

  std::optional<FxValue> value = FxValueConvert(event.value, item.field.type, item.decimals);
  if (!value || !fit_into_field(item, *value)) {
    if (event.quiet) return;
    // Were the old value shown again, a second Enter would store that.
    item.shown.changes |= kFxTextRefused;
    const auto most = int32_t(item.field.size - 1);
    constexpr auto kTooLong = "The path is too long: It should have at most %d bytes";
    FxControlRefuse(item, value ? FwFormat(FormatMode::translate, kTooLong, most) : "");
    return;
  }
  if (is_set && *value == present) return;
  event.value = std::move(*value);
  if (stores) {
    FxControlSetUnset(item, false);
    if (item.field.set) item.field.set(event.value);
    item.dialog->window->last_typed = item.index;
  }
  call(item.on_change, event);
}

void browse(FxControlItem& item) {
  const bool folder = item.kind == FxKind::folder;
  FxSelectListDescriptor request;
  request.folder = folder;
  request.title = folder ? "Select Folder" : "Select File";
  request.path = item.shown.text;
  request.must_exist = folder || item.has(kFxMustExist);
  const uint32_t serial = item.dialog->window->serial;
  const std::vector<std::string> names = FxSelectListRun(request);
  if (names.empty() || !FxDialogFindRecord(serial)) return;
  change_value(item, {.item = item.index, .value = names[0]});
}

// ---- Buttons ----

void request_close(FxDialogRecord& dialog) {
  if (dialog.on_close) return call(dialog.on_close);
  if (dialog.items[0].has(kFxMainWindow)) return FcMenuQuit();
  FxDialogEnd(dialog, 0);
}

void confirm(FxDialogRecord& dialog) {
  const uint32_t serial = dialog.window->serial;
  const auto on_ok = dialog.on_ok;
  if ((!on_ok || on_ok()) && FxDialogFindRecord(serial)) FxDialogEnd(dialog, 1);
}

void press(FxControlItem& button) {
  FxDialogRecord& dialog = *button.dialog;
  if (button.name == "cancel") return request_close(dialog);
  const int typed = std::exchange(dialog.window->last_typed, -1);
  if (typed >= 0 && !check_range(dialog.items[size_t(typed)])) return;
  if (button.has(kFxChecksRanges) && !FxDialogCheckRanges(dialog)) return;
  if (button.name == "ok") return confirm(dialog);
  call(button.on_activate);
}

void change(FxControlItem& item, FxControlEvent event) {
  if (item.kind == FxKind::list) {
    if (event.rows == item.shown.selected) return;
    const uint32_t changes = item.shown.changes;
    FxListSelect(item, event.rows);
    item.shown.changes = changes | kFxValueChanged;  // it is in sight already
  } else if (item.kind != FxKind::log && item.kind != FxKind::view) {
    return change_value(item, std::move(event));
  }
  call(item.on_change, event);
}

void dispatch_to_item(FxControlItem& item, FxControlEvent event) {
  // The operator acted on something that is no longer true.
  if (item.shown.changes & (kFxListChanged | kFxValueChanged) || !FxControlIsUsable(item)) {
    item.shown.changes |= kFxListChanged;
    if (FxControlIsUsable(item)) FxBeep();
    return;
  }
  switch (event.kind) {
    case FxEvent::changed:
    case FxEvent::step:
      return change(item, std::move(event));
    case FxEvent::activated:
      if (item.kind == FxKind::button) return press(item);
      if (item.kind == FxKind::list && item.shown.selected.size() != 1) return;
      return call(item.on_activate);
    case FxEvent::browse:
      return browse(item);
    case FxEvent::drop: {
      FxControlItem& source = item.dialog->items[size_t(event.source)];
      if (source.shown.selected.empty() || !FxListAcceptsDrop(item, source, event.row)) return;
      FxControlListChanged(source);
      FxControlListChanged(item);
      return call(item.on_drop, source, std::min(event.row, FxListRowCount(item)));
    }
    case FxEvent::pointer:
      return call(item.on_pointer, event.pointer);
    default:
      return;
  }
}

}  // namespace

void FxDialogDispatchEvent(FxDialogRecord& dialog, FxControlEvent event) {
  if (event.kind == FxEvent::placed) return FxDialogRememberPlacement(dialog);
  const uint32_t serial = dialog.window->serial;
  if (event.kind == FxEvent::menu) {
    choose_menu_element(dialog, std::get<int32_t>(event.value));
  } else if (event.kind == FxEvent::close) {
    request_close(dialog);
  } else if (event.item >= 0) {
    FxControlItem& item = dialog.items[size_t(event.item)];
    dispatch_to_item(item, std::move(event));
  }
  if (FxDialogFindRecord(serial)) FxDialogRefresh(dialog);
}

bool FxControlRefuse(FxControlItem& item, std::string_view message) {
  FxDialogRecord& dialog = *item.dialog;
  if (!dialog.window) return false;
  // The controls of the dropped events show again what is stored.
  for (const FxControlEvent& dropped : take_queued_events(dialog)) {
    if (dropped.item >= 0) dialog.items[size_t(dropped.item)].shown.changes |= kFxValueChanged;
  }
  dialog.window->view->drop_press();
  const uint32_t serial = dialog.window->serial;
  FxBeep();
  if (!message.empty()) FxAlertText(FxAlertKind::question, message);
  if (FxDialogFindRecord(serial)) FxControlFocus(item);
  return false;
}

bool FxDialogCheckRanges(FxDialogRecord& dialog) {
  return std::ranges::all_of(dialog.items, check_range);
}

}  // namespace rip
