// Filling tone tables.
#include "core/colour/tones/tone_table.h"

#include <bit>

#include "core/colour/color_settings.h"
#include "core/colour/plate_mixture.h"
#include "core/graphics/gstate.h"
#include "core/halftone/tint_levels.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/vm.h"
#include "core/separation/colorant_set.h"

namespace rip {

namespace {

// Turns a colour value into a tint level by a fixed path: to light, through the transfer
// functions, the reversal for a negative, the calibration, the share of the ink and the job's own
// function, then to a level of the screen. `set` gathers what that path needs. `level` fills table
// steps only as values ask for them, while `levels` either works value by value or completes the
// table and reads it with integer arithmetic, four values at a time.
bool keep_curve(std::span<const float> curve, PoolPtr<calibration_table>& copy) {
  copy = pool_new<calibration_table>(mm_pool_color);
  if (copy) std::ranges::copy(curve, copy->begin());
  return copy != nullptr;
}

double along_curve(const PoolPtr<calibration_table>& curve, double value) {
  if (!curve) return value;
  const size_t last = curve->size() - 1;
  double place = value * double(last);
  // A value of 1 lands on the last entry; holding i one lower keeps i + 1 in range and still gives
  // that entry, with a weight of 1.
  size_t i = std::min(static_cast<size_t>(place), last - 1);
  return (*curve)[i] + ((*curve)[i + 1] - (*curve)[i]) * (place - double(i));
}

}  // namespace

bool tone_table::set(const gstate_record& gstate, const DeviceLinkRequest& request, bool negative,
                     int32_t colorant, int32_t ink) {
  const colorant_set& page = page_colorants(gstate);
  const std::string_view name = colorant_name(page, colorant);
  colorant_ = ink;
  table_based_ = system_params.TableBasedColor;
  additive_ = space_is_additive(request.kind);
  screen_ = screen_of(gstate);
  negative_ = negative;
  // Plate colorants take the transfer of gray and need no calibration, share or output function,
  // because `compute` returns before it would use them.
  if (ink >= kFirstPlateColorant) {
    fine_ = true;
    return transfer_.set(gstate, "Gray", false);
  }
  fine_ = !page.contone() && any_deep_levels(screen_, {&ink, 1});
  const bool gray_as_cmyk =
      request.kind == SpaceKind::device_cmyk && request.source == SpaceKind::device_gray;
  const calibration_table* table = nullptr;
  calibration_record* calibration = gstate.colour.settings->calibration.get();
  if (calibration && !calibration->table_for(page, colorant, table)) return false;
  std::span<const float> share = colorant_mapping_curve(page, colorant, ink);
  return (!table || keep_curve(*table, calibration_)) &&
         (share.empty() || keep_curve(share, share_)) &&
         (request.transfer_done || transfer_.set(gstate, name, gray_as_cmyk)) &&
         output_.set(vm->user.TransferFunction);
}

bool tone_table::compute(double value, uint16_t& level) const {
  // From here on 0 is full ink, whatever the space counts.
  double light = additive_ ? value : 1 - value;
  if (!transfer_.evaluate(light, light)) return false;
  if (negative_) light = 1 - light;
  if (colorant_ >= kFirstPlateColorant) {
    // Adding 0.5 before the cut rounds to the nearest: with a maximum of 255, light 0.25 gives
    // 191.75 and so level 191.
    level =
        static_cast<uint16_t>(max_tint_level(screen_, colorant_) * (1 - clip(light, {0, 1})) + 0.5);
    return true;
  }
  light = along_curve(share_, along_curve(calibration_, light));
  if (!output_.evaluate(light, light)) return false;
  auto result = static_cast<float>(clip(light, {0, 1}));
  quantise_tints(screen_, {&colorant_, 1}, {&result, 1}, {&level, 1});
  return true;
}

bool tone_table::step(int i) {
  if (known_[i]) return true;
  uint16_t level;
  if (!compute(double(i) / kSteps, level)) return false;
  levels_[i] = level;
  // The repeated level gives the last step a slope of 0, so a value of 1 needs nothing beyond it.
  if (i == kSteps) levels_[i + 1] = level;
  known_[i] = true;
  return true;
}

bool tone_table::level(float value, uint16_t& level) {
  float place = unit_value(value) * kSteps;
  auto i = static_cast<int>(place);
  bool between = place != static_cast<float>(i);
  if (between && (fine_ || !table_based_)) return compute(unit_value(value), level);
  if (!step(i) || (between && !step(i + 1))) return false;
  auto weight = static_cast<int>((place - static_cast<float>(i)) * 256);
  // The weight is in 256ths and 128 rounds: a quarter of the way from 100 to 104 it is 64, and the
  // result 101. Exactly on a step it is 0, so the next level may still be unknown.
  level = static_cast<uint16_t>((weight * levels_[i + 1] + (256 - weight) * levels_[i] + 128) >> 8);
  return true;
}

bool tone_table::complete() {
  if (complete_) return true;
  for (int i = 0; i <= kSteps; ++i) {
    if (!step(i)) return false;
  }
  for (uint32_t i = 0; i <= kSteps; ++i) {
    slopes_[i] = static_cast<uint32_t>(levels_[i + 1] - levels_[i]);
    // Chosen so that base + slope * place is level * 256 + 128 at place i * 256. Falling slopes
    // wrap around in unsigned arithmetic and the sum wraps back: from 10 at step 1 to 8 at step 2
    // the slope is -2 and the base 3200, so place 384 gives 2432 >> 8 = 9.
    bases_[i] = static_cast<uint32_t>(levels_[i]) * 256 + 128 - slopes_[i] * i * 256;
  }
  return complete_ = true;
}

// A picture has far fewer values than pixels, and a transfer function is slow.
bool tone_table::recent_levels(const float* values, size_t in_step, uint16_t* levels,
                               size_t out_step, size_t count) {
  constexpr int kHashBits = 14;
  if (!recent_) recent_ = pool_array<Recent>(mm_pool_color, size_t{1} << kHashBits);
  if (!recent_) return false;
  for (; count > 0; --count, values += in_step, levels += out_step) {
    auto bits = std::bit_cast<uint32_t>(*values);
    // The top 14 bits of the product choose the slot. Values that share one overwrite each other,
    // which costs time but not correctness, as the full bits are compared.
    Recent& recent = recent_[bits * 0x9e3779b1u >> (32 - kHashBits)];
    if (recent.value != bits || !recent.known) {
      if (!level(*values, *levels)) return false;
      recent = {bits, *levels, true};
    }
    *levels = recent.level;
  }
  return true;
}

bool tone_table::levels(const float* values, size_t in_step, uint16_t* levels, size_t out_step,
                        size_t count, bool as_fills) {
  constexpr size_t kWorthKeeping = 4096;
  if (!table_based_ || (as_fills && fine_)) {
    if (count_ > kWorthKeeping) return recent_levels(values, in_step, levels, out_step, count);
    count_ += count;
    for (size_t i = 0; i < count; ++i) {
      if (!level(values[i * in_step], levels[i * out_step])) return false;
    }
    return true;
  }
  if (!complete()) return false;
  using Floats = float __attribute__((vector_size(16)));
  using Places = int32_t __attribute__((vector_size(16)));
  const Floats one = {1, 1, 1, 1};
  auto put = [&](uint32_t place) {
    *levels = static_cast<uint16_t>((bases_[place / 256] + slopes_[place / 256] * place) >> 8);
    levels += out_step;
  };
  for (; count >= 4; count -= 4, values += 4 * in_step) {
    Floats four = {values[0], values[in_step], values[2 * in_step], values[3 * in_step]};
    // Clears what isn't above 0, NaN included, before the conversion to integers.
    four = Floats(Places(four) & (four > 0));
    four = four < one ? four : one;
    Places places = __builtin_convertvector(four * float{kSteps * 256}, Places);
#pragma GCC unroll 4
    for (int i = 0; i < 4; ++i) put(static_cast<uint32_t>(places[i]));
  }
  for (size_t i = 0; i < count; ++i) {
    put(static_cast<uint32_t>(unit_value(values[i * in_step]) * (kSteps * 256)));
  }
  return true;
}

}  // namespace rip
