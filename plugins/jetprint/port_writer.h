// The thread that does all that may have to wait for the port, one task after the other.
#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <thread>

#include "plugins/jetprint/port.h"
#include "plugins/jetprint/status.h"

namespace rip::plugin::jetprint {

class PortWriter {
 public:
  using Task = std::function<Status(Port&)>;

  ~PortWriter() { stop(); }

  void add(Task task);
  // For a task that never waits. It is done at once, unless others are still before it.
  void run_first_chance(Task task);

  bool is_idle();
  bool wait_until_idle(int milliseconds);
  // The first failure since the last call.
  Status take_failure();

  // Runs what is left without waiting for the port, and joins the thread.
  void stop();

 private:
  void work();
  void note(Status status);

  Port port_;
  std::mutex mutex_;
  std::condition_variable changed_;
  std::deque<Task> tasks_;  // the first is being done
  Status failure_ = Status::none;
  bool stopping_ = false;
  std::thread thread_;
};

}  // namespace rip::plugin::jetprint
