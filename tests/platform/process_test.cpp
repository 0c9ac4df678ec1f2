/*
 * Runs real programs and shell commands and checks the error and exit status they leave, then
 * counts ticks and converts known times. Programs that are started without waiting give no exit
 * status back, so their tests poll files in a TestFolder until a deadline. The tick tests count in
 * static atomics, which lambdas without captures can reach, and compare the counts around a pause
 * or the end of a Tick.
 */
#include "platform/process.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cstdlib>

#include "platform/clock.h"
#include "test_folder.h"

namespace rip::platform {
namespace {

TEST(Process, ProgramsGetTheirArgumentsUntouched) {
  int status = -1;
  EXPECT_EQ(run_program({"test", "a b; $HOME *", "=", "a b; $HOME *"}, status), Error::none);
  EXPECT_EQ(status, 0);
  EXPECT_EQ(run_shell("exit 7", status), Error::none);
  EXPECT_EQ(status, 7);
  // The shell ends itself with signal 15; death by a signal comes back as 128 plus its number,
  // here 143.
  EXPECT_EQ(run_shell("kill -TERM $$", status), Error::none);
  EXPECT_EQ(status, 128 + 15);
  // The callback's false ends the command long before its 1000 seconds are over; signal 9 gives
  // 137.
  EXPECT_EQ(run_shell("sleep 1000 | cat", status, [] { return false; }), Error::none);
  EXPECT_EQ(status, 128 + 9);
  EXPECT_EQ(run_program({"/no/such/program"}, status), Error::not_found);
  EXPECT_EQ(run_program({}, status), Error::invalid);
}

TEST(Process, AStartedProgramRunsInItsFolderOnItsOwn) {
  TestFolder folder;
  ASSERT_EQ(start_program({"sh", "-c", "sleep 0.05; pwd > here"}, folder.path()), Error::none);
  // Empty covers both a file that isn't there yet and one that the shell has opened but pwd hasn't
  // filled. The wait ends after 5 seconds at the latest.
  for (int i = 0; i < 500 && folder.read("here").empty(); i++) sleep_milliseconds(10);
  EXPECT_EQ(folder.read("here"), folder.path() + "\n");
  EXPECT_NE(start_program({"true"}, folder / "none"), Error::none);
}

// Pages leave faster than a program takes that is started for each.
TEST(Process, StartedProgramsDontCrowdTheMachine) {
  TestFolder folder;
  const size_t most = 8 * usable_cores(), all = most + 40;
  for (size_t i = 0; i < all; i++) {
    ASSERT_EQ(
        start_program({"sh", "-c", "printf + >> log; sleep 0.2; printf - >> log"}, folder.path()),
        Error::none);
  }
  std::string log;
  for (int i = 0; i < 2000 && log.size() < 2 * all; i++) {
    sleep_milliseconds(10);
    log = folder.read("log");
  }
  ASSERT_EQ(log.size(), 2 * all);
  size_t running = 0, crowd = 0;
  // A plus is a start and a minus an end: "++-+" gives 1, 2, 1, 2 running and so a crowd of 2.
  for (char c : log) crowd = std::max(crowd, c == '+' ? ++running : --running);
  EXPECT_LE(crowd, most);
}

TEST(Process, KnowsItsOwnPlace) {
  EXPECT_TRUE(program_path().ends_with("/test_platform")) << program_path();
  std::string message;
  EXPECT_EQ(open_library("/no/such/library.so", message), nullptr);
  EXPECT_NE(message.find("/no/such/library.so"), std::string::npos);
}

TEST(Clock, TicksUntilItIsTakenAway) {
  static std::atomic<int> ticks;
  int64_t start = monotonic_microseconds();
  {
    Tick tick([] { ++ticks; });
    while (ticks < 5 && monotonic_microseconds() - start < 10'000'000) sleep_milliseconds(5);
  }
  int seen = ticks;
  EXPECT_GE(seen, 5);
  EXPECT_GE(monotonic_microseconds() - start, 5 * 20'000);
  sleep_milliseconds(50);
  EXPECT_EQ(ticks, seen);
}

TEST(Clock, PausedTicksCatchUpAndGoOn) {
  static std::atomic<int> ticks;
  const Tick tick([] { ++ticks; });
  int seen = 0;
  {
    const TicksPaused paused;
    seen = ticks;
    sleep_milliseconds(70);
    EXPECT_LE(ticks, seen + 1);  // one may have been on its way
    seen = ticks;
  }
  // Checked without a wait: a tick held back by the pause has to be made up for by the time the
  // pause ends.
  EXPECT_GT(ticks, seen);
  for (int waited = 0; ticks < seen + 3 && waited < 2000; ++waited) sleep_milliseconds(5);
  EXPECT_GE(ticks, seen + 3);
}

TEST(Clock, Calendar) {
  setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
  LocalTime summer = local_time(1'720'000'000);  // 3 July 2024, 09:46:40 UTC
  EXPECT_EQ(summer.hour, 11);
  EXPECT_EQ(summer.utc_offset_minutes, 120);
  EXPECT_TRUE(summer.summer_time);
  LocalTime utc = utc_time(1'720'000'000);
  EXPECT_EQ(utc.year, 2024);
  EXPECT_EQ(utc.month, 7);
  EXPECT_EQ(utc.day, 3);
  EXPECT_EQ(utc.hour, 9);
  EXPECT_EQ(utc.weekday, 3);
  // Counted from 0: the first half of a leap year has 182 days, and 3 July adds 2.
  EXPECT_EQ(utc.yearday, 184);
  EXPECT_EQ(utc_time(INT64_MAX).year, 1970);
}

}  // namespace
}  // namespace rip::platform
