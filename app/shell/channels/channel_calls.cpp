// The calls that start, change and stop channels, and open and close their jobs.
#include "app/shell/channels/channel_calls.h"

#include <algorithm>
#include <utility>

#include "app/managers/page_setup_manager.h"
#include "app/shell/alerts.h"
#include "app/shell/gui_timers.h"
#include "app/shell/jobs/job_file.h"
#include "app/shell/memory_sizes.h"
#include "app/shell/operator_side.h"
#include "app/shell/progress_slots.h"

namespace rip {
namespace {

constexpr int kPublishingSlot = 8;
std::vector<std::string> publishing;

bool is_internal(const InputChannel& channel) {
  return channel.channel_class->has(kClassInternal);
}

template <typename... Arguments>
void inform(const InputChannel& channel, std::string_view format, const Arguments&... arguments) {
  if (!is_internal(channel)) gui_monitor_puts(message_text(format, arguments...) + "\n");
}

template <typename... Arguments>
void complain(const InputChannel& channel, std::string_view format, const Arguments&... arguments) {
  const std::string text = message_text(format, arguments...);
  channel.reserved() ? gui_monitor_puts(text + "\n") : alert_text(text);
}

void show_publishing(const InputChannel& channel, bool begins) {
  if (is_internal(channel)) return;
  if (begins && publishing.empty()) OpenProgressSlot("Publishing", kPublishingSlot, 0, 0);
  if (begins) publishing.emplace_back(channel.name());
  if (!begins) std::erase(publishing, channel.name());
  if (publishing.empty()) return CloseProgressSlot(kPublishingSlot, 0);
  SetProgressTitle(publishing.front(), kPublishingSlot);
}

void forget_job(InputChannel& channel) {
  channel.block.job_waiting = 0;
  channel.block.flags &= ~ChannelBlock::kJobTaken;
}

void release_data(InputChannel& channel) {
  channel.data = {};
  channel.block.channel_data = nullptr;
}

// Without an operator it is tried again at the next start.
void disable(InputChannel& channel) {
  inform(channel, "Disabling failed channel %s", channel.name());
  channel.settings.enable = false;
  channel.start_failed = !IsAttended();
  ChannelsChanged(!channel.reserved() && IsAttended());
}

void resolve_start(InputChannel& channel, bool failed) {
  channel.queued = false;
  channel.running = !failed;
  channel.next_service = 0;
  show_publishing(channel, false);
  if (!failed) return ChannelsChanged(false);
  disable(channel);
  complain(channel, "Failed to start channel %s.", channel.name());
  release_data(channel);
}

class StartCall final : public ChannelCall {
 public:
  explicit StartCall(InputChannel& channel) : ChannelCall(channel) {
    unasked_ = std::exchange(channel.unasked, false);
    block_.config_id = channel.block.config_id;
    block_.channel = channel.queued ? nullptr : &channel.block;
  }

 private:
  bool advance() override {
    std::deque<InputChannel*>& queue = channel().channel_class->start_queue;
    block_.queued = std::ssize(queue);
    block_.resolved = 0;
    const bool done = issue(Selector::channel_start, block_);
    if (done && block_.channel) {
      queue.push_back(&channel());
      channel().queued = true;
    }
    if (done && (block_.error || !channel().channel_class->has(kClassBatchedStart))) {
      block_.resolved = std::ssize(queue);
      block_.failed = block_.error;
    }
    for (int64_t i = 0; i < block_.resolved && !queue.empty(); ++i) {
      InputChannel& resolved = *queue.front();
      queue.pop_front();
      resolve_start(resolved, block_.failed != 0);
    }
    return done;
  }

  ChannelStartBlock block_;
};

class StopCall final : public ChannelCall {
 public:
  StopCall(InputChannel& channel, bool at_once)
      : ChannelCall(channel), block_{.channel = &channel.block, .at_once = at_once} {}

 private:
  bool advance() override {
    if (!issue(Selector::channel_stop, block_)) return false;
    forget_job(channel());
    release_data(channel());
    channel().running = false;
    ChannelsChanged(!channel().settings.enable && !channel().reserved());
    if (block_.error) complain(channel(), "Error in stopping channel %s.", channel().name());
    return true;
  }

  ChannelStopBlock block_;
};

class ChangeCall final : public ChannelCall {
 public:
  ChangeCall(InputChannel& channel, const std::vector<uint32_t>& values)
      : ChannelCall(channel), previous_(channel.parameters), wanted_(channel.settings.parameters) {
    unasked_ = std::exchange(channel.unasked, false);
    const std::vector<ConfigKey>& keys = channel.channel_class->channel_config.keys;
    for (int32_t row = 0; row < std::ssize(keys); ++row) {
      if (same_config_value(keys[row], values, previous_)) continue;
      rows_.push_back(row);
      copy_config_value(keys[row], values, channel.parameters);
    }
    block_ = {.channel = &channel.block,
              .count = std::ssize(rows_),
              .keys = rows_.data(),
              .previous = previous_.data()};
  }

