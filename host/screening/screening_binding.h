// A screening device's hold on its plug-in. Two that name the same plug-in share one instance.
#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "core/devices/device.h"
#include "host/plugins/typed_plugin.h"

namespace rip {

struct ScreeningCapabilities {
  int32_t read_bands = 3, write_bands = 3;
  int32_t cache_size = 0, cache_number = 0, cache_consecutive = 0, zero_lengths = 1;
  int32_t band_bytes = 0x40000, band_lines = 512;
  int32_t contone = 0;
};

class screening_binding {
 public:
  screening_binding() = default;
  ~screening_binding() { release(); }
  screening_binding(const screening_binding&) = delete;
  screening_binding& operator=(const screening_binding&) = delete;

  // An empty name takes the first screening plug-in. After a failure nothing is bound.
  [[nodiscard]] DeviceError screening_bind_plugin(std::string_view name);
  // The last to let go closes the instance. False when the plug-in fails at that; it is gone all
  // the same.
  bool release();

  const ScreeningCapabilities& capabilities() const;
  // Fills in the block's instance. False when the plug-in fails, or there is none.
  template <typename Block>
  [[nodiscard]] bool call(Selector selector, Block block) {
    return call_in_place(selector, block);
  }
  template <typename Block>
  [[nodiscard]] bool call_in_place(Selector selector, Block& block) {
    if (!open_) return false;
    block.instance = &open_->instance;
    return open_->plugin->call(selector, &block) == 0;
  }

 private:
  struct OpenPlugin {
    TypedPlugin* plugin = nullptr;  // once it has opened the instance
    screening_plugin_instance instance = {};
    std::vector<max_align_t> private_block;
    ScreeningCapabilities capabilities;
  };

  static DeviceError open(TypedPlugin& plugin, OpenPlugin& made);

  static inline std::vector<std::weak_ptr<OpenPlugin>> all_;
  std::shared_ptr<OpenPlugin> open_;
};

}  // namespace rip
