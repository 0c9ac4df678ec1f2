// Makes a dialog of a plug-in's items and its layout, and trusts neither.
#include "host/plugins/plugin_dialog.h"

#include <algorithm>
#include <cstring>
#include <memory>

#include "framework/control.h"
#include "framework/file_system.h"
#include "framework/gui/dialog.h"

namespace rip {
namespace {

// Builds a modal dialog from the items a plug-in reports and an optional layout file, and lets the
// user edit a record of 32-bit values with it. EditPluginConfig asks for the description, then the
// items, and hands both on with a copy of the values. Merger ties each item that has a usable key
// to a layout line; finish must come after the last add, since it hides the lines still without an
// item. The controls are bound to the copy, which reaches the caller's values only when the dialog
// returns nonzero.
constexpr int64_t kMostItems = 1000;
constexpr int64_t kMostEntries = 10000;
constexpr int32_t kOkControl = 1, kCancelControl = 2;
constexpr int kPlainDecimals = 4;
// The flags an item may pass on to its line. Merger::add masks off other bits that the plug-in
// sets.
constexpr uint32_t kPluginFlags = kFxHidden | kFxDisabled | kFxMustExist | kFxDisplayOnly |
                                  kFxChecksRanges | kFxBlankWhenDisabled | kFxRaw | kFxFitMask |
                                  kFxMayBeEmpty | kFxUnset;

DialogBlock describe(const PluginDialog& dialog) {
  DialogBlock block = {.config_class = dialog.config_class, .device = dialog.device};
  const bool answers = dialog.call(Selector::dialog, &block) == 0;
  // A failed call and a count outside 0 to 1000 both become zero, so later code can cast the count
  // to an unsigned size and resize by it.
  if (!answers || block.item_count < 0 || block.item_count > kMostItems) block.item_count = 0;
  return block;
}

std::vector<DialogItem> fetch_items(const PluginDialog& dialog, const DialogBlock& description) {
  if (description.item_count == 0) return {};
  std::vector<DialogItem> items(kMostItems);  // it may write more than it has announced
  DialogItemsBlock block = {dialog.config_class, items.data(), dialog.device};
  // The count is at most kMostItems, so this only shrinks the vector. A failed call leaves it
  // empty, which EditPluginConfig takes as no dialog.
  items.resize(dialog.call(Selector::dialog_items, &block) == 0 ? description.item_count : 0);
  return items;
}

// Empty behind the last entry.
std::string PluginDialogItemText(const PluginDialog& dialog, int32_t item, int64_t index) {
  char text[64] = {};
  DialogChoiceBlock block = {item, index, sizeof(text), text};
  if (dialog.call(Selector::dialog_choice, &block) != 0) return {};
  // The plug-in may fill all 64 bytes without a terminator, so the length is searched for within
  // the buffer only.
  return std::string(text, strnlen(text, sizeof(text)));
}

std::vector<std::string> fetch_entries(const PluginDialog& dialog, int32_t item) {
  std::vector<std::string> entries;
  // The list ends at the first empty text, which a failed call gives too. The limit stops a
  // plug-in that never returns one.
  for (int64_t index = 0; index < kMostEntries; index++) {
    std::string text = PluginDialogItemText(dialog, item, index);
    if (text.empty()) break;
    entries.push_back(std::move(text));
  }
  return entries;
}

// Null where the item has no value that its kind of control could show.
const ConfigKey* key_of(const DialogItem& item, const PluginConfig& config, size_t record_size) {
  if (item.key < 0 || size_t(item.key) >= config.keys.size()) return nullptr;
  const ConfigKey& key = config.keys[size_t(item.key)];
  const bool is_text = key.kind == ConfigKind::text;
  const bool is_number = key.kind >= ConfigKind::integer && key.kind <= ConfigKind::boolean;
  const uint64_t size = is_text ? key.size : 4;
  // The whole value must lie inside the record. With 10 values, or 40 bytes, a number at offset 36
  // just fits and one at 37 is refused.
  if ((!is_text && !is_number) || size == 0 || key.offset + size > record_size) return nullptr;
  switch (FxKind(item.kind)) {
    case FxKind::check:
    case FxKind::integer:
    case FxKind::real:
    case FxKind::slider:
      return is_number ? &key : nullptr;
    case FxKind::file:
    case FxKind::folder:
    case FxKind::picture:
      return is_text ? &key : nullptr;
    default:
      // The remaining kinds below canvas take numbers and text alike. A negative kind would also
      // compare as below canvas, hence the first test.
      return item.kind >= 0 && FxKind(item.kind) < FxKind::canvas ? &key : nullptr;
  }
}

// The key's label, else its name.
std::string label_of(const PluginConfig& config, const DialogItem& item) {
  const std::vector<char>& table = config.key_table;
  const size_t at = size_t(item.key) * sizeof(ConfigKeyEntry);
  ConfigKeyEntry entry = {};
  // Copied out because the bytes of the table need not be aligned for the struct. Past the end of
  // the table the entry stays zero and the name is used.
  if (at + sizeof(entry) <= table.size()) std::memcpy(&entry, table.data() + at, sizeof(entry));
  if (entry.label != 0 && entry.label < table.size() && table[entry.label] != 0) {
    const char* label = table.data() + entry.label;
    // The length stops at the end of the table or at 100 characters, as the label may lack a
    // terminator.
    return std::string(label, strnlen(label, std::min<size_t>(table.size() - entry.label, 100)));
  }
  std::string_view name = config.keys[size_t(item.key)].key;
  if (name.starts_with('/')) name.remove_prefix(1);
  return std::string(name.substr(0, 100));
}

FxLayout load_layout(const PluginDialog& dialog, int64_t resource) {
  // The folder has to end in its separator: "plugins/", "scale" and 3 give
  // "plugins/scale.3.dialog".
  const std::string path = dialog.folder + dialog.name + "." + std::to_string(resource) + ".dialog";
  fwError missing;
  FpFileInfo info;
  FxLayout layout;
  std::string message;
  // A missing file is normal and passes silently. One that fails to load gives a warning, and the
  // dialog is still built.
  if (FwFileGetInfo(missing, path, info) && !FxLayoutLoad(path, layout, message)) {
    FcControlWarn(message + "\n");
  }
  if (layout.empty()) layout.emplace_back();
  if (layout[0].label.empty()) layout[0].label = dialog.name;
  layout[0].position = dialog.name;
  layout[0].flags = 0;
  return layout;
}

// Brings the items and the lines of a layout together.
class Merger {
 public:
  Merger(const PluginDialog& dialog, const PluginConfig& config, std::span<uint32_t> record,
         FxLayout layout)
      : dialog_(dialog), config_(config), record_(record), layout_(std::move(layout)) {}

