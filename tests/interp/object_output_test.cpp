// Objects written to files: as text that reads back, and as binary object sequences.
#include "core/interp/object_dump.h"
#include "core/interp/vm.h"
#include "tests/devices/fixture.h"

namespace rip {
namespace {

class ObjectOutputTest : public DevicesTest {
 protected:
  // What `program`, with a file on the stack, has written to it.
  std::string written_by(const std::string& program) {
    // `dup` keeps a second reference to the file for closefile, as `program` uses up the first.
    // Reading back stops at 60000 characters.
    return run("(out) (w) file dup " + program +
               " closefile (out) (r) file 60000 string readstring pop");
  }
  // `run` shows the text as a string in parentheses, which are cut off here. An error report
  // doesn't begin with one and is returned whole.
  std::string emitted(const std::string& object) {
    std::string text = written_by(object + " emit");
    return text.size() > 1 && text.front() == '(' ? text.substr(1, text.size() - 2) : text;
  }
};

TEST_F(ObjectOutputTest, TextOfSimpleObjects) {
  // Objects that have no text of their own, an infinite real among them, appear as their type
  // between dashes. Three numbers share a line, while seven get a line each. The readonly
  // attribute is written for a dictionary but not for an array.
  const struct {
    const char* object;
    const char* text;
  } cases[] = {
      {"123", "123"},
      {"-1.5", "-1.5"},
      {"/abc", "/abc"},
      {"/abc cvx", "abc"},
      {"/add load", "add"},
      {"true", "true"},
      {"null", "null"},
      {"mark", "--marktype--"},
      {"save", "--savetype--"},
      {"1e38 10 mul", "--realtype--"},
      {"(a\\t\\310\\(b\\\\)", " (a\\t\\310\\(b\\\\)"},
      {"[1 2 3]", " [\n  1 2 3 ]"},
      {"{1 {2} x}", " {\n  1 { 2 } x }"},
      {"[]", " [\n]"},
      {"<< /a 1 >>", " <<\n  /a 1\n>>"},
      {"<< /a 1 >> readonly", " <<\n  /a 1\n>> readonly"},
      {"[1 2] readonly", " [\n  1 2 ]"},
      {"[1 2 3 4 5 6 7]", " [\n  1\n  2\n  3\n  4\n  5\n  6\n  7\n]"},
  };
  for (const auto& test : cases) EXPECT_EQ(emitted(test.object), test.text) << test.object;
}

TEST_F(ObjectOutputTest, TextReadsBack) {
  // Running the file leaves the object on the stack again. In the second program the values 0 to
  // 999 modulo 256 put every byte into the string, so all escapes are exercised. Its 300-character
  // line buffer leaves room to notice a line longer than the permitted 255.
  EXPECT_EQ(run("/original [1 -2.5 (a \\(b\\) \\\\ \\001 c) {dup mul /x {null true}} /n] def "
                "(out) (w) file dup original emit closefile (out) run"),
            "[1 -2.5 (a (b) \\ \1 c) {dup mul /x {null true}} /n]");
  // Long strings run over several lines.
  EXPECT_EQ(run("/s 1000 string def 0 1 999 {s exch dup 256 mod put} for (out) (w) file dup s emit "
                "closefile (out) run s eq "
                "/longest 0 def (out) (r) file {dup 300 string readline exch length dup longest gt "
                "{/longest exch def} {pop} ifelse not {exit} if} loop closefile longest 255 le"),
            "true true");
}

TEST_F(ObjectOutputTest, Errors) {
  const struct {
    const char* program;
    const char* error;
  } cases[] = {
      {"1 2 emit", "typecheck"},
      {"(out) (r) file 1 emit", "ioerror"},
      {"(out) (w) file dup closefile 1 emit", "ioerror"},
      {"(out) (w) file {1} executeonly emit", "invalidaccess"},
      {"(out) (w) file 1 dict noaccess emit", "invalidaccess"},
      {"/a [] def 33 {/a [a] def} repeat (out) (w) file a emit", "limitcheck"},
      {"1 2 3 writeobject", "typecheck"},
      {"(out) (w) file 1 256 writeobject", "rangecheck"},
      {"(out) (r) file 1 0 writeobject", "invalidaccess"},
      {"(out) (w) file 1 dict 0 writeobject", "typecheck"},
      {"/a [] def 51 {/a [a] def} repeat (out) (w) file a 0 writeobject", "limitcheck"},
      {"0 setobjectformat 1 2 printobject", "undefined"},
      {"5 setobjectformat", "rangecheck"},
  };
  // Creates the file first, so that the rows opening it for reading find one.
  run("(out) (w) file closefile");
  for (const auto& test : cases) {
    std::string report = run(test.program);
    // Compares just the error name, which ends at the colon, and not the operands left behind.
    EXPECT_EQ(report.substr(0, report.find(':')), test.error) << test.program;
  }
  // Small, but endless once it is written out.
  EXPECT_EQ(run("1 setobjectformat /a [1] def 40 {/a [a a] def} repeat "
                "{(out) (w) file a 0 writeobject} stopped /failed exch def clear failed"),
            "true");
}

TEST_F(ObjectOutputTest, BinaryObjectSequences) {
  // The length of 39 is made up of a 4-byte header, four 8-byte objects (the array and its three
  // elements) and the 3 characters of ab and c. The header holds 128, one top-level object and the
  // length, whose low byte 39 is the apostrophe. The explicit size of 8 is needed because the text
  // contains a zero byte.
  EXPECT_EQ(run("1 setobjectformat (out) (w) file dup [1 (ab) /c] 0 writeobject closefile "
                "(out) (r) file 100 string readstring pop dup length exch 0 4 getinterval"),
            std::string("39 (\x80\1\0'", 8) + ")");
  // `token` returns the whole sequence as an array and true. The `pop` drops the true, and `0 get`
  // takes out the single object written.
  for (int format = 1; format <= 4; ++format) {
    std::string program = std::to_string(format) +
                          " setobjectformat (out) (w) file dup "
                          "[1 -2 1.5 (ab) /c {x true} [null]] 0 writeobject closefile "
                          "(out) (r) file token pop 0 get";
    EXPECT_EQ(run(program), "[1 -2 1.5 (ab) /c {x true} [null]]") << format;
  }
  // More than the short header can tell, and a program in binary form.
  EXPECT_EQ(run("(out) (w) file dup 9000 array 0 writeobject closefile "
                "(out) (r) file token pop 0 get length"),
            "9000");
  // Running the file only pushes the procedure, so `exec` is needed to get 7.
  EXPECT_EQ(run("(out) (w) file dup {3 4 add} 0 writeobject closefile (out) run exec"), "7");
}

TEST_F(ObjectOutputTest, Dump) {
  // The array has to stay on the stack, where operand(0) finds it as the topmost object.
  run_and_keep("[1 [2] /a {b} (c) null 1 dict]");
  EXPECT_EQ(object_dump(operand(0)), "{ 1 { 2 } /a { b } (c) **null** **dictionary** } ");
  ps_object twice;  // holds itself at two places
  ASSERT_TRUE(make_array(2, twice));
  twice.array[0] = twice.array[1] = twice;
  // Written out in full, the text would double with each level and never end, so a bounded size
  // shows that the dump cuts it off.
  EXPECT_LT(object_dump(twice).size(), 100000u);
  // `run` reports the whole stack, so what run_and_keep left there has to go first.
  pop_operands(operand_count());
  EXPECT_EQ(run("diskstatus 0 gt exch 0 ge pagecount endofjob"), "true true 0");
}

}  // namespace
}  // namespace rip
