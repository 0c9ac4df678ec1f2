// What the plug-in tells the program of itself.
#include "framework/gui/layout.h"
#include "plugins/jetprint/status.h"
#include "tests/jetprint/printer.h"
#include "tests/tools/places.h"

namespace rip::plugin::jetprint {
namespace {

// Calls the plug-in through its selectors, as the program does, and checks what it answers about
// itself: its identity, its device and raster formats, and its dialogs. Each call hands over a
// block that the plug-in reads and fills in, and -1 is the answer to a block or selector it
// refuses. For a dialog the order matters: the first call gives the number of items, the second
// fills an array of that size, and only then are the choices read one by one.
TEST_F(Printer, Identity) {
  EXPECT_NE(said.find("! Quenby Pardell Printer : Version 1."), std::string::npos) << said;
  std::string supported;
  for (int16_t selector = 0; selector < 80; ++selector) {
    if (plugin->supports(Selector(selector))) supported += " " + std::to_string(selector);
  }
  EXPECT_EQ(supported, " 0 2 3 4 5 6 8 10 11 12 13 14 20 21 22 23 24 25 26 27 28 42 43 46 48");
  EXPECT_EQ(plugin->call(Selector::settings), -1);

  IdentifyBlock old = {.major = 14, .minor = 9}, recent = {.major = 15, .minor = 0};
  // 14.9 is too old and 15.0 is accepted, so the major number decides here.
  plugin->call(Selector::identify, &old);
  plugin->call(Selector::identify, &recent);
  EXPECT_TRUE(!old.compatible && recent.compatible);
  AttachBlock attach = {2};
  EXPECT_EQ(plugin->call(Selector::attach, &attach), -1);
  MessageBlock services = {.type = MessageBlock::kTakeResolver};
  EXPECT_EQ(plugin->call(Selector::messages, &services), -1);

  MenuOption first = {0, "x", 1, 1}, second = {1, "x", 1, 1};
  plugin->call(Selector::menu_option, &first);
  plugin->call(Selector::menu_option, &second);
  // The first option gets a blank as its name and the second an empty one; the bar keeps the two
  // apart.
  EXPECT_EQ(first.name + std::string("|") + second.name, " |");
  EXPECT_EQ(report_of(Status(102)).code, 0x3031);
  EXPECT_STREQ(report_of(Status(107)).text, "No cassette.\n");
  // A status without a report of its own still gives a text.
  EXPECT_STREQ(report_of(Status(5)).text, "Unknown error.\n");
}

TEST_F(Printer, DeviceAndColourModes) {
  DevicePlugin::Device device = {};
  DescribeDeviceBlock describe = {&device.config, &device.capabilities};
  EXPECT_EQ(plugin->call(Selector::describe_device, &describe), -1);
  // The same call was refused with both layouts at zero. They have to be filled in before it.
  device.config.layout = device.capabilities.layout = 3;
  ASSERT_EQ(plugin->call(Selector::describe_device, &describe), 0);
  EXPECT_STREQ(device.config.name, "Pardell Printer");
  EXPECT_EQ(device.config.y_resolutions[1], device.capabilities.x_resolution);

  std::string modes;
  for (int64_t index = 0; index < 3; ++index) {
    char space[RasterFormat::kTextSize] = "";
    RasterFormatBlock block = {index};
    block.format.colour_space = space;
    ASSERT_EQ(plugin->call(Selector::raster_format, &block), 0);
    // An index behind the last format is not an error: the call returns 0 and leaves "found"
    // unset. Index 2 is such a case.
    if (block.found) modes += space + std::to_string(block.format.arrangement);
  }
  EXPECT_EQ(modes, "DeviceGray1DeviceCMYK3");
  // Index 0 was answered above, so the refusal comes from the stated size of the block alone.
  RasterFormatBlock small = {.index = 0, .size = 95};
  EXPECT_EQ(plugin->call(Selector::raster_format, &small), -1);
}

TEST_F(Printer, DialogWithItsLists) {
  // Reads a list until an empty text ends it. The bars in the result count the choices so far and
  // so give the next index; the question mark only lets the loop begin.
  const auto list = [&](int64_t item, int64_t size = 32) {
    std::string texts;
    for (char text[32] = "?"; text[0];) {
      DialogChoiceBlock block = {item, std::ranges::count(texts, '|'), size, text};
      if (plugin->call(Selector::dialog_choice, &block) != 0) return texts + "refused";
      if (text[0]) texts += text + std::string("|");
    }
    return texts;
  };
  const DeviceConfig device = {};
  const DeviceReference reference = {4, &device, nullptr, ""};
  DialogBlock dialog = {};
  EXPECT_EQ(plugin->call(Selector::dialog, &dialog), -1);
  dialog.device = &reference;
  ASSERT_EQ(plugin->call(Selector::dialog, &dialog), 0);
  // The count comes from the call before, so the array must not be made earlier.
  std::vector<DialogItem> items(size_t(dialog.item_count));
  DialogItemsBlock block = {0, items.data(), &reference};
  stand_in("lpstat", "exit 1");
  ASSERT_EQ(plugin->call(Selector::dialog_items, &block), 0);
  // With a failing lpstat the port list is left with LPT1, and item 12 has no list at all.
  EXPECT_EQ(list(2) + list(11) + list(12), "none|LPT1|refused");
  EXPECT_EQ(list(7), "ISO A5|JIS B5|Executive|Letter|ISO A4|JIS B4|ISO A3|Legal|Ledger|Separator|");
  // "ISO A5" needs 7 bytes with its closing zero and fits into 9. "Executive" needs 10, so it is
  // refused and not cut.
  EXPECT_EQ(list(4, 9), "ISO A5|JIS B5|refused");
  // Tens are the flags of item 1 and units those of item 11: 0 and 2 here, 2 and 0 in the second
  // dialog.
  EXPECT_EQ(items[1].flags * 10 + items[11].flags, 2);

  stand_in("lpstat", "[ \"$*\" = -e ] && seq 20");
  std::filesystem::create_directory(folder / "own/Misc");
  for (const char* name : {"Warm.Cor", "cold.COR", "notes"})
    folder.write("own/Misc/" + std::string(name), "");
  block.dialog = 1;
  ASSERT_EQ(plugin->call(Selector::dialog_items, &block), 0);
  // The ending counts in capitals or small letters, and "notes" without it stays out.
  EXPECT_EQ(list(2), "none|Warm.Cor|cold.COR|");
  // Of the 20 printers 14 are listed, which makes 15 entries with LPT1.
  EXPECT_EQ(list(11), "LPT1|1|2|3|4|5|6|7|8|9|10|11|12|13|14|");
  EXPECT_EQ(items[1].flags * 10 + items[11].flags, 20);

  FxLayout layout;
  std::string message;
  ASSERT_TRUE(FxLayoutLoad(
      in_build("plugins/jetprint.") + std::to_string(dialog.resource) + ".dialog", layout, message))
      << message;
  const PluginConfig record = *plugin->default_config();
  EXPECT_EQ(record.keys.size(), 22u);
  for (const DialogItem& item : items) {
    // Each item has to find its control in the layout file under its number and with the same
    // kind. Kinds from kText on belong to text keys, the others to keys that are not text.
    const auto line = std::ranges::find(layout, std::to_string(item.control), &FxLayoutLine::name);
    ASSERT_NE(line, layout.end()) << item.control;
    EXPECT_EQ(int(line->kind), item.kind) << item.control;
    EXPECT_EQ(record.keys[size_t(item.key)].kind == ConfigKind::text,
              item.kind >= DialogItem::kText);
  }
}

}  // namespace
}  // namespace rip::plugin::jetprint
