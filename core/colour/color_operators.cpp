// Setting colours and reading them back.
#include <algorithm>
#include <cmath>

#include "core/colour/color_chain.h"
#include "core/colour/color_procedure.h"
#include "core/colour/color_refusal.h"
#include "core/colour/pattern_space.h"
#include "core/graphics/gstate.h"
#include "core/graphics/paths/charpath.h"
#include "core/graphics/patterns/pattern_dict.h"
#include "core/interp/dict.h"
#include "core/interp/dictmatch.h"
#include "core/interp/errors.h"
#include "core/interp/operands.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"
#include "core/interp/vm.h"
#include "core/separation/recombination/recombination.h"

namespace rip {

// The answer hangs on where painting goes now and on whether a colour procedure is running, not on
// the colour. While charpath collects outlines, the character cache is no reason to refuse.
bool colors_are_refused(const gstate_record& gstate) {
  return color_procedure_is_running() || gstate.device_kind == DeviceKind::pattern_variant ||
         (gstate.device_kind == DeviceKind::character_cache && !charpath_collecting);
}

bool color_may_be_set(const gstate_record& gstate) {
  // raise_error returns false, so a refusal leaves `undefined` pending and the operator can return
  // the result as it is.
  return !colors_are_refused(gstate) || raise_error(PsError::undefined);
}

namespace {

color_chain_head& fill_head() {
  return *current_gstate->colour.heads[kFillColor];
}

// Device spaces that were set by name have no object in the head, so a one-element array is made
// from the kind.
ps_object current_space() {
  const color_chain_head& head = fill_head();
  return head.space.is_array() ? head.space : color_space_object(head.kind);
}

// ---------------------------------------------------------------- device colours

bool set_device_color(SpaceKind kind, const float* values, uint8_t unpainted = 0) {
  gstate_record& gstate = *current_gstate;
  if (fill_head().kind != kind && !set_device_color_space(gstate, kFillColor, kind)) return false;
  if (!set_color_values(gstate, kFillColor, values)) return false;
  // The mask follows the values, through a fresh look at the head, since a shared head is copied
  // before it changes. The default of 0 clears what an earlier colour has left there.
  fill_head().unpainted_mask = unpainted;
  // Popped last, so that after a failure above the operands are still on the stack.
  pop_operands(fill_head().ncomps);
  return true;
}

// `n` must be the number of components of `kind`, for the conversion fills that many values.
template <int n>
bool push_converted(SpaceKind kind) {
  float values[n];
  if (!color_chain_convert_current(*current_gstate, kFillColor, kind, values)) return false;
  for (int i = 0; i < n; ++i) {
    if (push_real(values[i])) continue;
    // The i values that did get pushed are taken back, so a failure leaves the stack as it was.
    pop_operands(i);
    return false;
  }
  return true;
}

void hsb_to_rgb(const float* hsb, float* rgb) {
  float saturation = unit_value(hsb[1]), b = unit_value(hsb[2]);
  float hue = unit_value(hsb[0]) * 6;
  // A hue of 1 would come to 6 and index past the last row; it is the same red as 0.
  if (hue >= 5.99999f) hue = 0;  // full circle
  int sixth = static_cast<int>(hue);
  float rest = hue - static_cast<float>(sixth);
  float p = b * (1 - saturation), q = b * (1 - saturation * rest);
  float t = b * (1 - saturation * (1 - rest));
  // A row for each sixth of the circle, in the order red, green, blue. For 0.5 1 1 the hue comes
  // to 3 and the rest to 0, so p is 0 and q is 1; row 3 then gives 0 1 1, which is cyan.
  const float sixths[6][3] = {{b, t, p}, {q, b, p}, {p, b, t}, {p, q, b}, {t, p, b}, {b, p, q}};
  std::copy_n(sixths[sixth], 3, rgb);
}

void rgb_to_hsb(const float* rgb, float* hsb) {
  constexpr float kNothing = 0.00001f;
  float most = std::max({rgb[0], rgb[1], rgb[2]}), least = std::min({rgb[0], rgb[1], rgb[2]});
  float spread = most - least;
  hsb[0] = 0;
  hsb[1] = most > kNothing ? spread / most : 0;
  hsb[2] = most;
  // Grays and black have no hue and keep 0. Going on would divide by a spread of 0 or nearly so.
  if (hsb[1] < kNothing) return;
  // How far each primary is from the largest, as a share of the spread.
  float r = (most - rgb[0]) / spread, g = (most - rgb[1]) / spread, b = (most - rgb[2]) / spread;
  // The largest primary sets the third of the circle, the other two the place in it. For 1 0 0.5
  // the shares are 0, 1 and 0.5, which makes -0.5; a sixth of that plus a full turn is 0.917.
  float hue = rgb[0] == most ? b - g : rgb[1] == most ? 2 + r - b : 4 + g - r;
  hsb[0] = hue / 6 + (hue < 0 ? 1 : 0);
}

// ---------------------------------------------------------------- patterns

constexpr DictKey kPatternKeys[] = {
    {sys::PatternType, {PsType::integer}, kRequired},
    {sys::PaintType, {PsType::integer}},
    {sys::Implementation, {}, kRequired},
};

// The operand is a dictionary that makepattern has made.
bool pattern_operand(int32_t& paint_type) {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  const ps_object& pattern = operand(0);
  const ps_object* value[std::size(kPatternKeys)];
  pattern_implementation implementation;
  // The type is tested first because the other tests read the dictionary. Whichever test fails,
  // the program sees the same typecheck.
  bool made = pattern.is(PsType::dict) && pattern.dict->header.access() == kReadOnly &&
              dictmatch(pattern, kPatternKeys, value) &&
              pattern_implementation_read(pattern, implementation);
  if (!made) return raise_error(PsError::typecheck);
  // The values stand in the order of kPatternKeys. PaintType isn't required there, and a pattern
  // without it counts as coloured.
  paint_type = value[1] ? value[1]->integer : 1;
  return (paint_type == 1 || paint_type == 2) || raise_error(PsError::undefined);
}

// Below an uncoloured pattern lies the colour that it is painted in.
bool set_pattern_color() {
  int32_t paint_type;
  if (!pattern_operand(paint_type)) return false;
  int components = paint_type == 2 ? fill_head().ncomps : 0;
  // An uncoloured pattern needs an underlying space to take its colour from; after a plain
  // /Pattern there is none.
  if (paint_type == 2 && components == 0) return raise_error(PsError::rangecheck);
  // The pattern lies above the components, so it is set aside to reach them and pushed back if
  // they turn out to be wrong.
  ps_object pattern = operand(0);
  pop_operands(1);
  // For a coloured pattern nothing is read from the stack, and the zeros serve as the colour below
  // it.
  float values[kMostComponents] = {};
  if (!get_float_operands({values, static_cast<size_t>(components)}) ||
      !set_color_values(*current_gstate, kFillColor, values)) {
    if (pending_error == PsError::typecheck) raise_error(PsError::rangecheck);
    // Returns false even when the push succeeds.
    return push_operand(pattern) && false;
  }
  fill_head().pattern = pattern;
  pop_operands(components);
  return true;
}

// Without a dictionary, or without an integer PaintType in it, the answer is no, so a head that
// has no pattern yet may be asked.
bool is_uncolored(const ps_object& pattern) {
  const ps_object* type = pattern.is(PsType::dict) ? dict_lookup(pattern, sys::PaintType) : nullptr;
  return type && type->is(PsType::integer) && type->integer == 2;
}

// The current space becomes the one in which uncoloured patterns are painted.
bool enter_pattern_space() {
  ps_object space;
  return pattern_space_over(current_space(), space) &&
         set_color_space(*current_gstate, kFillColor, space);
}

}  // namespace

namespace op {

bool setgray() {
  float gray[1];
  return color_may_be_set(*current_gstate) && get_float_operands(gray) &&
         set_device_color(SpaceKind::device_gray, gray);
}

bool setrgbcolor() {
  float rgb[3];
  return color_may_be_set(*current_gstate) && get_float_operands(rgb) &&
         set_device_color(SpaceKind::device_rgb, rgb);
}

bool sethsbcolor() {
  float hsb[3], rgb[3];
  if (!color_may_be_set(*current_gstate) || !get_float_operands(hsb)) return false;
  hsb_to_rgb(hsb, rgb);
  return set_device_color(SpaceKind::device_rgb, rgb);
}

bool setcmykcolor() {
  float cmyk[4];
  if (!color_may_be_set(*current_gstate) || !get_float_operands(cmyk)) return false;
  uint8_t unpainted = 0;
  for (int i = 0; i < 4; ++i) {
    // Bit 0 stands for cyan and bit 3 for black: 0 -1 -1 1 gives a mask of 6. With
    // OverprintProcess on, the mask stays 0.
    if (cmyk[i] == -1 && !vm->user.OverprintProcess) unpainted |= static_cast<uint8_t>(1 << i);
  }
  return set_device_color(SpaceKind::device_cmyk, cmyk, unpainted);
}

bool currentgray() {
  return push_converted<1>(SpaceKind::device_gray);
}
bool currentrgbcolor() {
  return push_converted<3>(SpaceKind::device_rgb);
}
bool currentcmykcolor() {
  return push_converted<4>(SpaceKind::device_cmyk);
}

bool currenthsbcolor() {
  if (!push_converted<3>(SpaceKind::device_rgb)) return false;
  float rgb[3], hsb[3];
  // operand(0) is the top of the stack, here blue, so the index runs backwards.
  for (int i = 0; i < 3; ++i) rgb[i] = operand(2 - i).real;
  rgb_to_hsb(rgb, hsb);
  // Overwriting the three numbers in place needs no push that could fail halfway.
  for (int i = 0; i < 3; ++i) operand(2 - i) = ps_real(hsb[i]);
  return true;
}

bool setcolor() {
  if (!color_may_be_set(*current_gstate)) return false;
  if (fill_head().kind == SpaceKind::pattern) return set_pattern_color();
  int count = fill_head().ncomps;
  float values[kMostComponents];
  if (!get_float_operands({values, static_cast<size_t>(count)}) ||
      !set_color_values(*current_gstate, kFillColor, values)) {
    return false;
  }
  pop_operands(count);
  return true;
}

bool currentcolor() {
  const color_chain_head& head = fill_head();
  // The index is kept as a float like other colours, but the program gets an integer back.
  if (head.kind == SpaceKind::indexed) return push_integer(static_cast<int32_t>(head.values()[0]));
  bool pattern = head.kind == SpaceKind::pattern;
  int pushed = 0;
  // Under a pattern the components are pushed only if it is uncoloured, which mirrors what
  // setcolor takes for it.
  for (; pushed < head.ncomps && (!pattern || is_uncolored(head.pattern)); ++pushed) {
    if (push_real(head.values()[pushed])) continue;
    pop_operands(pushed);
    return false;
  }
  if (!pattern || push_operand(head.pattern)) return true;
  pop_operands(pushed);
  return false;
}

bool setpattern() {
  int32_t paint_type;
  if (!color_may_be_set(*current_gstate) || !pattern_operand(paint_type)) return false;
  if (!recombine_allows_pattern()) return false;
  // The operand has been checked by now, so a wrong one doesn't cost the program its current
  // space. In a Pattern space the underlying one stays as it is.
  if (fill_head().kind != SpaceKind::pattern && !enter_pattern_space()) return false;
  return set_pattern_color();
}

bool setcolorspace() {
  if (!color_may_be_set(*current_gstate)) return false;
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  // The operand stays on the stack until the space has been accepted.
  if (!set_color_space(*current_gstate, kFillColor, operand(0))) return false;
  pop_operands(1);
  return true;
}

bool currentcolorspace() {
  return push_operand(current_space());
}

}  // namespace op

}  // namespace rip
