// The clocks, the date, and what else a program may ask about its machine.
#include "core/interp/errors.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"
#include "core/interp/vm.h"
#include "core/system/date_text.h"

namespace rip {
namespace {

// When the program has started. Programs take the time since then for random numbers.
const int64_t real_start = platform::monotonic_microseconds();
const int64_t user_start = platform::process_microseconds();

// Wraps after 24 days.
bool push_milliseconds(int64_t microseconds, int64_t start) {
  return push_integer(static_cast<int32_t>((microseconds - start) / 1000));
}

bool push_text(const std::string& text) {
  ps_object string;
  return make_string(text.data(), text.size(), string) && push_operand(string);
}

platform::LocalTime now() {
  return platform::local_time(platform::seconds_since_1970());
}

}  // namespace

namespace op {

bool realtime() {
  return push_milliseconds(platform::monotonic_microseconds(), real_start);
}

bool usertime() {
  return push_milliseconds(platform::process_microseconds(), user_start);
}

bool daytime() {
  return push_text(date_text(now()));
}

bool localedaytime() {
  return push_text(long_date_text(now()));
}

bool serialnumber() {
  return push_integer(0);
}

}  // namespace op
}  // namespace rip
