// Function objects: what they give, where they break, and which ones are refused.
#include "core/colour/functions/function.h"

#include <cmath>

#include "core/interp/errors.h"
#include "tests/devices/fixture.h"

namespace rip {
namespace {

// The tests write functions as PostScript programs. read() turns what a program leaves on the
// stack into a function object, and values() evaluates that object at one point.
class FunctionTest : public DevicesTest {
 protected:
  // Null after an error, whose name is then in `error`.
  function_ptr read(const std::string& program) {
    error = run_and_keep(program);
    // A program that leaves nothing has no function to read. "refused" then keeps its value from
    // the call before, so it says something just where an operand was left.
    if (!operand_count()) return nullptr;
    // Clears what the program itself may have left, so that "refused" holds the verdict of
    // function_read() alone.
    pending_error = PsError::none;
    function_ptr function = function_read(operand(0));
    refused = pending_error;
    // The stack is emptied for the next call, which takes its operand from the top again.
    pop_operands(operand_count());
    return function;
  }

  std::vector<double> values(const std::string& program, std::vector<double> in,
                             Side side = Side::upper) {
    function_ptr function = read(program);
    EXPECT_TRUE(function) << program << " " << error;
    if (!function) return {};
    std::vector<double> out(size_t(function->outputs));
    bool done = function->evaluate(in.data(), out.data(), side);
    EXPECT_TRUE(done) << program;
    // Rounding to six decimals allows exact comparison with the numbers written in the tests.
    for (double& value : out) value = std::round(value * 1e6) / 1e6;
    return out;
  }

