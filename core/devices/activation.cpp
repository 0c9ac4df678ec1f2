// The periodic calls of device types. A thread counts the milliseconds down; all else happens on
// the interpreter's thread, when somebody finds the countdown run out.
#include "core/devices/activation.h"

#include <algorithm>
#include <limits>
#include <memory>
#include <vector>

#include "core/devices/device.h"
#include "core/devices/files/file_progress.h"
#include "core/devices/monitor_output.h"
#include "core/interp/call_guard.h"
#include "core/interp/dict.h"
#include "core/interp/dictionary_stack.h"
#include "core/interp/errors.h"
#include "core/interp/low_memory.h"
#include "core/interp/names.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/run.h"
#include "memory/mm.h"
#include "platform/clock.h"

std::atomic<int32_t>* DvTimer = &rip::poll_countdown;

namespace rip {

namespace {

constexpr int32_t kNever = std::numeric_limits<int32_t>::max();

std::vector<device_type*> tickled;  // in the order of the calls
int32_t next_budget = 1;            // what the last activation left in the countdown
std::atomic<int32_t> skipped = 0;   // of that, what has been cut short: no time that has passed
int activation_depth = -1;
int native_depth = 0;  // while it is not 0, no PostScript runs from here
bool walk_again = false;
bool service_requested = false;
bool warning_in_progress = false;

std::unique_ptr<platform::Tick> tick;
std::atomic<int32_t> tick_comes_in = kNever;  // where it was asked to hurry

void count_down() {
  tick_comes_in = kNever;
  static int64_t last = platform::monotonic_microseconds();
  int64_t now = platform::monotonic_microseconds();
  int32_t passed = static_cast<int32_t>(std::min<int64_t>((now - last) / 1000, 1000));
  last += static_cast<int64_t>(passed) * 1000;
  if (now - last > 1'000'000) last = now;  // the program was asleep: no device is that late
  if (poll_countdown.load(std::memory_order_relaxed) > -kNever / 2) {
    poll_countdown.fetch_sub(passed, std::memory_order_relaxed);
  }
}

struct Outcome {
  bool interrupt = false;
  bool timeout = false;
};

void act_on(int32_t result, Outcome& outcome) {
  switch (result) {
    case kTickleDone:
      return;
    case kTickleInterrupt:
      request_interrupt();
      if (interrupts_enabled) outcome.interrupt = true;
      return;
    case kTickleTimeout:
      request_timeout();
      outcome.timeout = true;
      return;
    case kTickleAgain:
      walk_again = true;
      return;
    case kTickleProgress:
      progress_update();
      return;
    default:
      request_service_interrupt(result);
  }
}

// Calls every type that is due; the answer is the time until the next one is.
int32_t walk(int64_t elapsed, Outcome& outcome) {
  int32_t smallest = kNever;
  for (device_type* type : tickled) {
    int64_t left = type->tick_countdown - elapsed;
    type->tick_countdown = static_cast<int32_t>(std::max<int64_t>(left, -kNever));
    if (left <= 0) act_on(type->tickle(type, activation_depth), outcome);
    smallest = std::min(smallest, type->tick_countdown);
  }
  return smallest;
}

void warn_when_late(int64_t late) {
  int32_t limit = system_params.TickleWarnTime;
  if (limit == 0 || late <= limit || warning_in_progress) return;
  warning_in_progress = true;
  monitor_printf("Delay of approx. %d ticks may have disrupted devices. \n",
                 static_cast<int>(late));
  warning_in_progress = false;
}

// ---------------------------------------------------------------- service procedures

struct Reserve {
  void* block = nullptr;
  size_t size = 0;

