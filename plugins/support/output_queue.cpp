// Requests start in the order of their submission, and come back in it.
#include "plugins/support/output_queue.h"

#include <algorithm>

#include "platform/clock.h"

namespace rip::plugin {
namespace {

using Action = OutputRequest::Action;
using State = OutputRequest::State;

constexpr OutputStatusText kUsualTexts[] = {
    {kStatusSuccess, "Success", "No error detected"},
    {kStatusCancelled, "Cancelled", "Request was cancelled"},
    {kStatusTimeout, "Timeout", "Request did not complete within specified interval"},
    {kStatusError, "Error", "Unknown error"},
    {kStatusOverflow, "Overflow", "Input data lost due to overflow"},
};

int64_t monotonic_seconds() {
  return platform::monotonic_microseconds() / 1000000;
}

bool writes(const OutputRequest& request) {
  return request.action == Action::write || request.action == Action::seek;
}

}  // namespace

void OutputBackEnd::rest(OutputRequest&) {
  platform::sleep_milliseconds(1);
}

OutputQueue::OutputQueue(OutputBackEnd& back_end, Clock clock)
    : back_end_(back_end),
      clock_(clock ? std::move(clock) : monotonic_seconds),
      mode_(back_end.start(parameters_)) {}

OutputQueue::~OutputQueue() {
  if (started()) back_end_.stop();
}

// ---------------------------------------------------------------- the scheduler

bool OutputQueue::end_first_active() {
  if (active_.empty()) return false;
  OutputRequest& request = *active_.front();
  if (!request.finished) {
    const bool limited = request.time_limit != OutputRequest::kNoLimit;
    if (limited && clock_() - request.started_at > request.time_limit)
      request.state = State::overdue;
    back_end_.poll(request);
    if (!request.finished) return false;
  }
  request.state = State::done;
  active_.pop_front();
  done_.push_back(&request);
  if (request.action == Action::open && request.status == kStatusSuccess) opened_ = true;
  const bool failed = writes(request) && request.status > kStatusCancelled;
  if (failed && mode_ == OutputBackEnd::Mode::direct) cancel();
  return true;
}

bool OutputQueue::start_first_pending() {
  if (pending_.empty()) return false;
  OutputRequest& request = *pending_.front();
  const bool overlaps =
      request.action == Action::read || (writes(request) && mode_ == OutputBackEnd::Mode::queued);
  if (!request.finished && !active_.empty() && !(opened_ && overlaps)) return false;
  pending_.pop_front();
  active_.push_back(&request);
  if (request.finished) return true;  // cancelled
  request.state = State::started;
  request.started_at = clock_();
  if (request.action == Action::close) opened_ = false;
  back_end_.begin(request);
  return true;
}

void OutputQueue::schedule() {
  while (end_first_active() || start_first_pending()) continue;
}

void OutputQueue::cancel() {
  constexpr int kGrace = 30;
  for (OutputRequest* request : pending_) {
    request->status = kStatusCancelled;
    request->finished = true;
  }
  for (OutputRequest* request : active_) {
    const int most = int(clock_() - request->started_at) + kGrace;
    const bool limited = request->time_limit != OutputRequest::kNoLimit;
    request->time_limit = limited ? std::min(request->time_limit, most) : most;
  }
}

// ---------------------------------------------------------------- requests

OutputRequest* OutputQueue::make_request(std::optional<size_t> limit) {
  if (!started() || (limit && requests_.size() >= *limit)) return nullptr;
  return &requests_.emplace_back();
}

void OutputQueue::release(OutputRequest& request) {
  if (request.state != State::free) return;
  requests_.remove_if([&](const OutputRequest& other) { return &other == &request; });
}

void OutputQueue::submit(OutputRequest& request) {
  if (request.state != State::free) return;
  request.state = State::submitted;
  request.status = kStatusSuccess;
  request.detail = 0;
  request.finished = request.action > Action::seek;
  if (request.finished) request.status = kStatusError;
  pending_.push_back(&request);
  schedule();
}

OutputRequest* OutputQueue::next_completed() {
  schedule();
  if (done_.empty()) return nullptr;
  OutputRequest* request = done_.front();
  done_.pop_front();
  request->state = State::free;
  return request;
}

void OutputQueue::submit_and_wait(OutputRequest& request) {
  for (submit(request); request.state != State::done; schedule()) back_end_.rest(*active_.front());
  std::erase(done_, &request);
  request.state = State::free;
}

std::vector<OutputQueue::Channel> OutputQueue::channels(int time_limit) {
  std::vector<Channel> found;
  OutputRequest* query = make_request();
  if (!query) return found;
  query->time_limit = time_limit;
  for (query->first = true;; query->first = false) {
    query->channel_name = nullptr;
    submit_and_wait(*query);
    if (query->status != kStatusSuccess || !query->channel_name) break;
    found.push_back({query->channel, query->channel_name});
  }
  release(*query);
  return found;
}

const OutputStatusText* OutputQueue::status_text(int status) const {
  for (std::span<const OutputStatusText> texts : {back_end_.status_texts(), {kUsualTexts}}) {
    const auto found = std::ranges::find(texts, status, &OutputStatusText::status);
    if (found != texts.end()) return &*found;
  }
  return nullptr;
}

}  // namespace rip::plugin
