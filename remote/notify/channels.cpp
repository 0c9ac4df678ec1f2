// Channels and their workers. One lock guards all of it; it is never held during a call.
#include "remote/notify/channels.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <map>
#include <mutex>
#include <utility>

#include "remote/hooks/link.h"
#include "remote/system/process_watch.h"
#include "remote/system/threads.h"

namespace rip {
namespace {

using namespace std::chrono_literals;
using Lock = std::unique_lock<std::mutex>;

// After monitor text more is likely. While it gathers, the interpreter has no thread to wake.
constexpr auto kGathering = 40ms;
constexpr auto kLongDelay = 128s;
// What a call that is under way gets before it is given up. The consumer may be unregistering from
// within that very call; and where a process has been replaced, its successor may be answering it.
constexpr auto kLastCall = 2s;

struct Delivery {
  uint32_t consumer;
  NotificationEvent event;
};

struct NotificationChannel {
  std::string process;
  std::deque<Delivery> waiting;
  // Under way. A worker whose call is another one has been given up.
  std::shared_ptr<const Delivery> calling;
  int consumers = 0;
  bool idle = false;     // the worker waits for deliveries
  bool hurried = false;  // it is not to sleep
  std::condition_variable work, call_ended;
};

struct ConsumerEntry {
  std::shared_ptr<NotificationChannel> channel;
  std::shared_ptr<Consumer> consumer;
  Topics topics;
};

struct Registry {
  std::mutex mutex;
  std::map<uint32_t, ConsumerEntry, std::greater<>> entries;  // the newest is told first
  uint32_t next_id = 0;
};
Registry& registry = *new Registry;

void note_wanted_topics() {
  Topics all = 0;
  for (const auto& [id, entry] : registry.entries) all |= entry.topics;
  wanted_topics = all;
}

void hurry(NotificationChannel& channel) {
  channel.hurried = true;
  channel.work.notify_one();
}

// Answers the channel that it had.
std::shared_ptr<NotificationChannel> remove_entry(uint32_t id) {
  const auto node = registry.entries.extract(id);
  if (!node) return nullptr;
  NotificationChannel& channel = *node.mapped().channel;
  std::erase_if(channel.waiting, [&](const Delivery& one) { return one.consumer == id; });
  --channel.consumers;
  hurry(channel);
  note_wanted_topics();
  return node.mapped().channel;
}

// ---------------------------------------------------------------- the worker

enum class Outcome { done, unreachable, broken_off, consumer_gone, given_up };

Outcome call(Consumer& consumer, const NotificationEvent& event) {
  try {
    consumer.deliver(event);
  } catch (const CORBA::TRANSIENT&) {
    return Outcome::unreachable;
  } catch (const CORBA::COMM_FAILURE&) {
    return Outcome::broken_off;
  } catch (const CORBA::OBJECT_NOT_EXIST&) {
    return Outcome::consumer_gone;
  } catch (...) {
    // It would fare no better a second time.
  }
  return Outcome::done;
}

void end_call(NotificationChannel& channel) {
  channel.calling.reset();
  channel.call_ended.notify_all();
}

Outcome deliver_first(NotificationChannel& channel, Lock& lock) {
  const auto delivery = std::make_shared<const Delivery>(std::move(channel.waiting.front()));
  channel.waiting.pop_front();
  const uint32_t id = delivery->consumer;
  const std::shared_ptr<Consumer> consumer = registry.entries.at(id).consumer;
  channel.calling = delivery;
  channel.hurried = false;
  lock.unlock();
  const Outcome outcome = call(*consumer, delivery->event);
  lock.lock();
  if (channel.calling != delivery) return Outcome::given_up;
  end_call(channel);
  if (outcome == Outcome::consumer_gone) {
    process_watch_remove(id);
    remove_entry(id);
  }
  if (outcome == Outcome::done || !registry.entries.contains(id)) return Outcome::done;
  channel.waiting.push_front(*delivery);
  return outcome;
}

bool is_text(const Delivery& delivery) {
  return std::holds_alternative<event::MonitorText>(delivery.event);
}

void notification_worker(NotificationChannel& channel) {
  Lock lock(registry.mutex);
  auto sleep = [&](auto time) {
    channel.work.wait_for(lock, time, [&] { return channel.hurried; });
  };
  for (auto delay = 1s;;) {
    channel.idle = true;
    channel.work.wait(lock, [&] { return channel.consumers == 0 || !channel.waiting.empty(); });
    channel.idle = false;
    if (channel.consumers == 0) return;
    // One round, so that text which keeps coming is not sent a line at a time.
    Outcome outcome = Outcome::done;
    bool had_text = false;
    for (size_t left = channel.waiting.size();
         left > 0 && !channel.waiting.empty() && outcome == Outcome::done; --left) {
      had_text |= is_text(channel.waiting.front());
      outcome = deliver_first(channel, lock);
      if (outcome == Outcome::done) delay = 1s;
    }
    if (outcome == Outcome::given_up) return;
    if (outcome != Outcome::done) {
      sleep(delay);
      if (delay < kLongDelay) delay *= outcome == Outcome::unreachable ? 2 : 4;
    } else if (had_text) {
      sleep(kGathering);
    }
  }
}

void start_worker(std::shared_ptr<NotificationChannel> channel) {
  worker_run([channel] { notification_worker(*channel); });
}

std::shared_ptr<NotificationChannel> notification_channel_acquire(const std::string& process) {
  for (const auto& [id, entry] : registry.entries) {
    if (entry.channel->process == process) return entry.channel;
  }
  auto channel = std::make_shared<NotificationChannel>();
  channel->process = process;
  start_worker(channel);
  return channel;
}

// ---------------------------------------------------------------- posting

// Text joins that of the same job which still waits, unless another event has come between.
bool join_batch(NotificationChannel& channel, uint32_t id, const event::MonitorText& more) {
  for (auto last = channel.waiting.rbegin(); last != channel.waiting.rend(); ++last) {
    auto* batch = std::get_if<event::MonitorText>(&last->event);
    if (!batch) return false;
    if (last->consumer != id) continue;
    if (batch->job != more.job || batch->text.size() + more.text.size() > more.kLongest)
      return false;
    batch->text += more.text;
    return true;
  }
  return false;
}

}  // namespace

uint32_t consumer_register(const std::string& process, Topics topics,
                           std::unique_ptr<Consumer> consumer) {
  Lock lock(registry.mutex);
  const auto channel = notification_channel_acquire(process);
  registry.entries[registry.next_id] = {channel, std::move(consumer), topics};
  ++channel->consumers;
  note_wanted_topics();
  return registry.next_id++;
}

bool consumer_remove_by_id(uint32_t id) {
  process_watch_remove(id);
  Lock lock(registry.mutex);
  const auto channel = remove_entry(id);
  if (channel)
    channel->call_ended.wait_for(
        lock, kLastCall, [&] { return !channel->calling || channel->calling->consumer != id; });
  return channel != nullptr;
}

void consumer_retry(uint32_t id) {
  Lock lock(registry.mutex);
  const auto found = registry.entries.find(id);
  if (found == registry.entries.end()) return;
  const std::shared_ptr<NotificationChannel> channel = found->second.channel;
  hurry(*channel);
  const std::shared_ptr<const Delivery> call = channel->calling;
  if (!call) return;
  auto wanted = [&] { return registry.entries.contains(call->consumer); };
  if (wanted() && call->consumer != id) return;  // that consumer is retried, too
  if (channel->call_ended.wait_for(lock, kLastCall, [&] { return channel->calling != call; })) {
    return hurry(*channel);
  }
  start_worker(channel);
  if (wanted()) channel->waiting.push_front(*call);
  end_call(*channel);
}

void notify_queue_post(Topics topics, const NotificationEvent& event) try {
  const auto* text = std::get_if<event::MonitorText>(&event);
  Lock lock(registry.mutex);
  for (const auto& [id, entry] : registry.entries) {
    if (!(entry.topics & topics)) continue;
    NotificationChannel& channel = *entry.channel;
    if (!text || !join_batch(channel, id, *text)) channel.waiting.push_back({id, event});
    if (std::exchange(channel.idle, false)) channel.work.notify_one();
  }
} catch (const std::bad_alloc&) {
  // The job matters more than the news of it.
}

bool notification_channels_idle() {
  Lock lock(registry.mutex);
  return std::ranges::all_of(registry.entries, [](const auto& one) {
    return one.second.channel->waiting.empty() && !one.second.channel->calling;
  });
}

}  // namespace rip
