// The execution loop, control operators and loops.
#include "core/interp/run.h"

#include <functional>
#include <random>

#include "core/interp/errors.h"
#include "core/interp/operators.h"
#include "core/interp/parameters/system_params.h"
#include "tests/interp/fixture.h"

namespace rip {
namespace {

class RunTest : public InterpreterTest {
 protected:
  // A program and the whole report expected from `run`.
  struct Case {
    const char* program;
    const char* left;
  };
  void check(std::initializer_list<Case> cases) {
    for (const Case& test : cases) EXPECT_EQ(run(test.program), test.left) << test.program;
  }
};

TEST_F(RunTest, Execution) {
  // Names are looked up when they are reached, so `v` finds the value defined just before it in
  // the same procedure. An executable null leaves nothing behind.
  check({
      {"{1 {2} 3} exec", "1 {2} 3"},
      {"(1 2 add) cvx exec", "3"},
      {"/f {dup 0 gt {1 sub f} if} def 100000 f", "0"},  // the last call takes no room
      {"/s (1 2) cvx def {s s} exec", "1 2 1 2"},
      {"{/v 5 def v} exec 3 cvx exec null cvx exec", "5 3"},
      {"1 0 div", "undefinedresult: --div-- | 1 0"},
      {"nonsense", "undefined: nonsense"},
      {"{} noaccess exec", "invalidaccess: --exec-- | {}"},
      {"{1 add} bind noaccess superexec", "invalidaccess: --superexec-- | {1 --add--}"},
  });
}

TEST_F(RunTest, Choices) {
  check({
      {"true {1} if false {2} if true {3} {4} ifelse false {5} {6} ifelse", "1 3 6"},
      {"true [1] if", "[1]"},  // a literal procedure is data
      {"1 {2} if", "typecheck: --if-- | 1 {2}"},
      {"{1} if", "stackunderflow: --if-- | {1}"},
  });
}

// A procedure takes shortcuts, and the text of a string takes none. Programs of chance, most of
// them faulty sooner or later, must end alike both ways.
TEST_F(RunTest, ShortcutsChangeNothing) {
  // The extreme integers provoke overflow. `row` is a local array, `far` a global one that can't
  // take a local string, and `fixed` is read-only, so element access also fails in different ways.
  const std::vector<std::string> words = {"0",          "1",
                                          "2",          "-1",
                                          "3",          "1",
                                          "2147483647", "-2147483648",
                                          "1.5",        "1 cvx",
                                          "true",       "false",
                                          "pop",        "exch",
                                          "dup",        "index",
                                          "get",        "put",
                                          "add",        "sub",
                                          "eq",         "ne",
                                          "lt",         "le",
                                          "gt",         "ge",
                                          "row",        "row 1",
                                          "row 2 get",  "row exch 7 put",
                                          "far 0",      "far 0 (a) put",
                                          "fixed 0",    "(ab) 1",
                                          "twice",      "nonsense",
                                          "exit",       "count"};
  // The fixed seed gives the same programs in every run, so a failure can be repeated.
  std::mt19937 chance(1);
  // A sequence as a procedure has it, and with strings for the procedures in it.
  using Pair = std::pair<std::string, std::string>;
  // A std::function, because the lambda has to call itself for nested procedures.
  std::function<Pair(int)> sequence = [&](int depth) {
    Pair both;
    auto add = [&](const std::string& text) {
      both.first += text + " ", both.second += text + " ";
    };
    auto add_procedure = [&] {
      // Generated once and used for both texts. A second call would draw other numbers and produce
      // a different program.
      const Pair inner = sequence(depth + 1);
      both.first += "{" + inner.first + "} ";
      both.second += "{(" + inner.second + ") cvx exec} ";
    };
    const char* const kTests[] = {"true", "false", "dup 1 gt"};
    const char* const kRanges[] = {"0 1 2", "5 -2 0", "2147483645 2 2147483647", "1 1 0"};
    for (int n = chance() % 5; n > 0; --n) {
      // From depth 2 on only words are drawn, so the nesting ends. Above that, 0 is a `for`, 1 an
      // `if`, 2 an `ifelse`, and 3 to 7 are words.
      const int kind = depth < 2 ? chance() % 8 : 7;
      if (kind > 2) {
        add(words[chance() % words.size()]);
        continue;
      }
      // The range up to 2147483647 in steps of 2 ends where another step would overflow, and `1 1
      // 0` has no pass at all.
      add(kind == 0 ? kRanges[chance() % 4] : kTests[chance() % 3]);
      add_procedure();
      if (kind == 2) add_procedure();
      add(kind == 0 ? "for" : kind == 1 ? "if" : "ifelse");
    }
    return both;
  };
  run("true setglobal /far 2 array def false setglobal /fixed [1 2] readonly def "
      "/twice {dup add} def /row [4 5 6] def");
  for (int i = 0; i < 6000; ++i) {
    // The stack is empty, or low, or about to need more memory.
    const std::string start = i % 50 == 0 ? "508 {1} repeat " : i % 4 ? "3 1 2 0 " : "";
    // Runs one version between `save` and `restore`, so that both start from the same state. The
    // result includes the contents of both arrays, since a wrong `put` need not show on the stack.
    auto outcome = [&](const std::string& program) {
      run("/level save def");
      std::string left = run(start + program);
      left += " | " + run("row far aload pop");
      // `restore` doesn't reset global memory, so `far` is cleared by hand.
      run("far 0 null put far 1 null put level restore");
      return left + " | " + run("row");
    };
    const Pair both = sequence(0);
    // Two programs in three are bound, so operators are met both directly and through their names.
    const std::string quick = "{" + both.first + (i % 3 ? "} bind exec" : "} exec");
    ASSERT_EQ(outcome(quick), outcome("(" + both.second + ") cvx exec")) << quick;
  }
}

TEST_F(RunTest, Loops) {
  // A loop that ends at 2147483647 must stop without computing the next value, which would
  // overflow. Integer start and step keep the counter an integer even if the limit is real. The
  // dictionary made for 2 entries grows to 100, whose keys add up to 4950. An `exit` passes
  // through `exec` but not through `stopped`.
  check({
      {"1 2 6 {} for", "1 3 5"},
      {"3 -1 1 {} for 1 1 0 {} for", "3 2 1"},
      {"0 .5 1 {} for 1 1 2.5 {} for", "0.0 0.5 1.0 1 2"},
      {"1 1 2 [9] for 1. 1 2 [9] for", "1 [9] 2 [9] 1.0 [9] 2.0 [9]"},
      {"2147483646 1 2147483647 {} for", "2147483646 2147483647"},
      {"2147483646 1 3e9 {} for", "2147483646 2147483647"},
      {"-2147483647 -1 -2147483648 {} for", "-2147483647 -2147483648"},
      {"3 {1} repeat 0 {2} repeat 5 {} repeat", "1 1 1"},
      {"-1 {} repeat", "rangecheck: --repeat-- | -1 {}"},
      {"0 {1 add dup 5 eq {exit} if} loop", "5"},
      {"[1 2] {} forall (ab) {} forall [] {9} forall", "1 2 97 98"},
      {"0 << /a 1 /b 2 >> {exch pop add} forall", "3"},
      {"0 2 dict dup 0 1 99 {dup put dup} for pop {pop add} forall", "4950"},
      {"1 1 3 {dup 2 eq {undefinedname} if} for", "undefined: undefinedname | 1 2"},
      {"1 1 3 {{exit} exec} for", "1"},
      {"{exit} stopped", "--exit-- true"},
  });
}

TEST_F(RunTest, Stopping) {
  // `superstop` passes an ordinary `stopped` and is caught by `superstopped` alone. After a
  // `superstopped`, interrupts are found disabled although they were enabled before.
  check({
      {"{1 stop 2} stopped", "1 true"},
      {"{1} stopped 5 stopped", "1 false 5 false"},
      {"{{stop} stopped} stopped", "true false"},
      {"{1 1 5 {dup 3 eq {stop} if} for} stopped", "1 2 3 true"},
      {"{{superstop} stopped} superstopped", "true"},
      {"enableinterrupt {1} superstopped interruptenabled", "1 false false"},
      {"/deep {deep 1} def {deep} stopped", "true"},  // no handler could run
  });
}

TEST_F(RunTest, ExecutionStack) {
  // Each pass finds exactly one operator on the execution stack, so the running loop occupies one
  // such entry and doesn't pile up more.
  check({
      {"{countexecstack 0} exec pop countexecstack sub 0 gt", "true"},
      {"1 1 1 {pop 20 array execstack {type /operatortype eq {(loop)} if} forall} for",
       "(loop) (loop) (loop)"},
      {"0 array execstack", "rangecheck: --execstack-- | []"},
  });
}

TEST_F(RunTest, OperatorsByNumber) {
  check({
      {"2 3 1 m_op exec", "5"},
      {"-1 m_op", "rangecheck: --m_op-- | -1"},
      {"100000 m_op", "rangecheck: --m_op-- | 100000"},
      {"170 m_op", "rangecheck: --m_op-- | 170"},  // a name without an operator
      {"570 m_op", "rangecheck: --m_op-- | 570"},  // what goes on with a loop
  });
}

TEST_F(RunTest, Templates) {
  // A star stands for any number of characters, also none, and a question mark for exactly one.
  // The four backslashes shrink to two in C++ and to one in PostScript, which makes the star
  // literal.
  check({
      {"(abc) (abc) matchtemplate (abc) (ab) matchtemplate (ab) (abc) matchtemplate",
       "true false false"},
      {"/abxc (a*c) matchtemplate (x) (?) matchtemplate () (*) matchtemplate () (**) matchtemplate",
       "true true true false"},
      {"(a*b) (a\\\\*b) matchtemplate (axb) (a\\\\*b) matchtemplate (ab) (a*x*) matchtemplate",
       "true false false"},
      {"(abcabd) (*ab?*d) matchtemplate (one two) (one*two*) matchtemplate 5 (*) matchtemplate",
       "true true true"},
  });
}

// A program that ignores the error at MaxInterpreterLevel is stopped a little later.
TEST_F(RunTest, NestedRunsHaveABottom) {
  // The handler just drops the offending command, so the program carries on after the limitcheck.
  run("errordict /limitcheck {pop} put");
  int depth = 0;
  static int* deepest = &depth;
  // Stands in for an operator and so captures nothing, which is why it counts through the static
  // pointer. Each call runs the same operator again, one interpreter level deeper.
  auto nest = [] {
    ++*deepest;
    return execute_object(ps_operator(sys::blink), true);
  };
  // The table is shared, so the real function is kept and put back as soon as the run is over.
  auto blink = operator_table[sys::blink].function;
  operator_table[sys::blink].function = nest;
  EXPECT_EQ(run("{blink} stopped"), "true");
  operator_table[sys::blink].function = blink;
  // The depth must pass the level of the ignored error, yet remain under a second bound of about
  // twice that level.
  EXPECT_GT(depth, system_params.MaxInterpreterLevel);
  EXPECT_LT(depth, 2 * system_params.MaxInterpreterLevel + 5);
}

}  // namespace
}  // namespace rip
