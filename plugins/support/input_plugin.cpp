// The frame of an input plug-in.
#include "plugins/support/input_plugin.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <exception>
#include <string>

#include "plugins/support/blocks.h"
#include "plugins/support/config_keys.h"
#include "plugins/support/services.h"

namespace rip::plugin {
namespace {

constexpr int16_t kDone = 0, kRefused = 1, kFailed = -1;
constexpr int64_t kOldestHostOfInputs = 14, kChannelDialog = 3, kDialogResource = 100;

// Whoever hears of calls of services that could not be made.
PfiMessageBuffer* listener = nullptr;
const char* listener_name = "";

void report_missing_service(uint32_t service, uint32_t code, const char* text) {
  char line[kMessageSize];
  std::snprintf(line, sizeof line, "%s: PFI error %u (%s) in function 0x%x (=%u)\n", listener_name,
                code, text, service, service);
  if (listener) listener->print(line);
}

template <class Block>
Block& done(void* parameters) {
  auto& block = block_of<Block>(parameters);
  block.done = 1;
  return block;
}

bool is_for_inputs(int64_t selector) {
  return selector == 13 || selector == 14 || (selector >= 21 && selector <= 40);
}

int16_t identify(IdentifyBlock& block) {
  if (block.layout < 1) return kFailed;
  block.kind = PluginKind::input;
  block.spare = 0;
  block.compatible = block.major >= kOldestHostOfInputs;
  return kDone;
}

}  // namespace

int16_t InputPlugin::call(Selector selector, void* context, void* parameters) {
  // Nothing may be thrown into the program.
  try {
    return answer(selector, *static_cast<PluginContext*>(context), parameters);
  } catch (const std::exception&) {
    return kFailed;
  }
}

void InputPlugin::load(PluginContext& context) {
  messages_.emplace(context);
  listener = &*messages_;
  listener_name = identity_.name;
  bound_ = identity_.services.empty();
  begin(context);
  if (*identity_.greeting) messages_->print(identity_.greeting);
}

void InputPlugin::unload() {
  if (messages_) end();
  listener = nullptr;
  messages_.reset();
  pfi_unbind();
}

int16_t InputPlugin::exchange(MessageBlock& block) {
  if (!messages_ || !messages_->exchange(block)) return kFailed;
  if (block.type != MessageBlock::kTakeResolver || identity_.services.empty()) return kDone;
  int64_t major = kOldestHostOfInputs, minor = 0;
  bound_ = pfi_bind(identity_.services, major, minor, report_missing_service) == 0;
  return bound_ ? kDone : kFailed;
}

int16_t InputPlugin::answer_config(Selector selector, const PluginContext& context,
                                   ConfigBlock& block) {
  const bool known = block.config_class == kChannelConfig;
  if (selector == Selector::config_keys_size || selector == Selector::config_size) {
    const size_t size = selector == Selector::config_size ? identity_.config_size
                                                          : pfi_key_table_size(identity_.keys);
    *static_cast<uint32_t*>(block.result) = known ? uint32_t(size) : 0;
    return kDone;
  }
  if (!known) return kRefused;
  if (selector == Selector::config_keys) {
    pfi_key_table_copy(block.result, identity_.keys);
  } else {
    std::memset(block.result, 0, identity_.config_size);
    set_defaults(context, block.result);
  }
  return kDone;
}

int16_t InputPlugin::answer_channel(Selector selector, void* parameters) {
  if (!messages_) return kFailed;
  if (!bound_) {
    messages_->print(std::string(identity_.name) + ": FrameWork API not available. " +
                     (selector == Selector::job_data ? "DO/1\n" : "DO/2\n"));
    return kFailed;
  }
  if (selector == Selector::channel_start) start(done<ChannelStartBlock>(parameters));
  if (selector == Selector::channel_change) change(done<ChannelChangeBlock>(parameters));
  if (selector == Selector::channel_stop) stop(done<ChannelStopBlock>(parameters));
  if (selector == Selector::job_open) open_job(done<JobOpenBlock>(parameters));
  if (selector == Selector::job_close) close_job(done<JobCloseBlock>(parameters));
  if (selector == Selector::job_data) {
    const auto& block = block_of<JobDataBlock>(parameters);
    if (block.kind == JobDataBlock::kDeliver) return serve(*block.channel) ? kDone : kRefused;
    take_answer(*block.channel, {reinterpret_cast<const char*>(block.data), size_t(block.size)});
  }
  return kDone;
}

int16_t InputPlugin::answer(Selector selector, PluginContext& context, void* parameters) {
  switch (selector) {
    case Selector::supports:
      return is_for_inputs(block_of<SupportsBlock>(parameters).selector) ? kDone : kFailed;
    case Selector::messages:
      return exchange(block_of<MessageBlock>(parameters));
    case Selector::config_keys_size:
    case Selector::config_size:
    case Selector::config_keys:
    case Selector::config_defaults:
      return answer_config(selector, context, block_of<ConfigBlock>(parameters));
    case Selector::dialog: {
      auto& block = block_of<DialogBlock>(parameters);
      const bool known = block.config_class == kChannelDialog;
      block.item_count = known ? std::ssize(identity_.controls) : 0;
      if (known) block.resource = kDialogResource;
      return kDone;
    }
    case Selector::dialog_items:
      std::ranges::copy(identity_.controls, block_of<DialogItemsBlock>(parameters).items);
      return kDone;
    case Selector::dialog_choice:
      *block_of<DialogChoiceBlock>(parameters).text = 0;
      return kDone;
    case Selector::identify:
      return identify(block_of<IdentifyBlock>(parameters));
    case Selector::initialise:
      block_of<InitialiseBlock>(parameters).private_size = 0;
      return kDone;
    case Selector::start: {
      auto& block = block_of<StartBlock>(parameters);
      block.failed = block.layout != 0;
      if (!block.failed) load(context);
      return kDone;
    }
    case Selector::stop:
      unload();
      return kDone;
    case Selector::channel_class: {
      auto& block = block_of<ChannelClassBlock>(parameters);
      if (block.description->layout < 0) return kRefused;
      block.found = block.index == 1;
      if (block.found) *block.description = identity_.channels;
      return kDone;
    }
    case Selector::class_begin:
      done<ClassBeginBlock>(parameters);
      return kDone;
    case Selector::class_end:
      done<ClassEndBlock>(parameters);
      return kDone;
    default:
      return is_for_inputs(int64_t(selector)) ? answer_channel(selector, parameters) : kFailed;
  }
}

}  // namespace rip::plugin
