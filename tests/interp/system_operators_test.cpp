// superexec, internaldict, shadowed and defined operators, clocks and tables.
#include "core/interp/dict.h"
#include "core/interp/names.h"
#include "core/interp/run.h"
#include "tests/interp/fixture.h"

namespace rip {
namespace {

// Checks operators beyond the usual language by running programs and comparing the operands or the
// error they leave. The fixture first fills internaldict with the entries these operators work
// with, and each table then runs from top to bottom in one interpreter. Shadowed and defined
// operators stay from one program to the next, so the order of the cases matters.
struct SystemCase {
  const char* program;
  const char* left;
};

class SystemOperatorsTest : public InterpreterTest {
 protected:
  // This findresource doubles its operands: /a /b becomes /b /a /b /a, which shows in the
  // Internals test that the operator runs the procedure found here. There is no defineresource, so
  // that operator ends in undefined once it has its three operands.
  SystemOperatorsTest() {
    run("1183615869 internaldict begin /shadowproc 10 dict def /defineop 10 dict def "
        "/findresource {exch 2 copy} def end");
  }
  // Taking the array by reference lets the compiler work out N from the braces at the call.
  template <size_t N>
  void check(const SystemCase (&cases)[N]) {
    for (const SystemCase& test : cases) EXPECT_EQ(run(test.program), test.left) << test.program;
  }
};

TEST_F(SystemOperatorsTest, Superexec) {
  check({
      {"5 superexec {1} cvlit superexec", "5 [1]"},
      {"{(abc) noaccess 0 get} superexec", "97"},
      {"{(abc) noaccess 0 get} superexec (abc) noaccess 0 get",
       "invalidaccess: --get-- | 97 (abc) 0"},
      {"{1} noaccess superexec", "invalidaccess: --superexec-- | {1}"},
      // However it ends, the checks come back.
      {"{{stop} superexec} stopped (abc) noaccess 0 get", "invalidaccess: --get-- | true (abc) 0"},
      {"{{{exit} superexec} loop} exec (abc) noaccess 0 get", "invalidaccess: --get-- | (abc) 0"},
      {"{{{1 0 div} superexec} superexec} stopped clear (abc) noaccess 0 get",
       "invalidaccess: --get-- | (abc) 0"},
      {"superexec", "stackunderflow: --superexec--"},
  });
  // Looked at after programs that left superexec by stop, by exit and by an error two levels deep.
  EXPECT_EQ(superexec_active, 0);
}

TEST_F(SystemOperatorsTest, Internals) {
  check({
      {"1183615869 internaldict type", "dicttype"},
      {"1 internaldict", "invalidaccess: --internaldict-- | 1"},
      {"(x) internaldict", "typecheck: --internaldict-- | (x)"},
      {"/a /b findresource", "/b /a /b /a"},
      {"/a /b /c defineresource", "undefined: --defineresource-- | /a /b /c"},
      {"/a /b defineresource", "stackunderflow: --defineresource-- | /a /b"},
      {"1 2 cexec", "1"},
      {"daytime length localedaytime length 30 gt", "24 true"},
      {"usertime realtime 0 ge exch 0 ge", "true true"},
  });
}

// Inside its shadow, add means the real operator, or the procedure would call itself without end:
// 1 2 (mine) is rolled to (mine) 1 2 and added to (mine) 3. A shadow also wins over bind and over
// a later def, until null takes it off.
TEST_F(SystemOperatorsTest, ShadowedOperators) {
  check({
      {"<< /add {(mine) 3 1 roll add} >> shadowop 1 2 add", "(mine) 3"},
      {"{1 2 add} bind exec", "(mine) 3"},
      {"<< /add null >> shadowop 1 2 add", "3"},
      {"<< /add {1 0 div} >> shadowop {add} stopped clear << /add null /sub {7} >> shadowop sub",
       "7"},
      {"<< /later {8} >> shadowop /later {9} def later", "8"},
      {"<< /later null >> shadowop /later {9} def later", "9"},
      {"<< /x [1] >> shadowop", "invalidaccess: --shadowop-- | -dict-"},
      {"<< /x 1 >> shadowop", "typecheck: --shadowop-- | -dict-"},
      {"<< 1 {} >> shadowop", "undefinedresult: --shadowop-- | -dict-"},
  });
  // The fourth case leaves sub shadowed, and this takes the shadow off.
  run("<< /sub null >> shadowop");
}

// An operator made since the save holds up a restore while it lies on the stack, as a new string
// would.
TEST_F(SystemOperatorsTest, DefinedOperators) {
  check({
      {"<< /myop {1} >> defineop myop /myop load type", "1 operatortype"},
      {"/myop load 10 string cvs {myop} bind", "(myop) {--myop--}"},
      {"<< /plus /add load >> defineop 1 2 plus", "3"},
      {"<< /myop null >> defineop myop", "undefined: myop"},
      {"<< /add {} >> defineop", "invalidaccess: --defineop-- | -dict-"},
      {"save << /newer {1} >> defineop /newer load exch restore",
       "invalidrestore: --restore-- | --newer-- -save-"},
  });
}

// abcop interpolates between x y pairs and clamps outside them. The order of the x values is
// checked only as far as the search goes: 0.5 stops before the descending pair and gives 5.0,
// while 2.0 meets it and fails. interpop spreads its values evenly over 0 to 1, so 0.25 of three
// values lies halfway between the first two.
TEST_F(SystemOperatorsTest, Tables) {
  check({
      {"0.5 [0 0 1 10] abcop 2.0 [0 0 1 10] abcop -1.0 [0 0 1 10] abcop", "5.0 10.0 0.0"},
      {"2.0 [0 0 1 10 0.5 3] abcop", "rangecheck: --abcop-- | 2.0 [0 0 1 10 0.5 3]"},
      {"0.5 [0 0 1 10 0.5 3] abcop", "5.0"},
      {"0.5 [0 0 0.5 4 0.5 6 1 8] abcop 0.75 [0 0 0.5 4 0.5 6 1 8] abcop", "4.0 7.0"},
      {"0.0 [0 1 0 2 1 3] abcop", "2.0"},
      {"1 [0 0 1 1] abcop", "typecheck: --abcop-- | 1 [0 0 1 1]"},
      {"0.5 [0 10] interpop 1.5 [0 10] interpop 0.25 [0 10 30] interpop", "5.0 10.0 5.0"},
      {"1 [0 10] interpop", "typecheck: --interpop-- | 1 [0 10]"},
      {"0.5 [1] interpop", "rangecheck: --interpop-- | 0.5 [1]"},
  });
}

}  // namespace
}  // namespace rip
