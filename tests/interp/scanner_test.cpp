// The text syntax: what makes a number, a name, a string, a procedure.
#include "core/interp/names.h"
#include "core/interp/vm.h"
#include "tests/interp/fixture.h"

namespace rip {
namespace {

// Runs small programs and compares the text that run() gives back: the operands left, bottom
// first, or an error with its token and, after a bar, the operands still there. Tables of such
// pairs go through check(), which names the program of a mismatch and goes on. No operand of one
// program shows up in the result of the next.
class ScannerTest : public InterpreterTest {
 protected:
  struct Case {
    std::string program;
    const char* left;
  };
  void check(std::initializer_list<Case> cases) {
    for (const Case& test : cases) EXPECT_EQ(run(test.program), test.left) << test.program;
  }
};

// An integer past 32 bits becomes a real, but 16#FFFFFFFF is taken as a bit pattern and gives -1.
// A radix number that needs 33 bits, a base above 36 or a minus before the base makes the token a
// name, hence undefined.
TEST_F(ScannerTest, Numbers) {
  check({
      {"2147483647 2147483648 -2147483648 -2147483649",
       "2147483647 2.14748e+09 -2147483648 "
       "-2.14748e+09"},
      {"1. .5 -.5 +.5 1E5 1.5e-3 12e+2 0001", "1.0 0.5 -0.5 0.5 100000.0 0.0015 1200.0 1"},
      {"16#FF +16#FF 2#1010 36#z 16#FFFFFFFF 10#99999999999", "255 255 10 35 -1 1e+11"},
      {"[/. /- /+ /1E /1E+ /1.5e /1.2.3 /1-2 /--1]{cvx pop}forall", ""},
      {"1.5e {1E+} exec", "undefined: 1.5e"},
      {"-16#FF", "undefined: -16#FF"},
      {"37#1", "undefined: 37#1"},
      {"16#100000000", "undefined: 16#100000000"},
      {"1e39", "limitcheck: (1e39)"},
      {"0.1 0.2 add 3.4e38 1e-45", "0.3 3.4e+38 0.0"},
      {std::string(200, '0') + "7", "7"},
      {std::string(200, '1'),
       "limitcheck: "
       "(111111111111111111111111111111111111111111111111111111111111111111"
       "11111111111111111111111111111111111111111111111111111111111111)"},
  });
}

// Octal escapes take at most three digits and keep the low eight bits: \777 is 511 and gives 255,
// while \0053 is 5 and then the character 3, code 51. An odd last hex digit is filled up with 0,
// so 6 becomes 96.
TEST_F(ScannerTest, Strings) {
  check({
      {"(a\\062c) (a\\qb) (a(b)c) (\\(\\)\\\\)", "(a2c) (aqb) (a(b)c) (()\\)"},
      {"(a\\\nb) (a\r\nb) (a\\\r\nb) length 3 1 roll length exch length", "2 3 2"},
      {"(\\777\\0053) {} forall", "255 5 51"},
      {"<61 6> {} forall <> length", "97 96 0"},
      {"<6g>", "syntaxerror: (g)"},
      {"<~s8W-!~> {} forall <~z~> length", "255 255 255 255 4"},
      {"<~87cURD]i,\"Ebo80~>", "(Hello World!)"},
      {"<~87cURD]j7BEbo7~>", "(Hello world)"},
      {"<~s8W.!~>", "syntaxerror: ()"},
      {"<~!z~>", "ioerror: ()"},
      {"(abc", "syntaxerror: (abc)"},
      {"1 )", "syntaxerror: () | 1"},
  });
}

// //n is looked up while scanning, so the procedure keeps 5 although n is 6 by the time it runs.
TEST_F(ScannerTest, NamesAndProcedures) {
  check({
      {"/a/b /x{1}[/]", "/a /b /x {1} [/]"},
      {"/n 5 def //n {//n n} /n 6 def exec", "5 5 6"},
      {"//nothing", "undefined: (nothing)"},
      {"{1 {2 {}} % a comment } \n 3}", "{1 {2 {}} 3}"},
      {"{1 2", "syntaxerror: ()"},
      {"1 } 2", "syntaxerror: () | 1"},
      {"<</a 1>> /a get 1 > 2", "syntaxerror: () | 1 1"},
      {"/" + std::string(127, 'n') + " length", "127"},
      {"/" + std::string(128, 'n'),
       "limitcheck: (nnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnn"
       "nnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnnn)"},
      {std::string(999, '{') + std::string(999, '}') + " pop", ""},
      {std::string(60000, '{'), "limitcheck: ()"},
  });
}

// A procedure is built when the scanner reaches it, so the mode set just before it in the same
// program already counts.
TEST_F(ScannerTest, PackingAndGlobalProcedures) {
  EXPECT_EQ(run("true setpacking {1 2} false setpacking type"), "packedarraytype");
  // What is global can't hold what a restore may take away.
  EXPECT_EQ(run("save pop true setglobal {1 (a)} gcheck false setglobal"), "true");
}

}  // namespace
}  // namespace rip
