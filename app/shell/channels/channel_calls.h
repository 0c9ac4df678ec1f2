// The calls of an input plug-in that take their time: each is made again until the plug-in says
// that it is done, and then changes the channel.
#pragma once

#include <memory>
#include <optional>

#include "app/shell/alerts.h"
#include "app/shell/channels/input_channels.h"
#include "app/shell/gui_timers.h"

namespace rip {

class ChannelCall {
 public:
  explicit ChannelCall(InputChannel& channel) : channel_(channel.shared_from_this()) {}
  virtual ~ChannelCall() = default;

  // True when it is done.
  bool step() { return done_ = done_ || advance(); }
  bool done() const { return done_; }
  bool succeeded() const { return succeeded_; }
  InputChannel& channel() const { return *channel_; }

 protected:
  virtual bool advance() = 0;
  template <typename Block>
  bool issue(Selector selector, Block& block) {
    std::optional<Held> nobody;
    if (unasked_) nobody.emplace(operator_unasked);
    const bool done = ContinueChannelCall(*channel_->channel_class->plugin, selector, block);
    succeeded_ = done && block.error == 0;
    return done;
  }

  bool succeeded_ = false;
  bool unasked_ = false;  // the operator

 private:
  std::shared_ptr<InputChannel> channel_;
  bool done_ = false;
};

// Null for a channel that can't start, which is disabled then, or waits behind another.
std::shared_ptr<ChannelCall> PrepareStart(InputChannel& channel);
std::shared_ptr<ChannelCall> PrepareStop(InputChannel& channel, bool at_once);
std::shared_ptr<ChannelCall> PrepareChange(InputChannel& channel,
                                           const std::vector<uint32_t>& values);
std::shared_ptr<ChannelCall> PrepareOpen(InputChannel& channel, int64_t modes);
// The plug-in hears of the modes `told`. Afterwards a job waits only if it belongs to this one.
std::shared_ptr<ChannelCall> PrepareClose(InputChannel& channel, int64_t told, int64_t modes,
                                          bool failed);

}  // namespace rip
