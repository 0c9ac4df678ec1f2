// The list of screen names.
#include "app/managers/screen_names.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "framework/dv_paths.h"
#include "tests/platform/test_folder.h"

namespace rip {
namespace {

TEST(ScreenNames, ComeFromTheirFileAndSpecialOnesAreEnabledForUse) {
  TestFolder dv;
  std::filesystem::create_directory(dv / "Config");
  SetDvFolder(dv / "");
  // The plug-in's screen has to be registered before the list is ensured, or its name would be
  // missing from the file that is written into Config.
  ScreenNameRegisterPlugin("Board Fine", "board1");
  ScreenNameListEnsure();
  ScreenNameList list = ScreenNameListLoad("TIFF");
  EXPECT_EQ(ScreenNameExternal(list, "Line90"), "Line 90");
  EXPECT_EQ(ScreenNameInternal(list, "Line 90"), "Line90");
  EXPECT_EQ(ScreenNameDisplayText(list, "TDS-A"), "Threshold");
  EXPECT_EQ(ScreenNameDisplayText(list, "board1"), "Early Screen");
  EXPECT_EQ(ScreenNameDisplayText(list, "round"), "Unknown");
  EXPECT_EQ(ScreenNameEnabledExternal(list, 26), "Board Fine");
  // Board Fine is the last enabled name, at 26; an index past the end gives an empty text.
  EXPECT_EQ(ScreenNameEnabledInternal(list, 27), "");

  std::string text = dv.read("Config/Screen Names");
  // The first "true" in the file belongs to Round. Ensuring the list again must keep this edit,
  // and a disabled screen is then replaced by Euclidean when used.
  dv.write("Config/Screen Names", text.replace(text.find("true"), 4, "false"));
  ScreenNameListEnsure();
  list = ScreenNameListLoad("TIFF");
  EXPECT_EQ(ScreenNameDisplayText(list, "Round"), "Disabled");
  EXPECT_EQ(ScreenNameUsable(list, "Round"), "Euclidean");
  EXPECT_EQ(ScreenNameUsable(list, "Line"), "Line");
}

}  // namespace
}  // namespace rip
