// The plug-in that makes jobs of the files which arrive in folders.
#include <memory>
#include <optional>
#include <vector>

#include "plugins/spool/spool_channel.h"
#include "plugins/support/input_plugin.h"

namespace rip::plugin::spool {
namespace {

constexpr int64_t kCannotWrite = 5, kNoJob = 6;

constexpr uint32_t kServices[] = {
    0x2001, 0x2002, 0x2008,                          // error records
    0x3001, 0x3002, 0x3006, 0x3007, 0x3008, 0x3009,  // files
    0x300A, 0x300B, 0x300C, 0x300D,                  // folders
    0x3020, 0x3028, 0x3029,                          // what they are
    0x5001, 0x6001,                                  // the monitor, PostScript's names
    0x7001, 0x7009, 0x700A, 0x700B, 0x7010, 0x7018,  // texts
};

constexpr ChannelClass kClass = {.layout = 0,
                                 .name = "SpoolFolder",
                                 .config_id = 0,
                                 .flags = 8,
                                 .spare1 = -1,
                                 .channel_data_size = 6196,
                                 .class_data_size = 0,
                                 .timing1 = 1000,
                                 .timing2 = -1,
                                 .spare2 = {}};
static_assert(sizeof(SpoolChannel) <= kClass.channel_data_size);

// It lives in the memory that the program keeps for the channel.
SpoolChannel& channel_of(const ChannelBlock* block) {
  return *static_cast<SpoolChannel*>(block->channel_data);
}

Opening& opening_in(int64_t (&words)[4]) {
  static_assert(sizeof(Opening) == sizeof words);
  return reinterpret_cast<Opening&>(words);
}

template <class Block>
void continue_opening(Block& block) {
  const auto progress = channel_of(block.channel).continue_opening(opening_in(block.own));
  block.done = progress != SpoolChannel::Progress::going_on;
  block.error = progress == SpoolChannel::Progress::refused;
}

class SpoolPlugin : public InputPlugin {
 public:
  SpoolPlugin()
      : InputPlugin({.name = "SPOOL",
                     .greeting = "! Spool Folder Plugin, version 1.0\n",
                     .channels = kClass,
                     .services = kServices,
                     .config_size = sizeof(SpoolConfig),
                     .keys = spool_keys(),
                     .controls = spool_dialog_items()}) {}

 private:
  void begin(PluginContext& context) override {
    const std::string ended = context.data_folder + std::string("Config/EndedJobs");
    spooler_.emplace(Spooler{context, messages(), EndedFiles(ended)});
  }
  void end() override { spooler_.reset(); }

  void set_defaults(const PluginContext&, void* record) override {
    *static_cast<SpoolConfig*>(record) = default_spool_config();
  }

  void start(ChannelStartBlock& block) override {
    Opening& opening = opening_in(block.own);
    if (opening.step == 0) {
      new (block.channel->channel_data) SpoolChannel(*spooler_, *block.channel);
      opening = {0, 0, 1, 1 << kErrorFolder | 1 << kCompleteFolder};
    }
    continue_opening(block);
    if (block.error) std::destroy_at(&channel_of(block.channel));
    if (!block.done || block.error) return;
    spooler_->open_channels.push_back(&channel_of(block.channel));
    spooler_->spool_select_next();
  }

  void change(ChannelChangeBlock& block) override {
    Opening& opening = opening_in(block.own);
    if (opening.step == 0 &&
        !channel_of(block.channel).plan_change({block.keys, size_t(block.count)}, opening)) {
      block.error = 1;
      return;
    }
    continue_opening(block);
  }

  void stop(ChannelStopBlock& block) override {
    SpoolChannel* channel = &channel_of(block.channel);
    if (std::erase(spooler_->open_channels, channel)) std::destroy_at(channel);
    spooler_->spool_select_next();
  }

  void open_job(JobOpenBlock& block) override {
    if (block.modes & kJobWrite) {
      block.error = kCannotWrite;
    } else if ((block.modes & kJobRead) && !channel_of(block.channel).begin_job()) {
      block.error = kNoJob;
    }
  }

  void close_job(JobCloseBlock& block) override {
    if (!(block.modes & kJobRead)) return;
    const EndedJob& ended =
        channel_of(block.channel).end_job(block.failed != 0, block.without_page != 0, block.read);
    if (!ended.file.empty()) block.file = ended.file.c_str();
    if (!ended.place.empty()) block.place = ended.place.c_str();
    block.stays = ended.stays;
  }

  bool serve(ChannelBlock& channel) override { return channel_of(&channel).serve(); }

  std::optional<Spooler> spooler_;
};

}  // namespace
}  // namespace rip::plugin::spool

RIP_PLUGIN_EXPORT int16_t PLUGIN(int16_t selector, void* context, void* parameters) {
  static rip::plugin::spool::SpoolPlugin plugin;
  return plugin.call(rip::Selector(selector), context, parameters);
}
