// This process, libraries and child programs.
#include "platform/process.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <poll.h>
#include <sched.h>
#include <spawn.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <csignal>
#include <cstdlib>
#include <fstream>
#include <thread>

#include "platform/clock.h"
#include "platform/control_groups.h"

namespace rip::platform {
namespace {

// What a child must not inherit: signals that this program blocks or ignores.
class ChildSignals {
 public:
  ChildSignals() {
    // An attribute counts only when its flag is set too, so the empty mask and the default actions
    // need the flags that are added at the end.
    posix_spawnattr_init(&attributes_);
    sigset_t none, all;
    sigemptyset(&none);
    sigfillset(&all);
    posix_spawnattr_setsigmask(&attributes_, &none);
    posix_spawnattr_setsigdefault(&attributes_, &all);
    add_flags(POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);
  }
  ~ChildSignals() { posix_spawnattr_destroy(&attributes_); }
  // A copy would destroy the same attributes a second time.
  ChildSignals(const ChildSignals&) = delete;
  ChildSignals& operator=(const ChildSignals&) = delete;
  const posix_spawnattr_t* get() const { return &attributes_; }
  void add_flags(int flags) {
    // posix_spawnattr_setflags replaces the flags that were set before. Without this sum a caller
    // that adds one would lose the two for signals.
    flags_ |= flags;
    posix_spawnattr_setflags(&attributes_, short(flags_));
  }

