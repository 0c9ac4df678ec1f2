// save and restore, the language levels, and what a restore must not free.
#include "core/interp/errors.h"
#include "tests/interp/fixture.h"

namespace rip {
namespace {

// Changes variables, arrays, dictionaries and the graphics state between save and restore and
// looks at what is left. Further tables and loops cover the restores that must be refused, memory
// that has run out, and the limit on nested saves. Save objects travel on the operand stack, so
// many programs use exch or roll to bring them up again.
class VmTest : public InterpreterTest {};

// The array case writes element 0 twice after the save, and restore has to bring back the 1, not
// the 9 in between. In the global case the entry survives the restore of the third save and goes
// with that of the second.
TEST_F(VmTest, RestorePutsBackWhatWasOverwritten) {
  const struct {
    const char* program;
    const char* left;
  } cases[] = {
      {"/x 1 def save /x 2 def /y 3 def restore x /y where", "1 false"},
      {"/a [1 2 3] def save a 0 9 put a 1 8 put a 0 7 put restore a aload pop", "1 2 3"},
      {"/d 2 dict def save d /k 1 put save d /k 2 put d /l 3 put restore d /k get d /l known "
       "3 -1 roll restore d length",
       "1 false 0"},
      // Strings are never saved.
      {"/s (abc) def save s 0 65 put restore s", "(Abc)"},
      // Global VM follows only the two outermost saves.
      {"true setglobal /g 1 dict def false setglobal save save save g /k 1 put restore g /k known "
       "exch restore g /k known 3 -1 roll restore",
       "true false"},
      {"vmstatus pop pop save vmstatus pop pop exch restore", "-1 0"},
      // A name first defined since the save is undefined again, also when it was in use.
      {"save /fresh 5 def fresh pop restore fresh", "undefined: fresh"},
      {"/n 1 def save 5 dict begin /n 2 def n end exch restore n", "2 1"},
      {"save 1 setlinewidth 7 setlinewidth restore currentlinewidth", "1.0"},
  };
  for (const auto& test : cases) EXPECT_EQ(run(test.program), test.left) << test.program;
}

// A refused restore leaves its operands. In the case with two saves both are still there, so it is
// the first restore that fails, with the newer save on the stack.
TEST_F(VmTest, RestoreRefuses) {
  const struct {
    const char* program;
    const char* left;
  } cases[] = {
      {"save (new) exch restore", "invalidrestore: --restore-- | (new) -save-"},
      {"save 5 dict begin restore", "invalidrestore: --restore-- | -save-"},
      {"save dup restore restore", "invalidrestore: --restore-- | -save-"},
      {"save save exch restore restore", "invalidrestore: --restore-- | -save- -save-"},
      {"1 restore", "typecheck: --restore-- | 1"},
  };
  for (const auto& test : cases) EXPECT_EQ(run(test.program), test.left) << test.program;
}

TEST_F(VmTest, MemoryRunsOutAndComesBack) {
  EXPECT_EQ(run("save {{65535 string pop} loop} stopped {pop pop} if restore 65535 string length"),
            "65535");
  // Shows that the loop ended because memory ran out, and not for some other reason.
  EXPECT_EQ(last_error_name(), "VMerror");
  EXPECT_EQ(run("save {{1000 array pop} loop} stopped {pop pop} if restore 1 dict length"), "0");
}

TEST_F(VmTest, ThirtyTwoSaves) {
  // Popping the save object doesn't end the save, so the levels add up.
  EXPECT_EQ(run("32 {save pop} repeat save"), "limitcheck: --save--");
}

}  // namespace
}  // namespace rip
