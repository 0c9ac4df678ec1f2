// The transfer functions that hold for an ink: that of the graphics state, then the halftone's.
#pragma once

#include <string_view>

#include "core/colour/tones/tone_function.h"

namespace rip {

struct gstate_record;

class ink_transfer {
 public:
  // Gray puts nothing but black on paper, whatever the functions of the other inks say: with
  // `gray_as_cmyk` those hold only where they make a negative of the whole page.
  [[nodiscard]] bool set(const gstate_record& gstate, std::string_view ink, bool gray_as_cmyk);
  bool given() const { return own_.given() || halftone_.given(); }

  // From light to light, between 0 and 1. False after an error.
  [[nodiscard]] bool evaluate(double x, double& y) const;

 private:
  tone_function own_, halftone_;
  bool only_negative_ = false;  // own_ counts only if it makes one
};

}  // namespace rip
