// One step of a colour chain: takes values of one colour space to the next. The last link of a
// chain leaves a device colour.
#pragma once

#include <cstdint>

#include "core/colour/color_space.h"
#include "memory/mm.h"

namespace rip {

// Colours that are converted together, as images and shadings do.
struct color_block {
  static constexpr int kMost = 256;

  int count;
  const float* inputs;   // colour after colour
  uint32_t* outputs;     // a tint level for each output colorant, colour after colour
  uint8_t flags[kMost];  // color_flags of each colour where it reached the last link
};

class color_link {
 public:
  color_link(SpaceKind in, SpaceKind out, int inputs)
      : in_kind(in), out_kind(out), ninputs(inputs) {}
  virtual ~color_link() = default;

  // Converts `inputs` into `out`, which are the next link's inputs; null for the last link.
  [[nodiscard]] virtual bool invoke(float* out) = 0;
  // Of last links only.
  [[nodiscard]] virtual bool invoke_block(color_block& /*block*/) { return false; }

  // Links come from the colour pool; null when it is exhausted, with VMerror pending.
  static void* operator new(size_t size) noexcept { return mm_sac_alloc(mm_pool_color, size); }
  static void operator delete(void* block, size_t size) { mm_sac_free(mm_pool_color, block, size); }

  uint32_t references = 1;  // that of the first link governs the chain
  color_link* next = nullptr;
  SpaceKind in_kind;
  SpaceKind out_kind;
  uint8_t color_flags = 0;  // travels with a colour: kOverprintFlag and its unpainted components
  bool is_black = false;    // the colour was black in a device space where it was set
  int ninputs;
  PoolArray<float> inputs;

  static constexpr uint8_t kOverprintFlag = 16;
  static constexpr uint8_t kUnpainted = 15;  // a bit for each component that is not to be painted
};

// Gives the link its inputs; null with VMerror pending, the link then freed.
color_link* color_link_ready(color_link* link);

// Drops a reference to the first link, and with the last one the chain.
void color_chain_release(color_link*& first);

// Between device spaces and process models; null when there is no such conversion or no memory.
color_link* device_conversion_create(SpaceKind from, SpaceKind to);

}  // namespace rip
