// A thread does the writing.
#include "platform/standard_output.h"

#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <string>
#include <thread>

namespace rip::platform {
namespace {

// Callers put text into one shared buffer, and a detached thread takes it out and writes it with
// the lock released. So a reader that stands still holds up that thread and no caller. `speaking`
// marks text that has left the buffer but isn't written yet, and finish_saying needs both to be
// clear.
constexpr size_t kMostWaiting = 1 << 20;
constexpr std::chrono::milliseconds kPatience(300);

struct Speech {
  std::mutex mutex;
  std::condition_variable more, done;
  std::string waiting;
  bool speaking = false;
};

void write_all(std::string_view text) {
  while (!text.empty()) {
    const ssize_t written = write(STDOUT_FILENO, text.data(), text.size());
    // With any other error the rest of this text is given up.
    if (written < 0 && errno != EINTR) return;
    if (written > 0) text.remove_prefix(static_cast<size_t>(written));
  }
}

void speak(Speech& speech) {
  std::unique_lock lock(speech.mutex);
  for (std::string text;;) {
    speech.more.wait(lock, [&] { return !speech.waiting.empty(); });
    text.clear();
    text.swap(speech.waiting);
    speech.speaking = true;
    lock.unlock();
    write_all(text);
    lock.lock();
    speech.speaking = false;
    if (speech.waiting.empty()) speech.done.notify_all();
  }
}

// Never freed: the thread may be stuck when the program ends.
Speech& speech() {
  static Speech& only = *[] {
    auto* made = new Speech;
    std::thread(speak, std::ref(*made)).detach();
    return made;
  }();
  return only;
}

}  // namespace

void say(std::string_view text) {
  Speech& to = speech();
  const std::lock_guard lock(to.mutex);
  // Tested before the text is added, so a text is taken whole or not at all, and the buffer may
  // pass the limit by one text.
  if (to.waiting.size() > kMostWaiting) return;
  to.waiting += text;
  to.more.notify_one();
}

void finish_saying() {
  Speech& of = speech();
  std::unique_lock lock(of.mutex);
  of.done.wait_for(lock, kPatience, [&] { return of.waiting.empty() && !of.speaking; });
}

}  // namespace rip::platform
