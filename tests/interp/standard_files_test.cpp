// Which files a job reads from and writes to, and the copy of what it reads.
#include "tests/devices/fixture.h"

namespace rip {
namespace {

// Prepares files in one run, then exchanges the standard files for them in another and reads back
// what arrived. The programs use setstdio, setstderr and setteestream, and afterwards open the
// %-names, which then lead to the new files. The serial channel operators are checked at the end,
// for the order and direction of the files they give.
class StandardFilesTest : public DevicesTest {};

TEST_F(StandardFilesTest, InputAndOutputAreExchanged) {
  run("(in) (w) file dup (first line\nsecond line\n) writestring closefile");
  EXPECT_EQ(run("(in) (r) file (out) (w) file setstdio (printed) print flush "
                "(%stdin) (r) file 80 string readline (%stdout) (w) file closefile "
                "(out) (r) file 80 string readstring"),
            "(first line) true (printed) false");
  EXPECT_EQ(run("(err) (w) file setstderr (%stderr) (w) file dup (oops) writestring closefile "
                "(err) (r) file 80 string readstring"),
            "(oops) false");
}

// The dup keeps the input under the string and the false, and 3 -1 roll brings it up again to be
// closed before the copy is read. The false says that the file ended before the 80 characters were
// full.
TEST_F(StandardFilesTest, WhatIsReadCanBeCopied) {
  run("(in) (w) file dup (one two) writestring closefile");
  EXPECT_EQ(run("(in) (r) file (out) (w) file setstdio (copy) setteestream "
                "(%stdin) (r) file dup 80 string readstring 3 -1 roll closefile "
                "(copy) (r) file 80 string readstring"),
            "(one two) false (one two) false");
}

TEST_F(StandardFilesTest, Errors) {
  const struct {
    const char* program;
    const char* error;
  } cases[] = {
      {"1 2 setstdio", "typecheck"},
      {"(in) (w) file (out) (w) file setstdio", "ioerror"},
      {"(in) (w) file closefile (in) (r) file dup setstdio", "invalidaccess"},
      {"1 setstderr", "typecheck"},
      {"1 setteestream", "typecheck"},
      {"9 9600 0 1 openscc", "typecheck"},
      {"9 9600 4 true openscc", "rangecheck"},
      {"2 sccfiles", "rangecheck"},
      {"setstdio", "stackunderflow"},
  };
  for (const auto& test : cases) {
    std::string report = run(test.program);
    // Only the name before the colon counts. Without a colon find() gives npos, and substr() takes
    // the whole text.
    EXPECT_EQ(report.substr(0, report.find(':')), test.error) << test.program;
  }
  // Both operators leave the input below the output, so the first wcheck, on the top one, is true.
  EXPECT_EQ(run("9 9600 0 true openscc type exch type 25 sccfiles wcheck exch wcheck"),
            "filetype filetype true false");
}

}  // namespace
}  // namespace rip
