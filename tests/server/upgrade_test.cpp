// A newer version is installed over an older one.
#include <gtest/gtest.h>

#include <cstdlib>
#include <map>

#include "tests/platform/test_folder.h"
#include "tests/tools/places.h"

namespace rip {
namespace {

namespace fs = std::filesystem;
using Files = std::map<std::string, std::string>;

class Upgrades : public testing::Test {
 protected:
  void install(const std::string& version) {
    for (const char* name : kDelivered) {
      fs::create_directories(fs::path(folder_ / "dv/" + name).parent_path());
      folder_.write("dv/" + std::string(name), version);
    }
    const std::string command = "umask 077; cmake -DDATA_FOLDER='" + folder_ / "dv" +
                                "' -DCMAKE_INSTALL_PREFIX='" + folder_.path() + "' -P '" +
                                in_project("cmake/install_data_folder.cmake") + "' >/dev/null";
    ASSERT_EQ(std::system(command.c_str()), 0);
  }
  void change(const std::string& name) { folder_.write("bin/DV/" + name, "the shop's"); }
  void remove(const std::string& name) { fs::remove(folder_ / "bin/DV/" + name); }
  Files installed() const {
    Files files;
    for (const char* name : kDelivered) files[name] = folder_.read("bin/DV/" + std::string(name));
    return files;
  }
  bool others_can_read(const std::string& name) const {
    const auto needed = fs::perms::others_read;
    return (fs::status(folder_ / "bin/DV/" + name).permissions() & needed) == needed;
  }

 private:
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

}  // namespace
}  // namespace rip
