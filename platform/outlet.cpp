// Streams that leave the program. Descriptors don't block, and all waiting is done in short turns.
#include "platform/outlet.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <termios.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <utility>

#include "platform/clock.h"
#include "platform/process.h"

namespace rip::platform {
namespace {

// Opens a device, file, named pipe or program for writing and hands bytes on as fast as the other
// side takes them. A named pipe without a reader is only remembered on opening; `write` then opens
// it anew until one is there. Loops that wait look at the `impatient_` flag between pauses of at
// most 10 milliseconds, so another thread can end them with `busy`. `close` drains, closes and
// then waits for the program, while `abandon` kills it first and drops the rest.
constexpr int kTurn = 10;  // milliseconds

bool is_named_pipe(const std::string& path) {
  struct stat status;
  return stat(path.c_str(), &status) == 0 && S_ISFIFO(status.st_mode);
}

// A serial line would put a carriage return before each byte 10.
void pass_bytes_unchanged(int descriptor) {
  termios line;
  // Fails for anything but a terminal line, so files and pipes are left as they are.
  if (tcgetattr(descriptor, &line) != 0) return;
  line.c_oflag &= ~static_cast<tcflag_t>(OPOST);
  tcsetattr(descriptor, TCSANOW, &line);
}

// The signals for a lost reader and for a file that is too large go to the thread that writes.
ssize_t write_without_signals(int descriptor, std::string_view bytes, int& code) {
  // While blocked, a signal raised by the write stays pending; after a short or failed write it is
  // taken without waiting, before the old mask could let it through.
  sigset_t signals, before;
  sigemptyset(&signals);
  sigaddset(&signals, SIGPIPE);
  sigaddset(&signals, SIGXFSZ);
  pthread_sigmask(SIG_BLOCK, &signals, &before);
  const ssize_t written = ::write(descriptor, bytes.data(), bytes.size());
  code = errno;
  const timespec at_once = {};
  if (written != static_cast<ssize_t>(bytes.size())) sigtimedwait(&signals, nullptr, &at_once);
  pthread_sigmask(SIG_SETMASK, &before, nullptr);
  return written;
}

}  // namespace

Error Outlet::open(const std::string& path, Mode mode) {
  abandon();
  // Without blocking, a named pipe that nobody reads answers ENXIO instead of holding the call up.
  int flags = O_WRONLY | O_NONBLOCK | O_NOCTTY | O_CLOEXEC;
  if (mode != Mode::existing) flags |= O_CREAT | (mode == Mode::append ? O_APPEND : O_TRUNC);
  is_pipe_ = is_named_pipe(path);
  descriptor_ = ::open(path.c_str(), flags, 0666);
  if (descriptor_ >= 0) {
    pass_bytes_unchanged(descriptor_);
  } else if (is_pipe_ && errno == ENXIO) {
    unread_pipe_ = path;
  } else {
    return error_from_errno(errno);
  }
  return Error::none;
}

Error Outlet::open_program(const std::vector<std::string>& arguments) {
  abandon();
  PipedProgram program;
  const Error error = start_reader(arguments, program);
  descriptor_ = program.descriptor;
  process_ = program.process;
  is_pipe_ = true;
  return error;
}

Error Outlet::meet_reader() {
  while (!unread_pipe_.empty()) {
    if (impatient_) return Error::busy;
    sleep_milliseconds(kTurn);
    // `open` clears `unread_pipe_`, so it gets a copy, and sets it again if there is still no
    // reader. `existing` keeps a pipe that has vanished from being made anew as a plain file.
    const Error error = open(std::string(unread_pipe_), Mode::existing);
    if (error != Error::none) return error;
  }
  return descriptor_ >= 0 ? Error::none : Error::invalid;
}

Error Outlet::write(std::string_view bytes) {
  if (const Error error = meet_reader(); error != Error::none) return error;
  while (!bytes.empty()) {
    int code = 0;
    const ssize_t written = write_without_signals(descriptor_, bytes, code);
    if (written > 0) {
      bytes.remove_prefix(static_cast<size_t>(written));
      continue;
    }
    if (written < 0 && code != EAGAIN && code != EINTR) return error_from_errno(code);
    if (impatient_) return Error::busy;
    // A parallel port calls itself ready whatever the printer does.
    pollfd writable = {descriptor_, POLLOUT, 0};
    if (poll(&writable, 1, kTurn) > 0 && !is_pipe_) sleep_milliseconds(1);
  }
  return Error::none;
}

void Outlet::begin_part() {
  struct stat status;
  const bool is_file = fstat(descriptor_, &status) == 0 && S_ISREG(status.st_mode);
  part_ = is_file ? status.st_size : -1;
}

Error Outlet::drop_part() {
  // Taking `part_` out first makes a second call do nothing, as does the -1 of anything but a
  // regular file.
  const int64_t start = std::exchange(part_, -1);
  return start < 0 || ftruncate(descriptor_, start) == 0 ? Error::none : error_from_errno(errno);
}

Error Outlet::drain() {
  for (bool reader_gone = false; is_pipe_ && descriptor_ >= 0;) {
    int unread = 0;
    if (ioctl(descriptor_, FIONREAD, &unread) != 0 || unread == 0) break;
    // The count is read once more after the reader is seen to go, as it may have taken the last
    // bytes just before.
    if (reader_gone) return Error::io;
    if (impatient_) return Error::busy;
    pollfd trouble = {descriptor_, 0, 0};
    reader_gone = poll(&trouble, 1, 1) > 0;
  }
  return Error::none;
}

Error Outlet::wait_for_program() {
  int status = 0;
  while (!has_ended(process_, status)) {
    if (impatient_) return Error::busy;
    sleep_milliseconds(1);
  }
  process_ = -1;
  return status == 0 ? Error::none : Error::io;
}

Error Outlet::close() {
  Error error = drain();
  // When impatient, the descriptor is left to `abandon`, as closing it here would show a program a
  // regular end of its input.
  if (descriptor_ >= 0 && !impatient_ && ::close(std::exchange(descriptor_, -1)) != 0) {
    error = error_from_errno(errno);
  }
  if (error == Error::none && process_ >= 0) error = wait_for_program();
  abandon();
  return error;
}

void Outlet::abandon() {
  part_ = -1;
  unread_pipe_.clear();
  if (process_ >= 0) kill(-process_, SIGKILL);  // with what it has started
  if (descriptor_ >= 0) {
    tcflush(descriptor_, TCOFLUSH);  // or closing a serial line waits for it
    ::close(std::exchange(descriptor_, -1));
  }
  if (process_ >= 0) leave_to_itself(std::exchange(process_, -1));
}

}  // namespace rip::platform
