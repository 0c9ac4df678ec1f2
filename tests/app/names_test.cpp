// The names of files: their mapping, and the paths of resources.
#include <sys/resource.h>

#include <csignal>

#include "framework/dv_files.h"
#include "framework/dv_paths.h"
#include "framework/file_mapping.h"
#include "framework/ps_path.h"
#include "framework/resource_paths.h"
#include "tests/app/shell.h"

namespace rip {
namespace {

using Names = Shell;

// Each file holds its own name as its content, so reading it back shows which name leads to it.
// Two of the names differ only in their 301st character.
TEST_F(Names, AnyNameLeadsToItsFileAndBackOverAStart) {
  const std::string names[] = {"a/b", std::string(300, 'x'), std::string(300, 'x') + "y",
                               "tab\there", "plain"};
  for (const std::string& name : names)
    ASSERT_TRUE(WriteDvFile("odd/" + FwPsPathEscaped(name), name));
  // The map ends in the middle of a record, as after a write that was broken off.
  std::ofstream(folder().dv / "FILEMAP.DAT", std::ios::app) << "(half a li";
  // Ending the mapping and starting it again makes it read the map from the disk, as a new run
  // does.
  ShutDownFileMapping();
  InitFileMapping(DvFolder());
  std::vector<std::string> listed = DvFolderFiles("odd/");
  EXPECT_EQ(listed.size(), std::size(names));
  for (const std::string& name : listed) {
    const std::string path = build_dv_path(name, PathUse::exact);
    // The path is made relative to the folder, and the four characters of "odd/" are cut from the
    // name.
    EXPECT_EQ(folder().dv.read(path.substr(DvFolder().size())), FwPsPathUnescaped(name.substr(4)));
  }
  // This name is recorded behind the broken record, and the check of the whole map must still find
  // nothing wrong.
  EXPECT_TRUE(WriteDvFile("odd/one\\/more", ""));
  EXPECT_EQ(check_file_mapping_text(folder().dv.read("FILEMAP.DAT")), "");
}

// The map is filled with 2600 native names, DOCUMENT.A00 to DOCUMENT.Z99, before two more names
// with the same beginning need theirs.
TEST_F(Names, ManyThatBeginAlikeStayApart) {
  std::string records;
  for (char letter = 'A'; letter <= 'Z'; ++letter) {
    for (int number = 0; number < 100; ++number) {
      // Adding 100 and dropping the first digit keeps the leading zero: 7 becomes 107 and then
      // "07".
      const std::string end = letter + std::to_string(100 + number).substr(1);
      records += "(document/" + end + ")(DOCUMENT." + end + ")M\n";
    }
  }
  std::ofstream(folder().dv / "FILEMAP.DAT", std::ios::app) << records;
  ShutDownFileMapping();
  InitFileMapping(DvFolder());
  for (const char* name : {"many/document\\/next", "many/document\\/last"}) {
    EXPECT_TRUE(WriteDvFile(name, name));
  }
  // The first file still has its own text after the second was written, so the two do not share
  // one.
  EXPECT_EQ(folder().dv.read("many/DOCUME~1.X00"), "many/document\\/next");
  EXPECT_EQ(DvFolderFiles("many/").size(), 2u);
}

// A name with a colon gets a made-up native name, and other files here are really called what
// could be made up. Each must keep its own content.
TEST_F(Names, AMadeUpOneBelongsToOneFile) {
  const std::string names[] = {"e:f", "EF.X00", "g:h", "GH.X00"};
  folder().dv.write("GH.X00", "");
  for (const std::string& name : names) EXPECT_TRUE(WriteDvFile("own/" + name, name));
  // A file turns up in the folder without any record, where a further name for "gh:" might be made
  // up.
  fs::rename(folder().dv / "GH.X00", folder().dv / "own/GH.X01");
  EXPECT_TRUE(WriteDvFile("own/gh:", "gh:"));
  for (const std::string& name : names) {
    const std::string path = build_dv_path("own/" + name, PathUse::exact);
    EXPECT_EQ(folder().dv.read(path.substr(DvFolder().size())), name);
  }
}

TEST_F(Names, OnAFullDiskTheyAreRecordedLaterOrRefused) {
  ASSERT_TRUE(WriteDvFile("odd/first", ""));
  const std::string before = folder().dv.read("FILEMAP.DAT");
  rlimit usual;
  getrlimit(RLIMIT_FSIZE, &usual);
  // There is room for five more bytes, so a new record can only be written in part.
  const rlimit half_a_record = {before.size() + 5, usual.rlim_max};
  // Otherwise the signal would end the test at the first write beyond the limit. Ignored, it lets
  // the write fail with an error.
  std::signal(SIGXFSZ, SIG_IGN);
  setrlimit(RLIMIT_FSIZE, &half_a_record);
  const bool plain = WriteDvFile("odd/second", ""), made_up = WriteDvFile("odd/a:b/third", "");
  // The limit holds for the whole process, so it is lifted before anything is checked or reported.
  setrlimit(RLIMIT_FSIZE, &usual);
  // The plain name can do without its record for now. A made-up one could not be found again
  // without it, and is refused.
  EXPECT_TRUE(plain);
  EXPECT_FALSE(made_up);
  // The part of a record that did fit has been taken back.
  EXPECT_EQ(folder().dv.read("FILEMAP.DAT"), before);

  EXPECT_TRUE(WriteDvFile("odd/a:b/third", ""));
  // The record that was owed for the plain name is made up for by the next write that succeeds.
  EXPECT_NE(folder().dv.read("FILEMAP.DAT").find("(second)C"), std::string::npos);
  ShutDownFileMapping();
  InitFileMapping(DvFolder());
  EXPECT_TRUE(DvFileExists("odd/a:b/third"));
}

TEST_F(Names, WhatCannotBeWrittenIsRecordedLaterOrRefused) {
  const std::string records = folder().dv / "FILEMAP.DAT";
  // Sets how many files the process may have open, and gives back the former limit for restoring
  // it. With 0 no further file can be opened.
  auto limit_files = [](rlim_t most) {
    rlimit limit;
    getrlimit(RLIMIT_NOFILE, &limit);
    const rlim_t before = std::exchange(limit.rlim_cur, most);
    setrlimit(RLIMIT_NOFILE, &limit);
    return before;
  };
  // While the map cannot be written a plain name still maps to itself, but one with a colon gets
  // no native name.
  auto try_names = [](const std::string& plain) {
    EXPECT_EQ(MapPsNameToNative(plain, kLongNames), plain);
    EXPECT_EQ(MapPsNameToNative(plain + ":", kLongNames), "");
  };
  const rlim_t usual = limit_files(0);
  try_names("no more files");
  limit_files(usual);

  fs::rename(records, records + ".away");
  // A directory in the place of the map cannot be opened for appending.
  fs::create_directory(records);
  try_names("no access");
  fs::remove(records);
  fs::rename(records + ".away", records);
  // Several names failed, for two different reasons, but the message came once.
  EXPECT_EQ(count_of(told, "Could not append to FILEMAP.DAT"), 1) << told;

  EXPECT_NE(MapPsNameToNative("no access:", kLongNames), "");
  for (const char* name : {"(no more files)C", "(no access)C"}) {
    EXPECT_NE(folder().dv.read("FILEMAP.DAT").find(name), std::string::npos) << name;
  }
}

TEST_F(Names, ResourcesAreFoundByWhatTheyAre) {
  auto found = [](const char* path) {
    const std::string file = FindResourceFile(path);
    // Nothing found gives an empty text, and the smaller of the two sizes keeps `substr` from
    // throwing then.
    return file.substr(std::min(file.size(), DvFolder().size()));
  };
  EXPECT_EQ(found("Factory/Page Setup/Proof"), "Config/Factory Settings/Page Setups/Proof");
  EXPECT_EQ(found("DeviceRGB/Setup/TIFF"), "Devices/TIFF/Setups/Setup");
  EXPECT_EQ(found("Setup/Nobody"), "");
  // A path that climbs out of its resource folder finds nothing, although the file is there.
  EXPECT_EQ(found("ConfigDIR/../FILEMAP.DAT"), "");
  EXPECT_EQ(ListBootFsNames("Factory/Page Setup/*"), (std::vector<std::string>{"Plates", "Proof"}));
}

}  // namespace
}  // namespace rip