 private:
  bool advance() override {
    InputChannel& changed = channel();
    succeeded_ = true;
    if (changed.running && !rows_.empty() && !issue(Selector::channel_change, block_)) return false;
    if (!succeeded_) std::ranges::copy(previous_, changed.parameters.begin());
    // What has been asked for meanwhile is the next change.
    if (changed.settings.parameters == wanted_) changed.settings.parameters = changed.parameters;
    // A list that was saved meanwhile may have values that are refused now.
    ChannelsChanged(!changed.reserved());
    return true;
  }

  std::vector<uint32_t> previous_, wanted_;
  std::vector<int32_t> rows_;
  ChannelChangeBlock block_;
};

class OpenCall final : public ChannelCall {
 public:
  OpenCall(InputChannel& channel, int64_t modes)
      : ChannelCall(channel), block_{.channel = &channel.block, .modes = modes} {
    if (!(modes & kJobRead)) return;
    constexpr int64_t kLeast = 64;
    channel.ring.resize(static_cast<size_t>(std::max(memory_sizes.actual.network, kLeast)) * 1024);
    channel.block.ring = {.buffer = channel.ring.data(), .size = std::ssize(channel.ring)};
    channel.block.job_result = 0;
    channel.job_opened = true;
  }

 private:
  bool advance() override {
    if (!issue(Selector::job_open, block_)) return false;
    if (succeeded_) {
      channel().open_modes |= block_.modes;
      if (block_.modes & kJobRead) channel().job_was_there = true;
    } else if (block_.modes & kJobRead) {
      channel().block.ring = {};
      forget_job(channel());
    }
    return true;
  }

  JobOpenBlock block_;
};

class CloseCall final : public ChannelCall {
 public:
  CloseCall(InputChannel& channel, int64_t told, int64_t modes, bool failed)
      : ChannelCall(channel),
        block_{.channel = &channel.block,
               .failed = failed,
               .modes = told,
               .without_page = channel.job_without_page,
               .read = JobFileWhenOpened()},
        modes_(modes) {}

 private:
  bool advance() override {
    if (!issue(Selector::job_close, block_)) return false;
    InputChannel& closed = channel();
    closed.open_modes &= ~modes_;
    if (!(modes_ & kJobRead)) return true;
    closed.job_file = block_.file ? block_.file : "";
    closed.job_file_place = block_.place ? block_.place : "";
    closed.job_file_stays = block_.stays != 0;
    closed.block.ring = {};
    closed.ring = {};
    closed.block.flags &= ~ChannelBlock::kJobTaken;
    if (!succeeded_ || block_.failed || block_.last) forget_job(closed);
    ChannelsChanged(false);
    return true;
  }

  JobCloseBlock block_;
  int64_t modes_;
};

}  // namespace

std::shared_ptr<ChannelCall> PrepareStart(InputChannel& channel) {
  if (channel.queued) {
    const bool first = channel.channel_class->start_queue.front() == &channel;
    return first ? std::make_shared<StartCall>(channel) : nullptr;
  }
  if (!IsPageSetupUsable(channel.settings.page_setup)) {
    complain(channel, "Channel %s uses invalid page setup %s.", channel.name(),
             channel.settings.page_setup);
    disable(channel);
    return nullptr;
  }
  channel.start_failed = false;
  channel.data = PluginMemory(channel.channel_class->record.description.channel_data_size);
  channel.block.channel_data = channel.data.data();
  inform(channel, "Publishing %s channel %s", channel.channel_class->name(), channel.name());
  show_publishing(channel, true);
  return std::make_shared<StartCall>(channel);
}

std::shared_ptr<ChannelCall> PrepareStop(InputChannel& channel, bool at_once) {
  inform(channel, "Stopping %s channel %s", channel.channel_class->name(), channel.name());
  return std::make_shared<StopCall>(channel, at_once);
}

std::shared_ptr<ChannelCall> PrepareChange(InputChannel& channel,
                                           const std::vector<uint32_t>& values) {
  return std::make_shared<ChangeCall>(channel, values);
}

std::shared_ptr<ChannelCall> PrepareOpen(InputChannel& channel, int64_t modes) {
  return std::make_shared<OpenCall>(channel, modes);
}

std::shared_ptr<ChannelCall> PrepareClose(InputChannel& channel, int64_t told, int64_t modes,
                                          bool failed) {
  return std::make_shared<CloseCall>(channel, told, modes, failed);
}

}  // namespace rip
