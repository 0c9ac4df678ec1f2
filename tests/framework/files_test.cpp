/*
 * Checks the file layer from handles up to buffered streams, on real files in a temporary folder.
 * Calls report through an fwError that the caller passes in, and reading or seeking does nothing
 * while it holds an error, so the tests clear it between steps. Folder names are told from file
 * names by a trailing slash throughout. Some tests lean on Linux device files to bring about
 * failures that are hard to stage otherwise.
 */
#include "framework/files.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include "framework/control.h"
#include "framework/file_system.h"
#include "framework/paths.h"
#include "framework/stream.h"
#include "tests/platform/test_folder.h"
#include "tests/tools/places.h"

namespace rip {
namespace {

// The fixture puts the default hooks back at the end, because a poll hook left installed would run
// during the file calls of later tests.
class FrameworkFiles : public testing::Test {
 protected:
  ~FrameworkFiles() override { FpControlInit({}); }
  TestFolder folder;
  fwError error;
};

TEST_F(FrameworkFiles, HandlesKeepTheirPosition) {
  int32_t file = FwFileOpen(error, folder / "a", kOpenReadWrite | kOpenCreate);
  ASSERT_GT(file, 0);
  EXPECT_EQ(file % 2, 0);
  EXPECT_EQ(FwFileWrite(error, file, "0123456789", 10), 10u);
  // The variable carries the offset in and the resulting position out: 10 bytes are written, so 4
  // back from there is 6.
  int64_t position = -4;
  EXPECT_TRUE(FwFileSeek(error, file, position, FwSeek::current));
  EXPECT_EQ(position, 6);
  char text[16];
  // Fewer bytes than asked for at the end of the file are a short read, not an error.
  EXPECT_EQ(FwFileRead(error, file, text, sizeof text), 4u);
  EXPECT_EQ(std::string(text, 4), "6789");
  // Beyond the end the file grows; before the start there is nothing.
  position = 5;
  EXPECT_TRUE(FwFileSeek(error, file, position, FwSeek::end));
  EXPECT_EQ(position, 15);
  int64_t size;
  EXPECT_TRUE(FwFileExtent(error, file, size));
  EXPECT_EQ(size, 15);
  // Seeking before the start from the end stops at 0 without an error, while a negative offset
  // from the start below is refused as out of range.
  position = -100;
  EXPECT_TRUE(FwFileSeek(error, file, position, FwSeek::end));
  EXPECT_EQ(position, 0);
  EXPECT_FALSE(error);
  position = -1;
  EXPECT_FALSE(FwFileSeek(error, file, position, FwSeek::start));
  EXPECT_TRUE(error.is(fwErrorOutOfRange));
  EXPECT_EQ(position, 0);
  // With an error on record nothing moves.
  EXPECT_EQ(FwFileRead(error, file, text, 1), 0u);
  FwErrorClear(error);
  EXPECT_TRUE(FwFileClose(error, file));
  EXPECT_EQ(folder.read("a"), std::string("0123456789\0\0\0\0\0", 15));
  // A handle is not used again soon.
  int32_t next = FwFileOpen(error, folder / "a", kOpenRead);
  EXPECT_NE(next, file);
  // Handles are even and positive, so next + 1 can't be one; file was valid once but is closed by
  // now.
  for (int32_t wrong : {file, next + 1, 0, -2, INT32_MAX}) {
    FwErrorClear(error);
    EXPECT_FALSE(FwFileClose(error, wrong));
    EXPECT_TRUE(error.is(fwErrorIllegalValue));
  }
  EXPECT_TRUE(FwFileClose(error, next));
}

TEST_F(FrameworkFiles, OpeningSaysWhyNot) {
  folder.write("there", "kept");
  // An empty text means that just the kind of error is compared. The error is not cleared between
  // cases, so each failing open has to replace the previous one.
  struct {
    std::string name;
    unsigned flags;
    const FwErrorKind* kind;
    std::string text;
  } cases[] = {
      {folder / "none", kOpenRead, &fwErrorNonExistent,
       "Error: File\b " + (folder / "none") + "\b Does not exist"},
      {folder / "sub/", kOpenRead, &fwErrorStringIllegalValue, ""},
      {folder.path(), kOpenRead, &fwErrorAccessDenied, ""},
      {folder / "there", kOpenRead | 8, &fwErrorUnimplemented, "Error: Unimplemented operation"},
      {folder / "there", kOpenRead | 256, &fwErrorUnimplemented, ""},
      {"", kOpenRead, &fwErrorStringIllegalValue, ""},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(FwFileOpen(error, c.name, c.flags), kNoFile);
    EXPECT_EQ(error.kind, c.kind) << FwErrorPrint(error);
    if (!c.text.empty()) {
      EXPECT_EQ(FwErrorPrint(error), c.text);
    }
  }
  FwErrorClear(error);
  int32_t reader = FwFileOpen(error, folder / "there", kOpenRead);
  EXPECT_EQ(FwFileWrite(error, reader, "x", 1), 0u);
  EXPECT_TRUE(error.is(fwErrorAccessDenied));
  // Kinds form a hierarchy: is() also accepts a broader kind, here fwErrorOperationDenied for a
  // denied access, but not an unrelated one.
  EXPECT_TRUE(error.is(fwErrorOperationDenied));
  EXPECT_FALSE(error.is(fwErrorOperationFailed));
  FwFileClose(error, reader);

  // The second holder of a lock file leaves its content alone.
  FwErrorClear(error);
  // Truncation is asked for together with exclusive use, so the lock must be won before the file
  // is emptied. Otherwise the refused second open would wipe the "1" of the first.
  unsigned flags = kOpenWrite | kOpenCreate | kOpenTruncate | kOpenExclusive;
  int32_t first = FwFileOpen(error, folder / "lock", flags);
  EXPECT_EQ(FwFileWrite(error, first, "1", 1), 1u);
  EXPECT_EQ(FwFileOpen(error, folder / "lock", flags), kNoFile);
  EXPECT_TRUE(error.is(fwErrorInUse));
  FwErrorClear(error);
  EXPECT_EQ(FwFileOpen(error, folder / "lock", kOpenWrite | kOpenTruncate), kNoFile);
  EXPECT_TRUE(error.is(fwErrorInUse));
  EXPECT_EQ(folder.read("lock"), "1");
  // Closing works although an error is on record; the plain opens below depend on the lock being
  // gone.
  FwFileClose(error, first);

  // Plain opens bear each other, but none that wants the file for itself.
  FwErrorClear(error);
  first = FwFileOpen(error, folder / "lock", kOpenRead);
  // The writer is opened while the reader still holds the file. Had that open failed, an error
  // would be on record.
  FwFileClose(error, FwFileOpen(error, folder / "lock", kOpenWrite));
  EXPECT_FALSE(error);
  EXPECT_EQ(FwFileOpen(error, folder / "lock", flags), kNoFile);
  FwFileClose(error, first);
}

TEST_F(FrameworkFiles, DisksThatAreFullReadOnlyOrGone) {
  // This Linux device accepts opening and refuses every write with "no space left", so the failure
  // shows at the write.
  int32_t file = FwFileOpen(error, "/dev/full", kOpenWrite);
  EXPECT_EQ(FwFileWrite(error, file, "x", 1), 0u);
  EXPECT_EQ(FwErrorPrint(error), "Error: File storage device full");
  FwFileClose(error, file);
  if (std::filesystem::exists("/sys/kernel")) {  // mounted; nobody may create files there
    EXPECT_EQ(FwFileOpen(error, "/sys/new", kOpenWrite | kOpenCreate), kNoFile);
    EXPECT_EQ(FwErrorPrint(error), "Error: File\b /sys/new\b Access denied");
  }
  // This fails as a disk does that was pulled out.
  FwErrorClear(error);
  // Reading at position 0 means address 0 of the process, which is not mapped, and the kernel
  // answers with an input/output error.
  file = FwFileOpen(error, "/proc/self/mem", kOpenRead);
  char byte;
  EXPECT_EQ(FwFileRead(error, file, &byte, 1), 0u);
  EXPECT_EQ(FwErrorPrint(error), "Error: File\b /proc/self/mem\b Hardware error");
  FwFileClose(error, file);
}

TEST_F(FrameworkFiles, RelativeNamesBelongToTheFolderOfTheStart) {
  std::string before = std::filesystem::current_path();
  folder.write("a", "here");
  ASSERT_EQ(chdir(folder.path().c_str()), 0);
  // Records the current folder as the base of relative names. The chdir to "/" afterwards must not
  // change where "a" is found.
  FcFileInit();
  EXPECT_EQ(FwAppDir(), in_build("bin/"));
  ASSERT_EQ(chdir("/"), 0);
  int32_t file = FwFileOpen(error, "a", kOpenRead);
  EXPECT_GT(file, 0);
  EXPECT_TRUE(FwFileClose(error, file));
  ASSERT_EQ(chdir(before.c_str()), 0);
  // The start folder has to be recorded again after going back, or later relative names would
  // still resolve in the temporary folder.
  FcFileInit();
  EXPECT_EQ(FwStartupDir(), before + "/");
}

// The poll hook captures nothing, so it shares these with the test: the handle to disturb, the
// number of calls, the calls left before it aborts, and the kind of error its own read met.
int32_t polled_file;
int polls, polls_left;
const FwErrorKind* nested;

TEST_F(FrameworkFiles, PollsMayAbortAndMeetABusyFile) {
  std::string data(0x50000, 'x');
  folder.write("big", data);
  FcControlParams params;
  // Reads from the very file whose read is polling. That must fail as in use, since success would
  // move the position under the outer read.
  params.poll = [](bool, bool) {
    fwError inner;
    char byte;
    FwFileRead(inner, polled_file, &byte, 1);
    nested = inner.kind;
    ++polls;
    // Starting from 0 the counter goes to -1, -2 and on, so it never aborts; starting from 2 it
    // aborts at the second call.
    return --polls_left == 0;
  };
  FpControlInit(params);
  polled_file = FwFileOpen(error, folder / "big", kOpenRead | kOpenSequential);
  polls = polls_left = 0;
  EXPECT_EQ(FwFileRead(error, polled_file, data.data(), data.size()), data.size());
  // 0x50000 bytes go in pieces of 0x20000, 0x20000 and 0x10000, with a poll before each. An abort
  // at the second poll therefore leaves exactly one piece, 0x20000 bytes, as read below.
  EXPECT_EQ(polls, 3);
  EXPECT_EQ(nested, &fwErrorInUse);
  polls_left = 2;
  int64_t start = 0;
  EXPECT_TRUE(FwFileSeek(error, polled_file, start, FwSeek::start));
  EXPECT_EQ(FwFileRead(error, polled_file, data.data(), data.size()), 0x20000u);
  EXPECT_TRUE(error.is(fwErrorAbort));
  FwFileClose(error, polled_file);
  // An aborted copy leaves nothing, and the file that it was to replace.
  folder.write("old", "old");
  polls_left = 3;
  EXPECT_FALSE(FwFileCopy(error, folder / "big", folder / "old", true));
  EXPECT_EQ(folder.read("old"), "old");
  auto record = FwDirOpen(error, folder.path() + "/");
  // The list would also show a temporary or half-written file left over from the copy.
  EXPECT_EQ(record->names, (std::vector<std::string>{"big", "old"}));
}

TEST_F(FrameworkFiles, CopyAndRename) {
  folder.write("a", "new");
  folder.write("b", "old");
  std::filesystem::create_directory(folder / "sub");
  std::filesystem::create_symlink("a", folder / "link");
  // Each refused call has to put its own kind on record, as the error isn't cleared in between.
  auto expect = [&](bool done, const FwErrorKind& kind) {
    EXPECT_FALSE(done);
    EXPECT_EQ(error.kind, &kind) << FwErrorPrint(error);
  };
  expect(FwFileCopy(error, folder / "a", folder / "b", false), fwErrorAlreadyExists);
  // The link leads back to the source, so even with replacing allowed the copy is refused; writing
  // through it would overwrite what is being read.
  expect(FwFileCopy(error, folder / "a", folder / "link", true), fwErrorAlreadyExists);
  expect(FwFileCopy(error, folder / "sub", folder / "c", true), fwErrorOperationDenied);
  expect(FwFileCopy(error, folder / "none", folder / "b", true), fwErrorNonExistent);
  expect(FwFileRename(error, folder / "a", folder / "b", false), fwErrorAlreadyExists);
  EXPECT_EQ(error.texts[1], folder / "b");
  // The trailing slash asks for a folder, and a is a file, so nothing of that kind exists. The
  // next line is the reverse: a folder named without its slash is denied.
  expect(FwFileRename(error, folder / "a/", folder / "c/", false), fwErrorNonExistent);
  expect(FwFileRename(error, folder / "sub", folder / "c", false), fwErrorOperationDenied);
  EXPECT_EQ(folder.read("b"), "old");
  FwErrorClear(error);
  EXPECT_TRUE(FwFileCopy(error, folder / "a", folder / "b", true));
  EXPECT_EQ(folder.read("b"), "new");
  EXPECT_TRUE(FwFileRename(error, folder / "sub/", folder / "moved/", false));
  EXPECT_TRUE(FwFileRename(error, folder / "a", folder / "moved/a", false));
  // To another disk the file is copied.
  TestFolder elsewhere("/dev/shm");
  EXPECT_TRUE(FwFileRename(error, folder / "moved/a", elsewhere / "a", false));
  EXPECT_EQ(elsewhere.read("a"), "new");
  EXPECT_FALSE(std::filesystem::exists(folder / "moved/a"));
  // The folder is empty by now, its one file having moved away.
  EXPECT_TRUE(FwFileDelete(error, folder / "moved/"));
  EXPECT_FALSE(error) << FwErrorPrint(error);
}

TEST_F(FrameworkFiles, Information) {
  folder.write("file", "12345");
  FpFileInfo info = {};
  // The final 1 would get lost if the time went through a double, whose neighbouring values are 16
  // apart at this size, or through a coarser unit.
  info.modified = 133'000'000'000'000'001;
  EXPECT_TRUE(FwFileSetInfo(error, folder / "file", info, kInfoModified));
  EXPECT_TRUE(FwFileGetInfo(error, folder / "file", info));
  EXPECT_EQ(info.modified, 133'000'000'000'000'001);
  EXPECT_EQ(info.size, 5);
  EXPECT_STREQ(info.name, "file");
  EXPECT_EQ(info.kind, FpFileInfo::kFile);
  EXPECT_NEAR(FwFileTimeToSeconds(info.accessed), time(nullptr), 100);
  EXPECT_TRUE(FwFileGetInfo(error, "/", info));
  EXPECT_EQ(info.kind, FpFileInfo::kFolder);
  EXPECT_EQ(info.attributes & FpFileInfo::kIsFolder, 16u);
  // For the root the time is reported as 0, and the value left in info from the file is
  // overwritten.
  EXPECT_EQ(info.modified, 0);
  FpDiskFreeInfo space;
  EXPECT_TRUE(FwFileDiskFree(error, folder / "file", space));
  // The total is kept in two parts, and either may be zero, so just their sum is checked.
  EXPECT_GT(space.total[0] + space.total[1], 0u);
  EXPECT_TRUE(FwFilenamesReferToSameFile(error, folder / "file", folder / "./file"));
  EXPECT_FALSE(error);
  EXPECT_FALSE(FwFileSetInfo(error, folder / "file/", info, kInfoReadOnly));
  // The limit of 255 holds for a single name, not for the whole path, which is longer than that
  // here already.
  EXPECT_TRUE(FwFilenameLengthOK(folder / std::string(255, 'a')));
  EXPECT_FALSE(FwFilenameLengthOK(folder / std::string(256, 'a')));
}

TEST_F(FrameworkFiles, Folders) {
  EXPECT_FALSE(FwDirCreate(error, folder / "a/b/c/"));
  EXPECT_TRUE(error.is(fwErrorNonExistent));
  FwErrorClear(error);
  EXPECT_TRUE(FwDirCreate(error, folder / "a/b/c/", kDirParents));
  EXPECT_TRUE(FwDirCreate(error, folder / "a/b/", kDirMayExist));
  EXPECT_FALSE(error);
  EXPECT_FALSE(FwDirCreate(error, folder / "a/b/"));
  EXPECT_TRUE(error.is(fwErrorAlreadyExists));
  folder.write("a/file", "");
  FwErrorClear(error);
  // kDirMayExist forgives an existing folder, but not a file in its place.
  EXPECT_FALSE(FwDirCreate(error, folder / "a/file/", kDirMayExist));
  EXPECT_TRUE(error.is(fwErrorAlreadyExists));
  EXPECT_FALSE(FwDirCreate(error, folder / "a/file/d/", kDirParents | kDirMayExist));
  EXPECT_EQ(FwDirOpen(error, folder / "a"), nullptr);
  EXPECT_TRUE(error.is(fwErrorStringIllegalValue));
  FwErrorClear(error);
  auto record = FwDirOpen(error, folder / "a/");
  ASSERT_TRUE(record);
  std::string name;
  FpFileInfo info;
  EXPECT_TRUE(FwDirNext(error, *record, name, &info));
  EXPECT_EQ(name, "b");
  EXPECT_EQ(info.kind, FpFileInfo::kFolder);
  // What is gone by now is passed over.
  FwFileDelete(error, folder / "a/file");
  EXPECT_FALSE(FwDirNext(error, *record, name, &info));
  EXPECT_FALSE(error);
}

TEST(Paths, Names) {
  EXPECT_EQ(FwFileLeafname("/a/b.c"), "b.c");
  EXPECT_EQ(FwFileLeafname("/a/"), "");
  EXPECT_EQ(FwFileLeafname("a"), "a");
  EXPECT_EQ(FwFileJoin("/a", "/b"), "/a/b");
  EXPECT_EQ(FwFileJoin("/", "b"), "/b");
  EXPECT_EQ(FwFileJoin("", "b"), "b");
  std::string path = "/";
  // The slash of the root is the whole path and stays.
  EXPECT_FALSE(FwFileStripTrailingSeparator(path));
  path = "x.ps";
  // The point is supplied by the function, and an empty extension below takes it away too.
  EXPECT_TRUE(FwFileReplaceExtension(path, "pdf"));
  EXPECT_EQ(path, "x.pdf");
  EXPECT_TRUE(FwFileReplaceExtension(path, ""));
  EXPECT_EQ(path, "x");
  path = "dir.d/x";
  // The point belongs to the folder, so x has no extension to replace.
  EXPECT_FALSE(FwFileReplaceExtension(path, "pdf"));
  EXPECT_EQ(path, "dir.d/x");
}

TEST_F(FrameworkFiles, LinesOfEverySystem) {
  // At 20000 bytes this line is longer than two buffers of 8192. The text before the split line
  // end is 6 + 8185 = 8191 bytes, which puts the CR at offset 8191.
  std::string long_line(20000, 'x');
  // The second CR is the last byte of a buffer, its LF the first of the next.
  folder.write("text", "a\rb\r\n\n" + long_line.substr(0, 8192 - 7) + "\r\n" + long_line + "\nend");
  FcBufferedStream reader;
  ASSERT_TRUE(reader.open(error, folder / "text"));
  std::vector<std::string> lines;
  std::string line;
  while (reader.read_line(error, line)) lines.push_back(line);
  // The last line counts although no line end follows it.
  EXPECT_EQ(lines, (std::vector<std::string>{"a", "b", "", long_line.substr(0, 8192 - 7), long_line,
                                             "end"}));
  EXPECT_FALSE(error);
}

TEST_F(FrameworkFiles, AStreamWritesSeeksAndReadsBack) {
  // With a buffer of one byte, CR and LF never sit in it together; with 100 the whole text fits.
  for (size_t buffer_size : {1, 5, 100}) {
    FcBufferedStream stream(buffer_size);
    int64_t position = 1, size = 0;
    ASSERT_TRUE(stream.open(error, folder / "text", FcBufferedStream::Mode::write));
    ASSERT_TRUE(stream.write(error, "raw\n"));
    stream.set_line_mode(true);
    ASSERT_TRUE(stream.write(error, "one\ntwo\r"));
    // Line mode turns LF and CR each into CR LF, while the earlier raw LF stays. The lines are in
    // the file without a flush, even when the buffer has room for them.
    EXPECT_EQ(folder.read("text"), "raw\none\r\ntwo\r\n");
    ASSERT_TRUE(stream.write(error, "end") && stream.extent(error, size));
    // The file has 4 + 5 + 5 bytes of whole lines and 3 of "end", which must be counted even if
    // they still wait in the buffer.
    EXPECT_EQ(size, 17);
    ASSERT_TRUE(stream.seek(error, position, FwSeek::start) && stream.write(error, "o"));

    // Opening again without closing must first bring the "o" written at offset 1 to the file,
    // turning "raw" into "row".
    ASSERT_TRUE(stream.open(error, folder / "text"));
    auto line_at = [&](int64_t offset, FwSeek from) {
      std::string line;
      EXPECT_TRUE(stream.seek(error, position = offset, from) && stream.read_line(error, line));
      return line;
    };
    EXPECT_EQ(line_at(0, FwSeek::start), "row");
    ASSERT_TRUE(stream.flush(error));
    // The first line ended at offset 4, so one further is 5, inside "one". The offset counts from
    // what the caller has read, not from how far the buffer has read ahead.
    EXPECT_EQ(line_at(1, FwSeek::current), "ne");
    EXPECT_EQ(line_at(-2, FwSeek::end), "nd");
    EXPECT_EQ(position, 15);
    EXPECT_TRUE(stream.at_end());
    // Reading "nd" ended at 17, and 17 - 8 = 9 is where "two" starts.
    EXPECT_EQ(line_at(-8, FwSeek::current), "two");
    EXPECT_FALSE(stream.at_end() || stream.has_error());
  }
}

TEST_F(FrameworkFiles, AStreamThatCouldNotWriteSaysSoUntilItIsClosed) {
  FcBufferedStream stream;
  ASSERT_TRUE(stream.open(error, folder / "text", FcBufferedStream::Mode::write));
  ASSERT_TRUE(stream.write(error, "waits"));
  // A flush with held fails because of the error it brings along. The stream remembers that: a
  // write with the clean error later is refused too, and close returns false, so lost data can't
  // go unnoticed.
  fwError held = {&fwErrorDeviceFull, {}, {}}, later;  // nothing is written while it is held
  EXPECT_FALSE(stream.flush(held));
  EXPECT_TRUE(stream.has_error());
  EXPECT_FALSE(stream.write(later, "more"));
  EXPECT_FALSE(stream.close(error));
}

}  // namespace
}  // namespace rip
