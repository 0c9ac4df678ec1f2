// The dialog in which a plug-in's configuration record is edited. The plug-in says which values it
// has; the file NAME.NUMBER.dialog beside it says how they look.
#pragma once

#include <string>

#include "host/plugins/config_keys.h"

namespace rip {

// The dialogs of an input plug-in; those of an output device are 0 and 1.
constexpr int64_t kClassDialog = 2, kChannelDialog = 3;

struct PluginDialog {
  std::string name;    // of the plug-in's file, without its ending
  std::string folder;  // where that lies; ends in a separator
  PluginCall call;
  int64_t config_class = 0;
  const DeviceReference* device = nullptr;  // which the caller has selected
};

// How many items the plug-in has for it. With none there is no dialog.
size_t plugin_dialog_item_count(const PluginDialog& dialog);

// True when the operator confirmed; only then has `values` changed, a record of the table in
// `config`. A layout that is damaged is reported through FcControlWarn.
bool EditPluginConfig(const PluginDialog& dialog, const PluginConfig& config,
                      std::span<uint32_t> values);

}  // namespace rip
