// Input channels whose one job comes through the ring, many times as long as that, and which take
// answers. They start in a batch, and refuse a `Count` of 13; with 14 the sender falls silent in
// the middle of the job, which has a second.
#include <algorithm>
#include <optional>
#include <string>

#include "plugins/support/channel_ring.h"
#include "plugins/support/config_keys.h"
#include "plugins/support/messages.h"

namespace rip::plugin {
namespace {

constexpr ConfigKey kKeys[] = {{ConfigKind::integer, "/Count", 0, 0, 0, 1000000}};
constexpr ChannelClass kClass = {0,  "Stream", 0, kClassBatchedStart, 0, sizeof(size_t), 0,
                                 20, 20,       {}};
constexpr int32_t kSilent = 14;
std::optional<PfiMessageBuffer> messages;
std::string job;

template <typename Block>
Block& as(void* parameters) {
  return *static_cast<Block*>(parameters);
}

int32_t count_of(const ChannelBlock& channel) {
  return *static_cast<const int32_t*>(channel.parameters);
}

void tell(const ChannelBlock& channel, const std::string& what) {
  messages->print("stream " + std::string(channel.name) + ": " + what + "\n");
}

void start(ChannelStartBlock& block) {
  if (block.channel) block.channel->job_waiting = block.channel->name[0] != '(';
  if (!block.channel) {
    block.resolved = block.queued;
    messages->print("stream: " + std::to_string(block.queued) + " started\n");
  }
  block.done = 1;
}

void open(JobOpenBlock& block) {
  // It takes its time.
  block.done = ++block.own[0] == 3;
  if (!block.done || !(block.modes & kJobRead)) return;
  job = "0\n";
  for (int i = 0; i < count_of(*block.channel); ++i) job += "1 add\n";
  job += "=\n";
  if (count_of(*block.channel) == kSilent) job = "1 statusdict /setjobtimeout get exec\n";
  as<size_t>(block.channel->channel_data) = 0;
}

void transfer(JobDataBlock& block) {
  ChannelBlock& channel = *block.channel;
  if (block.kind == JobDataBlock::kSend) {
    return tell(channel, "answer " + std::string(block.data, block.data + block.size - 1));
  }
  size_t& sent = as<size_t>(channel.channel_data);
  // Until the ring is full, in pieces that don't divide it.
  for (std::span<uint8_t> room;
       sent < job.size() && !(room = ring_window(channel.ring, 999)).empty();) {
    const size_t count = std::min(room.size(), job.size() - sent);
    std::copy_n(job.begin() + ptrdiff_t(sent), count, room.begin());
    ring_commit(channel.ring, int64_t(count));
    sent += count;
    if (sent == job.size() && count_of(channel) != kSilent)
      channel.job_result = ChannelBlock::kJobComplete;
  }
}

int16_t describe(Selector selector, ConfigBlock& block) {
  if (block.config_class != kChannelConfig) return -1;
  if (selector == Selector::config_keys_size)
    as<uint32_t>(block.result) = uint32_t(pfi_key_table_size(kKeys));
  if (selector == Selector::config_size) as<uint32_t>(block.result) = sizeof(int32_t);
  if (selector == Selector::config_keys) pfi_key_table_copy(block.result, kKeys);
  if (selector == Selector::config_defaults) as<int32_t>(block.result) = 1;
  return 0;
}

void answer_channel(Selector selector, void* parameters) {
  if (selector == Selector::class_begin) as<ClassBeginBlock>(parameters).done = 1;
  if (selector == Selector::class_end) as<ClassEndBlock>(parameters).done = 1;
  if (selector == Selector::channel_start) start(as<ChannelStartBlock>(parameters));
  if (selector == Selector::channel_stop) as<ChannelStopBlock>(parameters).done = 1;
  if (selector == Selector::job_open) open(as<JobOpenBlock>(parameters));
  if (selector == Selector::job_data) transfer(as<JobDataBlock>(parameters));
  if (selector == Selector::channel_change) {
    auto& block = as<ChannelChangeBlock>(parameters);
    block.error = count_of(*block.channel) == 13;
    block.done = 1;
  }
  if (selector == Selector::job_close) {
    auto& block = as<JobCloseBlock>(parameters);
    tell(*block.channel, block.failed ? "failed" : "done");
    block.done = 1;
  }
}

int16_t answer(Selector selector, PluginContext& context, void* parameters) {
  if (selector == Selector::identify) {
    as<IdentifyBlock>(parameters).kind = PluginKind::input;
    as<IdentifyBlock>(parameters).compatible = 1;
  }
  if (selector == Selector::start) messages.emplace(context);
  if (selector == Selector::stop) messages.reset();
  if (selector == Selector::messages) messages->exchange(as<MessageBlock>(parameters));
  if (selector == Selector::channel_class) {
    auto& block = as<ChannelClassBlock>(parameters);
    *block.description = kClass;
    block.found = block.index == 1;
  }
  if (selector >= Selector::config_keys_size && selector <= Selector::config_defaults) {
    return describe(selector, as<ConfigBlock>(parameters));
  }
  answer_channel(selector, parameters);
  return 0;
}

}  // namespace
}  // namespace rip::plugin

RIP_PLUGIN_EXPORT int16_t PLUGIN(int16_t selector, void* context, void* parameters) {
  return rip::plugin::answer(rip::Selector(selector), *static_cast<rip::PluginContext*>(context),
                             parameters);
}
