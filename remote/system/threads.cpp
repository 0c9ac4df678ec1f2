// Workers, the queue of commands, and calls that the main thread waits for.
#include "remote/system/threads.h"

#include <omniORB4/CORBA.h>

#include <future>
#include <map>
#include <memory>
#include <mutex>
#include <system_error>
#include <thread>
#include <utility>

#include "platform/clock.h"
#include "remote/hooks/link.h"
#include "remote/system/calls.h"

namespace rip {
namespace {

// The longest single wait in `wait_alive`, and so about how often the RIP is kept alive meanwhile.
constexpr std::chrono::milliseconds kRound{5};

using Command = std::packaged_task<void()>;

// The mutex guards all the members. Once `closed` is set, nothing in this code clears it.
struct CommandQueue {
  std::mutex mutex;
  std::map<uint64_t, Command> waiting;  // by the order of their coming
  uint64_t last = 0;
  bool closed = false;
};
// It is not destroyed at exit, because detached threads may still come to it.
CommandQueue& commands = *new CommandQueue;

struct Enqueued {
  uint64_t number;
  std::future<void> outcome;
};

// A command that is dropped breaks its promise.
Enqueued enqueue(std::function<void()> work) {
  Command command(std::move(work));
  // The future has to be taken before the command is moved into the map.
  std::future<void> outcome = command.get_future();
  std::scoped_lock lock(commands.mutex);
  const uint64_t number = ++commands.last;
  // When the queue is closed the command dies with this function, and whoever waits on the future
  // gets a broken promise.
  if (!commands.closed) commands.waiting.emplace(number, std::move(command));
  return {number, std::move(outcome)};
}

// One that has begun runs to its end.
void withdraw(uint64_t number) {
  std::scoped_lock lock(commands.mutex);
  // A command that has begun is no longer in the map, and then this does nothing.
  commands.waiting.erase(number);
}

Command take_command() {
  std::scoped_lock lock(commands.mutex);
  if (commands.waiting.empty()) return {};
  // The lowest number is the oldest. The command leaves the map under the lock but runs without
  // it, so it may itself add commands.
  return std::move(commands.waiting.extract(commands.waiting.begin()).mapped());
}

}  // namespace

void worker_run(std::function<void()> routine) {
  std::thread([routine = std::move(routine)] {
    try {
      routine();
    } catch (...) {
      // Whoever cares has caught it.
    }
  }).detach();
}

void command_queue_run(std::function<void()> command, std::chrono::milliseconds patience) {
  try {
    auto [number, outcome] = enqueue(std::move(command));
    // If the command was still waiting, withdrawing it breaks its promise and `get` throws at
    // once. If it had begun, `get` waits until it has finished, however long that takes.
    if (outcome.wait_for(patience) != std::future_status::ready) withdraw(number);
    outcome.get();
  } catch (const std::future_error&) {
    throw CORBA::TRANSIENT(0, CORBA::COMPLETED_NO);
  } catch (const std::bad_alloc&) {
    throw CORBA::NO_MEMORY(0, CORBA::COMPLETED_NO);
  }
}

void command_queue_post(std::function<void()> command) {
  enqueue(std::move(command));
}

void command_queue_drain(int32_t budget_milliseconds) {
  // Microseconds: a budget of 10 milliseconds leaves 5000 of them for starting commands. One that
  // starts just before the end may run beyond it.
  const int64_t end = platform::monotonic_microseconds() + budget_milliseconds * 1000 / 2;
  do {
    Command command = take_command();
    if (!command.valid()) return;
    command();
  } while (platform::monotonic_microseconds() < end);
}

bool command_queue_close() {
  std::scoped_lock lock(commands.mutex);
  commands.closed = true;
  // The commands taken out are destroyed here. That breaks their promises and wakes those who wait
  // in `command_queue_run`.
  return !std::exchange(commands.waiting, {}).empty();
}

bool wait_alive(const std::function<bool(std::chrono::milliseconds)>& ready, bool interruptible) {
  while (!ready(kRound)) {
    // `keep_alive` stands first so that it is called in each round, even when its answer does not
    // matter.
    if (!remote_services.keep_alive() && interruptible) return false;
  }
  return true;
}

bool remote_call_run(std::function<void()> call, bool interruptible) {
  // The worker shares the task and the calls, so both outlive this function if it gives up first.
  auto task = std::make_shared<Command>(std::move(call));
  const auto calls = std::make_shared<Calls>();
  const std::future<void> outcome = task->get_future();
  try {
    worker_run([task, calls] {
      const CallsOfThread scope(calls);
      (*task)();
    });
  } catch (const std::system_error&) {
    return true;  // as a call that has failed: its results are as they were
  }
  const auto is_ready = [&](auto limit) {
    return outcome.wait_for(limit) == std::future_status::ready;
  };
  // True says only that the call has ended. What it threw stays in the future, which nobody asks.
  if (wait_alive(is_ready, interruptible)) return true;
  calls->give_up();
  return false;
}

}  // namespace rip
