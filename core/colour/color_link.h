// One step of a colour chain: takes the values of one colour space to those of the next.
#pragma once

#include <memory>

#include "core/colour/color_space.h"
#include "core/colour/functions/function.h"
#include "memory/mm.h"

namespace rip {

constexpr int kColorBlock = 256;

// What travels through a chain beside the values of a colour.
struct color_marks {
  bool overprint = false;
  uint8_t unpainted = 0;    // a bit for each component that leaves alone what lies below
  bool black = false;       // it was set as device black
  bool only_black = false;  // solid, and nothing else, before it was given to inks that it shares
  uint8_t shaded = 0;       // a bit for each component of light that a tint of black alone darkens

  bool operator==(const color_marks&) const = default;
};

// Links don't change while colours run through them: what they run may use the same chain again.
class color_link {
 public:
  color_link(SpaceKind from, int inputs, SpaceKind to, int outputs)
      : from(from), to(to), inputs(inputs), outputs(outputs) {}
  color_link(const color_link&) = delete;
  color_link& operator=(const color_link&) = delete;
  virtual ~color_link() = default;

  [[nodiscard]] virtual bool convert(const float* in, float* out, color_marks& marks) = 0;
  // Up to kColorBlock colours that lie one behind the other, for images and shadings.
  [[nodiscard]] virtual bool convert_block(const float* in, float* out, int count);
  // Of an input.
  virtual Interval range(int /*component*/) const { return {0, 1}; }

  // Null when memory has run out, with VMerror pending.
  static void* operator new(size_t size) noexcept { return mm_sac_alloc(mm_pool_color, size); }
  static void operator delete(void* block, size_t size) { mm_sac_free(mm_pool_color, block, size); }

  const SpaceKind from, to;
  const int inputs, outputs;
  std::unique_ptr<color_link> next;
};

using color_link_ptr = std::unique_ptr<color_link>;

// Between device spaces and process models. Null with an error pending.
color_link_ptr device_conversion_create(SpaceKind from, SpaceKind to);

}  // namespace rip
