// A plug-in that stands on the defaults of the frame, the output queue and the program's services.
#include <gtest/gtest.h>

#include <cstring>
#include <filesystem>

#include "core/host_services.h"
#include "framework/locale.h"
#include "host/plugins/device_output.h"
#include "tests/platform/test_folder.h"
#include "tests/tools/places.h"

namespace rip {
namespace {

// Loads the built plug-in through DevicePlugin and questions one of its two devices at a time.
// select comes first; ask then sends a block that the plug-in fills in place, and print sends a
// tiny page through DeviceOutput. Reports gather in monitor, and output lands in the temporary
// folder once the configuration names it.
class SampleDevice : public testing::Test {
 protected:
  void SetUp() override {
    host_services.monitor = [this](std::string_view text) { monitor += text; };
    std::filesystem::copy_file(in_build("plugins/sample_device.i32"), data / "sample.i32");
    std::string message;
    plugin = DevicePlugin::load(data.path() + "/", "", "sample.i32", message);
    ASSERT_TRUE(plugin) << message;
    ASSERT_EQ(plugin->devices().size(), 2u);
  }
  ~SampleDevice() override {
    // The plug-in is released while the services are still there to be called.
    plugin.reset();
    host_services = {};
  }
  void select(size_t device) { ASSERT_TRUE(plugin->select(plugin->devices()[device])); }
  template <class Block>
  Block ask(Selector selector, Block block = {}) {
    EXPECT_EQ(plugin->call(selector, &block), 0) << int(selector);
    return block;
  }
  // Three lines of four bytes, in two bands.
  int print(const uint32_t* config) {
    static constexpr uint32_t kLines[] = {0x61616161, 0x62626262, 0x63636363};
    PageHeader page = {};
    page.data_width = 32;
    page.device_config = config;
    DeviceOutput output(*plugin);
    // An error on opening ends the page before a band is sent, and the caller gets that error.
    if (int error = output.open(page, 2, 2)) return error;
    EXPECT_EQ(output.band(kLines, 2), 0);
    EXPECT_EQ(output.band(kLines + 2, 1), 0);
    return output.close(false);
  }

  static constexpr Selector kOptional[] = {Selector::menu_option, Selector::product_texts,
                                           Selector::device_texts, Selector::device_flag};
  TestFolder data;
  std::string monitor;
  std::unique_ptr<DevicePlugin> plugin;
};

TEST_F(SampleDevice, withNothingOfItsOwnTakesPagesAndAnswersNo) {
  select(0);
  for (Selector selector : kOptional) EXPECT_FALSE(plugin->supports(selector));
  EXPECT_EQ(print(nullptr), 0);
  EXPECT_EQ(plugin->call_block.lines_done, 3);
  EXPECT_EQ(ask<MenuOption>(Selector::menu_option).name[0], 0);
  EXPECT_EQ(ask<DialogBlock>(Selector::dialog).item_count, 0);
  EXPECT_FALSE(ask<RasterFormatBlock>(Selector::raster_format).found);
  ErrorCodeBlock code = {.number = 200};
  // A number that is not in the device's list is refused with -1 instead of getting a default
  // code.
  EXPECT_EQ(plugin->call(Selector::error_code, &code), -1);
}

TEST_F(SampleDevice, answersFromItsLists) {
  select(1);
  for (Selector selector : kOptional) EXPECT_TRUE(plugin->supports(selector));
  EXPECT_STREQ(ask<TextsBlock<3>>(Selector::product_texts).texts[1], "Raw setter");
  // The letter behind the 31 bytes needs two more and is dropped whole, not cut in half.
  EXPECT_STREQ(ask<TextsBlock<2>>(Selector::device_texts).texts[0],
               "Thirty-one bytes and one more: ");
  EXPECT_EQ(ask<FlagBlock>(Selector::device_flag).flag, 1);
  EXPECT_EQ(ask<LoadedMedia>(Selector::loaded_media).remaining, 12);
  EXPECT_EQ(ask<MenuOption>(Selector::menu_option).value, 1.5);
  EXPECT_EQ(ask(Selector::error_code, ErrorCodeBlock{.number = 200}).code, 0x1001);

  EXPECT_EQ(ask(Selector::dialog, DialogBlock{1}).resource, 7);
  DialogItem item;
  ask(Selector::dialog_items, DialogItemsBlock{1, &item});
  char text[RasterFormat::kTextSize];
  ask(Selector::dialog_choice, DialogChoiceBlock{item.number, 1, sizeof(text), text});
  EXPECT_STREQ(text, "Twice");
  // The list has choices 0 and 1; asking past them succeeds with size 0.
  EXPECT_EQ(ask(Selector::dialog_choice, DialogChoiceBlock{3, 2, sizeof(text), text}).size, 0);

  // text is reused as the buffer into which the family name is written.
  const RasterFormat format =
      ask(Selector::config_format, ConfigFormatBlock{.config = nullptr, .format = {.family = text}})
          .format;
  EXPECT_STREQ(text, "Two inks");
  ASSERT_EQ(format.colorant_groups * format.group_size, 4);
  char names[4][RasterFormat::kTextSize];
  char* const buffers[] = {names[0], names[1], names[2], names[3]};
  ColorantGroup groups[] = {{{}, 0, 0, buffers}, {{}, 0, 0, buffers + 2}};
  ask(Selector::colorant_names, ColorantNamesBlock{0, 2, 2, groups});
  // The second group has one name for two buffers, so the last must come back as an empty string;
  // names starts out uninitialised.
  EXPECT_EQ(std::string(names[1]) + names[2] + names[3], "KRed");
  EXPECT_EQ(groups[1].srgb[0], 1);
}

TEST_F(SampleDevice, writesWhereItsConfigurationSays) {
  select(1);
  std::optional<PluginConfig> config = plugin->default_config();
  ASSERT_TRUE(config && config->keys.size() == 3);
  EXPECT_EQ(config->keys[0].upper, 4);
  EXPECT_EQ(config->values[0], 2u);
  ASSERT_STREQ(config->keys[1].key, "/FileFolder");
  // Text values lie inside the array of words, at the byte offset that the key gives.
  std::strcpy(reinterpret_cast<char*>(config->values.data()) + config->keys[1].offset,
              (data.path() + "/").c_str());
  EXPECT_EQ(print(config->values.data()), 0);
  // The sample lines repeat one byte four times, so the file reads alike in either byte order.
  EXPECT_EQ(data.read("output.dat"), "aaaabbbbcccc");

  ask(Selector::menu_action, MenuOption{1, "", 0, 0});
  // Twelve page bytes, four zeros and three letters make the 19 that the report names.
  EXPECT_EQ(data.read("output.dat.kept"), "aaaabbbbcccc" + std::string(4, 0) + FwLocaleCode());
  EXPECT_TRUE(monitor.ends_with("! Sample (Raw)\nFrom 12 to 19 bytes\n")) << monitor;
  // The copy is there now, so a second one fails and is reported.
  ask(Selector::menu_action, MenuOption{1, "", 0, 0});
  EXPECT_TRUE(monitor.ends_with("No copy\n"));

  EXPECT_EQ(print(config->values.data()), DeviceOutput::kDeviceError);  // the file is there
  EXPECT_EQ(plugin->error_text(), "No file");
}

}  // namespace
}  // namespace rip
