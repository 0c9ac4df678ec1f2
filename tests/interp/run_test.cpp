// The execution loop and the control operators.
#include "tests/interp/fixture.h"

namespace rip {
namespace {

class RunTest : public InterpreterTest {};

TEST_F(RunTest, Basics) {
  const struct {
    const char* program;
    const char* left;
  } cases[] = {
      {"1 2 add", "3"},
      {"{1 {2} 3} exec", "1 {2} 3"},
      {"(1 2 add) cvx exec", "3"},
      {"/f {dup 0 gt {1 sub f} if} def 100000 f", "0"},
      {"0 1 1 4 {add} for", "10"},
      {"1 2 6 {} for", "1 3 5"},
      {"1 0 div", "undefinedresult: --div-- | 1 0"},
      {"nonsense", "undefined: nonsense"},
  };
  for (const auto& test : cases) EXPECT_EQ(run(test.program), test.left) << test.program;
}

}  // namespace
}  // namespace rip
