// What kind of blend a vignette is.
#pragma once

#include <cstdint>

namespace rip {

enum class VignetteStep : uint8_t {
  none,
  concentric,  // each shape is a smaller one on top of the one before
  ring,        // each begins where the one before has ended
  move,        // each lies beside the one before
};

enum class ColorProgression : uint8_t { irregular, linear, geometric };
enum class VignetteShape : uint8_t { other, rectangle, ellipse };

struct vignette_traits {
  VignetteStep step_kind = VignetteStep::none;
  VignetteShape shape_class = VignetteShape::other;
  ColorProgression progression = ColorProgression::irregular;
  bool framed = false;  // the first member is only a ground for the others
};

}  // namespace rip
