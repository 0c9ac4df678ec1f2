// Filling tone tables.
#include "core/colour/tone_table.h"

#include "core/colour/color_settings.h"
#include "core/colour/inverted_transfer.h"
#include "core/graphics/gstate.h"
#include "core/halftone/tint_levels.h"
#include "core/interp/system_params.h"
#include "core/interp/vm.h"
#include "core/separation/colorant_set.h"

namespace rip {

namespace {

// Those of complementary inks are the same, and everything that isn't a process ink has that of
// gray.
const ps_object& transfer_for_colorant(const gstate_record& gstate, int32_t colorant) {
  using S = color_settings;
  static constexpr struct {
    std::string_view name;
    int transfer;
  } kInks[] = {{"Red", S::kRed},       {"Cyan", S::kRed},  {"Green", S::kGreen},
               {"Magenta", S::kGreen}, {"Blue", S::kBlue}, {"Yellow", S::kBlue}};
  int transfer = S::kGray;
  std::string_view name = colorant_name(page_colorants(gstate), colorant);
  for (const auto& ink : kInks) {
    if (ink.name == name) transfer = ink.transfer;
  }
  return gstate.colour.settings->transfer[transfer].function;
}

}  // namespace

bool tone_table::set(const gstate_record& gstate, SpaceKind kind, int32_t colorant,
                     bool from_gray) {
  colorant_ = colorant;
  screen_ = screen_of(gstate);
  fine_ = !page_colorants(gstate).contone() && any_deep_levels(screen_, {&colorant, 1});
  additive_ = space_is_additive(kind);
  // Output that is to come out positive undoes functions that turn it around.
  negative_ = (system_params.ForcePositive && transfer_is_inverted) != vm->user.NegativeJob;
  // Gray puts nothing but black on paper, whatever the functions of the other inks say.
  bool stays_away = kind == SpaceKind::device_cmyk && from_gray &&
                    colorant_name(page_colorants(gstate), colorant) != "Black";
  ps_object of_halftone = halftone_transfer_for_colorant(
      halftone_of(gstate), colorant_name(page_colorants(gstate), colorant));
  if (!halftone_.set(of_halftone)) return false;
  // A function that the halftone brings takes the place of the graphics state's, unless
  // UseAllSetTransfer lets both apply, one after the other in compute.
  bool replaced = halftone_.given() && !vm->user.UseAllSetTransfer;
  return (stays_away || replaced || transfer_.set(transfer_for_colorant(gstate, colorant))) &&
         output_.set(vm->user.TransferFunction);
}

// The order matters: transfer function, halftone, negation, the job's function, then quantising.
// Clipping is needed since a function may answer outside 0 to 1. A subtractive 0.25 is a light of
// 0.75; with functions that change nothing and negative_ set, 0.25 is quantised. `level` is
// written only at the end.
bool tone_table::compute(double value, uint16_t& level) const {
  // From here on 0 is full ink, whatever the space counts.
  double light = additive_ ? value : 1 - value;
  if (!transfer_.evaluate(light, light)) return false;
  if (!halftone_.evaluate(clip(light, {0, 1}), light)) return false;
  light = clip(light, {0, 1});
  if (negative_) light = 1 - light;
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
  // The last step has no next one, so its level is stored twice: for a value of 1, operator[]
  // reads entries 255 and 256.
  if (i == kSteps) levels_[i + 1] = level;
  known_[i] = true;
  ++known_count_;
  return true;
}

bool tone_table::level(float value, uint16_t& level) {
  float place = unit_value(value) * kSteps;
  auto i = static_cast<int>(place);
  bool between = place != static_cast<float>(i);
  // A value of 0.5 falls at 127.5, between two steps. It is computed directly for fine screens or
  // with TableBasedColor off; otherwise steps 127 and 128 are filled and operator[] goes halfway.
  // A value right on a step needs that one alone, since the next then has no weight.
  if (between && (fine_ || !system_params.TableBasedColor))
    return compute(unit_value(value), level);
  if (!step(i) || (between && !step(i + 1))) return false;
  level = (*this)[value];
  return true;
}

bool tone_table::complete() {
  // The loop ends, or is skipped on a later call, once all 256 steps are known. Steps computed
  // before a failure are kept, so another call need not repeat them.
  for (int i = 0; known_count_ <= kSteps && i <= kSteps; ++i) {
    if (!step(i)) return false;
  }
  return true;
}

}  // namespace rip
