// What the managers' dialogs share: names that are reserved or required, files as settings name
// them, and the question before changes are thrown away.
#pragma once

#include "framework/gui/dialog.h"

namespace rip {

constexpr size_t kSettingNameSize = 32;  // with the NUL

// True when the dialog was confirmed.
inline bool run_dialog(FxDialogRecord& dialog) {
  return FxDialogRunModal(dialog) != 0;
}
inline void run_modeless_dialog(FxDialogRecord& dialog) {
  FxDialogOpenModeless(dialog);
}

// The keys of both tables, for a dialog that edits two records which lie in one.
std::vector<ConfigKey> join_key_tables(std::span<const ConfigKey> a, std::span<const ConfigKey> b);

// The names of the standard settings stand in brackets.
std::string make_reserved_name(std::string_view name);
// What stands between the brackets; nothing for a name that is not reserved.
std::optional<std::string> parse_reserved_name(std::string_view text);
bool check_reserved_name(std::string_view name, bool complain);  // true when it is reserved

// Empties a name, of kSettingNameSize bytes, that is neither the default nor in the list.
void clear_unlisted_name(char* name, std::span<const std::string> list,
                         std::string_view default_name);

// Settings name a file as PostScript does, and one in the data folder from there, so that the name
// stays true when that folder is moved.
std::string put_dv_relative_ps_name(std::string_view path);
std::string dv_native_path(std::string_view name);

// Refuses an empty text with the message, whose %s is the item's caption or the given one.
bool check_text_given(FxControlItem& item, std::string_view text, std::string_view message,
                      std::string_view caption = {});

// For `on_close`. Ends the dialog as cancelled, unless there are changes that the operator wants to
// keep: then the answer is true and the item, if there is one, has the focus.
bool confirm_cancel_edit(FxDialogRecord& dialog, bool changed, FxControlItem* item = nullptr);

}  // namespace rip
