// Clocks, the tick thread and the calendar.
#include "platform/clock.h"

#include <sys/timerfd.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <chrono>
#include <ctime>
#include <mutex>
#include <system_error>
#include <thread>
#include <vector>

namespace rip::platform {
namespace {

constexpr long kTickNanoseconds = 20'000'000;

int64_t microseconds(clockid_t clock) {
  timespec time;
  clock_gettime(clock, &time);
  return int64_t{time.tv_sec} * 1'000'000 + time.tv_nsec / 1000;
}

// `tm` counts years from 1900 and months from 0, so 124 and 0 become 2024 and 1. Its offset is in
// seconds east of UTC: 19800 gives 330 minutes. A negative `tm_isdst`, meaning unknown, counts as
// no summer time.
LocalTime from_tm(const std::tm& time) {
  return {.year = time.tm_year + 1900,
          .month = time.tm_mon + 1,
          .day = time.tm_mday,
          .hour = time.tm_hour,
          .minute = time.tm_min,
          .second = time.tm_sec,
          .weekday = time.tm_wday,
          .yearday = time.tm_yday,
          .utc_offset_minutes = static_cast<int>(time.tm_gmtoff / 60),
          .summer_time = time.tm_isdst > 0};
}

}  // namespace

int64_t monotonic_microseconds() {
  return microseconds(CLOCK_MONOTONIC);
}

int64_t process_microseconds() {
  return microseconds(CLOCK_PROCESS_CPUTIME_ID);
}

void sleep_milliseconds(unsigned milliseconds) {
  std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
}

// A timer of the system can be stopped and started without waking the thread that waits for it.
struct Tick::State {
  // Never destroyed: ticks may be statics themselves.
  static inline std::vector<State*>& all = *new std::vector<State*>;
  static inline std::mutex mutex;  // for that list, and around each call of a function

  void (*function)();
  int timer = timerfd_create(CLOCK_MONOTONIC, TFD_CLOEXEC);
  std::atomic<bool> stopped = false;
  std::thread thread = {};

  // With 0 never.
  void tick_in(long nanoseconds) const {
    // A zero `it_value` disarms the timer whatever the interval says. The time goes into a
    // nanosecond field, so it must stay below a whole second.
    const itimerspec times = {.it_interval = {0, kTickNanoseconds}, .it_value = {0, nanoseconds}};
    timerfd_settime(timer, 0, &times, nullptr);
  }

  void run() {
    uint64_t missed;
    // The read blocks until the timer expires and takes all expiries since the last one, so a late
    // thread makes one call, not several. `stopped` is looked at after waking, so the destructor's
    // wake-up makes no call.
    while ((read(timer, &missed, sizeof missed) > 0 || errno == EINTR) && !stopped) {
      const std::lock_guard lock(mutex);
      function();
    }
  }
};

Tick::Tick(void (*function)()) : state_(new State{function}) {
  if (state_->timer < 0) throw std::system_error(errno, std::generic_category(), "timer");
  // Held to the end, so that no pause falls between the entry in the list and the start of its
  // timer, which would undo that pause.
  const std::lock_guard lock(State::mutex);
  State::all.push_back(state_);
  state_->tick_in(kTickNanoseconds);
  state_->thread = std::thread(&State::run, state_);
}

Tick::~Tick() {
  {
    // Once off the list, no pause can disarm the timer before the wake-up below. The lock ends
    // before the join, since the thread may be waiting for it.
    const std::lock_guard lock(State::mutex);
    std::erase(State::all, state_);
  }
  state_->stopped = true;
  // One nanosecond, as 0 would leave the thread asleep in its read.
  state_->tick_in(1);
  state_->thread.join();
  close(state_->timer);
  delete state_;
}

void Tick::hurry(int milliseconds) {
  state_->tick_in(long{milliseconds} * 1'000'000);
}

// The mutex isn't recursive: a tick's function must not call this, nor create or destroy a `Tick`
// or `TicksPaused`.
void Tick::call() {
  const std::lock_guard lock(State::mutex);
  state_->function();
}

TicksPaused::TicksPaused() {
  const std::lock_guard lock(Tick::State::mutex);
  for (const Tick::State* tick : Tick::State::all) tick->tick_in(0);
}

TicksPaused::~TicksPaused() {
  const std::lock_guard lock(Tick::State::mutex);
  for (const Tick::State* tick : Tick::State::all) {
    tick->function();
    tick->tick_in(kTickNanoseconds);
  }
}

int64_t seconds_since_1970() {
  return std::time(nullptr);
}

LocalTime local_time(int64_t seconds) {
  std::time_t time = seconds;
  std::tm parts{};
  // A year beyond what `int` holds has no calendar.
  return localtime_r(&time, &parts) ? from_tm(parts) : utc_time(0);
}

LocalTime utc_time(int64_t seconds) {
  std::time_t time = seconds;
  std::tm parts{};
  // Second 0 can be converted, so this recursion goes one deep.
  if (!gmtime_r(&time, &parts)) return utc_time(0);
  return from_tm(parts);
}

}  // namespace rip::platform
