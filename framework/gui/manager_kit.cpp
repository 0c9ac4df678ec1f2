// What the managers' dialogs share.
#include "framework/gui/manager_kit.h"

#include <algorithm>

#include "framework/config/config_fields.h"
#include "framework/dv_paths.h"
#include "framework/gui/alerts.h"
#include "framework/gui/toolkit.h"

namespace rip {
namespace {

bool warnings_are_off() {
  return gui_params().warnings_off && gui_params().warnings_off();
}

std::string as_name(std::string_view text) {
  return std::string(text.substr(0, FwStrWholeCharacters(text, kSettingNameSize - 1)));
}

}  // namespace

std::vector<ConfigKey> join_key_tables(std::span<const ConfigKey> a, std::span<const ConfigKey> b) {
  std::vector<ConfigKey> keys(a.begin(), a.end());
  keys.insert(keys.end(), b.begin(), b.end());
  return keys;
}

std::string make_reserved_name(std::string_view name) {
  return as_name('(' + std::string(name) + ')');
}

std::optional<std::string> parse_reserved_name(std::string_view text) {
  if (!is_reserved_name(text)) return {};
  return as_name(text.substr(1, text.size() - 2));
}

bool check_reserved_name(std::string_view name, bool complain) {
  if (!is_reserved_name(name)) return false;
  if (!complain) return true;
  FxBeep();
  if (!warnings_are_off()) {
    FxAlertText(FxAlertKind::warning, "Names in '()' are reserved for standard settings.");
  }
  return true;
}

void clear_unlisted_name(char* name, std::span<const std::string> list,
                         std::string_view default_name) {
  if (name != default_name && std::ranges::find(list, name) == list.end()) *name = 0;
}

std::string put_dv_relative_ps_name(std::string_view path) {
  const std::string whole = PutPsFileName(path);
  if (!whole.starts_with(DvRootPs())) return whole;
  const std::string rest = whole.substr(DvRootPs().size());
  // On its own, such a rest would be read as a device or as a path of the system.
  return rest.starts_with('%') || rest.starts_with('/') ? whole : rest;
}

std::string dv_native_path(std::string_view name) {
  return build_dv_path(name);
}

bool check_text_given(FxControlItem& item, std::string_view text, std::string_view message,
                      std::string_view caption) {
  if (!text.empty()) return true;
  if (warnings_are_off()) return FxControlRefuse(item);
  const std::string own = FxControlCaption(item);
  if (caption.empty()) caption = own;
  if (caption.ends_with(':')) caption.remove_suffix(1);
  if (message.find('%') == message.npos) return FxControlRefuse(item, message);
  return FxControlRefuse(item, FwFormat(FormatMode::translate, message, caption));
}

bool confirm_cancel_edit(FxDialogRecord& dialog, bool changed, FxControlItem* item) {
  constexpr auto kQuestion =
      "If you cancel now, you will lose your changes.\nDo you wish to cancel ?";
  if (changed) FxBeep();
  if (changed && (warnings_are_off() || !FxQuestionText(FxAlertKind::question, false, kQuestion))) {
    if (item) FxControlFocus(*item);
    return true;
  }
  FxDialogEnd(dialog, 0);
  return false;
}

}  // namespace rip