  std::string error;
  PsError refused;
};

using Values = std::vector<double>;

TEST_F(FunctionTest, exponential) {
  // Each output is C0 + x^N * (C1 - C0), so 0.5 gives half of each C1. The next case leaves C0 and
  // C1 at their defaults 0 and 1, and 2^-1 is 0.5. In the last, 0.25 * 4 is 1, which /Range cuts
  // to 0.3.
  EXPECT_EQ(values("<< /FunctionType 2 /Domain [0 1] /N 1 /C0 [0 0 0] /C1 [1 0.5 1] >>", {0.5}),
            (Values{0.5, 0.25, 0.5}));
  EXPECT_EQ(values("<< /FunctionType 2 /Domain [1 2] /N -1 >>", {2}), (Values{0.5}));
  EXPECT_EQ(values("<< /FunctionType 2 /Domain [0 1] /Range [0 0.3] /N 2 /C1 4 >>", {0.5}),
            (Values{0.3}));
}

TEST_F(FunctionTest, sampled) {
  const std::string unit = "<< /FunctionType 0 /Domain [0 1] /Range [0 1] ";
  EXPECT_EQ(values(unit + "/Size [2] /BitsPerSample 8 /DataSource <00ff> >>", {0.25}),
            (Values{0.25}));
  // With one sample there is nothing to interpolate: 0x33 is 51 of 255, or 0.2, for any input.
  EXPECT_EQ(values(unit + "/Size 1 /BitsPerSample 8 /DataSource <33> >>", {0.7}), (Values{0.2}));
  // Three samples of 12 bits lie in five bytes, the last half of which is not looked at.
  EXPECT_EQ(
      values(unit + "/Size [3] /BitsPerSample 12 /Order 3 /DataSource <000fff000f> >>", {0.5}),
      (Values{1}));
  // /Encode runs backwards, so input 0 meets the last sample, ff, and /Decode maps that to 0.5.
  EXPECT_EQ(values(unit + "/Size [2] /BitsPerSample 8 /Encode [1 0] /Decode [0 0.5] /DataSource "
                          "<00ff> >>",
                   {0}),
            (Values{0.5}));
  // The first input runs fastest, outputs lie side by side.
  const std::string grid =
      "<< /FunctionType 0 /Domain [0 1 0 1] /Range [0 255 0 255] /Size [2 2] /BitsPerSample 8 "
      "/DataSource <00 01 0a 01 14 03 28 03> >>";
  EXPECT_EQ(values(grid, {1, 0}), (Values{10, 1}));
  EXPECT_EQ(values(grid, {0, 1}), (Values{20, 3}));
  // The middle of the grid is the mean of its four corners: 0, 10, 20 and 40 give 17.5, and 1, 1,
  // 3 and 3 give 2.
  EXPECT_EQ(values(grid, {0.5, 0.5}), (Values{17.5, 2}));
  const std::string cube =
      "<< /FunctionType 0 /Domain [0 1 0 1 0 1] /Range [0 255] /Size [2 2 2] /BitsPerSample 8 "
      "/DataSource <00 08 10 18 20 28 30 38> >>";
  EXPECT_EQ(values(cube, {0.5, 0.5, 0.5}), (Values{28}));
  // The first input picks 8 over 0, and a quarter of the way along the third adds 0.25 * 32,
  // together 16.
  EXPECT_EQ(values(cube, {1, 0, 0.25}), (Values{16}));
  EXPECT_EQ(values(unit + "/Size [2] /BitsPerSample 8 /DataSource (ff00) /ASCIIHexDecode filter "
                          "/ReusableStreamDecode filter >>",
                   {0.25}),
            (Values{0.75}));
}

// The second half is encoded backwards and scaled by 10, so the function climbs from 0 to 1, jumps
// to 10 at the bound, and falls to 0. At 0.75 the second function is halfway and gives 5.
const char* const kStitched =
    "<< /FunctionType 3 /Domain [0 1] /Bounds [0.5] /Encode [0 1 1 0] /Functions "
    "[<< /FunctionType 2 /Domain [0 1] /N 1 >> << /FunctionType 2 /Domain [0 1] /N 1 /C1 10 >>] >>";

TEST_F(FunctionTest, stitching) {
  EXPECT_EQ(values(kStitched, {0.25}), (Values{0.5}));
  EXPECT_EQ(values(kStitched, {0.75}), (Values{5}));
  // A bound belongs to both neighbours, and the side decides which one answers: the end of the
  // first function or the start of the second.
  EXPECT_EQ(values(kStitched, {0.5}, Side::lower), (Values{1}));
  EXPECT_EQ(values(kStitched, {0.5}, Side::upper), (Values{10}));
  // 31 levels below the outermost are as deep as it goes.
  auto nested = [](const char* levels) {
    // Every round puts the function on the stack into the /Functions array of a new stitching
    // function, so the number of rounds is the depth.
    return "<< /FunctionType 2 /Domain [0 1] /N 1 >> " + std::string(levels) +
           " { 1 array astore << exch /Functions exch /FunctionType 3 /Domain [0 1] /Bounds [] "
           "/Encode [0 1] >> } repeat";
  };
  EXPECT_TRUE(read(nested("31")));
  EXPECT_FALSE(read(nested("32")));
  EXPECT_EQ(refused, PsError::undefinedresult);
}

TEST_F(FunctionTest, calculator) {
  const std::string function =
      "<< /FunctionType 4 /Domain [0 1 0 1] /Range [0 1 0 1] /Length 20 /DataSource "
      "({ exch 2 mul } 1 0 div) /ReusableStreamDecode filter >>";
  // What stands behind the procedure is not run.
  EXPECT_EQ(values(function, {0.25, 2}), (Values{1, 0.5}));
  function_ptr wrong = read(
      "<< /FunctionType 4 /Domain [0 1] /Range [0 1] /Length 20 /DataSource ({ dup }) "
      "/ReusableStreamDecode filter >>");
  ASSERT_TRUE(wrong);
  double value = 0;
  // The procedure leaves two results where /Range allows one. Reading does not notice this; the
  // error comes with the first evaluation.
  EXPECT_FALSE(wrong->evaluate(&value, &value, Side::upper));
  EXPECT_EQ(pending_error, PsError::rangecheck);
}

// Five samples bend at 0.25, 0.5 and 0.75, and the break found between 0 and 1 is the middle one.
// A break at the very end of the interval does not count: from 0.25 to 0.5 there is none, and the
// same goes for the stitched function from its bound to 1.
TEST_F(FunctionTest, breaks) {
  const std::string samples = "<< /FunctionType 0 /Domain [0 1] /Range [0 1] /BitsPerSample 8 ";
  const std::string five = samples + "/Size [5] /DataSource <0001020304> >>";
  struct {
    std::string function;
    Interval where;
    FunctionBreak::Kind kind;
    double position;
  } const cases[] = {
      {five, {0, 1}, FunctionBreak::kink, 0.5},
      {five, {0, 0.5}, FunctionBreak::kink, 0.25},
      {five, {0.5, 1}, FunctionBreak::kink, 0.75},
      {five, {0.25, 0.5}, FunctionBreak::none, 0},
      {samples + "/Size [3] /Encode [0 4] /DataSource <000102> >>",
       {0.3, 1},
       FunctionBreak::jump,
       0.5},
      {kStitched, {0, 1}, FunctionBreak::jump, 0.5},
      {kStitched, {0.5, 1}, FunctionBreak::none, 0},
      {kStitched, {0.6, 2}, FunctionBreak::jump, 1},
      {"<< /FunctionType 2 /Domain [0 1] /N 1 >>", {0.1, 0.9}, FunctionBreak::none, 0},
  };
  for (const auto& one : cases) {
    function_ptr function = read(one.function);
    ASSERT_TRUE(function);
    FunctionBreak found;
    // Finding no break is a success too, with the kind "none" and position 0; the return value
    // does not tell the two apart.
    EXPECT_TRUE(function->find_break(0, one.where, found));
    EXPECT_EQ(found.kind, one.kind) << one.function;
    EXPECT_EQ(found.position, one.position) << one.function;
  }
}

TEST_F(FunctionTest, whatIsRefused) {
  const std::string unit = " /Domain [0 1] ", ranged = unit + "/Range [0 1] /BitsPerSample 8 ";
  // Some entries fail just in combination: /N -1 would divide by zero at input 0, and /N 0.5 would
  // take the root of a negative input. In the stitching case the bound 2 lies outside the domain,
  // and this is reported although the functions are no dictionaries either.
  const std::pair<std::string, PsError> cases[] = {
      {"1", PsError::typecheck},
      {"<< /FunctionType 7" + unit + ">>", PsError::rangecheck},
      {"<< /FunctionType 2 /Domain [] /N 1 >>", PsError::rangecheck},
      {"<< /FunctionType 2 /Domain [1 0] /N 1 >>", PsError::rangecheck},
      {"<< /FunctionType 2" + unit + ">>", PsError::undefined},
      {"<< /FunctionType 2 /N -1" + unit + ">>", PsError::rangecheck},
      {"<< /FunctionType 2 /N 0.5 /Domain [-1 1] >>", PsError::rangecheck},
      {"<< /FunctionType 2 /N 1 /C0 [0 0] /C1 [1]" + unit + ">>", PsError::rangecheck},
      {"<< /FunctionType 0 /Size [3] /DataSource (ab)" + ranged + ">>", PsError::rangecheck},
      {"<< /FunctionType 0 /Size [0] /DataSource ()" + ranged + ">>", PsError::rangecheck},
      {"<< /FunctionType 0 /Size [2000000000] /DataSource ()" + ranged + ">>", PsError::limitcheck},
      {"<< /FunctionType 0 /Size [2] " + ranged + ">>", PsError::undefined},
      {"<< /FunctionType 3 /Bounds [2] /Encode [0 1 0 1] /Functions [1 1]" + unit + ">>",
       PsError::rangecheck},
      {"<< /FunctionType 4 /Range [0 1]" + unit + ">>", PsError::undefined},
  };
  for (const auto& [program, wanted] : cases) {
    EXPECT_FALSE(read(program)) << program;
    EXPECT_EQ(refused, wanted) << program;
  }
}

TEST_F(FunctionTest, proceduresOfArithmeticAlone) {
  // The depth is the number of levels of inner procedures allowed, so the one inside "if" passes
  // at 1 and fails at 0. The result is taken before the operand is popped, as the procedure is
  // read from the stack.
  auto check = [this](const char* program, int depth) {
    run_and_keep(program);
    bool passes = calculator_procedure_check(operand(0), depth);
    pop_operands(operand_count());
    return passes;
  };
  EXPECT_TRUE(check("{ 1 add true { pop } if }", 1));
  EXPECT_FALSE(check("{ true { pop } if }", 0));
  // A string, a literal name and an operator that is not arithmetic are refused, however much
  // depth is allowed.
  EXPECT_FALSE(check("{ (a) }", 3) || check("{ /add }", 3) || check("{ showpage }", 3));
}

}  // namespace
}  // namespace rip
