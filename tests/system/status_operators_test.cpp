// statusdict's operators: settings come back, and jobs can't change what belongs to the machine.
#include "core/interp/dict.h"
#include "core/interp/names.h"
#include "core/interp/parameters/system_params.h"
#include "core/system/status_settings.h"
#include "tests/interp/fixture.h"

namespace rip {
namespace {

// A program and the stack or error text it must leave, written the way the fixture's run() reports
// it.
struct StatusCase {
  const char* program;
  const char* left;
};

class StatusOperatorsTest : public InterpreterTest {
 protected:
  StatusOperatorsTest() {
    run_and_keep("<< /waittimeout 300 /jobname () >>");
    EXPECT_TRUE(dict_insert_name(systemdict, sys::statusdict, operand(0)));
    pop_operands(1);
    // Both sets of values are put back first, so that the first rows of a table can rely on the
    // defaults, such as 1 for blink.
    status_settings = {};
    system_params = {};
  }
  ~StatusOperatorsTest() override { system_params = {}; }

  template <size_t N>
  void check(const StatusCase (&cases)[N]) {
    for (const StatusCase& test : cases) EXPECT_EQ(run(test.program), test.left) << test.program;
  }
};

TEST_F(StatusOperatorsTest, SettingsComeBack) {
  // Later rows see the settings of earlier ones. What is set for channel 9 is read back through
  // channel 0, as 19200 7. In the last row the count goes into n because clear would remove it
  // with the list.
  check({
      {"blink 10 setblink blink", "1 10"},
      {"11 setblink", "rangecheck: --setblink-- | 11"},
      {"3 sethardwareiomode", "rangecheck: --sethardwareiomode-- | 3"},
      {"5 setsoftwareiomode softwareiomode", "5"},
      {"(a) setuserdiskpercent", "typecheck: --setuserdiskpercent-- | (a)"},
      {"1 setpagetype pagetype 3 4 setmargins margins", "1 3 4"},
      {"dostartpage true setdostartpage dostartpage", "false true"},
      {"1 setdostartpage", "typecheck: --setdostartpage-- | 1"},
      {"9 sccbatch 0 sccinteractive", "9600 0 0 3"},
      {"9 19200 7 setsccbatch 0 sccbatch", "19200 7"},
      {"1 0 0 setsccinteractive", "invalidaccess: --setsccinteractive-- | 1 0 0"},
      {"1 0 0 setsccbatch 9 0 0 setsccbatch", "invalidaccess: --setsccbatch-- | 9 0 0"},
      {"2 sccbatch", "rangecheck: --sccbatch-- | 2"},
      {"25 closescc 1 2 initializedisk diskonline resetprinter 7 sendpcmd switchsetting",
       "true true 7 0"},
      {"idlefonts counttomark exch pop mark 1 2 3 4 5 setidlefonts clear idlefonts",
       "-mark- 1 2 3 4 5"},
      {"mark 1 2 3 4 5 6 7 setidlefonts", "rangecheck: --setidlefonts-- | -mark- 1 2 3 4 5 6 7"},
      {"mark setidlefonts idlefonts counttomark /n exch def clear n", "70"},
  });
}

TEST_F(StatusOperatorsTest, TimeoutsAndPasswords) {
  // The second password row needs the first, which has made (secret) the password. A wrong old
  // password and an array as the new one both give false and change nothing, so (secret) still
  // opens the way for 12.
  check({
      {"100 setjobtimeout jobtimeout dup 98 gt exch 100 le 0 setjobtimeout jobtimeout",
       "true true 0"},
      {"-1 setjobtimeout", "rangecheck: --setjobtimeout-- | -1"},
      {"defaulttimeouts", "7200 60 300"},
      {"1 2 3 setdefaulttimeouts defaulttimeouts", "7200 60 300"},  // at the job level only
      {"(any) checkpassword 0 (secret) setpassword (any) checkpassword (secret) checkpassword",
       "true true false true"},
      {"(bad) 0 setpassword (secret) [] setpassword (secret) 12 setpassword (12) checkpassword",
       "false false true true"},
  });
}

TEST_F(StatusOperatorsTest, JobsCannotChangeTheMachine) {
  // The first row pops its two save objects without a restore, so the rows after it run two saves
  // deep. That is why 1 setpagetype is refused here though it works in SettingsComeBack. One save
  // more, in the last row, and setdefaulttimeouts is refused as well.
  check({
      {"save save 1 2 3 setdefaulttimeouts defaulttimeouts 5 -2 roll pop pop", "1 2 3"},
      {"1 setpagetype", "invalidaccess: --setpagetype-- | 1"},
      {"true setdosysstart", "invalidaccess: --setdosysstart-- | true"},
      {"9 9600 0 setsccbatch", "invalidaccess: --setsccbatch-- | 9 9600 0"},
      {"save 1 2 3 setdefaulttimeouts", "invalidaccess: --setdefaulttimeouts-- | -save- 1 2 3"},
  });
}

TEST_F(StatusOperatorsTest, Interrupts) {
  // An interrupt set while they are disabled waits. Cleared in time, it never strikes; otherwise
  // it does so after enableinterrupt, here once 2 and 3 have been pushed, and stopped returns
  // true.
  check({
      {"disableinterrupt setinterrupt interruptenabled clearinterrupt enableinterrupt 1 clear "
       "interruptenabled",
       "true"},
      {"{disableinterrupt setinterrupt 1 enableinterrupt 2 3} stopped clearinterrupt",
       "1 2 3 true"},
  });
}

}  // namespace
}  // namespace rip
