/*
 * Checks when procedure_match takes a job's procedure for a known one. Each case puts both
 * procedures and a dictionary of definitions on the operand stack, and the result becomes "yes",
 * "no" or the string that was captured. Names may differ if they correspond consistently, and
 * numbers may differ slightly.
 */
#include "core/interp/operators/procedure_match.h"

#include "core/interp/dict.h"
#include "tests/interp/fixture.h"

namespace rip {
namespace {

class ProcedureMatchTest : public InterpreterTest {
 protected:
  // The job's procedure against the known one, whose own names are defined in the dictionary.
  std::string match(const std::string& job, const std::string& known,
                    const std::string& definitions = "") {
    // Leaves the job's procedure, the known one and the dictionary, in that order from the bottom.
    // The definitions go into a copy, so systemdict stays unchanged.
    run_and_keep(job + known + " systemdict 20 dict copy begin " + definitions +
                 " currentdict end");
    ps_object captured;
    bool same = procedure_match(operand(2), operand(1), operand(0), captured);
    // A match that captured no string leaves `captured` null.
    std::string answer = same ? captured.is(PsType::null) ? "yes" : written(captured) : "no";
    pop_operands(operand_count());
    return answer;
  }
};

TEST_F(ProcedureMatchTest, structureDecides) {
  const struct {
    const char* job;
    const char* known;
    const char* answer;
  } cases[] = {
      {"{ abs exch abs 2 copy add 1 gt }", "{ abs exch abs 2 copy add 1 gt }", "yes"},
      {"{ abs exch abs 2 copy add 1.000001 gt }", "{ abs exch abs 2 copy add 1 gt }", "yes"},
      {"{ abs 1.1 gt }", "{ abs 1 gt }", "no"},
      {"{ abs { neg } if }", "{ abs { neg } if }", "yes"},
      {"{ abs { neg } if }", "{ abs { abs } if }", "no"},
      {"{ x y add }", "{ a b add }", "yes"},
      {"{ x x add }", "{ a b add }", "no"},
      {"{ x y add x }", "{ a b add a }", "yes"},
      {"{ x y add y }", "{ a b add a }", "no"},
      {"{ w x y z }", "{ a b c d }", "no"},
      {"{ (SomeName) cvn }", "{ () cvn }", "(SomeName)"},
      {"{ (abc) (de) }", "{ () () }", "no"},
      {"{ 1 add }", "{ one add }", "no"},
  };
  for (const auto& test : cases) {
    EXPECT_EQ(match(test.job, test.known), test.answer) << test.job << test.known;
  }
  // The names differ, but each leads to the same operator, one through the job's definitions and
  // one through the dictionary's.
  EXPECT_EQ(run("/plus /add load def"), "");
  EXPECT_EQ(match("{ 1 2 plus }", "{ 1 2 sum }", "/sum /add load def"), "yes");
  // This procedure contains its own name, so replacing names by their definitions must not go on
  // for ever.
  EXPECT_EQ(run("/loop { loop } def"), "");
  EXPECT_EQ(match("{ loop }", "{ { { 1 } } }"), "no");
}

}  // namespace
}  // namespace rip
