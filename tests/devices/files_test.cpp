// Files on the os device, from PostScript.
#include <unistd.h>

#include "tests/devices/fixture.h"

namespace rip {
namespace {

class FilesTest : public DevicesTest {};

TEST_F(FilesTest, WritesReadsAppendsAndDeletes) {
  EXPECT_EQ(run("(%os%a/b.txt) (w) file dup (one\\ntwo\\r\\nthree) writestring closefile"), "");
  EXPECT_EQ(folder_.read("a/b.txt"), "one\ntwo\r\nthree");
  // The name in capitals must find the file written above: the next run reads a/b.txt and sees the
  // appended text, with (AB) as the hex digits 4142.
  EXPECT_EQ(run("(A/B.TXT) (a) file dup (!) writestring dup (AB) writehexstring closefile"), "");
  // CR LF counts as one line end. The third line has none, so readline returns false with the
  // text, and the file has closed itself by then.
  EXPECT_EQ(run("/f (a/b.txt) (r) file def 3 {f 20 string readline} repeat f status"),
            "(one) true (two) true (three!4142) false false");
  EXPECT_EQ(run("f read f closefile f 3 string readstring"), "false () false");
  EXPECT_EQ(run("f 65 write"), "invalidaccess: --write-- | -77- 65");
}

// What a program reads ahead must not move what it writes next.
TEST_F(FilesTest, ChangesDirection) {
  folder_.write("x", "0123456789");
  // The reads take bytes 0 and 1, so "ab" must land on 2 and 3 although more may be buffered. The
  // next read then gives 52, the digit 4.
  EXPECT_EQ(run("/f (x) (r+) file def f read pop f read pop f (ab) writestring f read pop "
                "f 9 string readstring f closefile"),
            "48 49 52 (56789) false");
  EXPECT_EQ(folder_.read("x"), "01ab456789");
  // After two bytes are read back, LLO goes to offset 2 and the position ends at 5.
  EXPECT_EQ(run("/f (y) (w+) file def f (hello) writestring f 0 setfileposition f 2 string "
                "readstring f (LLO) writestring f fileposition f closefile"),
            "(he) true 5");
  EXPECT_EQ(folder_.read("y"), "heLLO");
}

TEST_F(FilesTest, Positions) {
  folder_.write("x", "0123456789");
  EXPECT_EQ(run("/f (x) (r) file def f 4 setfileposition f read f fileposition f bytesavailable"),
            "52 true 5 5");
  // On an input file flushfile skips to the end, here 10, and the file can still be moved back:
  // offset 1 holds 49, the digit 1.
  EXPECT_EQ(run("f flushfile f fileposition f 1 setfileposition f read"), "10 49 true");
  // Moving past the end of a writable file lengthens it with zero bytes, even though nothing is
  // written there.
  EXPECT_EQ(run("(x) (r+) file dup 15 setfileposition closefile"), "");
  EXPECT_EQ(folder_.read("x"), std::string("0123456789\0\0\0\0\0", 15));
  EXPECT_EQ(run("f -1 setfileposition"), "rangecheck: --setfileposition-- | -77- -1");
}

TEST_F(FilesTest, LineEnds) {
  folder_.write("x", "ab\r\nc\rd\n\ne");
  // CR LF, CR and LF each end one line, so two LF in a row give an empty line. The unfinished last
  // line comes with false, which leaves the loop.
  EXPECT_EQ(run("/f (x) (r) file def {f 9 string readline not {exit} if} loop"),
            "(ab) (c) (d) () (e)");
  // Position 4 shows that both bytes of CR LF were consumed. The string of one byte then meets a
  // line end at once and stays empty.
  EXPECT_EQ(
      run("/f (x) (r) file def f 9 string readline f fileposition f read f 1 string readline"),
      "(ab) true 4 99 true () true");
  // The string is full after "a" with no line end in sight. The "b" must stay unread, as the next
  // run shows by reading 98.
  EXPECT_EQ(run("/f (x) (r) file def f 1 string readline"), "rangecheck: --readline-- | -77- (a)");
  EXPECT_EQ(run("f read"), "98 true");
  folder_.write("h", "4a 4B\n4");
  // White space between digits is skipped, and a lone last digit is taken as if a 0 followed: 4
  // becomes 40, the character @.
  EXPECT_EQ(run("(h) (r) file 3 string readhexstring"), "(JK@) true");
  EXPECT_EQ(run("(h) (r) file 4 string readhexstring"), "(JK@) false");
  EXPECT_EQ(run("/f (h) (r) file def f 2 string peekreadstring f 2 string readstring"),
            "(4a) true (4a) true");
}

TEST_F(FilesTest, RefusesWhatCannotBe) {
  const struct {
    const char* program;
    const char* error;
  } cases[] = {
      {"(none) (r) file", "undefinedfilename: --file-- | (none) (r)"},
      {"(%none%x) (r) file", "undefinedfilename: --file-- | (%none%x) (r)"},
      {"(%null%) (r) file", "undefinedfilename: --file-- | (%null%) (r)"},
      {"(x) (q) file", "invalidfileaccess: --file-- | (x) (q)"},
      {"(x) () file", "invalidfileaccess: --file-- | (x) ()"},
      {"(%stdin) (w) file", "invalidfileaccess: --file-- | (%stdin) (w)"},
      {"(%invalidfile) (r) file read", "false"},
      {"2048 string (r) file pop", "limitcheck: --file--"},
  };
  for (const auto& test : cases) {
    // The results are compared up to the length of the expected text, so what a row leaves out at
    // its end is not tested.
    EXPECT_EQ(run(test.program).substr(0, std::string(test.error).size()), test.error)
        << test.program;
  }
}

TEST_F(FilesTest, RestoreClosesWhatWasOpenedSince) {
  // There is no closefile here: the restore itself must write out the buffered text before it
  // drops the file.
  EXPECT_EQ(run("save (x) (w) file (text) writestring restore"), "");
  EXPECT_EQ(folder_.read("x"), "text");
  // This file is older than the save, so the restore must leave it open: 116 is the first letter
  // of "text".
  EXPECT_EQ(run("/f (x) (r) file def save restore f read"), "116 true");
  // Not one handle may stay open.
  EXPECT_EQ(run("2000 {save (x) (r) file read pop pop restore} repeat"), "");
}

// With '&' a closed record serves the next file, and the old object with it.
TEST_F(FilesTest, ReusedRecords) {
  folder_.write("x", "abc");
  // Once g is opened, f has the status true again, equals g and reads from the new file. The last
  // read gives 98, so a save and restore leave the reused record open and in place.
  EXPECT_EQ(run("/f (x) (r&) file def (x) (r) file closefile f closefile f status "
                "/g (x) (r&) file def f status f g eq f read save restore f read"),
            "false true true 97 true 98 true");
  EXPECT_EQ(run("save 3 {(x) (r&) file closefile} repeat restore"), "");
}

// What is typed at the standard input, a line or a statement at a time.
TEST_F(FilesTest, LineEditors) {
  folder_.write("typed", "abc\bd\rx\x15new\n{ 1 2 % (\n<41\n42> (a\\)\n)}\nlast\n");
  run("/out (echoed) (w) file def (typed) (r) file out setstdio  true echo "
      " /line {(%lineedit) (r) file dup 99 string readstring pop exch 9 string readstring pop pop} "
      "def");
  // The backspace takes the c away, and \x15 drops the whole line typed so far, here the x.
  EXPECT_EQ(run("line line"), "(abd\r) (new\n)");
  // The statement goes on over line ends until brace and strings are closed. The parenthesis in
  // the % comment and the escaped one must not count.
  EXPECT_EQ(run("false echo (%statementedit) (r) file dup 99 string readstring pop exch status"),
            "({ 1 2 % (\n<41\n42> (a\\)\n)}\n) false");
  EXPECT_EQ(run("line (%lineedit) (r) file 9 string readstring"), "(last\n) () false");
  run("out closefile");
  // The dropped line is echoed as one backspace for its one character. The later lines are absent
  // because echo was switched off before them.
  EXPECT_EQ(folder_.read("echoed"), "abc\bd\rx\bnew\n");
}

// A full disk is an error at once, and the file is closed by it.
TEST_F(FilesTest, FullDisk) {
  // On Linux /dev/full can be opened, but writes to it fail as on a disk without space.
  ASSERT_EQ(symlink("/dev/full", (folder_ / "full").c_str()), 0);
  EXPECT_EQ(run("/f (full) (w) file def f (x) writestring f flushfile").substr(0, 7), "ioerror");
  EXPECT_EQ(run("f status"), "false");
}

}  // namespace
}  // namespace rip
