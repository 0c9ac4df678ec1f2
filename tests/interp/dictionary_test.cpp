// Dictionaries: growing, removing, order, access, and the definitions that names remember.
#include "core/interp/dict.h"
#include "tests/interp/fixture.h"

namespace rip {
namespace {

// Everything holds with and without names that remember where they are defined.
class DictionaryTest : public InterpreterTest, public testing::WithParamInterface<bool> {
 protected:
  // The base class has started the interpreter by now, so the setting covers the test's programs.
  // It is global, hence the reset in the destructor.
  DictionaryTest() { definition_cache_enabled = GetParam(); }
  ~DictionaryTest() override { definition_cache_enabled = true; }

  struct Case {
    const char* program;
    const char* left;
  };
  // The cases share one interpreter, so a definition in userdict is still there for the next case.
  void check(std::initializer_list<Case> cases) {
    for (const Case& test : cases) EXPECT_EQ(run(test.program), test.left) << test.program;
  }
};
INSTANTIATE_TEST_SUITE_P(DefinitionCache, DictionaryTest, testing::Bool());

TEST_P(DictionaryTest, Growing) {
  // A full dictionary gains 32 places in these cases: 4 becomes 36, and 32 becomes 64 at the 33rd
  // key and 96 at the 65th. The last case fixes the order of forall, newest key first.
  check({
      {"4 dict 0 1 4 {1 index exch dup put} for dup maxlength exch length", "36 5"},
      {"32 dict 0 1 64 {1 index exch dup put} for dup maxlength exch length", "96 65"},
      {"0 dict dup /a 1 put dup /a get exch maxlength", "1 32"},
      {"1 dict 0 1 9999 {1 index exch dup put} for 0 exch {pop add} forall", "49995000"},
      {"1 dict 0 1 9999 {1 index exch 2 copy 0 put undef} for length", "0"},
      {"1 dict 0 1 299999 {1 index exch dup put} for dup length exch 299999 get", "300000 299999"},
      {"5 dict 0 1 4 {1 index exch dup put} for [exch {pop} forall]", "[4 3 2 1 0]"},
  });
}

TEST_P(DictionaryTest, Keys) {
  // A string finds the entry of the name with the same text, but 1 and 1.0 are different keys, and
  // an array is found only by itself, not by an equal one. In << >> the first of two equal keys
  // wins. Removing an absent key does nothing.
  check({
      {"3 dict dup (abc) 1 put dup /abc known exch /abc get", "true 1"},
      {"3 dict dup 1 (int) put dup 1.0 known exch 1 get", "false (int)"},
      {"/k [1] def 3 dict dup k 7 put dup k get exch [1] known", "7 false"},
      {"3 dict null 1 put", "typecheck: --put-- | -dict- null 1"},
      {"<< /a 1 /a 2 >> /a get", "1"},
      {"<< /a >>", "rangecheck: -->>-- | -mark- /a"},
      {"1 >>", "unmatchedmark: -->>-- | 1"},
      {"3 dict dup 200 string undef length", "0"},
  });
}

TEST_P(DictionaryTest, Access) {
  // A failed operator leaves its operands in place. Under stopped, the failed command lies above
  // them, below true.
  check({
      {"3 dict readonly /a 1 put", "invalidaccess: --put-- | -dict- /a 1"},
      {"/r 3 dict def r /a 1 put r readonly begin {/a 2 def} stopped end a",
       "undefined: a | /a 2 --def-- true"},
      {"3 dict noaccess begin", "invalidaccess: --begin-- | -dict-"},
      {"save pop true setglobal 3 dict false setglobal /a (local) put",
       "invalidaccess: --put-- | -dict- /a (local)"},
  });
}

TEST_P(DictionaryTest, TheDictionaryStack) {
  // Three dictionaries can't be popped, so two more make five. The later cases change definitions
  // by put, undef, begin and end between lookups; a remembered place that isn't updated would give
  // an old value. In the last, userdict is on the stack twice.
  check({
      {"/x 1 def 5 dict begin /x 2 def x end x", "2 1"},
      {"/x 1 def 5 dict begin /x 2 store x end x", "2 2"},
      {"5 dict begin /newone 3 store newone end {newone} stopped", "3 newone true"},
      {"/y 1 def /y where {/y get} if /nowhere where", "1 false"},
      {"end", "dictstackunderflow: --end--"},
      {"5 dict begin 5 dict begin countdictstack cleardictstack countdictstack", "5 3"},
      {"10 array dictstack length currentdict userdict eq", "3 true"},
      {"/missing load", "undefined: --load-- | /missing"},
      // A name that was defined once, then twice, then once again.
      {"/z 1 def 3 dict begin /z 2 def z currentdict /z undef z end z", "2 1 1"},
      {"/w 1 def userdict /w undef {w} stopped", "w true"},
      {"/v 1 def userdict begin userdict /v 5 put v end v", "5 5"},
  });
}

}  // namespace
}  // namespace rip
