// From the samples of an image to tint levels: through Decode and the colour chain.
#pragma once

#include <optional>

#include "core/images/color_cache.h"
#include "core/images/image_args.h"

namespace rip {

// It keeps the chain that the image began with, whatever data procedures do to the graphics state.
class image_color_converter : private ExactColors {
 public:
  enum class Lookup { none, each_once, dither, interpolation };

  image_color_converter() = default;
  ~image_color_converter() { color_chain_head_release(head_); }
  image_color_converter(const image_color_converter&) = delete;
  image_color_converter& operator=(const image_color_converter&) = delete;

  // The colour type of the current graphics state has the image's space. False after an error.
  [[nodiscard]] bool start(const image_args& args, int32_t screen);
  // For an image whose every pixel is converted. `tiny`: its samples can't be told apart by eye.
  [[nodiscard]] bool choose_lookup(bool tiny);

  std::span<const int32_t> colorants() const { return chain().end->colorants(); }
  // Each output depends on the component in its own place alone.
  bool separable() const;
  bool runs_procedures() const;  // or may, when it converts
  bool transparent() const { return transparent_; }
  bool wide() const { return wide_; }  // a level takes two bytes

  // A word for each component in, a level for each colorant out. False after an error.
  [[nodiscard]] bool convert_pixels(const uint16_t* samples, uint16_t* levels, int32_t count);

 private:
  color_chain& chain() const { return *head_->chain; }
  bool convert(const float* values, uint16_t* levels, int count) override;
  bool convert_block(const uint16_t* samples, uint16_t* levels, int count);
  bool mark_unpainted(const float* values, uint16_t* levels);
  bool build_decode_tables();
  void put_zero_on_grid();
  bool build_quantised_tables();
  Lookup image_lookup_mode(bool tiny) const;

  const image_args* args_ = nullptr;
  color_chain_head* head_ = nullptr;
  size_t inputs_ = 0;
  size_t entries_ = 0;  // of a component's table
  bool transparent_ = false;
  bool wide_ = false;
  PoolArray<Interval> ranges_;
  PoolArray<uint16_t> tops_;
  PoolArray<float> decoded_;  // component after component
  PoolArray<uint16_t> quantised_;
  Lookup lookup_ = Lookup::none;
  std::optional<image_color_cache> cache_;
};

}  // namespace rip
