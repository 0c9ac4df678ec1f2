// Compiled and built-in procedures against the interpreter.
#include <cmath>

#include "core/colour/cie/standard_procedures.h"
#include "core/colour/functions/numeric_program.h"
#include "core/interp/equality.h"
#include "core/interp/number.h"
#include "tests/colour/managed.h"

namespace rip {
namespace {

class Procedures : public ManagedTest {
 protected:
  // The text must leave its result on top of the stack. Whatever lies below goes too, since a
  // procedure that failed can leave its operands there and the next call counts on an empty stack.
  ps_object object(const std::string& text) {
    run_and_keep(text);
    ps_object result = operand(0);
    pop_operands(operand_count());
    return result;
  }
  // NaN where it fails.
  double interpreted(const std::string& procedure, float x) {
    // The number goes first, so that the procedure finds it as its operand. A stop leaves null on
    // top, which is no number and becomes NaN.
    EXPECT_TRUE(push_real(x));
    ps_object result = object("{ " + procedure + " exec } stopped { null } if");
    return result.is_number() ? number_value(result) : NAN;
  }
};

TEST_F(Procedures, compiledOnesGiveWhatTheInterpreterGives) {
  run("/table [0 10 40 90] def");
  const char* procedures[] = {
      "{ dup 0 lt { pop 0 } if dup 1 gt { pop 1 } if 2.2 exp }",
      "{ dup 0.5 ge { 1 exch sub } { dup 0 le { neg sqrt } { ln } ifelse } ifelse }",
      "{ 3 mul dup floor cvi //table exch get exch ceiling add }",
      "{ 3 mul round cvi <0080ff> exch get 255 div }",
      "{ 1 2 3 4 -1 roll 3 copy 5 2 roll 2 index 7 { sub } repeat }",
      "{ 3 { dup mul 0.1 add } repeat abs log }",
      "{ { 0 0.2 0.3 1 } interpop }",
      "{ [0 0.1 0.25 0.2 0.25 0.6 1 1] abcop }",
      "{ 100 mul truncate cvi dup 7 mod exch 7 idiv add cvr }",
      "{ dup 360 mul sin exch 200 mul cos atan }",
      "{ dup 0 gt 1 index 1 lt and 1 index 1.25 eq or not true xor { 1 } { 2 } ifelse add }",
      "{ 1 exch div }",
      "{ 0.5 exp }",
      "{ [[1 2] [3 4]] 1 get dup length 1 sub get { mul } exec }",
  };
  float xs[numeric_program::kLanes], together[numeric_program::kLanes];
  const int count = 17;
  // From -0.5 to 1.5 in eighths, which a float holds exactly. So 0 (i = 4) and 1 (i = 12), where
  // several of the procedures switch branches or fail, are hit precisely.
  for (int i = 0; i < count; ++i) xs[i] = float(i - 4) / 8;
  for (const char* text : procedures) {
    numeric_program program;
    ASSERT_TRUE(program.compile(object(text), {}, 1, 1)) << text;
    // One bit for each lane that failed: { 1 exch div } fails at 0, the fifth input, which is bit
    // 4. A run of a single lane has just bit 0, hence the shift below.
    uint32_t failed = program.run(xs, 1, together, 1, count);
    for (int i = 0; i < count; ++i) {
      double wanted = interpreted(text, xs[i]);
      float alone = 0;
      EXPECT_EQ(program.run(xs + i, 1, &alone, 1, 1), failed >> i & 1);
      ASSERT_EQ(failed >> i & 1, std::isnan(wanted)) << text << xs[i];
      if (std::isnan(wanted)) continue;
      EXPECT_NEAR(together[i], wanted, 1e-5) << text << xs[i];
      // Exactly equal, as a result must not depend on how many lanes run together.
      EXPECT_EQ(together[i], alone);
    }
  }
}

TEST_F(Procedures, othersAreLeftToTheInterpreter) {
  // With add redefined, { 1 add } means a subtraction, so a name can't simply be taken for the
  // operator.
  run("/factor 2 def /add { sub } def");
  for (const char* text :
       {"{ factor mul }", "{ 1 add }", "{ pop }", "{ pop pop 1 }", "{ pop true }",
        "{ 1 0 div mul }", "{ dup 0 gt { 1 } if }", "{ [1 2] exch get }",
        "{ dup cvi { 2 mul } repeat }", "{ 2000000000 {} repeat }", "{ { dup exec } dup exec }",
        "{ [1 2] 2 get }", "{ rand }"}) {
    // Refused are a stack that doesn't end as one number, a depth or repeat count that depends on
    // the input, endless or very long loops, and what fails for any input, such as 1 0 div.
    EXPECT_FALSE(numeric_program().compile(object(text), {}, 1, 1)) << text;
  }
}

TEST_F(Procedures, builtInFunctionsAreTheirProcedures) {
  for (int number = 0; number < 16; ++number) {
    std::string text = "$printerdict /switchcieprocs get " + std::to_string(number) + " get";
    EXPECT_EQ(cie_builtin_procedure(object(text)), number);
    for (float x : {0.0f, 0.1f, 0.7f, 5.0f}) {
      if (!cie_builtin_function(number)) continue;
      EXPECT_NEAR(cie_builtin_function(number)(x), interpreted(text, x), 2e-5) << number;
    }
  }
  // Constants are compared with a small tolerance: 16.000001 still passes for 16, 16.001 doesn't.
  EXPECT_EQ(cie_builtin_procedure(object("{ 16.000001 add 116.0 div }")), 4);
  EXPECT_EQ(cie_builtin_procedure(object("{ 16.001 add 116 div }")), kNoStandardProcedure);
}

TEST_F(Procedures, objectsAreComparedDeeply) {
  // Separate dictionaries differ even when both are empty, and a gstate isn't even equal to
  // itself. The last case is an array that holds itself twice: the comparison has to end there,
  // with no as its answer.
  const std::pair<const char*, bool> cases[] = {
      {"[1 (ab) [2 /c]] [1 (ab) [2 /c]]", true},
      {"[1 (ab)] [1 (ac)]", false},
      {"1 1.0", false},
      {"userdict dup", true},
      {"1 dict 1 dict", false},
      {"gstate dup", false},
      {"2 array dup dup 0 exch put dup dup 1 exch put dup", false},
  };
  for (auto [text, equal] : cases) {
    ps_object pair = object("1 dict begin /both [ " + std::string(text) + " ] def currentdict end");
    const ps_object& both = *dict_lookup(pair, ps_name(cache_name("both")));
    EXPECT_EQ(compare_objects_deep(both.array[0], both.array[1]), equal) << text;
  }
}

}  // namespace
}  // namespace rip
