// From the value that a colour has for a colorant to its tint level, through the transfer function.
#pragma once

#include "core/colour/color_space.h"
#include "core/colour/tone_function.h"

namespace rip {

struct gstate_record;

class tone_table {
 public:
  // `kind` is the space of the values, `from_gray` tells that the colour was set as gray.
  [[nodiscard]] bool set(const gstate_record& gstate, SpaceKind kind, int32_t colorant,
                         bool from_gray);

  // Computes what it needs and no more. False after an error in a transfer function.
  [[nodiscard]] bool level(float value, uint16_t& level);

  // For many colours: once all of it is computed, looking up cannot fail.
  [[nodiscard]] bool complete();
  uint16_t operator[](float value) const {
    float place = unit_value(value) * kSteps;
    auto i = static_cast<int>(place);
    auto weight = static_cast<int>((place - static_cast<float>(i)) * 256);
    return static_cast<uint16_t>((weight * levels_[i + 1] + (256 - weight) * levels_[i] + 128) >>
                                 8);
  }

 private:
  static constexpr int kSteps = 255;

  bool compute(double value, uint16_t& level) const;
  bool step(int i);

  int32_t colorant_ = 0;
  int32_t screen_ = 0;
  bool fine_ = false;  // the screen has more levels than the table has steps
  bool additive_ = false;
  bool negative_ = false;
  tone_function transfer_;  // of the graphics state
  tone_function halftone_;  // its TransferFunction
  tone_function output_;    // of the job's parameters
  int known_count_ = 0;
  bool known_[kSteps + 1] = {};
  int32_t levels_[kSteps + 2] = {};  // the last one twice, so that every step has a next one
};

}  // namespace rip
