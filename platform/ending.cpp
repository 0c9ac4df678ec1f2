// The signals that end a program.
#include "platform/ending.h"

#include <fcntl.h>
#include <limits.h>
#include <semaphore.h>
#include <signal.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <thread>
#include <utility>

#include "platform/clock.h"
#include "platform/process.h"

namespace rip::platform {
namespace {

std::atomic<bool> stop_asked;
sem_t stop_begun;

void on_stop_signal(int /*signal*/) {
  const int error = errno;
  stop_asked = true;
  sem_post(&stop_begun);
  errno = error;
}

// A handler can't rely on the heap.
char note_path[PATH_MAX];
char note_text[2 * PATH_MAX];
std::atomic<size_t> note_size;

// A call that may never return: when it began, and whether the note is on the disk for it.
std::atomic<int64_t> call_began;
bool is_call_noted = false;
std::mutex call_watch;
constexpr int kLookSeconds = 10, kStuckSeconds = 5;

std::atomic<int64_t> last_chance;

bool has_passed(int seconds, int64_t since) {
  return monotonic_microseconds() - since >= 1000000 * int64_t{seconds};
}

void note_call(int least_seconds) {
  const std::lock_guard lock(call_watch);
  const int64_t began = call_began;
  if (began == 0 || is_call_noted || !has_passed(least_seconds, began)) return;
  is_call_noted = true;
  write_crash_note();
}

void wait_for_stop() {
  for (;;) {
    timespec end;
    clock_gettime(CLOCK_MONOTONIC, &end);
    end.tv_sec += kLookSeconds;
    if (sem_clockwait(&stop_begun, CLOCK_MONOTONIC, &end) == 0) return;
    note_call(kLookSeconds);  // whoever loses patience may not ask, but kill
  }
}

struct sigaction before_crash[NSIG];

void on_crash(int signal, siginfo_t* info, void* /*context*/) {
  // What another process has sent is no fault of this one.
  bool sent = info->si_code <= 0;
  if (!sent || info->si_pid == getpid()) write_crash_note();
  sigaction(signal, &before_crash[signal], nullptr);
  if (sent) raise(signal);  // a fault comes again by itself
}

void take_crash_signals() {
  static char room[1 << 16];  // for when it is the stack that has run over
  stack_t stack;
  if (sigaltstack(nullptr, &stack) == 0 && (stack.ss_flags & SS_DISABLE)) {
    stack = {room, 0, sizeof room};
    sigaltstack(&stack, nullptr);
  }
  struct sigaction action = {};
  action.sa_sigaction = on_crash;
  action.sa_flags = SA_SIGINFO | SA_ONSTACK;
  for (int signal : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT}) {
    sigaction(signal, &action, &before_crash[signal]);
  }
}

}  // namespace

void take_stop_signals(unsigned grace_milliseconds, void (*excuse)()) {
  sem_init(&stop_begun, 0, 0);
  std::thread([=] {
    wait_for_stop();
    sleep_milliseconds(grace_milliseconds);
    has_passed(kStuckSeconds, last_chance) ? note_call(kStuckSeconds) : excuse();
    end_process_at_once(0);
  }).detach();
  struct sigaction action = {};
  action.sa_handler = on_stop_signal;
  action.sa_flags = SA_RESTART;
  sigaction(SIGTERM, &action, nullptr);
  sigaction(SIGINT, &action, nullptr);
  // Under nohup it is meant to outlive its terminal.
  if (struct sigaction old; sigaction(SIGHUP, nullptr, &old) == 0 && old.sa_handler != SIG_IGN) {
    sigaction(SIGHUP, &action, nullptr);
  }
  survive_broken_pipes();
  // They go to that thread: no signal reaches one that waits for a mount which hangs.
  sigset_t signals;
  sigemptyset(&signals);
  for (int signal : {SIGTERM, SIGINT, SIGHUP}) sigaddset(&signals, signal);
  pthread_sigmask(SIG_BLOCK, &signals, nullptr);
}

// Caught, not ignored: programs that this one starts would inherit that.
void survive_broken_pipes() {
  struct sigaction action = {};
  action.sa_handler = [](int) {};
  action.sa_flags = SA_RESTART;
  sigaction(SIGPIPE, &action, nullptr);
  sigaction(SIGXFSZ, &action, nullptr);
}

bool stop_requested() {
  return stop_asked.load(std::memory_order_relaxed);
}

void note_chance_to_end() {
  last_chance.store(monotonic_microseconds(), std::memory_order_relaxed);
}

void request_stop() {
  kill(getpid(), SIGTERM);
}

void set_crash_note(const std::string& path, const std::string& text) {
  static const bool taken = (take_crash_signals(), true);
  note_size = 0;
  if (!taken || path.size() >= sizeof note_path) return;
  note_path[path.copy(note_path, path.size())] = 0;
  note_size = text.copy(note_text, sizeof note_text);
}

void write_crash_note() {
  const size_t size = note_size;
  if (size == 0) return;
  const int file = open(note_path, O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0666);
  if (file < 0) return;
  if (write(file, note_text, size) > 0) fsync(file);
  close(file);
}

void begin_watched_call() {
  call_began = monotonic_microseconds();
}

void end_watched_call() {
  call_began = 0;
  const std::lock_guard lock(call_watch);
  if (std::exchange(is_call_noted, false)) unlink(note_path);
}

void end_process(int status) {
  std::fflush(nullptr);
  end_process_at_once(status);
}

void end_process_at_once(int status) {
  end_shell_command();  // the job that waits for it will run again
  std::_Exit(status);
}

}  // namespace rip::platform
