// From the value that a colour has for a colorant to its tint level, through the transfer function
// and the calibration.
#pragma once

#include "core/colour/calibration.h"
#include "core/colour/colorant_link.h"
#include "core/colour/ink_transfer.h"

namespace rip {

struct gstate_record;

class tone_table {
 public:
  // For the value of `colorant`. `ink` is another where the page spreads it over several.
  [[nodiscard]] bool set(const gstate_record& gstate, const DeviceLinkRequest& request,
                         int32_t colorant, int32_t ink);

  // Computes what it needs and no more. False after an error in a transfer function.
  [[nodiscard]] bool level(float value, uint16_t& level);

  // For many colours: once all of it is computed, looking up cannot fail.
  [[nodiscard]] bool complete();
  uint16_t operator[](float value) const {
    auto place = static_cast<int>(unit_value(value) * (kSteps * 256));  // in 256ths of a step
    int32_t low = levels_[place >> 8], high = levels_[(place >> 8) + 1];
    return static_cast<uint16_t>(low + (((high - low) * (place & 255) + 128) >> 8));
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
  ink_transfer transfer_;
  tone_function output_;  // of the job's parameters
  // Copies: the job's procedures may replace the calibration or the page.
  PoolPtr<calibration_table> calibration_, share_;  // null where there is none
  int known_count_ = 0;
  bool known_[kSteps + 1] = {};
  int32_t levels_[kSteps + 2] = {};  // the last one twice, so that every step has a next one
};

}  // namespace rip
