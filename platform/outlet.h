// Where a stream of bytes leaves the program: a device, a file, a named pipe or another program.
// Opening never waits. All else may wait without end, until another thread sets the flag that the
// outlet was made with; it then answers `busy`. A failure is an error, and never a signal.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "platform/error.h"

namespace rip::platform {

class Outlet {
 public:
  explicit Outlet(const std::atomic<bool>& impatient) : impatient_(impatient) {}
  ~Outlet() { abandon(); }
  Outlet(const Outlet&) = delete;
  Outlet& operator=(const Outlet&) = delete;

  enum class Mode { existing, replace, append };
  Error open(const std::string& path, Mode mode);
  // To the standard input of a program, started as by `run_program`.
  Error open_program(const std::vector<std::string>& arguments);

  Error write(std::string_view bytes);
  // A part of a file can be taken back until it is ended, before the file is closed. What has gone
  // elsewhere is gone.
  void begin_part();
  void end_part() { part_ = -1; }
  Error drop_part();
  // Until a pipe's reader has taken all that was written: it may fail without a look at it.
  Error drain();
  // A program must also end, and well.
  Error close();
  // A program is ended before it could take what it has for the whole.
  void abandon();

 private:
  Error meet_reader();
  Error wait_for_program();

  const std::atomic<bool>& impatient_;
  int descriptor_ = -1;
  int64_t part_ = -1;  // where it begins
  int process_ = -1;
  bool is_pipe_ = false;
  std::string unread_pipe_;  // a named one that had no reader yet
};

}  // namespace rip::platform
