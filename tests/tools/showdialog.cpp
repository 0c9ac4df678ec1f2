// showdialog: shows a layout with made-up values, or runs a plug-in's dialog on its defaults.
#include <cstdio>
#include <cstdlib>

#include "core/host_services.h"
#include "framework/config/config_records.h"
#include "framework/control.h"
#include "framework/file_system.h"
#include "framework/gui/gui.h"
#include "framework/locale.h"
#include "framework/paths.h"
#include "host/plugins/device_plugin.h"
#include "host/plugins/plugin_dialog.h"
#include "host/plugins/typed_plugin.h"
#include "tests/tools/made_up_values.h"

namespace rip {
namespace {

// The exit statuses. run() returns the first two, and kFailed leaves through fail().
constexpr int kConfirmed = 0, kCancelled = 1, kFailed = 2;
constexpr const char* kUsage = "usage: showdialog [--shot OUT.png] FILE.dialog | NAME.i32";

// Empty means that no picture is wanted. run() sets it before a dialog can open, and take_shot()
// reads it at each turn of the loop.
std::string shot_file;
// Set when a modal dialog begins. It lets run() tell a dialog that was cancelled from one that
// never appeared, as both give false.
bool was_shown = false;

// Line ends are cut off because the format adds its own. The length is passed along since a
// string_view need not end in a zero.
void say(std::string_view text) {
  while (text.ends_with('\n')) text.remove_suffix(1);
  std::fprintf(stderr, "showdialog: %.*s\n", int(text.size()), text.data());
}

// Also the kit's handler for fatal errors. It is reached before start_kit() as well as after run()
// has shut the kit down, so FxGuiShutdown() is called in those states too.
[[noreturn]] void fail(const std::string& text) {
  say(text);
  FxGuiShutdown();
  std::exit(kFailed);
}

// The poll of the dialog's own loop: the picture is taken when the window has settled.
bool take_shot(bool, bool) {
  static int turns = 0;
  // The order matters: turns are counted only while a picture is wanted and a dialog is open.
  // Comparing with exactly 5 makes the picture once, on the fifth such turn.
  if (shot_file.empty() || FxModalDepth() == 0 || ++turns != 5) return false;
  FxDialogRecord& dialog = *FxOpenDialogs().back();
  if (!FxDialogSavePicture(dialog, shot_file)) fail("can't write " + shot_file);
  // The result 0 reads as a cancelled dialog, which is why run() looks at shot_file before it
  // chooses the status.
  FxDialogEnd(dialog, 0);
  return false;
}

void start_kit() {
  if (!FxGuiInit({.modal_begin = [] { was_shown = true; }})) fail("there is no display");
}

bool show_layout(const std::string& path) {
  FxLayout layout;
  std::string message;
  // The layout is loaded before start_kit(), so an unreadable one is reported even where there is
  // no display.
  if (!FxLayoutLoad(path, layout, message)) fail(message);
  start_kit();
  layout[0].flags = 0;  // whatever the program makes of it, here it is a dialog
  FxDialogRecord dialog(layout);
  make_up_values(dialog);
  return FxDialogRunModal(dialog) != 0;
}

bool edit_defaults(const PluginDialog& dialog, std::optional<PluginConfig> config) {
  if (!config || plugin_dialog_item_count(dialog) == 0) fail(dialog.name + " has no dialog");
  start_kit();
  // The dialog changes config->values in place. After a cancel nothing is printed, so standard
  // output holds a record only when it was confirmed.
  if (!EditPluginConfig(dialog, *config, config->values)) return false;

  // Keys with an empty name are left out of the record. The block of values stays whole, as the
  // remaining keys are written from it.
  std::erase_if(config->keys, [](const ConfigKey& key) { return !*key.key; });
  FwCfgNode record;
  FwCfgWriteKeys(record, config->keys, config->values.data());
  const std::string text = FwCfgFormat(record);
  // fputs may do no more than fill the buffer; a full disk can show first at the flush, so both
  // are checked.
  if (std::fputs(text.c_str(), stdout) < 0 || std::fflush(stdout) != 0)
    fail("can't write the record");
  return true;
}

template <typename Plugin>
PluginDialog dialog_of(Plugin& plugin, const std::string& folder) {
  // Holds the plug-in by reference, so the plug-in has to outlive the PluginDialog that carries
  // this call.
  const auto call = [&plugin](Selector selector, void* block) {
    return plugin.call(selector, block);
  };
  return {plugin.name(), folder, call};
}

// Opens the library just to ask for its kind, because run_plugin() needs that to choose between
// DevicePlugin and TypedPlugin.
PluginKind kind_of_plugin(const std::string& path) {
  PluginLibrary library;
  std::string message;
  if (!library.open(path, message)) fail(message);
  DeviceCall context;
  IdentifyBlock block;
  library.call(Selector::identify, context, &block);
  return block.kind;
}

bool run_plugin(const std::string& path) {
  const std::string folder(FwFileParent(path)), file(FwFileLeafname(path));
  const PluginKind kind = kind_of_plugin(path);
  std::string message;
  if (kind == PluginKind::output_device || kind == PluginKind::screening) {
    const auto plugin = DevicePlugin::load(folder, "", file, message);
    if (!plugin) fail(message);
    const bool lists_devices = plugin->supports(Selector::next_device);
    // A plug-in that lists devices has its first one selected before default_config() is asked
    // for.
    if (lists_devices && (plugin->devices().empty() || !plugin->select(plugin->devices()[0])))
      fail(file + " has no device");
    const DevicePlugin::Device device =
        lists_devices ? plugin->devices()[0] : DevicePlugin::Device{};
    // Holds pointers into `device`, and the dialog points at this in turn. Both have to live until
    // edit_defaults() returns.
    const DeviceReference reference = {
        .config = &device.config, .capabilities = &device.capabilities, .address = ""};
    PluginDialog dialog = dialog_of(*plugin, folder);
    dialog.device = &reference;
    return edit_defaults(dialog, plugin->default_config());
  }
  const auto plugin = TypedPlugin::load(folder, "", file, kind, message);
  if (!plugin) fail(message);
  PluginDialog dialog = dialog_of(*plugin, folder);
  const bool is_input = kind == PluginKind::input;
  if (is_input) dialog.config_class = kChannelDialog;
  // An input plug-in is asked for its channel's configuration, to go with the channel dialog set
  // above; other kinds are asked for class 0.
  return edit_defaults(dialog, fetch_plugin_config(dialog.call, is_input ? kChannelConfig : 0, 0));
}

int run(std::span<char*> arguments) {
  // An empty name for the picture does not match here, as an empty shot_file stands for no
  // picture. Such a line then fails on its number of arguments.
  if (arguments.size() == 3 && arguments[0] == std::string_view("--shot") && *arguments[1]) {
    shot_file = arguments[1];
    arguments = arguments.subspan(2);
  }
  // The leading dash is tested so that a misspelt option gets the usage and is not opened as a
  // file.
  if (arguments.size() != 1 || arguments[0][0] == '-') fail(kUsage);
  std::string path = arguments[0];
  const bool is_plugin = path.ends_with(".i32");
  // A relative plug-in name is looked for in the startup folder, while a layout's path is used as
  // it was given.
  if (is_plugin && !FwFileIsAbsolute(path)) path = FwStartupDir() + path;
  const bool confirmed = is_plugin ? run_plugin(path) : show_layout(path);
  FxGuiShutdown();
  if (!was_shown) fail("the plug-in's items make no dialog");
  // With --shot the dialog was ended by take_shot(), not by a user, so having come this far counts
  // as success.
  return confirmed || !shot_file.empty() ? kConfirmed : kCancelled;
}

}  // namespace
}  // namespace rip

int main(int count, char** arguments) {
  using namespace rip;
  // The kit gets its handlers first, so that a failure from here on can go through fail(). The
  // poll is what gives take_shot() its turns.
  FpControlInit({.caption = "showdialog",
                 .fatal = fail,
                 .warning = [](const std::string& text) { say(text); },
                 .poll = take_shot});
  FcFileInit();
  FpLocaleInit();
  host_services.alert = say;
  return run({arguments + 1, size_t(count - 1)});
}
