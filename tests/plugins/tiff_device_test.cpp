// What the TIFF device tells the program of itself. Programs of interface 14 leave the choice of
// colours to it and are told more than those of today.
#include "plugins/tiffout/tiff_device.h"

#include <gtest/gtest.h>

#include <fstream>
#include <iterator>
#include <map>

#include "host/plugins/services.h"
#include "tests/tools/places.h"

namespace rip::plugin::tiffout {
namespace {

// Drives the TIFF device in process, one selector at a time, and checks what it answers without
// printing a page. load sends identify, attach, the resolver message and the search for the first
// device in that order, and leaves config and capabilities filled in for the tests to read. The
// tests then send further selectors through call, or through supports and choice, which wrap it.
// Version 14 is the lowest that load expects to be compatible, and at 14 the default settings, the
// dialog and its choices differ from those at 15.
class TiffDeviceTest : public testing::Test {
 protected:
  // Loads the device for a program of this version.
  void load(int64_t major) {
    call_block.data_folder = "/data/";
    IdentifyBlock identify = {.major = major, .minor = 0};
    ASSERT_EQ(call(Selector::identify, identify), 0);
    ASSERT_EQ(identify.compatible, major >= 14);
    AttachBlock attach;
    ASSERT_EQ(call(Selector::attach, attach), 0);
    MessageBlock services = {.type = MessageBlock::kTakeResolver, .resolver = pfi_resolve};
    ASSERT_EQ(call(Selector::messages, services), 0);
    // The 1 asks for the first device, and Description shows that a 0 asks for the one after it.
    // The block carries the addresses of config and capabilities, so the device writes straight
    // into the fixture.
    NextDeviceBlock next = {1, &config, &capabilities};
    ASSERT_EQ(call(Selector::next_device, next), 0);
    ASSERT_TRUE(next.found);
  }
  template <class Block>
  int call(Selector selector, Block& block) {
    return frame.call(selector, &call_block, &block);
  }
  bool supports(int64_t selector) {
    SupportsBlock block = {selector};
    // A result of 0 means yes, and anything else counts as no.
    return call(Selector::supports, block) == 0;
  }
  std::string choice(int64_t key, int64_t index) {
    char text[32];
    // The size goes in as the room in text and comes back as the length without the terminator.
    // The longest choice that is asked for here, "PlanarConf=1/single strip", has 25 characters
    // and fits.
    DialogChoiceBlock block = {key, index, sizeof(text), text};
    EXPECT_EQ(call(Selector::dialog_choice, block), 0);
    EXPECT_EQ(block.size, int64_t(strlen(text)));
    return text;
  }