 private:
  posix_spawnattr_t attributes_;
  int flags_ = 0;
};

// `actions` may be null.
Error spawn(const std::vector<std::string>& arguments, const posix_spawn_file_actions_t* actions,
            const ChildSignals& signals, pid_t& child) {
  // Without a first argument there would be no name to search for.
  if (arguments.empty()) return Error::invalid;
  std::vector<char*> pointers;
  for (const std::string& argument : arguments) {
    // The array borrows the characters from `arguments`, which must stay unchanged until the call
    // returns. The cast is needed only for the type that posix_spawnp asks for.
    pointers.push_back(const_cast<char*>(argument.c_str()));
  }
  pointers.push_back(nullptr);
  const int code =
      posix_spawnp(&child, pointers[0], actions, signals.get(), pointers.data(), environ);
  // posix_spawnp returns its error number and need not set errno.
  return code ? error_from_errno(code) : Error::none;
}

std::atomic<size_t> started_programs;  // that are running

// Pages may leave faster than the programs end that are started for them. Some may never end: the
// others don't wait for those again and again.
void wait_for_room() {
  constexpr int kStep = 5, kLongest = 20'000;  // milliseconds
  // Eight for each core to begin with, so 32 on four cores.
  static std::atomic<size_t> most = 8 * usable_cores();
  for (int waited = 0; started_programs >= most; waited += kStep) {
    // The greater limit stays for the rest of the run. Where 32 programs hang, one caller waits 20
    // seconds, and then there is room for 32 more.
    if (waited >= kLongest) most = 2 * most;
    sleep_milliseconds(kStep);
  }
}

std::atomic<pid_t> shell_command;  // the first of its processes, or 0

// The raw status of a child once it has ended.
Error wait_for(pid_t child, int& end) {
  while (waitpid(child, &end, 0) < 0) {
    // A signal that this thread handles may interrupt the wait while the child still runs.
    if (errno != EINTR) return error_from_errno(errno);
  }
  return Error::none;
}

// As shells count: a program that a signal ended has 128 and the signal.
int status_of(int end) {
  // Without WUNTRACED waitpid reports no stopped child, so one that has not exited was ended by a
  // signal: SIGKILL, which is 9, gives 137.
  return WIFEXITED(end) ? WEXITSTATUS(end) : 128 + WTERMSIG(end);
}

// The pipe is the child's standard input or output, and the other of the two leads nowhere.
Error spawn_piped(const std::vector<std::string>& arguments, int stream, PipedProgram& program) {
  int ends[2];
  // Closed on exec, neither end leaks into other programs that are started meanwhile. One that
  // held the writing end would keep the reader from ever seeing the end of the data. The copy that
  // dup2 makes for the child stays open.
  if (pipe2(ends, O_CLOEXEC) != 0) return error_from_errno(errno);
  const bool reads = stream == STDIN_FILENO;
  // The first end of a pipe is for reading, the second for writing.
  const int theirs = ends[reads ? 0 : 1], ours = ends[reads ? 1 : 0];
  posix_spawn_file_actions_t actions;
  posix_spawn_file_actions_init(&actions);
  posix_spawn_file_actions_adddup2(&actions, theirs, stream);
  posix_spawn_file_actions_addopen(&actions, reads ? STDOUT_FILENO : STDIN_FILENO, "/dev/null",
                                   O_RDWR, 0);
  ChildSignals signals;
  signals.add_flags(POSIX_SPAWN_SETSID);
  pid_t child;
  const Error error = spawn(arguments, &actions, signals, child);
  posix_spawn_file_actions_destroy(&actions);
  // The child has its copy. If this one stayed open, reading from our end would never come to the
  // end of the file.
  close(theirs);
  if (error != Error::none) {
    close(ours);
    return error;
  }
  // The two ends have flags of their own, so the child's end still blocks as programs expect.
  fcntl(ours, F_SETFL, O_NONBLOCK);
  program = {child, ours};
  return Error::none;
}

}  // namespace

std::string program_path() {
  // Read once: after an upgrade in place the system calls the running file "(deleted)".
  static const std::string path = [] {
    char buffer[PATH_MAX];
    // readlink adds no terminating zero, so the length is passed on. After a failure the path is
    // empty.
    ssize_t length = readlink("/proc/self/exe", buffer, sizeof buffer);
    return std::string(buffer, length > 0 ? static_cast<size_t>(length) : 0);
  }();
  return path;
}

std::string current_folder() {
  char buffer[PATH_MAX];
  return getcwd(buffer, sizeof buffer) ? buffer : "/";
}

size_t usable_cores() {
  cpu_set_t allowed;
  const bool known = sched_getaffinity(0, sizeof allowed, &allowed) == 0;
  // The call fails where the kernel's set of processors is larger than cpu_set_t. The count that
  // is taken instead may be 0 when it is unknown, which the lower bound of 1 mends.
  const size_t cores = known ? size_t(CPU_COUNT(&allowed)) : std::thread::hardware_concurrency();
  // std::clamp demands that its upper bound is not below its lower one, so control_group_cores()
  // must give at least 1.
  return std::clamp<size_t>(cores, 1, control_group_cores());
}

std::string machine_run() {
  std::string text;
  std::getline(std::ifstream("/proc/sys/kernel/random/boot_id"), text);
  return text;
}

Error set_niceness(int niceness) {
  // On Linux 0 stands for the calling thread alone; threads that it starts later inherit the
  // value.
  return setpriority(PRIO_PROCESS, 0, niceness) == 0 ? Error::none : error_from_errno(errno);
}

int process_id() {
  return getpid();
}

size_t most_open_files() {
  rlimit limit = {};
  return getrlimit(RLIMIT_NOFILE, &limit) == 0 ? limit.rlim_cur : 0;
}

std::string host_name() {
  // The buffer is zeroed and one longer than what gethostname may fill, so the name ends in a zero
  // even if it was cut.
  char buffer[HOST_NAME_MAX + 1] = {};
  return gethostname(buffer, HOST_NAME_MAX) == 0 ? buffer : "localhost";
}

std::string settings_folder() {
  const char* folder = std::getenv("XDG_CONFIG_HOME");
  if (folder && folder[0] == '/') return folder;
  const char* home = std::getenv("HOME");
  if (home && home[0] == '/') return std::string(home) + "/.config";
  return "";
}

// Bare system calls, since nothing has been set up yet.
[[gnu::no_sanitize("address", "thread", "undefined")]] void fill_standard_files() {
  long file;
  do {  // each takes the lowest place that is free
    // With 0 and 1 closed, the rounds get 0, 1 and then 3, which is above standard error and is
    // closed again. A failure ends the loop as well.
    file = syscall(SYS_openat, AT_FDCWD, "/dev/null", O_RDWR);
  } while (file >= 0 && file <= STDERR_FILENO);
  if (file >= 0) syscall(SYS_close, file);
}

void* open_library(const std::string& path, std::string& message) {
  // With RTLD_NOW a missing symbol makes the opening fail, instead of ending the program at some
  // later call.
  void* library = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
  if (!library) {
    const char* reason = dlerror();
    message = reason ? reason : path;
  }
  return library;
}

void* library_symbol(void* library, const char* name) {
  return dlsym(library, name);
}

void close_library(void* library) {
  dlclose(library);
}

Error run_program(const std::vector<std::string>& arguments, int& status) {
  pid_t child;
  int end;
  Error error = spawn(arguments, nullptr, ChildSignals(), child);
  if (error == Error::none) error = wait_for(child, end);
  // `end` has a value only after a wait that succeeded; on an error `status` stays as it was.
  if (error != Error::none) return error;
  status = status_of(end);
  return Error::none;
}

Error start_program(const std::vector<std::string>& arguments, const std::string& folder) {
  posix_spawn_file_actions_t actions;
  posix_spawn_file_actions_init(&actions);
  // The change of folder takes place in the child. This process has one current folder for all its
  // threads, and it must not move.
  posix_spawn_file_actions_addchdir_np(&actions, folder.c_str());
  ChildSignals signals;
  signals.add_flags(POSIX_SPAWN_SETSID);  // an interrupt at this program's terminal is not for it
  pid_t child;
  wait_for_room();
  const Error error = spawn(arguments, &actions, signals, child);
  posix_spawn_file_actions_destroy(&actions);
  if (error != Error::none) return error;
  // Counted before the thread exists: if the child ended first, the count would fall below 0 and
  // wrap to a huge number, and wait_for_room would hold up everybody.
  started_programs++;
  std::thread([child] {
    int end;
    (void)wait_for(child, end);
    started_programs--;
  }).detach();
  return error;
}

Error start_reader(std::vector<std::string> arguments, PipedProgram& program) {
  // setpriv sets the signal and then becomes the program, so the process number stays valid. "--"
  // keeps the arguments from being read as its own options. A program that can't be found shows
  // only in the exit status, since the spawn itself has found setpriv.
  const char* const ends_with_us[] = {"setpriv", "--pdeathsig", "KILL", "--"};
  arguments.insert(arguments.begin(), std::begin(ends_with_us), std::end(ends_with_us));
  return spawn_piped(arguments, STDIN_FILENO, program);
}

bool has_ended(int process, int& status) {
  int end = 0;
  const pid_t found = waitpid(process, &end, WNOHANG);
  // While the child runs `end` is still 0, so the status means something only when the answer is
  // true. A failed wait counts as an end with -1. The call that reports the end also removes the
  // process, whose number must not be used afterwards.
  status = found < 0 ? -1 : status_of(end);
  return found != 0;
}

// Somebody must take note of its end, or it stays in the process table.
void leave_to_itself(int process) {
  std::thread([process] {
    int end;
    (void)wait_for(process, end);
  }).detach();
}

Error read_program(const std::vector<std::string>& arguments, int milliseconds, std::string& text) {
  PipedProgram program;
  if (const Error error = spawn_piped(arguments, STDOUT_FILENO, program); error != Error::none) {
    return error;
  }
  const int64_t deadline = monotonic_microseconds() + int64_t{milliseconds} * 1000;
  // Not 0, so that a time of nothing counts as running out.
  ssize_t got = -1;
  while (got != 0 && monotonic_microseconds() < deadline) {
    pollfd readable = {program.descriptor, POLLIN, 0};
    poll(&readable, 1, 20);
    char buffer[4096];
    // Read even when poll has found nothing: the descriptor doesn't block, so `got` is then -1 and
    // the deadline is looked at again after at most 20 milliseconds or so. Only 0, when nobody
    // holds the writing end any more, is success.
    got = read(program.descriptor, buffer, sizeof buffer);
    if (got > 0) text.append(buffer, static_cast<size_t>(got));
  }
  close(program.descriptor);
  // Killed before another thread may wait for it, while the number surely is still the child's.
  // What was read until then stays in `text`, and the exit status is not looked at.
  if (got != 0) kill(program.process, SIGKILL);
  leave_to_itself(program.process);
  return got == 0 ? Error::none : Error::busy;
}

Error run_shell(const std::string& command, int& status, const std::function<bool()>& goes_on) {
  ChildSignals signals;
  // The group has no number set, so the child founds one with its own process number. That is what
  // lets end_shell_command reach all that is in it.
  signals.add_flags(POSIX_SPAWN_SETPGROUP);
  pid_t child;
  const Error error = spawn({"/bin/sh", "-c", command}, nullptr, signals, child);
  if (error != Error::none) return error;
  // There is room for one command, so two calls must not overlap.
  shell_command = child;
  // The pauses are 1, 2, 4, 8 and then 16 milliseconds: short commands return soon, and long ones
  // cost little.
  for (unsigned wait = 1; !has_ended(child, status); wait = std::min(2 * wait, 16u)) {
    // The loop goes on after the kill until the shell has been waited for, so the status is then
    // usually 137.
    if (!goes_on()) end_shell_command();
    sleep_milliseconds(wait);
  }
  shell_command = 0;
  return Error::none;
}

void end_shell_command() {
  // Read once and tested, since kill with 0 would strike this program's own process group. The
  // minus sign addresses the group.
  if (const pid_t command = shell_command) kill(-command, SIGKILL);
}

}  // namespace rip::platform
