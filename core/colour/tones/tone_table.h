// From the value that a colour has for a colorant to its tint level, through the transfer function
// and the calibration.
#pragma once

#include "core/colour/colorant_link.h"
#include "core/colour/tones/calibration.h"
#include "core/colour/tones/ink_transfer.h"

namespace rip {

struct gstate_record;

class tone_table {
 public:
  // For the value of `colorant`. `ink` is another where the page spreads it over several. With
  // `negative` what comes out of the transfer functions is turned around.
  [[nodiscard]] bool set(const gstate_record& gstate, const DeviceLinkRequest& request,
                         bool negative, int32_t colorant, int32_t ink);

  // Computes what it needs and no more. False after an error in a transfer function.
  [[nodiscard]] bool level(float value, uint16_t& level);

  // Of many values, `in_step` and `out_step` apart. Between its steps the table is interpolated
  // even for a screen with more levels, unless `as_fills`.
  [[nodiscard]] bool levels(const float* values, size_t in_step, uint16_t* levels, size_t out_step,
                            size_t count, bool as_fills);

 private:
  static constexpr int kSteps = 255;

  bool compute(double value, uint16_t& level) const;
  bool step(int i);
  bool complete();
  bool recent_levels(const float* values, size_t in_step, uint16_t* levels, size_t out_step,
                     size_t count);

  int32_t colorant_ = 0;
  int32_t screen_ = 0;
  bool fine_ = false;  // the screen has more levels than the table has steps
  bool table_based_ = true;
  bool additive_ = false;
  bool negative_ = false;
  ink_transfer transfer_;
  tone_function output_;  // of the job's parameters
  // Copies: the job's procedures may replace the calibration or the page.
  PoolPtr<calibration_table> calibration_, share_;  // null where there is none
  bool known_[kSteps + 1] = {};
  int32_t levels_[kSteps + 2] = {};  // the last one twice, so that every step has a next one
  // Once it is complete: the level in 256ths is base + slope * place, with places in 256ths of a
  // step.
  bool complete_ = false;
  uint32_t bases_[kSteps + 1] = {};
  uint32_t slopes_[kSteps + 1] = {};
  // What was computed last, by a hash of the value; made once many values have come.
  struct Recent {
    uint32_t value;  // its bits
    uint16_t level;
    bool known;
  };
  PoolArray<Recent> recent_;
  size_t count_ = 0;  // of the values until then
};

}  // namespace rip
