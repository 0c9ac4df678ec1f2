// The classes of channels.
#include "app/shell/channels/channel_classes.h"

#include <map>

#include "app/shell/alerts.h"
#include "app/shell/gui_timers.h"

namespace rip {

int channel_calls_held = 0;

namespace {

std::map<std::string, InputChannelClass, std::less<>> classes;

template <typename Block>
bool call_until_done(TypedPlugin& plugin, Selector selector, Block block) {
  while (!ContinueChannelCall(plugin, selector, block)) RunGuiTimersOrSleep(1);
  return block.error == 0;
}

// Empty when the class has no such record.
PluginConfig config_of(InputChannelClass& owner, int64_t which) {
  auto call = [&](Selector selector, void* block) { return owner.plugin->call(selector, block); };
  return fetch_plugin_config(call, which, owner.record.config_id).value_or(PluginConfig());
}

bool AddChannelClass(ChannelClass description, TypedPlugin& plugin) {
  description.name[sizeof description.name - 1] = 0;
  if (description.timing1 < 0) description.timing1 = 1000;
  if (description.timing2 < 0) description.timing2 = 500;
  auto [place, is_new] = classes.try_emplace(description.name, InputChannelClass{{}, &plugin});
  if (!is_new) return false;
  InputChannelClass& added = place->second;
  added.data = PluginMemory(description.class_data_size);
  added.record = {.config_id = description.config_id,
                  .class_data = added.data.data(),
                  .context = &plugin.context(),
                  .description = description};
  const ClassBeginBlock block = {.config_id = description.config_id,
                                 .channel_class = &added.record};
  if (!call_until_done(plugin, Selector::class_begin, block)) {
    alert("Failed to initialize channel class %s.", added.name());
    classes.erase(place);
    return false;
  }
  added.class_config = config_of(added, kClassConfig);
  added.channel_config = config_of(added, kChannelConfig);
  added.record.defaults = added.class_config.values.data();
  return true;
}

}  // namespace

bool InitChannelClasses(TypedPlugin& plugin) {
  for (int64_t index = 1;; ++index) {
    ChannelClass description = {};
    ChannelClassBlock block = {.index = index, .description = &description};
    if (plugin.call(Selector::channel_class, &block) != 0 || !block.found) return index > 1;
    if (!AddChannelClass(description, plugin)) return true;
  }
}

void DestroyChannelClasses() {
  for (auto& [name, one] : classes) {
    if (!call_until_done(*one.plugin, Selector::class_end,
                         ClassEndBlock{.channel_class = &one.record})) {
      alert("Error destroying channel class %s", name);
    }
  }
  classes.clear();
}

InputChannelClass* FindChannelClass(std::string_view name) {
  auto found = classes.find(name);
  return found == classes.end() ? nullptr : &found->second;
}

std::vector<InputChannelClass*> ChannelClasses() {
  std::vector<InputChannelClass*> all;
  for (auto& [name, one] : classes) all.push_back(&one);
  return all;
}

std::vector<max_align_t> PluginMemory(int32_t bytes) {
  const auto size = static_cast<size_t>(std::max(bytes, 0));
  std::vector<max_align_t> memory((size + sizeof(max_align_t) - 1) / sizeof(max_align_t));
  std::ranges::fill(std::as_writable_bytes(std::span(memory)), std::byte{0});
  return memory;
}

}  // namespace rip
