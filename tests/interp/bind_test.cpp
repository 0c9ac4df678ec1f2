// `bind` and the idioms that it recognises.
#include "tests/interp/fixture.h"

namespace rip {
namespace {

struct BindCase {
  const char* program;
  const char* left;
};

class BindTest : public InterpreterTest {
 protected:
  template <size_t N>
  void check(const BindCase (&cases)[N]) {
    for (const BindCase& test : cases) EXPECT_EQ(run(test.program), test.left) << test.program;
  }
};

TEST_F(BindTest, NamesBecomeOperators) {
  check({
      {"{1 add x /add true {sub}} bind", "{1 --add-- x /add true {--sub--}}"},
      {"{{add}} bind dup wcheck exch 0 get wcheck", "true false"},
      {"/sub {} def {add sub} bind", "{--add-- sub}"},
      {"3 dict begin /mul 1 def {mul} bind end", "{mul}"},
      {"{add} readonly bind", "{add}"},
      {"/x 5 array cvx def /x load 0 /x load put /x load 1 /add cvx put /x load bind 1 get",
       "--add--"},
      {"true setpacking ({add {mul}}) token pop bind exch pop false setpacking",
       "{--add-- {--mul--}}"},
      {"1 bind", "typecheck: --bind-- | 1"},
      {"{} bind", "{}"},
      // A chain of arrays far deeper than any program's text.
      {"/p {} def 50000 {/p [/p load] cvx def} repeat /p load bind length", "1"},
  });
}

TEST_F(BindTest, Idioms) {
  check({
      {"/k [{1 add} {fast}] defineidiom {1 add} bind", "{1 --add--}"},  // the template isn't bound
      {"/k [{2 add} bind {fast}] dup /i exch def defineidiom {2 add} bind {3 add} bind",
       "{fast} {3 --add--}"},
      {"<< /IdiomRecognition false >> setuserparams {2 add} bind "
       "<< /IdiomRecognition true >> setuserparams",
       "{2 --add--}"},
      {"/k i undefineidiom {2 add} bind", "{2 --add--}"},
      // With a procedure: the elements in the places of the type names, their count, both parts.
      {"/k [{/integertype {/nametype} sub} bind {r} {pop pop 3 array astore exch pop}] "
       "defineidiom {7 {/q} sub} bind",
       "[7 /q 2]"},
      {"{7 {8} sub} bind", "{7 {8} --sub--}"},
      {"/k [{1}] defineidiom", "rangecheck: --defineidiom-- | /k [{1}]"},
      {"/k [1 2] defineidiom", "typecheck: --defineidiom-- | /k [1 2]"},
      // Restore takes back what was defined or undefined since.
      {"/k [{3} bind {three}] dup /t exch def defineidiom save /k t undefineidiom {3} bind exch "
       "restore {3} bind",
       "invalidrestore: --restore-- | {3} -save-"},
      {"/k t defineidiom "  // the save above is still open, and the idiom undefined in it
       "save /k t undefineidiom {3} bind /kept exch def /kept load length exch restore {3} bind",
       "1 {three}"},
      {"save /k [{4} {four}] defineidiom restore {4} bind", "{4}"},
      // Parts that contain each other many times over take no time.
      {"/p {1 1} def 30 {/p [/p load dup] cvx def} repeat /p load bind length", "2"},
  });
}

}  // namespace
}  // namespace rip