  bool release() {
    if (!block) return false;
    mm_free(mm_pool_temp, block, size);
    block = nullptr;
    return true;
  }
};
Reserve reserve;

// The dictionary of service procedures: a literal value is one that waits to be run.
ps_object* service_entries() {
  ps_object* dict = dict_lookup(systemdict, sys::execdict);
  if (!dict || !dict->is(PsType::dict)) return nullptr;
  ps_object* entries = dict_lookup(*dict, sys::serviceinterrupt);
  return entries && entries->is(PsType::dict) ? entries : nullptr;
}

// The job finds its stacks and its last error as it left them, whatever becomes of the procedure.
void run_beside_job(const ps_object& procedure) {
  constexpr std::string_view kErrorKeys[] = {"newerror", "errorname", "command", "errorinfo"};
  CallGuard guard;
  const int dictionaries = dictionary_stack.count();
  int held = 0;
  for (std::string_view key : kErrorKeys) {
    const ps_object* value = recorded_error(key);
    if (!value || !push_object(*value, temporary_stack)) break;
    ++held;
  }
  SuspendLowMemory suspended;
  VmMode local(false);
  bool stopped = false;
  if (run_stopped(procedure, stopped)) {
    clear_stacks_to(guard.count(), dictionaries);
    pending_error = PsError::none;
  }
  static_cast<void>(guard.leave(false));
  for (; held > 0; pop_object(temporary_stack)) {
    ps_object* value = recorded_error(kErrorKeys[--held]);
    if (value) *value = *stack_index(0, temporary_stack);
  }
}

void run_service_interrupts() {
  service_requested = false;
  ps_object* procedure = dict_lookup(internaldict, sys::serviceinterrupt);
  if (procedure) {
    // The procedure must find memory even when the job has used it all up.
    bool released = reserve.release();
    if (released) monitor_printf("Freeing async memory\n");
    bool enabled = interrupts_enabled;
    interrupts_enabled = false;
    run_beside_job(*procedure);
    interrupts_enabled = enabled;
    if (!poll_interrupt()) attention_needed = true;
    if (released) async_memory_allocate();
  }
  if (ps_object* entries = service_entries()) {
    dict_each(*entries, [](const ps_object&, ps_object& value) {
      value.set_executable(true);
      return true;
    });
  }
}

}  // namespace

void request_service_interrupt(int32_t number) {
  ps_object* entries = service_entries();
  ps_object* value = entries ? dict_lookup_checked(*entries, ps_integer(number)) : nullptr;
  if (!value) return;
  value->set_executable(false);
  service_requested = true;
}

void run_pending_service_procedures() {
  if (native_depth == 0 && service_requested) run_service_interrupts();
}

void async_memory_allocate() {
  reserve.release();
  for (size_t size = static_cast<size_t>(std::max(system_params.AsyncMemorySize, 0)); size > 0;
       size = size / 4 >= 5000 ? size / 4 : 0) {
    LowMemoryMode every_action(kNoVMerror);
    reserve = {mm_alloc(mm_pool_temp, size), size};
    if (!reserve.block) continue;
    monitor_printf("Allocated %d bytes for async memory\n", static_cast<int>(size));
    return;
  }
}

void activation_start(std::span<device_type* const> types) {
  tickled.clear();
  for (device_type* type : types) {
    if (type->tickle) tickled.push_back(type);
  }
  next_budget = 1;
  poll_countdown = skipped = 0;
  tick = std::make_unique<platform::Tick>(count_down);
}

void count_time_passed() {
  if (tick) tick->call();
}

void activation_stop() {
  tick.reset();
  tickled.clear();
  reserve = {};
  poll_countdown = kNever;
}

int32_t often_activate() {
  ++native_depth;
  int32_t result = DvOftenActivateSafe();
  --native_depth;
  return result;
}

void activate_between_objects() {
  static_cast<void>(DvOftenActivateSafe());
}

void call_attention() {
  attention_needed = true;
  const int32_t left = poll_countdown.exchange(0);
  if (!tickled.empty()) skipped += left;
}

bool poll() {
  int32_t result = often_activate();
  if (result == 0) return true;
  return check_interrupt() ? raise_error(PsError::interrupt) : false;
}

}  // namespace rip

int32_t DvOftenActivateSafe() {
  using namespace rip;
  if (tickled.empty()) {
    poll_countdown = kNever;
    return 0;
  }
  int64_t late = DvTimer->exchange(next_budget) + int64_t{skipped.exchange(0)};
  warn_when_late(-late);
  ++activation_depth;
  Outcome outcome;
  int32_t smallest = walk(next_budget - late, outcome);
  run_pending_service_procedures();
  while (walk_again && activation_depth == 0) {
    walk_again = false;
    smallest = walk(0, outcome);
    run_pending_service_procedures();
  }
  --activation_depth;
  DvTimer->fetch_add(smallest - next_budget);
  next_budget = smallest;
  // A usual tick would come too late for it. While memory is low there may be a million calls a
  // second.
  constexpr int32_t kSoon = 5;
  if (smallest > 0 && smallest <= kSoon && smallest < tick_comes_in && tick) {
    tick_comes_in = smallest;
    tick->hurry(smallest);
  }
  if (!poll_interrupt()) attention_needed = true;  // a job that has caught it gets it again
  if (outcome.interrupt) return -1;
  return outcome.timeout ? -2 : 0;
}
