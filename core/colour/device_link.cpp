// The last link of a colour chain.
#include "core/colour/device_link.h"

#include <algorithm>
#include <numeric>

#include "core/dl/dl_color.h"
#include "core/halftone/tint_levels.h"

namespace rip {
namespace {

class DeviceLink : public color_link {
 public:
  DeviceLink(SpaceKind kind, int n)
      : color_link(kind, kind, n), additive_(space_is_additive(kind)) {}

  // The display list wants colorants in ascending order.
  bool set_colorants(std::span<const int32_t> colorants) {
    size_t n = colorants.size();
    order_ = pool_array<int32_t>(mm_pool_color, n);
    colorants_ = pool_array<int32_t>(mm_pool_color, n);
    values_ = pool_array<float>(mm_pool_color, n);
    levels_ = pool_array<uint16_t>(mm_pool_color, n);
    if (!order_ || !colorants_ || !values_ || !levels_) return false;
    std::iota(order_.get(), order_.get() + n, 0);
    std::stable_sort(order_.get(), order_.get() + n,
                     [&](int32_t a, int32_t b) { return colorants[a] < colorants[b]; });
    for (size_t i = 0; i < n; ++i) colorants_[i] = colorants[order_[i]];
    return true;
  }

  bool invoke(float* /*out*/) override {
    convert(inputs.get());
    return dl_color_make(ninputs, colorants_.get(), levels_.get(), current_dl_color,
                         kColorKnockout);
  }

  bool invoke_block(color_block& block) override {
    const float* in = block.inputs;
    uint32_t* out = block.outputs;
    for (int i = 0; i < block.count; ++i, in += ninputs) {
      convert(in);
      out = std::copy_n(levels_.get(), ninputs, out);
    }
    return true;
  }

 private:
  void convert(const float* in) {
    auto n = static_cast<size_t>(ninputs);
    // From here on 0 is full ink, whatever the space counts.
    for (size_t i = 0; i < n; ++i) {
      float value = in[order_[i]];
      values_[i] = additive_ ? value : 1 - value;
    }
    quantise_tints(0, {colorants_.get(), n}, {values_.get(), n}, {levels_.get(), n});
  }

  bool additive_;
  PoolArray<int32_t> order_;  // the input that each output takes its value from
  PoolArray<int32_t> colorants_;
  PoolArray<float> values_;
  PoolArray<uint16_t> levels_;
};

}  // namespace

color_link* device_link_create(SpaceKind kind, std::span<const int32_t> colorants) {
  auto* link = new DeviceLink(kind, static_cast<int>(colorants.size()));
  if (!color_link_ready(link)) return nullptr;
  if (link->set_colorants(colorants)) return link;
  delete link;
  return nullptr;
}

}  // namespace rip