  static constexpr uint32_t kServices[] = {0x2001};
  Trellis frame{{.banner = "Test",
                 .major = 1,
                 .minor = 0,
                 .revision = 0,
                 .notice = "",
                 .services = kServices},
                [](Trellis& trellis) {
                  // The frame gets a single device, which is why the second search in Description
                  // finds nothing.
                  std::vector<std::unique_ptr<OutputDevice>> devices;
                  devices.push_back(std::make_unique<TiffDevice>(trellis));
                  return devices;
                }};
  DeviceCall call_block;
  DeviceConfig config = {};
  PluginCapabilities capabilities = {};
};

TEST_F(TiffDeviceTest, Description) {
  load(18);
  EXPECT_STREQ(config.name, "TIFF");
  EXPECT_EQ(config.flags, 16);
  EXPECT_EQ(config.y_count, 30);
  EXPECT_EQ(config.y_resolutions[28], -10);
  EXPECT_EQ(config.media_flags, 0x400);
  EXPECT_EQ(capabilities.x_resolution, 72);
  EXPECT_EQ(capabilities.x_values[20], 13300000);

  NextDeviceBlock next = {0, &config, &capabilities};
  EXPECT_EQ(call(Selector::next_device, next), 0);
  EXPECT_FALSE(next.found);
  SelectDeviceBlock select = {.config = &config};
  EXPECT_EQ(call(Selector::select_device, select), 0);
  // A device_id other than the one the device filled in must be refused.
  config.device_id = 7;
  EXPECT_EQ(call(Selector::select_device, select), -1);

  // Several of these are neighbours of refused numbers, such as 15 and 16 or 28 and 29, so a range
  // that is taken one too wide shows up.
  for (const int selector : {0, 2, 15, 28, 41, 46, 48, 52}) EXPECT_TRUE(supports(selector));
  for (const int selector : {1, 7, 16, 29, 42, 51, 75, 76, 404}) EXPECT_FALSE(supports(selector));
}

TEST_F(TiffDeviceTest, Configuration) {
  // Both versions run on the same frame, so the second load has to replace what the first has left
  // there.
  for (const bool old_program : {true, false}) {
    load(old_program ? 14 : 15);
    TiffConfig defaults;
    ConfigBlock block = {.result = &defaults};
    ASSERT_EQ(call(Selector::config_defaults, block), 0);
    EXPECT_EQ(field_text(defaults.color_gen), old_program ? "Monochrome" : "None");
    EXPECT_EQ(field_text(defaults.format),
              old_program ? "PlanarConf=1/multiple strips" : "Multiple strips");
    EXPECT_EQ(field_text(defaults.folder), "");  // which goes with the data folder

    DialogBlock dialog;
    ASSERT_EQ(call(Selector::dialog, dialog), 0);
    EXPECT_EQ(dialog.resource, old_program ? 100 : 115);
    // The dialog has to be asked first, because it tells how many items the list must have room
    // for.
    std::vector<DialogItem> items(size_t(dialog.item_count));
    DialogItemsBlock items_block = {1, items.data()};
    ASSERT_EQ(call(Selector::dialog_items, items_block), 0);
    int fixed = 0;
    // A true comparison adds 1, so this counts the items whose flags are exactly 2.
    for (const DialogItem& item : items) fixed += item.flags == 2;
    EXPECT_EQ(fixed, old_program ? 3 : 1);

    EXPECT_EQ(choice(4, 0), old_program ? "PlanarConf=1/single strip" : "Single strip");
    EXPECT_EQ(choice(9, 5), "Packbits");
    // Key 9 has the choices 0 to 5. choice expects a result of 0 here too, so the end of a list is
    // an empty text and not an error.
    EXPECT_EQ(choice(9, 6), "");
  }
}

// The numbers are those of the layouts, whose labels say what the operator believes to set.
TEST_F(TiffDeviceTest, EachControlSetsItsOwnKey) {
  std::map<int32_t, std::string> wanted = {
      {101, "/TiffColorGen"},       {103, "/TiffFolder"},        {108, "/TiffStem"},
      {105, "/TiffSuffix"},         {106, "/TiffFormat"},        {107, "/TiffResolution"},
      {104, "/TiffJobname"},        {110, "/TiffBitflip"},       {111, "/TiffByteswap"},
      {112, "/TiffCompress"},       {113, "/TiffAntiAlias"},     {114, "/TiffPadTo32Bit"},
      {118, "/TiffProcessCommand"}, {119, "/TiffProcessEnable"}, {120, "/TiffProcessWindow"},
      {116, "/TiffJobnameprefix"},  {117, "/TiffKeepJobname"},   {1000, "/TiffUse8Dot3"}};
  for (const bool old_program : {true, false}) {
    load(old_program ? 14 : 15);
    // The older program has to come first because the erasure lasts: control 101 is expected at 14
    // and must be gone at 15.
    if (!old_program) wanted.erase(101);
    DialogBlock dialog;
    ASSERT_EQ(call(Selector::dialog, dialog), 0);
    const std::string file =
        "plugins/tiffout/tiffout." + std::to_string(dialog.resource) + ".dialog";
    std::ifstream stream(in_project(file));
    const std::string layout{std::istreambuf_iterator<char>(stream), {}};
    // The key of an item is a position in this list, and at throws for one that lies outside it.
    const std::vector<ConfigKey> keys = TiffDevice(frame).config_keys();
    std::vector<DialogItem> items(size_t(dialog.item_count));
    DialogItemsBlock block = {0, items.data()};
    ASSERT_EQ(call(Selector::dialog_items, block), 0);
    std::map<int32_t, std::string> found;
    for (const DialogItem& item : items) {
      const std::string key = found[item.control] = keys.at(size_t(item.key)).key;
      // The spaces on both sides keep 100 from being found inside 1000. A layout that cannot be
      // opened reads as an empty string, so these checks fail instead of passing unnoticed.
      EXPECT_NE(layout.find(" " + std::to_string(item.control) + " "), std::string::npos)
          << key << " has no control " << item.control << " in " << file;
    }
    // Comparing the whole maps catches a control that is missing, one too many, and two that have
    // changed places.
    EXPECT_EQ(found, wanted);
  }
}

TEST_F(TiffDeviceTest, RasterFormats) {
  load(18);
  char space[RasterFormat::kTextSize], procedure[RasterFormat::kTextSize];
  RasterFormatBlock format = {.index = 5,
                              .format = {.colour_space = space, .colorant_procedure = procedure}};
  ASSERT_EQ(call(Selector::raster_format, format), 0);
  EXPECT_TRUE(format.found);
  EXPECT_EQ(format.format.arrangement, 3);
  EXPECT_EQ(format.format.colorants[3], 4);
  EXPECT_STREQ(space, "DeviceCMYK");
  EXPECT_STREQ(procedure, "{{}{}{}}cvlit");
  // Index 6 is one past the last format. The call still succeeds, and found alone tells that there
  // is nothing.
  format.index = 6;
  ASSERT_EQ(call(Selector::raster_format, format), 0);
  EXPECT_FALSE(format.found);

  load(14);
  TiffConfig settings = {};
  std::strcpy(settings.color_gen, "CMYK");
  std::strcpy(settings.format, "PlanarConf=2/multiple strips");
  ConfigFormatBlock of_config = {.config = &settings};
  ASSERT_EQ(call(Selector::config_format, of_config), 0);
  EXPECT_EQ(of_config.format.kind, 6);
  // The format setting still says PlanarConf=2, but with one colour the kind is 1 all the same.
  // The block is used again, so the answer for CMYK must not show through.
  std::strcpy(settings.color_gen, "Monochrome");
  ASSERT_EQ(call(Selector::config_format, of_config), 0);
  EXPECT_EQ(of_config.format.kind, 1);
  EXPECT_EQ(of_config.format.colorants[3], 65535);
}

TEST_F(TiffDeviceTest, Errors) {
  load(18);
  char text[kErrorTextSize];
  const auto text_of = [&](int64_t number) {
    ErrorTextBlock block = {number, text};
    const int result = call(Selector::error_text, block);
    // text is not cleared beforehand, so for an unknown number the device has to write an empty
    // string as well as return -1.
    EXPECT_EQ(result, text[0] ? 0 : -1);
    return std::string(text);
  };
  EXPECT_EQ(text_of(16), "Cannot convert this to TIFF");
  EXPECT_EQ(text_of(26), "Disk Full");
  EXPECT_EQ(text_of(27), "");
  EXPECT_EQ(text_of(96), "ROM interface error");
  ErrorCodeBlock code = {.number = 26};
  EXPECT_EQ(call(Selector::error_code, code), 0);
  // 4122 is 4096 + 26, so the number of the error is still to be seen in its code.
  EXPECT_EQ(code.code, 4122);
  code.number = 15;
  EXPECT_EQ(call(Selector::error_code, code), -1);
}

}  // namespace
}  // namespace rip::plugin::tiffout
