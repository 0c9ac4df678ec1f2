// Threads that compute for another.
#pragma once

#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <future>
#include <mutex>
#include <thread>
#include <vector>

namespace rip::platform {

// For the calling thread. It keeps its share of time, but does not push aside the thread that has
// woken it, which may have more work to hand out.
void run_as_worker();

// Nobody has to wait for it. One that stands for no task is done, too.
inline bool is_done(const std::future<void>& task) {
  return !task.valid() || task.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
}

// Begins tasks in the order in which they come, on threads that are started as they are needed. To
// wake one is not cheap, so whoever brings tasks wakes no more than one at a time, and that one
// wakes two more as long as there are tasks. When it goes it waits for those that are begun, and
// drops the others.
class TaskThreads {
 public:
  explicit TaskThreads(size_t most) : most_(most) {}
  ~TaskThreads();

  // Where there is no thread to be had, the task is done at once. What it throws is in the future.
  std::future<void> run(std::function<void()> task);

 private:
  void work();
  void wake(size_t most, std::unique_lock<std::mutex>& lock);

  const size_t most_;
  std::vector<std::thread> threads_;

  std::mutex mutex_;  // over what follows
  std::condition_variable task_waits_;
  std::deque<std::packaged_task<void()>> tasks_;
  size_t idle_ = 0;
  size_t woken_ = 0;  // of them, which have not looked for tasks yet
  bool ending_ = false;
};

}  // namespace rip::platform
