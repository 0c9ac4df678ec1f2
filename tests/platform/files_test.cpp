/*
 * Runs the platform's file functions on real files, mostly in a TestFolder of the test's own, and
 * checks both the Error they return and what is left on disk. Two system calls, fstatfs and fcntl,
 * are replaced here so that a test can act as if its files lay on a network or belonged to another
 * account. The flags behind them are global: a test that sets one must clear it again, or later
 * tests run under it too.
 */
#include "platform/files.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <cerrno>
#include <cstdarg>
#include <vector>

#include "platform/contents.h"
#include "platform/folder_watch.h"
#include "tests/platform/test_folder.h"

// Files lie on a network when a test says so.
static bool pretend_network = false;
// Takes the place of the C library's function of this name. It asks the kernel through syscall,
// since calling fstatfs here would only call itself, and then changes nothing but the type of file
// system.
extern "C" int fstatfs(int file, struct statfs* status) noexcept {
  const long result = syscall(SYS_fstatfs, file, status);
  if (pretend_network) status->f_type = NFS_SUPER_MAGIC;
  return int(result);
}

// Nor do they belong to this account when a test says so.
static bool pretend_others = false;
// Only a request for a lease is refused, with -1 and EACCES as the kernel answers for a file of
// another owner. Other commands go through to the kernel.
extern "C" int fcntl(int file, int command, ...) {
  va_list rest;
  va_start(rest, command);
  void* argument = va_arg(rest, void*);
  va_end(rest);
  if (pretend_others && command == F_SETLEASE) return errno = EACCES, -1;
  return int(syscall(SYS_fcntl, file, command, argument));
}

