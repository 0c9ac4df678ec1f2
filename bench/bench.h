// How a bench program measures. Each call prints a row for bench/run, which adds the instructions
// that valgrind counts when it is installed.
#pragma once

#include <chrono>
#include <cstddef>
#include <cstdio>

#if __has_include(<valgrind/callgrind.h>)
#include <valgrind/callgrind.h>
#else
#define RUNNING_ON_VALGRIND 0
#define CALLGRIND_ZERO_STATS
#define CALLGRIND_TOGGLE_COLLECT
#define CALLGRIND_DUMP_STATS
#endif

namespace rip {

// `body` does `count` of the named operations each time it is called; a tenth of a second is a good
// length for it.
template <typename Body>
void bench(const char* name, size_t count, Body body) {
  if (RUNNING_ON_VALGRIND) {
    CALLGRIND_ZERO_STATS;
    CALLGRIND_TOGGLE_COLLECT;
    body();
    CALLGRIND_TOGGLE_COLLECT;
    CALLGRIND_DUMP_STATS;
    printf("%s\t%zu\n", name, count);
    return;
  }
  using Clock = std::chrono::steady_clock;
  const auto start = Clock::now();
  double seconds = 0;
  size_t runs = 0;
  do {
    body();
    ++runs;
    seconds = std::chrono::duration<double>(Clock::now() - start).count();
  } while (seconds < 0.3);
  printf("%s\t%.1f\n", name, seconds * 1e9 / (static_cast<double>(count) * runs));
}

// A figure that is not a time.
inline void bench_value(const char* name, double value, const char* unit) {
  if (!RUNNING_ON_VALGRIND) printf("%s\t=%.2f %s\n", name, value, unit);
}

}  // namespace rip
