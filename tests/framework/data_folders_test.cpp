/*
 * Checks the search for a data folder around a program's own folder, and the handling of escaped
 * path names with a device in percent signs. The search runs on a tree built in a temporary
 * folder; the path functions work on strings alone.
 */
#include "framework/data_folders.h"

#include <gtest/gtest.h>

#include "framework/ps_path.h"
#include "tests/platform/test_folder.h"

namespace rip {
namespace {

TEST(DataFolders, FoundFromTheProgramsPlace) {
  TestFolder folder;
  std::string tree = folder / "";
  std::string app = tree + "new/os/cpu/build/bin/";
  std::filesystem::create_directories(app);
  // Cuts off the temporary prefix, so that a result can be compared with the relative place.
  auto find = [&] {
    std::string found = find_data_folder(app, tree + "start/", "DV");
    return found.empty() ? found : found.substr(tree.size());
  };
  EXPECT_EQ(find(), "");
  // From the last place to the first.
  for (const char* place :
       {"start/DV/", "new/DV/", "new/os/cpu/pc-all/all/DV/", "b/os/cpu/pc-all/all/DV/",
        "c/os/cpu/build/bin/DV/", "new/os/cpu/build/bin/DV/"}) {
    // Earlier folders stay, so each new place must win over those made before it.
    std::filesystem::create_directories(tree + place);
    EXPECT_EQ(find(), place);
  }
  // A program near the root has fewer places.
  EXPECT_EQ(find_data_folder("/", tree + "start/", "DV"), tree + "start/DV/");
}

TEST(PsPath, Names) {
  EXPECT_EQ(FwPsPathLeafName("%os%a\\/b/c"), "c");
  EXPECT_EQ(FwPsPathLeafName("%os%a\\/b"), "a\\/b");
  EXPECT_EQ(FwPsPathLeafName("%os%"), "%os%");
  EXPECT_EQ(FwPsPathSkipDevice("%a\\%b%c"), "c");
  // Without a closing percent sign the whole name counts as device.
  EXPECT_EQ(FwPsPathSkipDevice("%open"), "");
  // An escaped slash is part of the name and gets a real one after it; after an escaped backslash
  // the slash is already real.
  for (auto [name, result] : {std::pair{"%os%dir\\/", "%os%dir\\//"},
                              {"%os%dir/", "%os%dir/"},
                              {"%os%", "%os%"},
                              {"a", "a/"},
                              {"", ""},
                              {"a\\\\/", "a\\\\/"}}) {
    std::string path = name;
    bool added = FwPsPathEnsureTrailingSlash(path);
    EXPECT_EQ(path, result);
    EXPECT_EQ(added, path != name);
  }
  EXPECT_EQ(FwPsPathEscaped("a%b/c\\d"), "a\\%b\\/c\\\\d");
  EXPECT_EQ(FwPsPathUnescaped("a\\%b\\/c\\\\d\\"), "a%b/c\\d\\");
  std::string_view path = "a\\/b/c";
  EXPECT_EQ(FwPsPathTakeElement(path), "a\\/b");
  EXPECT_EQ(path, "/c");
}

}  // namespace
}  // namespace rip
