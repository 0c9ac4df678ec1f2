// The life of a dialog, and how its values reach the controls.
#include "framework/gui/dialog.h"

#include <algorithm>
#include <utility>

#include "framework/control.h"
#include "framework/gui/toolkit.h"

namespace rip {
namespace {

constexpr size_t kMostEntries = 10000;

// Never destroyed: records with static lives close themselves at the program's end.
std::vector<FxDialogRecord*>& open_dialogs() {
  static auto* const dialogs = new std::vector<FxDialogRecord*>;
  return *dialogs;
}

FxLayout compiled_layout(std::string_view name) {
  const std::string file = std::string(name) + ".dialog";
  FxLayout layout;
  std::string message;
  if (gui_resource(file).empty()) FcControlFatal(file + " is missing, or the kit does not run");
  if (!FxLayoutParse(gui_resource(file), file, layout, message)) FcControlFatal(message);
  return layout;
}

bool is_bound(const FxControlItem& item) {
  const bool has_value = bool(item.field.get);
  switch (item.kind) {
    case FxKind::choice:
      return has_value && (item.choices || !item.entries.empty());
    case FxKind::label:
      return has_value || !item.name.starts_with('/');
    case FxKind::picture:
      return has_value || !item.image.empty();
    case FxKind::button:
      return item.on_activate || item.name == "ok" || item.name == "cancel" ||
             item.has(kFxDisabled);
    case FxKind::list:
      return item.rows.count && item.rows.cell;
    case FxKind::canvas:
      return bool(item.draw);
    case FxKind::view:
      return bool(item.paint);
    default:
      return has_value || item.kind > FxKind::canvas;
  }
}

// ---- From values to what is shown ----

bool has_entries(const FxControlItem& item) {
  return item.kind == FxKind::choice || item.kind == FxKind::combo;
}

bool is_blank(const FxControlItem& item) {
  return item.has(kFxUnset) || (item.has(kFxDisabled) && item.has(kFxBlankWhenDisabled));
}

void read_entries(FxControlItem& item) {
  item.shown.entries = item.choices ? item.choices() : item.entries;
  if (item.shown.entries.size() > kMostEntries) item.shown.entries.resize(kMostEntries);
}

int row_of_value(const FxControlItem& item, const FxValue& value) {
  const std::vector<std::string>& entries = item.shown.entries;
  const bool is_row = item.kind == FxKind::choice && !item.has(kFxNumbers) &&
                      (type_of(value) == FxType::integer || type_of(value) == FxType::truth);
  if (is_row) {
    const double row = FxValueNumber(value);
    return row >= 0 && row < double(entries.size()) ? int(row) : -1;
  }
  const auto found = std::ranges::find_if(entries, [&](const std::string& entry) {
    return !entry.empty() && FxValueConvert(entry, type_of(value), item.decimals) == value;
  });
  return found == entries.end() ? -1 : int(found - entries.begin());
}

double fraction_of_range(const FxControlItem& item, const FxValue& value) {
  const FxRange range = FxControlRange(item);
  const double fraction = (FxValueNumber(value) - range.lower) / (range.upper - range.lower);
  return fraction > 0 ? std::min(fraction, 1.0) : 0;
}

std::pair<std::string, double> text_and_number(const FxControlItem& item) {
  if (!item.field.get || is_blank(item)) return {"", has_entries(item) ? -1 : 0};
  const FxValue value = item.field.get();
  const std::string text = FxValueText(value, item.decimals);
  switch (item.kind) {
    case FxKind::check:
      return {"", (FxValueNumber(value) != 0) != item.has(kFxInverted)};
    case FxKind::slider:
      return {"", fraction_of_range(item, value)};
    case FxKind::choice:
    case FxKind::combo: {
      const int row = row_of_value(item, value);
      return {row < 0 ? text : FxControlTranslate(item, item.shown.entries[size_t(row)]), row};
    }
    case FxKind::label:
    case FxKind::button:
    case FxKind::value:
      return {type_of(value) == FxType::text ? FxControlTranslate(item, text) : text, 0};
    default:
      return {text, 0};
  }
}

// True when the control has something new to show.
bool read_value(FxControlItem& item) {
  FxShown& shown = item.shown;
  if (item.kind == FxKind::canvas) {
    const std::vector<FxShape> before = std::exchange(shown.shapes, {});
    if (item.draw && !is_blank(item)) item.draw();
    return shown.shapes != before;
  }
  if (item.kind > FxKind::canvas) return false;
  auto [text, number] = text_and_number(item);
  if (text == shown.text && number == shown.number) return false;
  shown.text = std::move(text);
  shown.number = number;
  return true;
}

void FxDialogApplyChanges(FxDialogRecord& dialog) {
  FxWindowView& view = *dialog.window->view;
  for (FxControlItem& item : dialog.items) {
    uint32_t changes = std::exchange(item.shown.changes, 0);
    if (changes & kFxListChanged) {
      if (has_entries(item)) read_entries(item);
      if (item.kind == FxKind::list) follow_selection(item);
      changes |= kFxValueChanged;
    }
    if (read_value(item)) changes |= kFxValueChanged;
    if (changes) view.apply(item, changes);
  }
  view.applied();
  const int focus = std::exchange(dialog.focus_item, -1);
  if (focus >= 0) view.focus(dialog.items[size_t(focus)]);
}

// ---- Opening and closing ----

bool open_window(FxDialogRecord& dialog, bool modal) {
  static uint32_t last_serial = 0;
  if (!FxGuiIsInitialised() || dialog.window) return false;
  const std::string& position = dialog.items[0].position;
  if (!position.empty()) restore_dialog_position(dialog.placement, position);
  for (const std::string& name : FxDialogUnboundNames(dialog)) {
    FcControlWarn("Dialog \"" + dialog.items[0].label + "\": " + name + " is not bound\n");
  }
  dialog.window = std::make_unique<FxDialogWindow>();
  dialog.window->serial = ++last_serial;
  dialog.window->modal = modal;
  dialog.window->view = gui_toolkit()->make_window(dialog);
  open_dialogs().push_back(&dialog);
  FxDialogInvalidateAll(dialog);
  return true;
}

// False when `on_update` has closed it.
bool fill_window(FxDialogRecord& dialog) {
  const uint32_t serial = dialog.window->serial;
  FxDialogRefresh(dialog);
  show_menus_and_logs();
  return FxDialogFindRecord(serial) != nullptr;
}

void close_window(FxDialogRecord& dialog) {
  if (!dialog.window) return;
  FxDialogRememberPlacement(dialog);
  take_queued_events(dialog);
  std::erase(open_dialogs(), &dialog);
  dialog.running = false;
  // Taken out first, so that the events of a dying window find no place in the queue.
  const std::unique_ptr<FxDialogWindow> window = std::move(dialog.window);
  window->view->hide();
}

void set_flag(FxControlItem& item, uint32_t flag, bool on, uint32_t changes) {
  if (item.has(flag) == on) return;
  item.flags ^= flag;
  item.shown.changes |= changes;
}

void set_text(FxControlItem& item, std::string& text, std::string_view to) {
  if (text == to) return;
  text = to;
  item.shown.changes |= kFxLabelChanged;
}

std::string without_mnemonic(std::string_view label) {
  std::string plain;
  for (size_t at = 0; at < label.size(); at++) {
    if (label[at] == '&' && ++at == label.size()) break;
    plain += label[at];
  }
  return plain;
}

}  // namespace

FxDialogRecord::FxDialogRecord(const FxLayout& layout) : items(layout.size()) {
  for (size_t index = 0; index < layout.size(); index++) {
    static_cast<FxLayoutLine&>(items[index]) = layout[index];
    items[index].dialog = this;
    items[index].index = int(index);
  }
}

FxDialogRecord::FxDialogRecord(std::string_view name, std::span<const ConfigKey> keys, void* record)
    : FxDialogRecord(compiled_layout(name)) {
  FxDialogBindKeys(*this, keys, record);
}

FxDialogRecord::~FxDialogRecord() {
  close_window(*this);
}

FxControlItem* FxDialogRecord::find(std::string_view name) {
  const auto found = std::ranges::find(items, name, &FxControlItem::name);
  return found == items.end() ? nullptr : &*found;
}

FxControlItem& FxDialogRecord::operator[](std::string_view name) {
  if (FxControlItem* item = find(name)) return *item;
  FcControlFatal("Dialog \"" + items[0].label + "\" has no " + std::string(name));
}

void FxDialogBindKeys(FxDialogRecord& dialog, std::span<const ConfigKey> keys, void* record) {
  for (const ConfigKey& key : keys) {
    if (key.kind == ConfigKind::end || !key.key || !*key.key) continue;
    if (key.kind < ConfigKind::integers || key.kind == ConfigKind::text) {
      if (FxControlItem* item = dialog.find(key.key)) item->field = FxFieldOf(key, record);
      continue;
    }
    for (uint32_t element = 0; element < key.size; element++) {
      FxControlItem* item = dialog.find(key.key + ("[" + std::to_string(element) + "]"));
      if (item) item->field = FxFieldOf(key, record, element);
    }
  }
}

std::vector<std::string> FxDialogUnboundNames(const FxDialogRecord& dialog) {
  std::vector<std::string> names;
  for (const FxControlItem& item : dialog.items) {
    if (!is_bound(item)) names.push_back(item.name);
  }
  return names;
}

int FxDialogRunModal(FxDialogRecord& dialog) {
  if (!open_window(dialog, true)) return 0;
  dialog.result = 0;
  dialog.running = true;
  const uint32_t serial = dialog.window->serial;
  if (fill_window(dialog)) FxDialogShow(dialog);
  wait_modally(serial, [&] { return FxDialogFindRecord(serial) && dialog.running; });
  if (!FxDialogFindRecord(serial)) return 0;  // closed from outside, perhaps deleted
  dialog.placement.visible = false;
  close_window(dialog);
  return dialog.result;
}

void FxDialogEnd(FxDialogRecord& dialog, int result) {
  dialog.result = result;
  dialog.running = false;
  if (dialog.window && !dialog.window->modal) FxDialogHide(dialog);
}

void FxDialogOpenModeless(FxDialogRecord& dialog) {
  if (open_window(dialog, false)) fill_window(dialog);
}

void FxDialogShow(FxDialogRecord& dialog) {
  open_window(dialog, false);
  if (!dialog.window || !fill_window(dialog)) return;
  dialog.window->visible = true;
  dialog.placement.visible = true;
  dialog.window->view->show();
}

void FxDialogHide(FxDialogRecord& dialog) {
  if (!FxDialogIsVisible(dialog) || dialog.window->modal) return;
  dialog.placement.visible = false;
  FxDialogRememberPlacement(dialog);
  dialog.window->visible = false;
  dialog.window->view->hide();
}

bool FxDialogIsVisible(const FxDialogRecord& dialog) {
  return dialog.window && dialog.window->visible;
}

void FxDialogCloseModeless(FxDialogRecord& dialog) {
  close_window(dialog);
}

void close_all_dialogs() {
  while (!open_dialogs().empty()) close_window(*open_dialogs().back());
}

void FxDialogRememberPlacement(FxDialogRecord& dialog) {
  if (!FxDialogIsVisible(dialog)) return;
  dialog.window->view->remember(dialog.placement);
  const std::string& position = dialog.items[0].position;
  if (!position.empty()) save_window_position(dialog.placement, position);
}

std::span<FxDialogRecord* const> FxOpenDialogs() {
  return open_dialogs();
}

FxDialogRecord* FxGetMainWindow() {
  for (FxDialogRecord* dialog : open_dialogs()) {
    if (dialog->items[0].has(kFxMainWindow)) return dialog;
  }
  return nullptr;
}

FxDialogRecord* FxDialogFindRecord(uint32_t serial) {
  for (FxDialogRecord* dialog : open_dialogs()) {
    if (dialog->window->serial == serial) return dialog;
  }
  return nullptr;
}

void show_menus_and_logs() {
  for (FxDialogRecord* dialog : open_dialogs()) {
    FxDialogWindow& window = *dialog->window;
    if (std::exchange(window.menus_changed, false)) window.view->apply_menus();
    for (FxControlItem& item : dialog->items) {
      if (item.kind != FxKind::log || item.shown.text.empty()) continue;
      window.view->append_to_log(item, std::exchange(item.shown.text, {}));
    }
  }
}

void FxDialogRefresh(FxDialogRecord& dialog) {
  if (!dialog.window) return;
  FxUpdateBegin(dialog);
  dialog.window->refresh_pending = true;
  FxUpdateEnd(dialog);
}

void FxDialogInvalidateAll(FxDialogRecord& dialog) {
  for (FxControlItem& item : dialog.items) item.shown.changes = kFxAllChanged;
}

void FxUpdateBegin(FxDialogRecord& dialog) {
  if (dialog.window) dialog.window->update_depth++;
}

void FxUpdateEnd(FxDialogRecord& dialog) {
  if (!dialog.window || dialog.window->update_depth == 0) return;
  FxDialogWindow& window = *dialog.window;
  if (window.update_depth == 1 && window.refresh_pending) {
    // What `on_update` asks for is shown by this same pass. It may also close the window.
    const uint32_t serial = window.serial;
    if (const auto on_update = dialog.on_update) on_update();
    if (!FxDialogFindRecord(serial)) return;
    FxDialogApplyChanges(dialog);
    window.refresh_pending = false;
  }
  window.update_depth--;
}

void FxControlEnable(FxControlItem& item, bool enabled) {
  const uint32_t blanking = item.has(kFxBlankWhenDisabled) ? uint32_t(kFxListChanged) : 0;
  set_flag(item, kFxDisabled, !enabled, kFxEnablingChanged | blanking);
}

void FxControlShow(FxControlItem& item, bool shown) {
  set_flag(item, kFxHidden, !shown, kFxVisibilityChanged);
}

bool FxControlIsUsable(const FxControlItem& item) {
  if (item.has(kFxHidden | kFxDisabled)) return false;
  return item.parent < 0 || FxControlIsUsable(item.dialog->items[size_t(item.parent)]);
}

void FxControlListChanged(FxControlItem& item) {
  item.shown.changes |= kFxListChanged;
}

void FxControlSetReadOnly(FxControlItem& item, bool read_only) {
  set_flag(item, kFxReadOnly, read_only, kFxEnablingChanged);
}

void FxControlSetUnset(FxControlItem& item, bool unset) {
  set_flag(item, kFxUnset, unset, kFxValueChanged);
}

void FxControlSetMode(FxControlItem& combo, FxComboMode mode) {
  if (std::exchange(combo.mode, mode) != mode) FxControlListChanged(combo);
}

void FxControlSetLabel(FxControlItem& item, std::string_view label) {
  set_text(item, item.label, label);
}

void FxControlSetUnit(FxControlItem& item, std::string_view unit) {
  set_text(item, item.unit, unit);
}

void FxDialogSetTitle(FxDialogRecord& dialog, std::string_view title) {
  FxControlSetLabel(dialog.items[0], title);
}

void FxControlFocus(FxControlItem& item) {
  item.dialog->focus_item = item.index;
}

std::string FxControlCaption(const FxControlItem& item) {
  for (const std::string* text : {&item.label, &item.tip, &item.button}) {
    if (!text->empty()) return without_mnemonic(FxTextToDisplay(*text));
  }
  return {};
}

FxRange FxControlRange(const FxControlItem& item) {
  const FxRange range = item.field.range ? item.field.range() : item.range;
  return {std::min(range.lower, range.upper), std::max(range.lower, range.upper)};
}

std::string FxControlTranslate(const FxControlItem& item, std::string_view text) {
  return item.has(kFxRaw) ? std::string(text) : FxTextToDisplay(text);
}

FxPixelView* FxViewOf(const FxControlItem& view) {
  return view.dialog->window ? view.dialog->window->view->pixel_view(view) : nullptr;
}

bool FxDialogSavePicture(FxDialogRecord& dialog, const std::string& path) {
  return dialog.window && dialog.window->view->save_picture(path);
}

}  // namespace rip