  void add(const DialogItem& item, bool is_complete);
  std::unique_ptr<FxDialogRecord> finish();

 private:
  struct Bound {
    // An index, not a pointer, since layout_ may move its lines as it grows. The same index finds
    // the control in the finished record.
    size_t line;
    int32_t number;
    const ConfigKey* key;
  };

  bool is_bound(size_t line) const { return std::ranges::count(bound_, line, &Bound::line) != 0; }
  size_t line_for(const DialogItem& item);
  void bind(FxControlItem& item, const Bound& bound) const;

  const PluginDialog& dialog_;
  const PluginConfig& config_;
  std::span<uint32_t> record_;
  FxLayout layout_;
  std::vector<Bound> bound_;
  bool has_focus_ = false;
};

size_t Merger::line_for(const DialogItem& item) {
  const std::string name = std::to_string(item.control);
  const auto found = std::ranges::find(layout_, name, &FxLayoutLine::name);
  const auto index = size_t(found - layout_.begin());
  // A line serves one item only. A second item with the same control number gets a line of its
  // own.
  if (found != layout_.end() && found->kind <= FxKind::canvas && !is_bound(index)) return index;

  FxLayoutLine line;
  line.parent = 0;
  // The suffix tells the new line from the one already found: a second item for control 5 in a
  // layout of 12 lines becomes "5.12".
  line.name = found == layout_.end() ? name : name + "." + std::to_string(layout_.size());
  line.label = label_of(config_, item);
  line.decimals = kPlainDecimals;
  layout_.push_back(std::move(line));
  return layout_.size() - 1;
}

void Merger::add(const DialogItem& item, bool is_complete) {
  const auto kind = FxKind(item.kind);
  // In the plain form a label or button counts as having no value, even if its key index happens
  // to be valid.
  const bool has_no_value = !is_complete && (kind == FxKind::label || kind == FxKind::button);
  const ConfigKey* key = has_no_value ? nullptr : key_of(item, config_, record_.size_bytes());
  if (!key) {
    // All that an item without a value can say of its line is that it is hidden or disabled.
    const auto line = std::ranges::find(layout_, std::to_string(item.control), &FxLayoutLine::name);
    if (line == layout_.end() || line->kind != kind) return;
    if (kind == FxKind::label || kind == FxKind::button) {
      line->flags |= uint32_t(item.flags) & (kFxHidden | kFxDisabled);
    }
    return;
  }
  const size_t index = line_for(item);
  // Taken only after line_for, whose push_back can invalidate references into layout_.
  FxLayoutLine& line = layout_[index];
  line.kind = kind;
  line.flags |= (uint32_t(item.flags) & kPluginFlags) | kFxNumbers;
  // Decimals are capped at 9, so 12 becomes 9. The plain form ignores the item's own number.
  line.decimals = is_complete ? std::min<int>(item.decimals, 9) : kPlainDecimals;
  // A mode outside 1 to 3 leaves the line's mode as it was.
  if (is_complete && item.mode >= 1 && item.mode <= 3) line.mode = FxComboMode(item.mode);
  const bool is_entered =
      (kind >= FxKind::integer && kind <= FxKind::choice) || kind == FxKind::combo;
  if (!is_complete && is_entered && !line.has(kFxHidden | kFxDisabled) && !has_focus_) {
    line.flags |= kFxFirstFocus;
    has_focus_ = true;
  }
  bound_.push_back({index, item.number, key});
}

void Merger::bind(FxControlItem& item, const Bound& bound) const {
  item.field = FxFieldOf(*bound.key, record_.data());
  if (item.kind != FxKind::choice && item.kind != FxKind::combo && item.kind != FxKind::list)
    return;
  // The entries are fetched once and shared by the three callbacks, so the count and the cells
  // agree and the list lives as long as any of them.
  const auto entries =
      std::make_shared<std::vector<std::string>>(fetch_entries(dialog_, bound.number));
  item.choices = [entries] { return *entries; };
  item.rows.count = [entries] { return int(entries->size()); };
  item.rows.cell = [entries](int row, int) { return (*entries)[size_t(row)]; };
}

std::unique_ptr<FxDialogRecord> Merger::finish() {
  for (const char* name : {"ok", "cancel"}) {
    const auto found = std::ranges::find(layout_, name, &FxLayoutLine::name);
    if (found != layout_.end() && found->kind == FxKind::button) continue;
    // A line that has the name but is no button gives it up to the closing button. That one is
    // appended at the end, so the indices in bound_ stay right.
    if (found != layout_.end()) found->name.clear();
    layout_.push_back(FxClosingButton(name));
  }
  // A control that the plug-in has no item for is left out.
  for (size_t index = 0; index < layout_.size(); index++) {
    FxLayoutLine& line = layout_[index];
    const bool needs_no_value = line.kind == FxKind::label || line.kind == FxKind::button ||
                                line.kind > FxKind::view || !line.image.empty();
    if (needs_no_value || is_bound(index)) continue;
    // The line is turned into a hidden space rather than erased, because erasing would shift the
    // indices held in bound_.
    line.kind = FxKind::space;
    line.flags = kFxHidden;
  }
  auto record = std::make_unique<FxDialogRecord>(layout_);
  for (const Bound& bound : bound_) bind(record->items[bound.line], bound);
  for (FxControlItem& item : record->items) {
    if (item.kind == FxKind::button) item.on_activate = [] {};
  }
  return record;
}

bool RunGenericConfigDialog(const PluginDialog& dialog, int64_t resource,
                            std::span<const DialogItem> items, const PluginConfig& config,
                            std::span<uint32_t> record) {
  // A complete table has its own OK and Cancel; the plain form gets ours.
  const bool is_complete = items[0].form == DialogItem::kComplete;
  const auto has = [&](int32_t control) {
    return std::ranges::count(items, control, &DialogItem::control) != 0;
  };
  if (is_complete && !(has(kOkControl) && has(kCancelControl))) return false;
  Merger merger(dialog, config, record, load_layout(dialog, resource));
  for (const DialogItem& item : items) {
    const bool closes = item.control == kOkControl || item.control == kCancelControl;
    // Closing buttons are not merged, as finish provides "ok" and "cancel" itself. An item
    // numbered 1 or 2 of another kind is merged like the rest.
    if (!closes || FxKind(item.kind) != FxKind::button) merger.add(item, is_complete);
  }
  // The temporary record lives until the end of this statement, and so through the whole run of
  // the dialog.
  return FxDialogRunModal(*merger.finish()) != 0;
}

}  // namespace

// Asks the plug-in anew on each call, and gives zero if it fails or reports a count out of range.
size_t plugin_dialog_item_count(const PluginDialog& dialog) {
  return size_t(describe(dialog).item_count);
}

bool EditPluginConfig(const PluginDialog& dialog, const PluginConfig& config,
                      std::span<uint32_t> values) {
  const DialogBlock description = describe(dialog);
  const std::vector<DialogItem> items = fetch_items(dialog, description);
  std::vector<uint32_t> copy(values.begin(), values.end());
  // False covers a cancelled dialog as well as one that could not be built; in both cases the
  // caller's values are untouched.
  if (items.empty() || !RunGenericConfigDialog(dialog, description.resource, items, config, copy)) {
    return false;
  }
  std::ranges::copy(copy, values.begin());
  return true;
}

}  // namespace rip
