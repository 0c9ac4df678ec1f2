// A newer version is installed over an older one.
#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <map>
#include <string>

#include "tests/platform/test_folder.h"
#include "tests/tools/places.h"

namespace rip {
namespace {

namespace fs = std::filesystem;
using Files = std::map<std::string, std::string>;

// Runs the CMake installation script over the same target again and again and compares what then
// lies in bin/DV. The source in dv holds version numbers as texts, so a file's content tells which
// version it came with, or that the shop has changed it. install() and break_off() build a source
// and run the script; between runs the tests change, remove or move what was installed. Source and
// target both lie beneath folder_, and gtest makes a new fixture for each test.
class Upgrades : public testing::Test {
 protected:
  void install(const std::string& version) {
    build(version);
    ASSERT_EQ(run_installation(), 0);
  }
  // No file may be as long as one of the fonts, as on a full disk.
  void break_off(const std::string& version, const std::string& on_full_disk) {
    build(version);
    // This comes after build(), which would write it short again. 16 blocks are 16 kB at most,
    // whether the shell counts 512 or 1024 bytes, so this is the only delivered file that is too
    // long.
    folder_.write("dv/fonts/Symbol", std::string(100'000, ' '));
    ASSERT_NE(run_installation("ulimit -c 0; ulimit -f 16; " + on_full_disk), 0);
  }
  void move(const std::string& name, const TestFolder& disk) {
    const std::string moved = folder_ / "bin/DV/" + name;
    fs::copy(moved, disk.path());
    fs::remove_all(moved);
    fs::create_directory_symlink(disk.path(), moved);
  }
  void change(const std::string& name) { folder_.write("bin/DV/" + name, "the shop's"); }
  void remove(const std::string& name) { fs::remove(folder_ / "bin/DV/" + name); }
  Files installed() const {
    Files files;
    for (const char* name : kDelivered) files[name] = folder_.read("bin/DV/" + std::string(name));
    return files;
  }
  size_t count_fonts() const {
    return std::ranges::distance(fs::directory_iterator(folder_ / "bin/DV/fonts"));
  }
  bool others_can_read(const std::string& name) const {
    const auto needed = fs::perms::others_read;
    return (fs::status(folder_ / "bin/DV/" + name).permissions() & needed) == needed;
  }

 private:
  void build(const std::string& version) {
    for (const char* name : kDelivered) {
      const fs::path file = folder_ / "dv/" + name;
      fs::create_directories(file.parent_path());
      folder_.write("dv/" + std::string(name), version);
      // Version 1 is 8 hours old, 2 is 7 and 3 is 6: a newer version has newer files, yet all are
      // older than what the shop changes during a test.
      fs::last_write_time(file, fs::last_write_time(file) - std::chrono::hours(9 - stoi(version)));
    }
  }
  int run_installation(const std::string& before = "") const {
    // The strict umask takes the rights of others from new files unless the script sets them
    // itself. What before holds runs in the same shell, so its limits and ignored signals pass on
    // to cmake.
    const std::string command = "umask 077; " + before + "cmake -DDATA_FOLDER='" + folder_ / "dv" +
                                "' -DCMAKE_INSTALL_PREFIX='" + folder_.path() + "' -P '" +
                                in_project("cmake/install_data_folder.cmake") + "' >/dev/null";
    return std::system(command.c_str());
  }

  static constexpr const char* kDelivered[] = {"Config/Factory Settings/Inputs",
                                               "Config/SelLang",
                                               "PrepFiles/Letter As A4",
                                               "ProcSet/Setup",
                                               "fonts/Helvetica",
                                               "fonts/Symbol",
                                               "fonts/Times-Roman"};
  TestFolder folder_;
};

TEST_F(Upgrades, WhatTheShopHasChangedStaysAndTheRestIsNew) {
  install("1");
  EXPECT_TRUE(others_can_read("fonts") && others_can_read("fonts/Helvetica"));
  for (const char* name :
       {"Config/SelLang", "PrepFiles/Letter As A4", "ProcSet/Setup", "fonts/Helvetica"}) {
    change(name);
  }
  remove("fonts/Symbol");
  for (const std::string version : {"1", "2", "3"}) {
    install(version);
    // ProcSet/Setup was changed as well but comes anew, and so does the Symbol that was removed.
    // The first round installs version 1 over itself, which must not undo a change either.
    EXPECT_EQ(installed(), (Files{{"Config/Factory Settings/Inputs", version},
                                  {"Config/SelLang", "the shop's"},
                                  {"PrepFiles/Letter As A4", "the shop's"},
                                  {"ProcSet/Setup", version},
                                  {"fonts/Helvetica", "the shop's"},
                                  {"fonts/Symbol", version},
                                  {"fonts/Times-Roman", version}}));
  }
}

// Their installation kept no list of what it had delivered.
TEST_F(Upgrades, NothingOfTheShopsIsLostInDataFoldersOfOlderVersions) {
  install("1");
  remove("Delivered");
  change("fonts/Helvetica");
  for (const std::string version : {"1", "2"}) {
    install(version);
    const Files files = installed();
    EXPECT_EQ(files.at("fonts/Helvetica"), "the shop's");
    EXPECT_EQ(files.at("fonts/Times-Roman"), version);
    EXPECT_EQ(files.at("ProcSet/Setup"), version);
  }
}

TEST_F(Upgrades, AfterOneThatWasBrokenOffTheNextIsWhole) {
  install("1");
  change("fonts/Times-Roman");
  for (const char* on_full_disk : {"trap '' XFSZ; ", ""}) {  // it fails, or is killed
    break_off("2", on_full_disk);
    EXPECT_EQ(installed().at("fonts/Helvetica"), "2");
    // Symbol still has its whole old text, not a part of the new one.
    EXPECT_EQ(installed().at("fonts/Symbol"), "1");
    // With SIGXFSZ ignored the write fails and the script can clean up. Otherwise the signal kills
    // it on the spot, and what it had begun may lie there until the next installation.
    if (*on_full_disk) {
      EXPECT_EQ(count_fonts(), 3);
    }
    install("3");
    EXPECT_EQ(installed(), (Files{{"Config/Factory Settings/Inputs", "3"},
                                  {"Config/SelLang", "3"},
                                  {"PrepFiles/Letter As A4", "3"},
                                  {"ProcSet/Setup", "3"},
                                  {"fonts/Helvetica", "3"},
                                  {"fonts/Symbol", "3"},
                                  {"fonts/Times-Roman", "the shop's"}}));
    EXPECT_EQ(count_fonts(), 3);
    // Back to version 1, which the second round expects in Symbol after it is broken off.
    install("1");
  }
}

TEST_F(Upgrades, ReachFoldersOnOtherDisks) {
  const TestFolder disk("/dev/shm");
  install("1");
  move("fonts", disk);
  install("2");
  // Read on the disk itself: through bin/DV a folder put in place of the link would pass too.
  EXPECT_EQ(disk.read("Helvetica"), "2");
}

}  // namespace
}  // namespace rip
