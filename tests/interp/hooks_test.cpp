// Event hooks, image and font hooks, and statistics.
#include "tests/interp/fixture.h"

namespace rip {
namespace {

// A program and the exact text that `run` must return for it, with the error report if it fails.
struct HookCase {
  const char* program;
  const char* left;
};

class HooksTest : public InterpreterTest {
 protected:
  template <size_t N>
  void check(const HookCase (&cases)[N]) {
    // The rows run in order in one interpreter, and `run` clears just the operand stack between
    // them, so a setting made by one row can reach the next.
    for (const HookCase& test : cases) EXPECT_EQ(run(test.program), test.left) << test.program;
  }
};

TEST_F(HooksTest, EventsRunTheirProceduresInOrder) {
  // The keys are given as /b, /a, /ab and the output is (A) (AB) (B), so the order is that of the
  // names and not of insertion.
  check({
      {"<< /StartImage << /b {(B)} /a {(A)} /ab {(AB)} >> >> /StartImage runhooks", "(A) (AB) (B)"},
      {"<< >> /StartImage runhooks", ""},
      {"<< /EndImage 1 >> /EndImage runhooks", "typecheck: --runhooks--"},
      {"<< >> /Bogus runhooks", "rangecheck: --runhooks-- | -dict- /Bogus"},
      {"/StartJob << >> runhooks", "typecheck: --runhooks-- | /StartJob -dict-"},
      // An event without procedures isn't looked at again.
      {"<< /EndJob << >> >> /EndJob runhooks << /EndJob << /a {1} >> >> /EndJob runhooks", ""},
  });
}

TEST_F(HooksTest, ImageAndFontHooks) {
  // A limit given as the integer 3 reads back as the real 3.0. A limit of -0.5 is refused although
  // -1.0 is what stands there at first.
  check({
      {"currentmischooks dup length exch dup /ImageRGB get exch /ImageLowLW get", "6 null -1.0"},
      {"<< /ImageRGB {1} /ImageLowCT 3 >> setmischooks currentmischooks dup /ImageRGB get exch "
       "/ImageLowCT get",
       "{1} 3.0"},
      {"<< /ImageLowLW -0.5 >> setmischooks", "rangecheck: --setmischooks-- | -dict-"},
      {"<< /ImageRGB [1] >> setmischooks", "invalidaccess: --setmischooks-- | -dict-"},
      {"<< /ImageRGB 1 >> setmischooks", "typecheck: --setmischooks-- | -dict-"},
      {"<< /Foo 1 >> setmischooks", "undefined: --setmischooks-- | -dict-"},
      {"<< 1 1 >> setmischooks", "undefinedresult: --setmischooks-- | -dict-"},
  });
}

TEST_F(HooksTest, Statistics) {
  // The first row must stay first: the dictionary is empty until RecordStats is switched on, and
  // has 56 entries afterwards.
  check({
      {"currentsystemstats length", "0"},
      {"<< /RecordStats true >> setuserparams null setsystemstats currentsystemstats dup length "
       "exch dup /Fills get exch /FillArea get",
       "56 0 0.0"},
      {"1 setsystemstats", "typecheck: --setsystemstats-- | 1"},
      {"true joberrorstatus 1 joberrorstatus", "typecheck: --joberrorstatus-- | 1"},
  });
}

}  // namespace
}  // namespace rip
