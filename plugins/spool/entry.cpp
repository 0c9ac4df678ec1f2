// The plug-in that makes jobs of the files which arrive in folders.
#include <algorithm>
#include <cstring>
#include <exception>
#include <memory>
#include <new>

#include "plugins/spool/spool_channel.h"
#include "plugins/support/config_keys.h"
#include "plugins/support/host_records.h"

namespace rip::plugin::spool {
namespace {

constexpr int16_t kDone = 0, kRefused = 1, kFailed = -1;
constexpr int64_t kOldestHost = 14, kChannelDialog = 3, kDialogResource = 100;
constexpr int64_t kCannotWrite = 5, kNoJob = 6;

constexpr uint32_t kServices[] = {
    0x2001, 0x2002, 0x2008,                          // error records
    0x3001, 0x3002, 0x3006, 0x3008, 0x3009,          // files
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

struct Plugin {
  explicit Plugin(PluginContext& context)
      : messages(context),
        spooler{context, messages,
                EndedFiles(context.data_folder + std::string("Config/EndedJobs"))} {}

  PfiMessageBuffer messages;
  Spooler spooler;
  bool bound = false;
};
std::unique_ptr<Plugin> plugin;

template <class Block>
Block& block_of(void* parameters) {
  return *static_cast<Block*>(parameters);
}

// It lives in the memory that the program keeps for the channel.
SpoolChannel& channel_of(const ChannelBlock* block) {
  return *static_cast<SpoolChannel*>(block->channel_data);
}

Opening& opening_in(int64_t (&words)[4]) {
  static_assert(sizeof(Opening) == sizeof words);
  return reinterpret_cast<Opening&>(words);
}

// ---------------------------------------------------------------- the plug-in as a whole

void report_api_failure(uint32_t service, uint32_t code, const char* text) {
  char line[kMessageSize];
  std::snprintf(line, sizeof line, "SPOOL: PFI error %u (%s) in function 0x%x (=%u)\n", code, text,
                service, service);
  plugin->messages.print(line);
}

int16_t exchange(MessageBlock& block) {
  if (!plugin || !plugin->messages.exchange(block)) return kFailed;
  if (block.type != MessageBlock::kTakeResolver) return kDone;
  int64_t major = kOldestHost, minor = 0;
  plugin->bound = pfi_bind(kServices, major, minor, report_api_failure) == 0;
  return plugin->bound ? kDone : kFailed;
}

int16_t identify(IdentifyBlock& block) {
  if (block.layout < 1) return kFailed;
  block.kind = PluginKind::input;
  block.spare = 0;
  block.compatible = block.major > kOldestHost || (block.major == kOldestHost && block.minor >= 0);
  return kDone;
}

int16_t start(PluginContext& context, StartBlock& block) {
  block.failed = block.layout != 0;
  if (block.failed) return kDone;
  plugin = std::make_unique<Plugin>(context);
  plugin->messages.print("! Spool Folder Plugin, version 1.0\n");
  return kDone;
}

int16_t describe_class(ChannelClassBlock& block) {
  if (block.description->layout < 0) return kRefused;
  block.found = block.index == 1;
  if (block.found) *block.description = kClass;
  return kDone;
}

int16_t answer_config(Selector selector, const PluginContext& context, ConfigBlock& block) {
  const bool known = block.config_class == kChannelConfig;
  if (selector == Selector::config_keys_size || selector == Selector::config_size) {
    const size_t size =
        selector == Selector::config_size ? sizeof(SpoolConfig) : pfi_key_table_size(spool_keys());
    *static_cast<uint32_t*>(block.result) = known ? uint32_t(size) : 0;
    return kDone;
  }
  if (!known) return kRefused;
  if (selector == Selector::config_keys) {
    pfi_key_table_copy(block.result, spool_keys());
  } else {
    *static_cast<SpoolConfig*>(block.result) = default_spool_config(context.data_folder);
  }
  return kDone;
}

void describe_dialog(DialogBlock& block) {
  const bool known = block.config_class == kChannelDialog;
  block.item_count = known ? std::ssize(spool_dialog_items()) : 0;
  if (known) block.resource = kDialogResource;
}

// ---------------------------------------------------------------- channels

template <class Block>
void continue_opening(Block& block) {
  const auto progress = channel_of(block.channel).continue_opening(opening_in(block.own));
  block.done = progress != SpoolChannel::Progress::going_on;
  block.error = progress == SpoolChannel::Progress::refused;
}

void start_channel(ChannelStartBlock& block) {
  Opening& opening = opening_in(block.own);
  if (opening.step == 0) {
    new (block.channel->channel_data) SpoolChannel(plugin->spooler, *block.channel);
    opening = {0, 0, 1, 1 << kErrorFolder | 1 << kCompleteFolder};
  }
  continue_opening(block);
  if (block.error) std::destroy_at(&channel_of(block.channel));
  if (!block.done || block.error) return;
  plugin->spooler.open_channels.push_back(&channel_of(block.channel));
  plugin->spooler.spool_select_next();
}

void change_channel(ChannelChangeBlock& block) {
  Opening& opening = opening_in(block.own);
  if (opening.step == 0 &&
      !channel_of(block.channel).plan_change({block.keys, size_t(block.count)}, opening)) {
    block.done = block.error = 1;
    return;
  }
  continue_opening(block);
}

void stop_channel(ChannelStopBlock& block) {
  SpoolChannel* channel = &channel_of(block.channel);
  if (std::erase(plugin->spooler.open_channels, channel)) std::destroy_at(channel);
  plugin->spooler.spool_select_next();
  block.done = 1;
}

void open_job(JobOpenBlock& block) {
  if (block.modes & kJobWrite) {
    block.error = kCannotWrite;
  } else if ((block.modes & kJobRead) && !channel_of(block.channel).begin_job()) {
    block.error = kNoJob;
  }
  block.done = 1;
}

void close_job(JobCloseBlock& block) {
  if (block.modes & kJobRead) {
    const EndedJob& ended =
        channel_of(block.channel).end_job(block.failed != 0, block.without_page != 0);
    if (!ended.file.empty()) block.file = ended.file.c_str();
    if (!ended.place.empty()) block.place = ended.place.c_str();
  }
  block.done = 1;
}

int16_t answer_channel(Selector selector, void* parameters) {
  if (!plugin) return kFailed;
  if (!plugin->bound) {
    plugin->messages.print(selector == Selector::job_data
                               ? "SPOOL: FrameWork API not available. DO/1\n"
                               : "SPOOL: FrameWork API not available. DO/2\n");
    return kFailed;
  }
  if (selector == Selector::job_data) {
    const auto& block = block_of<JobDataBlock>(parameters);
    return block.kind != JobDataBlock::kDeliver || channel_of(block.channel).serve() ? kDone
                                                                                     : kRefused;
  }
  if (selector == Selector::channel_start) start_channel(block_of<ChannelStartBlock>(parameters));
  if (selector == Selector::channel_change)
    change_channel(block_of<ChannelChangeBlock>(parameters));
  if (selector == Selector::job_open) open_job(block_of<JobOpenBlock>(parameters));
  if (selector == Selector::job_close) close_job(block_of<JobCloseBlock>(parameters));
  if (selector == Selector::channel_stop) stop_channel(block_of<ChannelStopBlock>(parameters));
  return kDone;
}

bool is_supported(int64_t selector) {
  return selector == 13 || selector == 14 || (selector >= 21 && selector <= 40);
}

int16_t answer(Selector selector, PluginContext& context, void* parameters) {
  switch (selector) {
    case Selector::supports:
      return is_supported(block_of<SupportsBlock>(parameters).selector) ? kDone : kFailed;
    case Selector::messages:
      return exchange(block_of<MessageBlock>(parameters));
    case Selector::config_keys_size:
    case Selector::config_size:
    case Selector::config_keys:
    case Selector::config_defaults:
      return answer_config(selector, context, block_of<ConfigBlock>(parameters));
    case Selector::dialog:
      describe_dialog(block_of<DialogBlock>(parameters));
      return kDone;
    case Selector::dialog_items:
      std::ranges::copy(spool_dialog_items(), block_of<DialogItemsBlock>(parameters).items);
      return kDone;
    case Selector::dialog_choice:
      *block_of<DialogChoiceBlock>(parameters).text = 0;
      return kDone;
    case Selector::identify:
      return identify(block_of<IdentifyBlock>(parameters));
    case Selector::initialise:
      block_of<InitialiseBlock>(parameters).private_size = 0;
      return kDone;
    case Selector::start:
      return start(context, block_of<StartBlock>(parameters));
    case Selector::channel_class:
      return describe_class(block_of<ChannelClassBlock>(parameters));
    case Selector::class_begin:
      block_of<ClassBeginBlock>(parameters).done = 1;
      return kDone;
    case Selector::class_end:
      block_of<ClassEndBlock>(parameters).done = 1;
      return kDone;
    case Selector::stop:
      plugin.reset();
      pfi_unbind();
      return kDone;
    default:
      return is_supported(int64_t(selector)) ? answer_channel(selector, parameters) : kFailed;
  }
}

}  // namespace
}  // namespace rip::plugin::spool

RIP_PLUGIN_EXPORT int16_t PLUGIN(int16_t selector, void* context, void* parameters) {
  // Nothing may be thrown into the program.
  try {
    return rip::plugin::spool::answer(rip::Selector(selector),
                                      *static_cast<rip::PluginContext*>(context), parameters);
  } catch (const std::exception&) {
    return -1;
  }
}