namespace rip::platform {
namespace {

TEST(Files, ReadsAndWritesAtPositions) {
  TestFolder folder;
  File file;
  ASSERT_EQ(open_file(folder / "a", kRead | kWrite | kCreate, file), Error::none);
  EXPECT_EQ(write_at(file, 4, "body", 4), Error::none);
  EXPECT_EQ(write_at(file, 0, "head", 4), Error::none);
  char text[16];
  size_t got;
  EXPECT_EQ(read_at(file, 2, text, sizeof text, got), Error::none);
  EXPECT_EQ(std::string(text, got), "adbody");
  // Reading past the end is no error; it succeeds with 0 bytes.
  EXPECT_EQ(read_at(file, 100, text, sizeof text, got), Error::none);
  EXPECT_EQ(got, 0u);
  EXPECT_EQ(set_file_size(file, 3), Error::none);
  int64_t size;
  EXPECT_EQ(file_size(file, size), Error::none);
  EXPECT_EQ(size, 3);
  EXPECT_EQ(file.close(), Error::none);
  EXPECT_FALSE(file.is_open());
  EXPECT_EQ(folder.read("a"), "hea");
}

TEST(Files, ContentsAreReplacedWhollyOrNotAtAll) {
  TestFolder folder;
  EXPECT_EQ(replace_contents(folder / "a", "first"), Error::none);
  // A folder that holds the name a.NEW makes the next replacement fail, and "a" must then still
  // have its first contents.
  EXPECT_EQ(make_folder(folder / "a.NEW"), Error::none);
  EXPECT_EQ(replace_contents(folder / "a", "second"), Error::access);
  std::string text;
  // The last argument is the largest size accepted: the 5 bytes of "first" pass with 5 and are
  // refused with 4.
  EXPECT_EQ(read_contents(folder / "a", text, 5), Error::none);
  EXPECT_EQ(text, "first");
  EXPECT_EQ(read_contents(folder / "a", text, 4), Error::invalid);
  EXPECT_EQ(read_contents(folder / "b", text), Error::not_found);
}

TEST(Files, OpeningSaysWhyNot) {
  TestFolder folder;
  folder.write("there", "x");
  // Opening a pipe to read would normally wait for a writer, so the test would hang here if
  // open_file did not turn it away. The name of 300 characters is longer than the 255 that Linux
  // file systems commonly allow.
  mkfifo((folder / "pipe").c_str(), 0666);
  struct {
    std::string path;
    unsigned flags;
    Error error;
  } cases[] = {
      {folder / "none", kRead, Error::not_found},
      {folder / "none/deeper", kWrite | kCreate, Error::not_found},
      {folder / "there/deeper", kRead, Error::not_found},
      {folder / "there", kWrite | kCreate | kExclusive, Error::exists},
      {folder.path(), kRead, Error::access},
      {folder.path(), kWrite, Error::access},
      {folder / "pipe", kRead, Error::invalid},
      {folder / std::string(300, 'n'), kRead, Error::invalid},
  };
  for (const auto& c : cases) {
    File file;
    EXPECT_EQ(open_file(c.path, c.flags, file), c.error) << c.path;
    EXPECT_FALSE(file.is_open());
  }
  EXPECT_EQ(folder.read("there"), "x");
}

TEST(Files, FullDiskIsReported) {
  File file;
  ASSERT_EQ(open_file("/dev/full", kWrite, file), Error::none);
  EXPECT_EQ(write_at(file, 0, "x", 1), Error::no_space);
}

TEST(Files, LockIsHeldUntilTheFileCloses) {
  TestFolder folder;
  // Both are opened in one process, and the second is still refused: the lock belongs to the open
  // file and not to the process. Assigning an empty File closes the first and so gives the lock
  // up.
  File first, second;
  ASSERT_EQ(open_file(folder / "lock", kWrite | kCreate, first), Error::none);
  ASSERT_EQ(open_file(folder / "lock", kWrite, second), Error::none);
  EXPECT_EQ(lock_file(first), Error::none);
  EXPECT_EQ(lock_file(second), Error::busy);
  first = File();
  EXPECT_EQ(lock_file(second), Error::none);
}

// There a refused lease says nothing, and a job would wait for ever.
TEST(Files, AWriterIsNoticedButNotOnANetwork) {
  TestFolder folder;
  const std::string path = folder / "job";
  File writer;
  ASSERT_EQ(open_file(path, kWrite | kCreate, writer), Error::none);
  EXPECT_EQ(writer_of(path), Writer::there);
  pretend_network = true;
  EXPECT_EQ(writer_of(path), Writer::unknown);
  pretend_network = false;
  EXPECT_EQ(writer.close(), Error::none);
  EXPECT_EQ(writer_of(path), Writer::none);
}

// The system tells of open files to their owner alone, and of what happens in a folder to all.
TEST(Files, WritersThatPauseAreKnownByTheirFolder) {
  TestFolder folder;
  FilesBeingWritten files;
  const std::string spool = folder / "spool/";
  ASSERT_EQ(make_folder(spool), Error::none);
  // With leases refused, the answers below have to come from watching the folder.
  pretend_others = true;
  // The second round uses a new folder under the same path, so watch has to notice that the one it
  // knew has been moved away. Each text also serves as the name the old folder gets.
  for (const char* round : {"the folder", "another one in its place"}) {
    SCOPED_TRACE(round);
    files.watch(spool);
    File writer, other;
    ASSERT_EQ(open_file(spool + "job", kWrite | kCreate, writer), Error::none);
    EXPECT_FALSE(files.contains("job"));
    ASSERT_EQ(write_at(writer, 0, "half", 4), Error::none);
    // Watching the same folder again must not lose what has been seen so far.
    files.watch(spool);
    EXPECT_TRUE(files.contains("job"));
    EXPECT_FALSE(files.contains("other"));
    EXPECT_EQ(writer.close(), Error::none);
    EXPECT_FALSE(files.contains("job"));
    // Neither new times nor a truncation by path leaves a writer behind, though both change the
    // file.
    ASSERT_EQ(set_times(spool + "job", 0), Error::none);
    ASSERT_EQ(truncate((spool + "job").c_str(), 3), 0);
    EXPECT_FALSE(files.contains("job"));

    ASSERT_EQ(open_file(spool + "job", kWrite, writer), Error::none);
    ASSERT_EQ(write_at(writer, 0, "more", 4), Error::none);
    EXPECT_TRUE(files.contains("job"));
    ASSERT_EQ(open_file(folder / "whole", kWrite | kCreate, other), Error::none);
    // The name now belongs to another file. The writer still has the old one open, but that no
    // longer counts for "job".
    ASSERT_EQ(replace_file(folder / "whole", spool + "job"), Error::none);
    EXPECT_FALSE(files.contains("job"));
    ASSERT_EQ(rename_path(spool, folder / round), Error::none);
    ASSERT_EQ(make_folder(spool), Error::none);
  }
  // This file exists before the new folder is first watched, so nothing is known of its writer and
  // it counts as being written. Renaming it afterwards is seen, and the new name does not inherit
  // the doubt.
  folder.write("spool/older", "whoever wrote it may only be pausing");
  files.watch(spool);
  EXPECT_TRUE(files.contains("older"));
  ASSERT_EQ(rename_path(spool + "older", spool + "moved"), Error::none);
  EXPECT_FALSE(files.contains("moved"));
  pretend_others = false;
}

TEST(Files, RenameRefusesATargetAndReplaceDoesNot) {
  TestFolder folder;
  folder.write("new", "new");
  folder.write("old", "old");
  EXPECT_EQ(rename_path(folder / "new", folder / "old"), Error::exists);
  EXPECT_EQ(folder.read("old"), "old");
  EXPECT_EQ(replace_file(folder / "new", folder / "old"), Error::none);
  EXPECT_EQ(folder.read("old"), "new");
  EXPECT_EQ(rename_path(folder / "old", folder / "moved"), Error::none);
  EXPECT_EQ(rename_path(folder / "old", folder / "moved"), Error::not_found);
  EXPECT_EQ(make_folder(folder / "sub"), Error::none);
  // Which error comes back is left open; it only has to fail and leave the folder usable.
  EXPECT_NE(rename_path(folder / "sub", folder / "sub/below"), Error::none);
  EXPECT_EQ(folder.read("moved"), "new");
}

TEST(Files, FoldersAreListedWhileTheyChange) {
  TestFolder folder;
  for (const char* name : {"b", "a", "C"}) folder.write(name, "");
  std::vector<std::string> names;
  // Deleting each file from within the listing must not make it skip any. The names come in byte
  // order, so "C" is before "a".
  auto each = [&](std::string_view name) {
    names.emplace_back(name);
    EXPECT_EQ(delete_file(folder / std::string(name)), Error::none);
  };
  EXPECT_EQ(delete_folder(folder.path()), Error::exists);
  EXPECT_EQ(list_folder(folder.path(), each), Error::none);
  EXPECT_EQ(names, (std::vector<std::string>{"C", "a", "b"}));
  EXPECT_EQ(list_folder(folder / "none", each), Error::not_found);
}

TEST(Files, TimesAndIdentity) {
  TestFolder folder;
  folder.write("a", "12345");
  ASSERT_EQ(symlink("a", (folder / "link").c_str()), 0);
  // Times are in nanoseconds. The negative one is 1.5 seconds before 1970, which the system stores
  // as -2 seconds and 500000000 nanoseconds, as the fraction may not be negative.
  for (int64_t time : {int64_t{1'700'000'000'123'456'700}, int64_t{-1'500'000'000}}) {
    ASSERT_EQ(set_times(folder / "a", time), Error::none);
    FileInfo file, through, link;
    ASSERT_EQ(stat_path(folder / "a", file), Error::none);
    ASSERT_EQ(stat_path(folder / "link", through), Error::none);
    ASSERT_EQ(stat_path(folder / "link", link, false), Error::none);
    EXPECT_EQ(file.modified, time);
    EXPECT_EQ(file.size, 5);
    EXPECT_TRUE(file.writable);
    EXPECT_EQ(file.identity, through.identity);
    EXPECT_NE(file.identity, link.identity);
    EXPECT_TRUE(link.is_link);
    EXPECT_FALSE(through.is_link);
  }
}

TEST(Files, NamesAreFoundWithoutRegardToCase) {
  TestFolder folder;
  ASSERT_EQ(make_folder(folder / "Config"), Error::none);
  folder.write("Config/Media", "");
  folder.write("Config/MEDIA", "");
  folder.write("Config/inUse", "");
  // An exact match wins, so CONFIG/Media finds Media although MEDIA is there too. With no exact
  // match the first in byte order is taken: config/media gives MEDIA. What does not exist keeps
  // the spelling asked for, behind the part that was found, and the result is false.
  struct {
    const char *asked, *found;
    bool there;
  } cases[] = {
      {"Config/inUse", "/Config/inUse", true},        {"config//INUSE", "/Config/inUse", true},
      {"CONFIG/Media", "/Config/Media", true},        {"config/media", "/Config/MEDIA", true},
      {"config/New/File", "/Config/New/File", false}, {"", "", true},
  };
  for (const auto& c : cases) {
    std::string path;
    EXPECT_EQ(resolve_without_case(folder.path(), c.asked, path), c.there) << c.asked;
    EXPECT_EQ(path, folder.path() + c.found);
  }
}

// Their names are kept, and must not outlive them.
TEST(Files, SoTheyAreInLargeFoldersWhateverChangesThere) {
  TestFolder folder;
  // Gives the name as spelled on disk, or nothing if there is none, so that several answers can be
  // joined and compared at once.
  auto found = [&](const std::string& name) {
    std::string path;
    return resolve_without_case(folder.path(), name, path) ? path.substr(folder.path().size() + 1)
                                                           : "";
  };
  for (int i = 0; i < 300; ++i) folder.write("file" + std::to_string(i), "");
  EXPECT_EQ(found("FILE7") + found("New"), "file7");
  folder.write("new", "");
  ASSERT_EQ(make_folder(folder / "NEW"), Error::none);
  EXPECT_EQ(found("New"), "NEW");
  ASSERT_EQ(delete_folder(folder / "NEW"), Error::none);
  // This rename, like the unlinks below, goes straight to the system, so the kept names cannot
  // rely on being told by the platform's own functions.
  ASSERT_EQ(rename((folder / "file7").c_str(), (folder / "moved").c_str()), 0);
  EXPECT_EQ(found("New") + found("FILE7") + found("Moved"), "newmoved");
  for (int i = 0; i < 300; ++i) unlink((folder / ("file" + std::to_string(i))).c_str());
  EXPECT_EQ(found("FILE8") + found("Moved"), "moved");
}

}  // namespace
}  // namespace rip::platform
