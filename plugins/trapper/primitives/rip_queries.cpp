// The questions that take more than a line.
#include "plugins/trapper/primitives/rip_queries.h"

#include <bit>

namespace rip::plugin::trapper {

// Puts the engine's questions about colours, tints, objects and points to the program's callbacks,
// and turns a refusal into VE_FAILED. The separation count, recent tint densities and the one
// spread colour live in the shared state, so later calls reuse them. Boxes and points are
// multiplied by the scale on their way out, and boxes divided by it on their way back.
std::optional<int32_t> RipColour::super_black_separation() const {
  int32_t is_super_black = 0;
  const int32_t separation =
      ask_rip<int32_t>(callbacks().trapcb_color_is_super_black, handle_, &is_super_black);
  if (!is_super_black) return {};
  return separation;
}

bool RipColour::has_same_tints(RipColour other) const {
  if (handle_ == other.handle_) return true;
  // A missing separation counts as tint 0 here, so a colour without an ink equals one that has 0
  // of it.
  for (int32_t i = 0; i < separation_count(); i++) {
    if (value(i).value_or(0) != other.value(i).value_or(0)) return false;
  }
  return true;
}

int32_t separation_count() {
  // A negative count means that the program has not been asked yet, which is why a negative answer
  // must fail and not be stored.
  if (ve().separation_count < 0) {
    const int32_t count = ask_rip<int32_t>(callbacks().trapcb_separation_count);
    if (count < 0) ve_fail(VE_FAILED);
    ve().separation_count = count;
  }
  return ve().separation_count;
}

// For the program that is a logarithm, and a page has few tints.
float tint_density(int32_t separation, float tint) {
  // The top eight bits of the product pick a place from 0 to 255.
  const uint32_t place = (std::bit_cast<uint32_t>(tint) + uint32_t(separation)) * 0x9e3779b1u;
  VeTintDensity& known = ve().tint_densities[place >> 24];
  // Different pairs can share a place, so both parts are compared; on a mismatch the new pair
  // replaces the old.
  if (known.separation != separation || known.tint != tint) {
    known = {separation, tint, ask_rip<float>(callbacks().trapcb_tint_density, separation, tint)};
  }
  return known.density;
}

SpreadColor& veClearSpreadColor() {
  const size_t count = size_t(separation_count());
  SpreadColor*& colour = ve().spread_colour;
  // Allocated once, with the tints behind the struct, and then reused: a reference from an earlier
  // call sees its colour overwritten.
  if (!colour)
    colour = new (pool_allocate(sizeof(SpreadColor) + count * sizeof(float))) SpreadColor;
  colour->overprint = 0;
  std::fill_n(colour->values(), count, SpreadColor::kAbsent);
  return *colour;
}

SpreadColor& veFillSpreadColor(RipColour colour) {
  SpreadColor& spread = veClearSpreadColor();
  spread.overprint = colour.overprints();
  for (int32_t i = 0; i < separation_count(); i++) {
    // Unlike in has_same_tints, a missing separation stays distinct from a tint of 0.
    spread.values()[i] = colour.value(i).value_or(SpreadColor::kAbsent);
  }
  return spread;
}

void veSetSpreadValue(SpreadColor& colour, int32_t separation, float value) {
  // The block has room for exactly this many tints, so an index outside would write past it.
  if (separation < 0 || separation >= separation_count()) ve_fail(VE_FAILED);
  colour.values()[separation] = value;
}

GPS_box rip_object_box(TrapObject object) {
  GPS_box box;
  tell_rip(callbacks().trapcb_object_bbox, object, &box.x0, &box.y0, &box.x1, &box.y1);
  // A NaN in any corner carries through to the sum, so one test covers all four.
  if (std::isnan(box.width() + box.height())) ve_fail(VE_FAILED);
  const double unit = rip_pixel();
  return {box.x0 * unit, box.y0 * unit, box.x1 * unit, box.y1 * unit};
}

RipObjectsNear::RipObjectsNear(const GPS_box& box, TrapObject after) : after_(after) {
  // A pixel more, so that boxes which only touch still meet after two scalings.
  const GPS_box near = GPS_bbox_intersection(box, kReachBox);
  const double scale = ve().scale;
  // In the program's pixels: with a scale of 2, a side from 10 to 20 becomes 19 to 41.
  box_ = {near.x0 * scale - 1, near.y0 * scale - 1, near.x1 * scale + 1, near.y1 * scale + 1};
}

VePrim* RipObjectsNear::next() {
  poll_host();
  if (box_[0] > box_[2]) return nullptr;
  const auto found = ask_rip<TrapPrimitive>(callbacks().trapcb_find_object, box_.data(), after_);
  VePrim* prim = reinterpret_cast<VePrim*>(found);
  // The next search starts behind this object; at the end the position stays where it was.
  if (prim) after_ = prim->object;
  return prim;
}

namespace {

// The program's answer is the value plus one, so that 0 and below can mean refusal: 1 stands for
// 0, and 51 for 50.
int32_t ask_at(GPS_point p, TrapObject first, TrapObject last, TrapPrimitive& found) {
  const int32_t answer = callbacks().trapcb_object_at_point(
      host.context, first, last, p.x * ve().scale, p.y * ve().scale, &found);
  if (answer <= 0) ve_fail(VE_FAILED);
  return answer - 1;
}

}  // namespace

std::optional<float> veDensityAt(const VePrim& image, GPS_point p, int32_t ink) {
  // The last argument carries the ink in, plus one, so that -1 for all inks becomes 0. It comes
  // back as 0 where the image does not cover the point.
  auto found = static_cast<TrapPrimitive>(ink + 1);
  const int32_t density = ask_at(p, image.object, image.object, found);
  if (!found) return {};
  return float(density) / 100;
}

bool veHasPatternBelow(const VePrim& prim, GPS_point p) {
  constexpr int32_t kPattern = 100'000;
  TrapPrimitive found = 0;
  return ask_at(p, prim.object, 1, found) >= kPattern;
}

void veClaimPendingObject(VePrim& prim) {
  // Taking the object also clears it, so the next primitive cannot claim the same one.
  prim.object = std::exchange(ve().pending_object, 0);
  if (prim.object == 0) return;
  tell_rip(callbacks().trapcb_object_set_prim, prim.object, reinterpret_cast<TrapPrimitive>(&prim));
}

}  // namespace rip::plugin::trapper
