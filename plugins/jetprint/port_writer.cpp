// The thread at the port.
#include "plugins/jetprint/port_writer.h"

#include <chrono>
#include <utility>

namespace rip::plugin::jetprint {
namespace {

// Nothing may be thrown out of a thread.
Status guarded(const PortWriter::Task& task, Port& port) {
  // Runs tasks on the port one after the other, on a thread that the first add() starts and stop()
  // joins. A task stays in the queue until it is done, so an empty queue means that the port is
  // free, and run_first_chance() may then use it on the caller's thread.
  try {
    return task(port);
  } catch (const std::exception&) {
    return Status::unknown;
  }
}

}  // namespace

void PortWriter::add(Task task) {
  const std::lock_guard lock(mutex_);
  if (!thread_.joinable()) thread_ = std::thread(&PortWriter::work, this);
  tasks_.push_back(std::move(task));
  changed_.notify_all();
}

void PortWriter::run_first_chance(Task task) {
  // This holds only while a single thread adds tasks, since no lock is kept during the task.
  if (!is_idle()) return add(std::move(task));
  const Status status = task(port_);
  const std::lock_guard lock(mutex_);
  note(status);
}

bool PortWriter::is_idle() {
  const std::lock_guard lock(mutex_);
  return tasks_.empty();
}

bool PortWriter::wait_until_idle(int milliseconds) {
  std::unique_lock lock(mutex_);
  return changed_.wait_for(lock, std::chrono::milliseconds(milliseconds),
                           [this] { return tasks_.empty(); });
}

Status PortWriter::take_failure() {
  const std::lock_guard lock(mutex_);
  return std::exchange(failure_, Status::none);
}

void PortWriter::note(Status status) {
  if (failure_ == Status::none) failure_ = status;
}

void PortWriter::stop() {
  if (!thread_.joinable()) return;
  // Comes before the join, so that a task waiting at the port fails instead of holding it up.
  port_.set_impatient(true);
  {
    const std::lock_guard lock(mutex_);
    stopping_ = true;
    changed_.notify_all();
  }
  thread_.join();
  stopping_ = false;
  port_.set_impatient(false);
}

void PortWriter::work() {
  std::unique_lock lock(mutex_);
  for (;;) {
    changed_.wait(lock, [this] { return stopping_ || !tasks_.empty(); });
    // Stopping ends the thread only once the queue is empty.
    if (tasks_.empty()) return;
    // The reference stays good without the lock: push_back() moves no element of a deque, and only
    // this thread removes any.
    const Task& task = tasks_.front();
    lock.unlock();
    const Status status = guarded(task, port_);
    lock.lock();
    // Noted before the task leaves the queue, so whoever finds it idle also finds the failure.
    note(status);
    tasks_.pop_front();
    changed_.notify_all();
  }
}

}  // namespace rip::plugin::jetprint
