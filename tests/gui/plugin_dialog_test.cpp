/*
 * Drives EditPluginConfig with a plug-in played by the test itself, and once with the spool
 * plug-in from the build. The played one answers from the fixture's items: first their count, then
 * the items, then the texts of their choices. Tests change items or write a layout file before
 * they call edit(), which runs a script on the dialog and returns whether it was confirmed.
 * Confirmed input lands in config.values, where the checks read it. The spool test fetches a
 * record, edits it and compares it as formatted text.
 */
#include "host/plugins/plugin_dialog.h"

#include <cstring>

#include "framework/config/config_records.h"
#include "host/plugins/typed_plugin.h"
#include "tests/gui/fixture.h"
#include "tests/tools/places.h"

namespace rip {
namespace {

class PluginsDialog : public GuiTest {
 protected:
  PluginsDialog() {
    // The number after each name is a byte offset into values, which has 16 bytes. /Count at 8 is
    // thus the third word, and /Beyond at 16 starts where the values end.
    config.keys = {{ConfigKind::text, "/Mode", 0, 8},
                   {ConfigKind::integer, "/Count", 8, 0, 0, 9},
                   {ConfigKind::real, "/Gain", 12},
                   {ConfigKind::integer, "/Beyond", 16},
                   {ConfigKind::reals, "/Array", 8, 2}};
    config.values = {0x41414141, 0x41414141, 3, 0};  // a text without its NUL
  }

  // The items are copied without a check of the room for them, so their number must not change
  // between the first two selectors of one dialog.
  int16_t answer(Selector selector, void* parameters) {
    if (selector == Selector::dialog) {
      static_cast<DialogBlock*>(parameters)->item_count = std::ssize(items);
      static_cast<DialogBlock*>(parameters)->resource = 7;
    } else if (selector == Selector::dialog_items) {
      std::ranges::copy(items, static_cast<DialogItemsBlock*>(parameters)->items);
    } else {  // a list without an end
      const auto& block = *static_cast<DialogChoiceBlock*>(parameters);
      std::snprintf(block.text, size_t(block.size), "%d-%d", int(block.item), int(block.index));
    }
    return 0;
  }

  bool edit(const std::function<void(Driver&)>& script) {
    const PluginDialog dialog = {"sample", folder / "",
                                 std::bind_front(&PluginsDialog::answer, this)};
    bool confirmed = false;
    drive([&] { confirmed = EditPluginConfig(dialog, config, config.values); }, script);
    return confirmed;
  }

