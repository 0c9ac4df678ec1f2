// Clocks, the tick thread and the calendar.
#include "platform/clock.h"

#include <chrono>
#include <condition_variable>
#include <ctime>
#include <mutex>
#include <thread>

namespace rip::platform {
namespace {

constexpr auto kTickLength = std::chrono::milliseconds(20);

int64_t microseconds(clockid_t clock) {
  timespec time;
  clock_gettime(clock, &time);
  return int64_t{time.tv_sec} * 1'000'000 + time.tv_nsec / 1000;
}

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

struct Tick::State {
  void (*function)();
  std::mutex mutex;
  std::condition_variable stop;
  bool stopped = false;
  std::thread thread;

  void run() {
    using Clock = std::chrono::steady_clock;
    std::unique_lock lock(mutex);
    auto next = Clock::now() + kTickLength;
    while (!stop.wait_until(lock, next, [this] { return stopped; })) {
      function();
      next += kTickLength;
      // After a long suspension the missed ticks are not made up for in one burst.
      if (auto now = Clock::now(); next + std::chrono::seconds(1) < now) next = now + kTickLength;
    }
  }
};

Tick::Tick(void (*function)()) : state_(new State) {
  state_->function = function;
  state_->thread = std::thread([state = state_] { state->run(); });
}

Tick::~Tick() {
  {
    std::lock_guard lock(state_->mutex);
    state_->stopped = true;
  }
  state_->stop.notify_one();
  state_->thread.join();
  delete state_;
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
  if (!gmtime_r(&time, &parts)) return utc_time(0);
  return from_tm(parts);
}

}  // namespace rip::platform
