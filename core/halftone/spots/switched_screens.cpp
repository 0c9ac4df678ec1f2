// Reading the entries of the screening technologies.
#include "core/halftone/spots/switched_screens.h"

#include <algorithm>
#include <cmath>

#include "core/halftone/spots/builtin_spots.h"
#include "core/halftone/spots/spot_lookup.h"
#include "core/interp/errors.h"
#include "core/interp/names.h"
#include "core/interp/operands.h"
#include "core/interp/operators.h"

namespace rip {
namespace {

// An object that is not a name, or a name other than these three, answers none.
// switched_screen_setup then succeeds without reading the rest of the entry.
Technique technique_named(const ps_object& object) {
  if (!object.is(PsType::name)) return Technique::none;
  std::string_view name = object.name->text();
  if (name == "TDS") return Technique::tds;
  if (name == "TMS") return Technique::tms;
  return name == "TCS" ? Technique::tcs : Technique::none;
}

// A procedure holds the operator itself once it has been bound, and the executable name before
// that, so both count. A literal /pop does not.
bool is_pop(const ps_object& object) {
  if (object.is(PsType::operator_)) return object.op->name == system_name(sys::pop);
  return object.executable() && is_sys_name(object, sys::pop);
}

// Index 4 wraps round to the first side. Only the index in use is checked against the length, so a
// list of two sides serves indices 0 and 1 and raises rangecheck for 2.
bool read_dispersed(const ps_object& values, int process_index, switched_screen& screen) {
  int index = process_index % 4;
  if (index >= values.length) return raise_error(PsError::rangecheck);
  if (!number_object_to_double(screen.side, values.array[index])) return false;
  return screen.side > 0 || raise_error(PsError::rangecheck);
}

bool read_micro(std::string_view shape, const ps_object& values, switched_screen& screen) {
  constexpr int kHead = 6;
  screen.formula = builtin_spot_formula(shape);
  if (!screen.formula || values.length <= kHead) {
    return raise_error(PsError::rangecheck);
  }
  if (!values.array[0].is(PsType::boolean)) return raise_error(PsError::typecheck);
  tms_shaping& shaping = screen.shaping;
  shaping.swap = values.array[0].integer;
  // The root is cut to a whole number: 22 values leave 16 offsets and a grid of 4, and a 23rd
  // would go unread. The check against kHead leaves at least one offset, so the grid is never 0
  // here.
  shaping.grid = static_cast<int32_t>(std::sqrt(values.length - kHead));
  shaping.offsets.resize(size_t(shaping.grid * shaping.grid));
  const ps_object* next = values.array + 1;
  for (double* value :
       {&shaping.exponent, &shaping.low, &shaping.exponent_limit, &shaping.high, &shaping.scale}) {
    if (!number_object_to_double(*value, *next++)) return false;
  }
  return std::ranges::all_of(
      shaping.offsets, [&](double& offset) { return number_object_to_double(offset, *next++); });
}

}  // namespace

// Both coordinates must lie from -n to n - 1, and come back in that same range, stretched so that
// one square fills it. With n = 8 and a grid of 4, x = 3 gives across = 44, so column 2 and a new
// x of 44 % 16 - 8 = 4.
tms_shaping::Offsets tms_shaping::locate(int64_t& x, int64_t& y, int64_t n) const {
  int64_t across = (x + n) * grid, down = (y + n) * grid;
  int64_t column = across / (2 * n), row = down / (2 * n);
  x = across % (2 * n) - n;
  y = down % (2 * n) - n;
  // The remainders let a gap at the last column or row take its offset from the first, as the
  // neighbouring cell would.
  auto offset = [&](int64_t i, int64_t j) { return offsets[size_t(j % grid * grid + i % grid)]; };
  // A dot belongs to its square, a gap to the square whose top left corner it lies at.
  double dot = offset(column, row), gap = -offset(column + (x >= 0), row + (y >= 0));
  return swap ? Offsets{dot, gap} : Offsets{gap, dot};
}

double tms_shaping::remap(double value, Offsets offset) const {
  // The sign is kept apart because pow gives NaN for a negative base with a fractional exponent:
  // -0.25 with exponent 0.5 becomes -0.5. The comparisons with high and low see the value after
  // this step, but before scaling.
  if (exponent > 0 && value < exponent_limit) {
    value = std::copysign(std::pow(std::abs(value), exponent), value);
  }
  if (value > high) return scale * value + offset.above;
  return value < low ? scale * value + offset.below : scale * value;
}

bool switched_screen_setup(std::string_view name, int process_index, switched_screen& screen) {
  const ps_object entry = switchscreens_lookup(name);
  // An entry of another shape is no error: the technique stays as the caller set it.
  if (!entry.is_array() || entry.length != 7) return true;
  screen.technique = technique_named(entry.array[0]);
  if (screen.technique == Technique::none) return true;
  const ps_object &shape = entry.array[1], &values = entry.array[2];
  if (!shape.is(PsType::name) || shape.executable() || !values.is_array() || !values.executable()) {
    return raise_error(PsError::typecheck);
  }
  if (!std::all_of(entry.array + 3, entry.array + 7, is_pop))
    return raise_error(PsError::rangecheck);
  if (screen.technique == Technique::tds) return read_dispersed(values, process_index, screen);
  if (screen.technique == Technique::tms) return read_micro(shape.name->text(), values, screen);
  constexpr double kAngles[] = {-15, 45, -45, -75, -15};
  screen.formula = chain_spot;
  // The index is used without a remainder, so it must be 0 to 4; the fifth angle repeats the
  // first.
  screen.angle = kAngles[process_index];
  return true;
}

}  // namespace rip
