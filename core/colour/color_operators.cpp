// setgray and its relatives.
#include <algorithm>
#include <span>

#include "core/colour/color_chain.h"
#include "core/colour/operands.h"
#include "core/graphics/gstate.h"
#include "core/interp/errors.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"

namespace rip {
namespace {

bool set_device_color(SpaceKind kind, std::span<float> values) {
  gstate_record& gstate = *current_gstate;
  color_chain_head*& slot = gstate.colour.heads[kFillColor];
  if (slot->kind != kind && !set_device_color_space(gstate, kFillColor, kind)) return false;
  if (!color_chain_head_make_unique(slot)) return false;
  for (size_t i = 0; i < values.size(); ++i) slot->values[i] = std::clamp(values[i], 0.0f, 1.0f);
  slot->is_device_black =
      kind == SpaceKind::device_cmyk
          ? values[0] <= 0 && values[1] <= 0 && values[2] <= 0 && values[3] >= 1
          : std::all_of(values.begin(), values.end(), [](float value) { return value <= 0; });
  slot->unpainted_mask = 0;
  pop_operands(static_cast<int>(values.size()));
  return true;
}

template <int n>
bool set_from_stack(SpaceKind kind) {
  float values[n];
  return get_float_operands(values) && set_device_color(kind, values);
}

}  // namespace

namespace op {

bool setgray() {
  return set_from_stack<1>(SpaceKind::device_gray);
}
bool setrgbcolor() {
  return set_from_stack<3>(SpaceKind::device_rgb);
}
bool setcmykcolor() {
  return set_from_stack<4>(SpaceKind::device_cmyk);
}

}  // namespace op
}  // namespace rip
