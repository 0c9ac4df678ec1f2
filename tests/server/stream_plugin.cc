// Input channels whose one job comes through the ring, many times as long as that, and which take
// answers. They start in a batch, and refuse a `Count` of 13; with 14 the sender falls silent in
// the middle of the job, which has a second.
#include <algorithm>
#include <string>

#include "plugins/support/channel_ring.h"
#include "plugins/support/input_plugin.h"

namespace rip::plugin {
namespace {

constexpr ConfigKey kKeys[] = {{ConfigKind::integer, "/Count", 0, 0, 0, 1000000}};
constexpr ChannelClass kClass = {0,  "Stream", 0, kClassBatchedStart, 0, sizeof(size_t), 0,
                                 20, 20,       {}};
constexpr int32_t kSilent = 14;

int32_t count_of(const ChannelBlock& channel) {
  return *static_cast<const int32_t*>(channel.parameters);
}

class StreamPlugin : public InputPlugin {
 public:
  StreamPlugin()
      : InputPlugin(
            {.name = "stream", .channels = kClass, .config_size = sizeof(int32_t), .keys = kKeys}) {
  }

 private:
  void tell(const ChannelBlock& channel, const std::string& what) {
    messages().print("stream " + std::string(channel.name) + ": " + what + "\n");
  }

  void set_defaults(const PluginContext&, void* record) override {
    *static_cast<int32_t*>(record) = 1;
  }

  void start(ChannelStartBlock& block) override {
    if (block.channel) {
      block.channel->job_waiting = block.channel->name[0] != '(';
    } else {
      block.resolved = block.queued;
      messages().print("stream: " + std::to_string(block.queued) + " started\n");
    }
  }

  void change(ChannelChangeBlock& block) override { block.error = count_of(*block.channel) == 13; }

  void open_job(JobOpenBlock& block) override {
    // It takes its time.
    block.done = ++block.own[0] == 3;
    if (!block.done || !(block.modes & kJobRead)) return;
    job_ = "0\n";
    for (int i = 0; i < count_of(*block.channel); ++i) job_ += "1 add\n";
    job_ += "=\n";
    if (count_of(*block.channel) == kSilent) job_ = "1 statusdict /setjobtimeout get exec\n";
    sent_in(*block.channel) = 0;
  }

  void close_job(JobCloseBlock& block) override {
    tell(*block.channel, block.failed ? "failed" : "done");
  }

  bool serve(ChannelBlock& channel) override {
    size_t& sent = sent_in(channel);
    // Until the ring is full, in pieces that don't divide it.
    for (std::span<uint8_t> room;
         sent < job_.size() && !(room = ring_window(channel.ring, 999)).empty();) {
      const size_t count = std::min(room.size(), job_.size() - sent);
      std::copy_n(job_.begin() + ptrdiff_t(sent), count, room.begin());
      ring_commit(channel.ring, int64_t(count));
      sent += count;
      if (sent == job_.size() && count_of(channel) != kSilent)
        channel.job_result = ChannelBlock::kJobComplete;
    }
    return true;
  }

  void take_answer(ChannelBlock& channel, std::string_view text) override {
    tell(channel, "answer " + std::string(text.substr(0, text.size() - 1)));
  }

  static size_t& sent_in(ChannelBlock& channel) {
    return *static_cast<size_t*>(channel.channel_data);
  }

  std::string job_;
};

}  // namespace
}  // namespace rip::plugin

RIP_PLUGIN_EXPORT int16_t PLUGIN(int16_t selector, void* context, void* parameters) {
  static rip::plugin::StreamPlugin plugin;
  return plugin.call(rip::Selector(selector), context, parameters);
}
