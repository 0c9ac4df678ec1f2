// The dialog of a channel, and the way to its plug-in's own.
#include "app/shell/windows/channel_dialog.h"

#include "app/managers/page_setup_manager.h"
#include "app/managers/windows/form.h"
#include "app/shell/gui_timers.h"
#include "framework/dv_paths.h"
#include "host/plugins/plugin_dialog.h"

namespace rip {
namespace {

// Lets the operator edit a copy of a channel's settings, which replaces the original only when the
// dialog ends with OK. Choosing a class looks up its plug-in, and with it whether that has a
// dialog of its own to configure the channel. The name is checked by name_refusal when OK is
// pressed. Classes marked internal are not offered.
Names offered_classes() {
  Names names;
  for (const InputChannelClass* one : ChannelClasses()) {
    if (!one->has(kClassInternal)) names.emplace_back(one->name());
  }
  return names;
}

PluginDialog dialog_of(const InputChannelClass& owner) {
  auto call = [plugin = owner.plugin](Selector selector, void* block) {
    // Lasts for one call of the plug-in, not for as long as its dialog is open.
    const Held no_other_call(channel_calls_held);
    return plugin->call(selector, block);
  };
  return {owner.plugin->name(), DvFolder() + owner.plugin->folder(), call, kChannelDialog};
}

// Null for a good one; the text of an empty name is empty.
const char* name_refusal(std::string_view name, std::string_view old_name) {
  auto is_blank = [](char c) { return c == ' ' || c == '\t'; };
  // This test must come first, as front() and back() need at least one character.
  if (name.empty()) return "";
  if (is_blank(name.front()) || is_blank(name.back())) {
    return "Invalid channel name: leading or trailing whitespace characters";
  }
  if (IsReservedChannelName(name)) return "Invalid channel name: names in '()' are reserved";
  if (ChannelDeviceName(name).empty()) return "Invalid channel name: too many special characters";
  // A channel that keeps its name would otherwise be refused because of itself.
  if (name != old_name && FindVisibleInputChannel(name))
    return "Invalid channel name: already in use";
  return nullptr;
}

}  // namespace

bool RunChannelDialog(InputChannelSettings& original, bool is_new) {
  InputChannelSettings settings = original;
  const InputChannelClass* owner = nullptr;
  bool has_dialog = false;
  auto take_class = [&](std::string_view name) {
    owner = FindChannelClass(name);
    has_dialog = owner && plugin_dialog_item_count(dialog_of(*owner)) > 0;
    // The class is compared before it is set below. Going to another class and back therefore
    // gives the defaults, not the earlier parameters, while the first call for an existing channel
    // keeps those it has.
    if (owner && (settings.channel_class != name || settings.parameters.empty())) {
      settings.parameters = owner->channel_config.values;
    }
    settings.channel_class = name;
  };
  take_class(original.channel_class);

  Form form("channel");
  form["name"].field = FxFieldOf(settings.name);
  form["enabled"].field = FxFieldOf(settings.enable);
  form["setup"].field = FxFieldOf(settings.page_setup);
  form.offer("setup", UsablePageSetups());
  form.pick_name(
      "type", offered_classes, [&] { return settings.channel_class.text(); }, take_class,
      translated);
  form.enable_when("configure", [&] { return has_dialog; });
  // owner is not null here, since has_dialog is true only when a class was found.
  form.on_press("configure", [&] {
    EditPluginConfig(dialog_of(*owner), owner->channel_config, settings.parameters);
  });
  // A class that can't be found leaves owner null, and OK stays disabled until another is chosen.
  form.enable_when("ok", [&] { return owner && !settings.page_setup.empty(); });
  form.on_ok = [&] {
    const char* refusal = name_refusal(settings.name, is_new ? "" : original.name.text());
    return !refusal || form.refuse("name", refusal);
  };
  if (!run_dialog(form)) return false;
  original = settings;
  return true;
}

}  // namespace rip
