// Packages are installed: by the program without a display, and with its chooser.
#include "tools/pluginstaller/installation.h"

#include "platform/files.h"
#include "tests/gui/fixture.h"
#include "tests/plugins/tiff_reader.h"
#include "tests/server/server.h"
#include "tests/tools/places.h"

namespace rip {
namespace {

class Installer : public testing::Test {
 protected:
  Installer() {
    for (const char* name :
         {"pack/.manifest", "pack/.rsrc", "pack/tree/deep", "one/Inputs", "two"}) {
      fs::create_directories(folder / name);
    }
    for (const char* name :
         {"pack/a.i32", "pack/.rsrc/a.i32", "pack/tree/deep/b", "one/Inputs/a.i32"}) {
      folder.write(name, name);
    }
    folder.write("pack/.manifest/dv_plug.txt", "one\r\nRIP\r\n\r\nRIP\r\ntwo/\nRIP\none/\nRIP\n");
  }

  // What it says, and "(failed)" unless it ends with 0.
  std::string install(const std::string& list, const std::string& before = "") const {
    folder.write("list", "pack\r\n" + list);
    return output_of("cd " + folder.path() + "; " + before +
                     " env -u DISPLAY -u WAYLAND_DISPLAY -u QT_QPA_PLATFORM XDG_CONFIG_HOME=" +
                     folder.path() + " " + in_build("bin/pluginstaller list"));
  }

  TestFolder folder;
};

TEST_F(Installer, CopiesFilesCompanionsAndTreesIntoEveryRip) {
  EXPECT_EQ(install("pack/a.i32\r\nInputs\r\npack/tree/\nDevices/New\n"), "");
  for (const std::string rip : {"one", "two"}) {
    EXPECT_EQ(folder.read(rip + "/Inputs/a.i32"), "pack/a.i32");
    EXPECT_EQ(folder.read(rip + "/Inputs/.rsrc/a.i32"), "pack/.rsrc/a.i32");
    EXPECT_EQ(folder.read(rip + "/Devices/New/tree/deep/b"), "pack/tree/deep/b");
  }
  EXPECT_EQ(install("one/Inputs/a.i32\nInputs\n"), "");
  EXPECT_EQ(folder.read("one/Inputs/a.i32"), "pack/a.i32");
}

TEST_F(Installer, FindsFoldersAsTheRipDoesAndKeepsPermissions) {
  fs::permissions(folder / "pack/a.i32", fs::perms(0755));
  EXPECT_EQ(install("pack/a.i32\nINPUTS\npack/a.i32\nNew/deep\npack/tree\nnew/Deep\n"), "");
  EXPECT_EQ(output_of("cd " + folder.path() + "; ls one two/New/deep; test -x one/Inputs/a.i32"),
            "one:\nInputs\nNew\n\ntwo/New/deep:\na.i32\ntree\n");
}

TEST_F(Installer, ABadSourceIsReportedAndTheNextCopied) {
  fs::create_directory_symlink("..", folder / "pack/tree/deep/up");
  for (const char* pair : {"pack/none\nInputs\n", "pack/a.i32\nInputs/../..\n", "pack/..\nInputs\n",
                           "one\nInputs\n", "pack/tree\nLoop\n"}) {
    fs::remove(folder / "two/Last/b");
    EXPECT_THAT(
        install(pair + std::string("pack/tree/deep/b\nLast\n")),
        testing::AllOf(testing::StartsWith("pluginstaller: Error: "), HasSubstr("(failed)")))
        << pair;
    EXPECT_EQ(folder.read("two/Last/b"), "pack/tree/deep/b") << pair;
  }
  EXPECT_FALSE(fs::exists(folder / "a.i32") || fs::exists(folder / "one/Inputs/one"));
  EXPECT_THAT(install("pack/a.i32\n"), HasSubstr("(failed)"));
}

TEST_F(Installer, TheOldPluginOutlastsAFullDisk) {
  folder.write("pack/a.i32", std::string(100000, 'x'));
  EXPECT_THAT(install("pack/a.i32\nInputs\n", "trap '' XFSZ; ulimit -f 9;"), HasSubstr("(failed)"));
  EXPECT_EQ(folder.read("one/Inputs/a.i32"), "one/Inputs/a.i32");
  EXPECT_EQ(output_of("ls -A " + folder / "one/Inputs"), ".rsrc\na.i32\n");
}

TEST_F(Installer, NothingIsCopiedWithoutARipOrBesideAnotherInstaller) {
  const std::string list = "pack/a.i32\nInputs\n";
  {
    platform::File lock;
    platform::open_file(folder / "pluginstaller.lock", platform::kWrite | platform::kCreate, lock);
    ASSERT_EQ(platform::lock_file(lock), platform::Error::none);
    EXPECT_THAT(install(list), HasSubstr("(failed)"));
  }
  folder.write("pack/.manifest/dv_plug.txt", "");
  EXPECT_EQ(install(list), "");
  fs::remove_all(folder / "pack/.manifest");
  EXPECT_EQ(install(list), "pluginstaller: Unable to install plugin - cannot find RIP.\n(failed)");
  EXPECT_EQ(folder.read("one/Inputs/a.i32"), "one/Inputs/a.i32");
}

TEST_F(Installer, AnOutputPluginPrintsAndARunningRipIsNotHarmed) {
  Server server;
  fs::copy(server.dv / "Devices/TIFF", folder / "pack/TIFF", fs::copy_options::recursive);
  fs::remove_all(server.dv / "Devices/TIFF");
  folder.write("pack/.manifest/dv_plug.txt", server.dv.path() + "\nRIP\n");
  EXPECT_EQ(install("pack/TIFF\nDevices\n"), "");
  server.start();
  server.wait_for("Publishing");
  EXPECT_EQ(install("pack/TIFF\nDevices\n"), "");
  server.drop("job", "showpage");
  server.wait_until([&] { return !server.files("Output/Proof", ".TIF").empty(); });
  EXPECT_EQ(server.stop(), 0);
  EXPECT_THAT(server.files("Devices/TIFF", ".dialog"), testing::Not(IsEmpty()));
}

using InstallerWindows = GuiTest;

TEST_F(InstallerWindows, AsksUntilItHasARipAndRemembersIt) {
  for (const char* name : {"pack", "bare/DV", "rip/DV/Inputs"})
    fs::create_directories(folder / name);
  folder.write("pack/a", "new");
  folder.write("list", folder / "pack\n" + folder / "pack/a\nInputs\n");
  bool whole = true;
  auto install = [&] { whole = install_package(folder / "list", [] { return true; }); };
  drive(install, [&](Driver& op) {
    EXPECT_EQ(op.title(), "Select RIP DV folder");
    op.choose_files({});
    EXPECT_EQ(op.answer(), "Unable to install plugin - cannot find RIP.");
  });
  EXPECT_FALSE(whole);
  drive(install, [&](Driver& op) {
    op.choose_files({folder / "bare/DV"});
    EXPECT_EQ(op.answer(), "Selection is not a valid RIP DV folder.");
    op.choose_files({folder / "rip/DV"});
  });
  EXPECT_TRUE(whole);
  EXPECT_EQ(folder.read("rip/DV/Inputs/a"), "new");
  EXPECT_EQ(folder.read("pack/.manifest/dv_plug.txt"), folder / "rip/DV/\nRIP\n");
}

}  // namespace
}  // namespace rip
