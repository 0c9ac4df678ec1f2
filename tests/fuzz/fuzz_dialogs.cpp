// Hostile layouts, plug-ins' items and lists of window positions. Data that begins with 'I' is
// items, with '/' or '%' positions; the rest is a layout. Each dialog is worked by a toolkit that
// shows nothing, and types, chooses and presses everything.
#include <cstring>

#include "framework/control.h"
#include "framework/file_system.h"
#include "framework/gui/toolkit.h"
#include "host/plugins/plugin_dialog.h"
#include "tests/platform/test_folder.h"

namespace {

using namespace rip;

// Works the dialog code without a screen: Monkey is the toolkit, NoWindow its windows, and edit
// plays a plug-in whose items fill the dialog. The entry point installs Monkey once, then turns
// the input into items, a layout file or window positions. Each call of Monkey's run sends one
// event to the newest dialog, counting turns_ down until it is time to close. Positions are
// checked by place, and edit follows whatever the input was.
class NoWindow : public FxWindowView {
  void apply(const FxControlItem&, uint32_t) override {}
  void applied() override {}
  void apply_menus() override {}
  void append_to_log(const FxControlItem&, std::string_view) override {}
  void clear_log(const FxControlItem&) override {}
  FxPixelView* pixel_view(const FxControlItem&) override { return nullptr; }
  void show() override {}
  void hide() override {}
  void remember(FxPlacement&) const override {}
  void focus(const FxControlItem&) override {}
  void drop_press() override {}
  void edit(FcMenuKind) override {}
  bool save_picture(const std::string&) override { return false; }
};

class Monkey : public FxToolkit {
  std::unique_ptr<FxWindowView> make_window(FxDialogRecord& dialog) override {
    // Only a window made while no dialog is open sets the count, so one opened over another leaves
    // the remaining turns alone.
    if (FxOpenDialogs().empty()) turns_ = int(dialog.items.size()) * kActions;
    return std::make_unique<NoWindow>();
  }
  std::unique_ptr<FxChooserView> make_chooser(const FxSelectListDescriptor&) override { return {}; }
  bool is_running() const override { return false; }
  void beep() override {}

  bool run(int) override {
    FxDialogRecord& dialog = *FxOpenDialogs().back();
    // A modal dialog above another is closed at once and uses none of the turns.
    if (FxModalDepth() > 1 || turns_ == 0) {
      FxSendControlEvent(&dialog, {.kind = FxEvent::close});
      return true;
    }
    const FxControlEvent actions[kActions] = {{.value = "12"},
                                              {.value = std::string(300, 'x')},
                                              {.value = "b", .row = 1, .rows = {0, 5}},
                                              {.value = ""},
                                              {.kind = FxEvent::step, .value = 10},
                                              {.kind = FxEvent::activated}};
    // The count falls, so items go from first to last and actions from last to first. With 2 items
    // it begins at 12: turn 11 activates item 0, turn 6 sends it "12", and turn 5 activates item
    // 1.
    FxControlEvent event = actions[--turns_ % kActions];
    event.item = int(dialog.items.size()) - 1 - turns_ / kActions;
    FxSendControlEvent(&dialog, event);
    return true;
  }

  static constexpr int kActions = 6;
  int turns_ = 0;
};

void edit(const TestFolder& folder, std::vector<DialogItem> items) {
  const auto call = [&](Selector selector, void* block) -> int16_t {
    if (selector == Selector::dialog)
      static_cast<DialogBlock*>(block)->item_count = std::ssize(items);
    if (selector == Selector::dialog_items) {
      // Copies every item without a bound, so the block must have room for the count given for
      // Selector::dialog.
      std::ranges::copy(items, static_cast<DialogItemsBlock*>(block)->items);
    }
    if (selector != Selector::dialog_choice) return 0;
    const auto& choice = *static_cast<DialogChoiceBlock*>(block);
    if (choice.index < 3) choice.text[0] = char('a' + choice.index);
    return 0;
  };
  PluginConfig config;
  config.keys = {{ConfigKind::text, "/Text", 1, 7},   {ConfigKind::integer, "/Integer", 9, 0, 0, 9},
                 {ConfigKind::real, "/Real", 16},     {ConfigKind::boolean, "/Truth", 20},
                 {ConfigKind::reals, "/Array", 8, 2}, {ConfigKind::text, "/Beyond", 20, 5}};
  // Read as a signed 32-bit integer each word is -1, and as a single-precision float a NaN.
  config.values.assign(6, 0xFFFFFFFF);
  EditPluginConfig({"p", folder / "", call}, config, config.values);
}

void place(const TestFolder& folder, const std::string& text) {
  folder.write("WindowPositions", text);
  set_window_position_files({folder / "WindowPositions", "", nullptr});
  FxPlacement placement;
  restore_window_position(placement, "Roam");
  const FxRect screens[] = {{0, 0, 1366, 768}, {-800, 0, 800, 600}};
  const FxRect rect =
      FxDialogPlaceWindow(placement, {0, 0, 300, 200}, {0, 0, 50, 50}, screens[0], screens);
  // The second screen lies to the left of the first, so together they span x from -800 to 1366.
  if (rect.x < -800 || rect.x + rect.width > 1366 || rect.y < 0 || rect.height < 50) abort();
  // Takes the test's file out of use again before edit opens its dialog.
  set_window_position_files({});
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static const TestFolder folder;
  static constexpr FxResource kResources[] = {{"alert.dialog", "dialog\n label message"}};
  if (!FxGuiIsInitialised()) {
    FcFileInit();
    FxDialogKitInit({}, std::make_unique<Monkey>(), kResources);
  }
  const std::string text(data, data + size);
  std::vector<DialogItem> items;
  if (text.starts_with('/') || text.starts_with('%')) {
    place(folder, text);
  } else if (text.starts_with('I')) {
    items.resize((size - 1) / sizeof(DialogItem));
    // Only whole items are taken and a remainder is dropped. With none, items.data() may be null,
    // which memcpy must not be given.
    if (!items.empty()) std::memcpy(items.data(), data + 1, items.size() * sizeof(DialogItem));
    folder.write("p.0.dialog", "dialog\n group 3\n  text 4\n label 5 \"A\"\n button 6");
  } else {
    for (int kind = 0; kind < 15; kind++)
      items.push_back({.kind = kind, .key = kind % 3, .control = 100 + kind});
    folder.write("p.0.dialog", text);
  }
  edit(folder, std::move(items));
  return 0;
}
