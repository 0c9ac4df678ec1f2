// A hint to the scheduler, and a queue of tasks.
#include "platform/threads.h"

#include <sched.h>

#include <algorithm>
#include <system_error>

namespace rip::platform {

// A policy that the administrator has chosen stays.
void run_as_worker() {
  const sched_param none = {};
  if (sched_getscheduler(0) == SCHED_OTHER) sched_setscheduler(0, SCHED_BATCH, &none);
}

TaskThreads::~TaskThreads() {
  {
    const std::lock_guard lock(mutex_);
    ending_ = true;
  }
  task_waits_.notify_all();
  // Tasks that are still queued are destroyed after this without having run, and their futures
  // then throw broken_promise.
  for (std::thread& thread : threads_) thread.join();
}

std::future<void> TaskThreads::run(std::function<void()> task) {
  std::packaged_task<void()> packed(std::move(task));
  std::future<void> done = packed.get_future();
  std::unique_lock lock(mutex_);
  try {
    // The tasks that wait already have a claim on the idle threads: with two idle and two queued,
    // this one needs a third.
    if (idle_ <= tasks_.size() && threads_.size() < most_)
      threads_.emplace_back([this] { work(); });
  } catch (const std::system_error&) {
    // Those that there are will do.
  }
  if (threads_.empty()) {
    // The task may call `run` itself, which would lock the mutex twice.
    lock.unlock();
    packed();
  } else {
    tasks_.push_back(std::move(packed));
    wake(woken_ == 0, lock);
  }
  return done;
}

// Lets go of the lock.
void TaskThreads::wake(size_t most, std::unique_lock<std::mutex>& lock) {
  // Spares threads that were notified but haven't run yet. The inner minimum keeps the unsigned
  // difference from wrapping.
  size_t count = std::min({most, tasks_.size(), idle_ - std::min(woken_, idle_)});
  woken_ += count;
  lock.unlock();
  while (count-- > 0) task_waits_.notify_one();
}

void TaskThreads::work() {
  run_as_worker();
  for (;;) {
    std::unique_lock lock(mutex_);
    while (tasks_.empty() && !ending_) {
      ++idle_;
      task_waits_.wait(lock);
      --idle_;
      // A wait may also end without a notification, so the count is held at 0.
      woken_ -= woken_ > 0;
    }
    if (ending_) return;
    std::packaged_task<void()> task = std::move(tasks_.front());
    tasks_.pop_front();
    wake(2, lock);
    task();
  }
}

}  // namespace rip::platform
