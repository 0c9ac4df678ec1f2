// A thread's calls to other processes, which somebody else may give up. Left alone, each call that
// is never answered would keep its connection, and the ORB allows only so many to one process.
#pragma once

#include <memory>
#include <mutex>

namespace omni {
class giopStrand;  // a connection and its calls
}

namespace rip {

class Calls {
 public:
  Calls() = default;
  ~Calls() { note(nullptr); }
  Calls(const Calls&) = delete;
  Calls& operator=(const Calls&) = delete;

  // Breaks off the one that is under way, and all that follow.
  void give_up();
  // The connection of the one that is under way.
  void note(omni::giopStrand* strand);

 private:
  std::mutex mutex_;
  omni::giopStrand* strand_ = nullptr;
  bool given_up_ = false;
};

// While it lives, what this thread calls belongs to them.
class CallsOfThread {
 public:
  explicit CallsOfThread(std::shared_ptr<Calls> calls);
  ~CallsOfThread();
  CallsOfThread(const CallsOfThread&) = delete;
  CallsOfThread& operator=(const CallsOfThread&) = delete;

 private:
  std::shared_ptr<Calls> calls_;
};

// Once, when the ORB has been made.
void watch_calls();

}  // namespace rip
