// The classes of channels that input plug-ins offer.
#pragma once

#include <deque>
#include <memory>
#include <string>
#include <vector>

#include "host/plugins/config_keys.h"
#include "host/plugins/typed_plugin.h"

namespace rip {

struct InputChannel;
class ChannelCall;

struct InputChannelClass {
  ChannelClassRecord record;  // as the plug-in sees it
  TypedPlugin* plugin;
  std::vector<max_align_t> data = {};
  PluginConfig class_config = {}, channel_config = {};
  std::shared_ptr<ChannelCall> call = {};  // one at a time
  std::deque<InputChannel*> start_queue = {};

  std::string_view name() const { return record.description.name; }
  bool has(ChannelClassFlags flags) const { return record.description.flags & flags; }
};

// Raised around every call of an input plug-in: what that shows may run the timers.
extern int channel_calls_held;

// Issues a call whose block has the words `done` and `error` once more.
template <typename Block>
bool ContinueChannelCall(TypedPlugin& plugin, Selector selector, Block& block) {
  ++channel_calls_held;
  if (plugin.call(selector, &block) != 0) block.done = block.error = -1;
  --channel_calls_held;
  return block.done != 0;
}

// False when the plug-in has none.
bool InitChannelClasses(TypedPlugin& plugin);
void DestroyChannelClasses();

InputChannelClass* FindChannelClass(std::string_view name);
std::vector<InputChannelClass*> ChannelClasses();  // by name

// Zeros, at least so many.
std::vector<max_align_t> PluginMemory(int32_t bytes);

}  // namespace rip
