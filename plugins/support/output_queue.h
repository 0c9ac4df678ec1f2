// Requests on their way from a device to where its data goes: a file, a port, anything slow. The
// device submits them and collects them done; it never waits unless it asks to.
#pragma once

#include <atomic>
#include <deque>
#include <functional>
#include <list>
#include <optional>
#include <span>

#include "plugins/support/parameters.h"

namespace rip::plugin {

// A back end has numbers of its own from 200 on.
enum OutputStatus : int {
  kStatusSuccess = 0,
  kStatusCancelled = 1,
  kStatusTimeout = 2,
  kStatusError = 3,
  kStatusOverflow = 4,
};
struct OutputStatusText {
  int status;
  const char* short_text;
  const char* long_text;
};

struct OutputRequest {
  enum class Action { query, open, close, read, write, seek };
  enum class State { free, submitted, started, overdue, done };
  enum class Whence { start, current, end };
  static constexpr int kNoLimit = -1;

  Action action = Action::query;
  int time_limit = kNoLimit;           // seconds; beyond them it is overdue, and goes on
  bool first = false;                  // a query: for the first channel, not the next
  int channel = 0;                     // to open; a query's answer
  const char* channel_name = nullptr;  // a query's answer; null behind the last
  std::vector<uint8_t> data;           // to write, or the room to read into
  Whence whence = Whence::start;
  int64_t offset = 0;

  int status = kStatusSuccess;
  int64_t detail = 0;  // the bytes that went over, or the system's error

  State state = State::free;  // this and the next are the queue's
  int64_t started_at = 0;
  // Set by the back end, from any thread, after which it leaves the request alone.
  std::atomic<bool> finished = false;
};

class OutputBackEnd {
 public:
  // In the queued mode it takes a write or seek before the last is done, and keeps their order.
  enum class Mode { failed, direct, queued };

  virtual ~OutputBackEnd() = default;
  // Adds the settings that it has. They stay where they are until it is stopped.
  virtual Mode start(Parameters& parameters) = 0;
  // Afterwards it touches no request.
  virtual void stop() = 0;
  virtual void begin(OutputRequest& request) = 0;
  // A turn for a back end without a thread, while the request is not finished.
  virtual void poll(OutputRequest&) {}
  // There is nothing else to do until the request is finished; may return earlier.
  virtual void rest(OutputRequest& request);
  virtual bool can_seek() const { return false; }
  virtual std::span<const OutputStatusText> status_texts() const { return {}; }
};

class OutputQueue {
 public:
  using Clock = std::function<int64_t()>;  // seconds

  // The back end must outlive it.
  explicit OutputQueue(OutputBackEnd& back_end, Clock clock = {});
  ~OutputQueue();
  OutputQueue(const OutputQueue&) = delete;
  OutputQueue& operator=(const OutputQueue&) = delete;

  bool started() const { return mode_ != OutputBackEnd::Mode::failed; }
  Parameters& parameters() { return parameters_; }

  // Null when there are as many as the limit. A request is the caller's to fill and to release,
  // except from `submit` until it has come back.
  OutputRequest* make_request(std::optional<size_t> limit = {});
  void release(OutputRequest& request);
  void submit(OutputRequest& request);
  OutputRequest* next_completed();  // the oldest, or null
  void submit_and_wait(OutputRequest& request);
  // What has not been started comes back cancelled; the rest is overdue within half a minute.
  void cancel();
  size_t outstanding() const { return pending_.size() + active_.size(); }
  // There is nothing else to do until the oldest has been carried out; may return earlier.
  void rest() {
    if (!active_.empty()) back_end_.rest(*active_.front());
  }

  struct Channel {
    int number;
    std::string name;
  };
  std::vector<Channel> channels(int time_limit = OutputRequest::kNoLimit);

  // Null for a status that nobody knows.
  const OutputStatusText* status_text(int status) const;

 private:
  void schedule();
  bool end_first_active();
  bool start_first_pending();

  OutputBackEnd& back_end_;
  Clock clock_;
  Parameters parameters_;
  OutputBackEnd::Mode mode_;
  bool opened_ = false;
  std::list<OutputRequest> requests_;
  std::deque<OutputRequest*> pending_, active_, done_;
};

}  // namespace rip::plugin
