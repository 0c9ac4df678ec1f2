// Opening and closing the instance of a screening plug-in.
#include "host/screening/screening_binding.h"

#include <algorithm>

#include "host/plugins/plugin_list.h"

namespace rip {

// Shares one open instance of a plug-in between the devices that bind it. Each device holds a
// strong reference in `open_`, while `all_` keeps weak ones through which a later bind finds an
// instance that is still alive. A bind lets go of the old instance first and opens a new one only
// if that search finds none. The holder with the last reference sends the closing call.
bool screening_binding::release() {
  // `open_` is emptied whatever follows, so a second release sees a use count of 0 and answers
  // true.
  const std::shared_ptr<OpenPlugin> held = std::move(open_);
  // At the program's end the plug-ins may have gone first.
  if (held.use_count() != 1 ||
      std::ranges::count(typed_plugins(), held->plugin, &std::unique_ptr<TypedPlugin>::get) == 0) {
    return true;
  }
  ScreeningBlock block = {&held->instance};
  return held->plugin->call(Selector::screening_close, &block) == 0;
}

DeviceError screening_binding::open(TypedPlugin& plugin, OpenPlugin& made) {
  constexpr int64_t kMostPrivateBytes = 64 << 20;
  ScreeningProbeBlock probe;
  if (plugin.call(Selector::screening_probe, &probe) != 0 || probe.version < 1) {
    return DeviceError::ioerror;
  }
  if (probe.private_size < 0 || probe.private_size > kMostPrivateBytes) return DeviceError::VMerror;
  // Whole units of max_align_t keep the block aligned. With units of 16, a size of 40 gives 40 /
  // 16 + 1 = 3 units, or 48 bytes.
  made.private_block.resize(size_t(probe.private_size) / sizeof(max_align_t) + 1);
  made.instance = {&plugin.context(), 0, probe.private_size ? made.private_block.data() : nullptr};
  ScreeningCapabilities& can = made.capabilities;
  // The fields behind these pointers already have their defaults, so what the plug-in leaves
  // unwritten keeps them.
  ScreeningOpenBlock block = {&made.instance,         probe.private_size, &can.read_bands,
                              &can.write_bands,       &can.cache_size,    &can.cache_number,
                              &can.cache_consecutive, &can.zero_lengths,  &can.band_bytes,
                              &can.band_lines,        &can.contone};
  if (plugin.call(Selector::screening_open, &block) != 0) return DeviceError::ioerror;
  made.plugin = &plugin;
  return DeviceError::none;
}

DeviceError screening_binding::screening_bind_plugin(std::string_view name) {
  TypedPlugin* plugin = plugin_find(PluginKind::screening, name);
  if (open_ && open_->plugin == plugin) return DeviceError::none;
  release();
  if (!plugin) return DeviceError::ioerror;
  std::erase_if(all_, [](const auto& other) { return other.expired(); });
  for (const auto& other : all_) {
    if (other.lock()->plugin == plugin) open_ = other.lock();
  }
  if (open_) return DeviceError::none;
  auto made = std::make_shared<OpenPlugin>();
  const DeviceError error = open(*plugin, *made);
  if (error == DeviceError::none) all_.push_back(open_ = std::move(made));
  return error;
}

const ScreeningCapabilities& screening_binding::capabilities() const {
  static const ScreeningCapabilities kNone;
  return open_ ? open_->capabilities : kNone;
}

}  // namespace rip