  PluginConfig config;
  // The key is an index into config.keys, and the control number is the name by which scripts find
  // the item.
  std::vector<DialogItem> items = {{.number = 40, .kind = 4, .key = 0, .control = 101},
                                   {.kind = 1, .key = 1, .control = 102, .label_control = -1},
                                   {.kind = 2, .key = 2, .control = 103}};
};

TEST_F(PluginsDialog, WithoutALayoutEveryGoodItemGetsALine) {
  // Key 3 starts past the values, 4 is an array, 5 is past the last key and -1 is no key. The
  // others pair a usable key with a doubtful kind.
  for (const auto& [kind, key] :
       {std::pair(1, 3), {1, 4}, {1, 5}, {1, -1}, {15, 1}, {-1, 1}, {6, 1}, {0, 0}}) {
    items.push_back({.kind = kind, .key = key, .control = 200});
  }
  const std::vector<uint32_t> before = config.values;
  EXPECT_FALSE(edit([&](Driver& op) {
    EXPECT_EQ(op.title(), "sample");
    EXPECT_EQ(FxOpenDialogs().back()->items.size(), 6u);
    EXPECT_EQ(op.spoken_name("102"), "Count");
    EXPECT_EQ(op.text("103"), "0.0000");
    // answer() has a text for every index, so the dialog itself has to stop, here after 10000.
    EXPECT_EQ(op.entries("101").size(), 10000u);
    op.enter("102", "5");
    op.click("cancel");
  }));
  EXPECT_EQ(config.values, before);
  EXPECT_TRUE(edit([&](Driver& op) {
    op.choose("101", "40-2");
    // 10 is above the limit of 9, so the dialog stays open. The 5 typed next replaces the refused
    // text; added to it, it would be out of range again.
    op.type("102", "10\n");
    EXPECT_THAT(op.answer(), HasSubstr("between 0 and 9"));
    op.type("5\n");
  }));
  // The text is item number 40 with index 2. It now ends with the NUL that the first value lacked.
  EXPECT_STREQ(reinterpret_cast<const char*>(config.values.data()), "40-2");
  EXPECT_EQ(config.values[2], 5u);
}

TEST_F(PluginsDialog, TheLayoutSaysHowItemsLookNotWhatTheyAre) {
  // The 7 is the resource number from answer(). The layout calls 102 a check, yet it still shows
  // the number 3; 101 and 103 are missing here but get their lines, and 999 belongs to no item.
  folder.write("sample.7.dialog", "dialog \"Own\"\n check 102 \"&Copies:\"\n text 999 \"Gone:\"\n");
  items[0].flags = kFxDisabled;
  edit([&](Driver& op) {
    EXPECT_EQ(op.title(), "Own");
    EXPECT_EQ(op.focused(), "102");
    EXPECT_EQ(op.text("102"), "3");
    EXPECT_FALSE(op.is_enabled("101"));
    EXPECT_EQ(op.spoken_name("103"), "Gain");
    op.press("Escape");
  });
  folder.write("sample.7.dialog", "dialog \"Own\"\n integer\n");
  edit([&](Driver& op) {
    EXPECT_EQ(op.title(), "sample");
    op.press("Escape");
  });
  EXPECT_THAT(std::exchange(warnings, ""), HasSubstr("sample.7.dialog:2: "));
}

TEST_F(PluginsDialog, ACompleteTableMustHaveItsOwnButtons) {
  items[0].form = DialogItem::kComplete;
  items[2].decimals = 1;
  // No dialog opens while the table lacks buttons, hence the empty title. Controls 1 and 2, added
  // next, supply them.
  EXPECT_FALSE(edit([](Driver& op) { EXPECT_EQ(op.title(), ""); }));
  for (const int control : {1, 2}) items.push_back({.kind = 8, .key = -1, .control = control});
  EXPECT_TRUE(edit([](Driver& op) {
    EXPECT_EQ(op.text("103"), "0.0");
    op.click("ok");
  }));
}

TEST_F(GuiTest, TheSpoolFoldersDialogEditsItsRecord) {
  const std::string plugins = in_build("plugins/");
  std::string message;
  const auto spool = TypedPlugin::load(plugins, "", "spool.i32", PluginKind::input, message);
  ASSERT_TRUE(spool) << message;
  // The call is bound to a bare pointer, so spool must outlive dialog.
  const PluginDialog dialog = {spool->name(), plugins,
                               std::bind_front(&TypedPlugin::call, spool.get()), kChannelDialog};
  std::optional<PluginConfig> config = fetch_plugin_config(dialog.call, kChannelConfig, 0);
  ASSERT_TRUE(config);
  drive([&] { EXPECT_TRUE(EditPluginConfig(dialog, *config, config->values)); },
        [&](Driver& op) {
          EXPECT_EQ(op.title(), "Spool Folder Configuration");
          EXPECT_THAT(op.flaws(), IsEmpty());
          op.click("102.browse");
          op.choose_files({folder / ""});
          op.enter("106", "/failed");
          op.enter("116", "/done");
          op.enter("118", "~,tmp");
          op.enter("113", "7");
          // A click flips a check, so the values expected below also depend on the plug-in's
          // defaults.
          for (const char* check : {"103", "107", "108", "119", "120"}) op.click(check);
          op.type("110", "1000000\n");
          EXPECT_THAT(op.answer(), HasSubstr("between 0 and 999999"));
          op.type("30\n");
        });
  // Writing the values through their keys checks names and offsets together. The two folders typed
  // without a final slash come out with one.
  FwCfgNode record;
  FwCfgWriteKeys(record, config->keys, config->values.data());
  const std::string text = FwCfgFormat(record);
  EXPECT_THAT(text, HasSubstr("/Folder (" + folder / "" + ")"));
  for (const char* setting : {"/Create false", "/Warn true", "/Error (/failed/)", "/DelErr true",
                              "/Complete (/done/)", "/DelOK false", "/Prefixes (~,tmp)",
                              "/Exclude true", "/Scan 30", "/SizeWait 7", "/GroupTiffit true"}) {
    EXPECT_THAT(text, HasSubstr(setting));
  }
}

}  // namespace
}  // namespace rip
