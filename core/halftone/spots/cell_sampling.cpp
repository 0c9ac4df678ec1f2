// The walk over a cell's pixels, in integers: the cell spans 2N each way, N being its pixels.
#include "core/halftone/spots/cell_sampling.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "core/colour/functions/function.h"
#include "core/devices/files/file_record.h"
#include "core/halftone/spots/builtin_spots.h"
#include "core/halftone/spots/dot_balance.h"
#include "core/interp/dict.h"
#include "core/interp/names.h"
#include "core/interp/operands.h"
#include "core/interp/run.h"
#include "core/interp/stack.h"

namespace rip {
namespace {

// ---------------------------------------------------------------- the walk

int64_t cell_start_offset(int64_t n) {
  return n % 2 == 0 ? n * (n - 2) / 2 : (n - 1) * (n - 1) / 2 - 1;
}

class CellWalk {
 public:
  explicit CellWalk(const screen_cell& cell)
      : cell_(cell), n_(cell.pixels()), row_length_(n_ / std::gcd(cell.sy, cell.cy)) {
    start();
    column = (cell.width() * n_ + cell.cx * x - cell.sx * y) / (2 * n_);
    row = (cell.height() * n_ + cell.sy * x + cell.cy * y) / (2 * n_);
    wrap();
  }

  void step() {
    if (++steps_ % row_length_ == 0) x += 2 * cell_.sx, y += 2 * cell_.cx, ++row;
    x += 2 * cell_.cy, y -= 2 * cell_.sy, ++column;
    wrap();
  }

  int64_t x = 0, y = 0;         // for the spot function
  int64_t column = 0, row = 0;  // in the box around the cell

 private:
  // A pixel near a corner. It depends on the cell alone, as everything must that is found by it.
  void start() {
    int64_t cosine = cell_.cx, sine = cell_.sx;
    int64_t p = std::abs(cell_.cx), q = std::abs(cell_.sy);
    int quarters = 0;
    for (; quarters < 4 && !(cosine > 0 && sine >= 0); ++quarters) {
      cosine = std::exchange(sine, -cosine);
      std::swap(p, q);
    }
    bool steep = sine > cosine;
    if (steep) std::swap(p, q);
    int64_t t = p == q ? cell_start_offset(p + 1) + (p % 2 == 0)
                       : cell_start_offset(q) + cell_start_offset(p);
    int64_t u = p == q ? t - q : t + 2 * q;
    x = steep ? -u : -t;
    y = steep ? -t : -u;
    while (quarters-- > 0) x = std::exchange(y, -x);
  }

  void wrap() {
    while (x >= n_) x -= 2 * n_, column -= cell_.cx, row -= cell_.sy;
    while (x < -n_) x += 2 * n_, column += cell_.cx, row += cell_.sy;
    while (y >= n_) y -= 2 * n_, column += cell_.sx, row -= cell_.cy;
    while (y < -n_) y += 2 * n_, column -= cell_.sx, row += cell_.cy;
  }

  screen_cell cell_;
  int64_t n_, row_length_, steps_ = 0;
};

// Takes a coordinate of a supercell to that within its dot, and tells which dot and gap that is.
struct Subcell {
  int64_t place;
  uint32_t dot, gap;
};
Subcell subcell_of(int64_t place, int64_t n, int32_t multiplier) {
  int64_t scaled = multiplier * (place + n), dot = scaled / (2 * n), within = scaled % (2 * n) - n;
  return {within, uint32_t(dot), uint32_t((dot + (within >= 0)) % multiplier)};
}

// ---------------------------------------------------------------- values

class SpotValues {
 public:
  SpotValues(const spot_source& source, int64_t n) : source_(source), n_(n) {}

  bool prepare() {
    const ps_object& object = source_.object;
    if (source_.formula || source_.bitmap) return true;
    if (object.is_number()) return number_object_to_double(constant_, object);
    ps_object dict = object.is(PsType::file) ? file_stream_dict(object) : object;
    if (!dict.is(PsType::dict) || !dict_lookup(dict, sys::FunctionType)) return true;
    function_ = function_read(object);
    if (!function_) return false;
    return (function_->inputs == 2 && function_->outputs == 1) || raise_error(PsError::rangecheck);
  }

  // Whether all zeros and ones would mean a pattern.
  bool may_be_pattern() const {
    const ps_object& object = source_.object;
    return !source_.formula &&
           (source_.bitmap || function_ || object.is_number() || object.executable());
  }

  bool at(int64_t x, int64_t y, double& value) {
    if (source_.shaping.grid == 0) return evaluate(x, y, value);
    tms_shaping::Offsets offsets = source_.shaping.locate(x, y, n_);
    if (!evaluate(x, y, value)) return false;
    value = source_.shaping.remap(value, offsets);
    return true;
  }

 private:
  bool evaluate(int64_t x, int64_t y, double& value) {
    value = constant_;
    if (source_.formula) {
      value = builtin_spot_value(source_.formula, x, y, n_);
    } else if (source_.bitmap) {
      value = (*source_.bitmap)[size_t((y + n_) * 4 / n_)] >> (7 - (x + n_) * 4 / n_) & 1;
    } else if (function_ || source_.object.executable()) {
      double place[2] = {double(x) / double(n_), double(y) / double(n_)};
      return function_ ? function_->evaluate(place, &value, Side::upper) : run(place, value);
    }
    return true;
  }

  bool run(const double (&place)[2], double& value) const {
    int before = operand_count();
    if (!push_real(place[0]) || !push_real(place[1]) || !execute_object(source_.object, true) ||
        !get_top_number(value)) {
      return false;
    }
    // What a careless procedure leaves behind would fill the stack.
    pop_operands(std::max(operand_count() - before, 1));
    return std::abs(value) <= 1 || raise_error(PsError::rangecheck);
  }

  const spot_source& source_;
  int64_t n_;
  double constant_ = 0;
  function_ptr function_;
};

// ---------------------------------------------------------------- the order

// `zeros` becomes negative with the first value that no pattern has; `pattern_only` stops there.
bool take_samples(const form_key& key, SpotValues& values, bool pattern_only,
                  std::span<screen_sample> samples, int64_t& zeros) {
  const int64_t n = key.cell.pixels();
  const auto side = uint32_t(key.multiplier);
  zeros = values.may_be_pattern() && n >= kSmallestPattern ? 0 : -1;
  CellWalk walk(key.cell);
  for (screen_sample& sample : samples) {
    if (zeros < 0 && pattern_only) break;
    if (poll_due() && !poll()) return false;
    Subcell across = subcell_of(walk.x, n, key.multiplier),
            down = subcell_of(walk.y, n, key.multiplier);
    double value;
    if (!values.at(across.place, down.place, value)) return false;
    if (zeros >= 0 && value != 1) zeros = value == 0 ? zeros + 1 : -1;
    // What is no number would never come to rest in a sort.
    sample = {static_cast<float>(clip(value, {-1e30, 1e30})), uint16_t(walk.column),
              uint16_t(walk.row), down.gap * side + across.gap, down.dot * side + across.dot};
    walk.step();
  }
  return true;
}

// Or the dots would all take their equal pixels in the order of the walk.
bool shuffle_ties(std::span<screen_sample> samples) {
  SampleShuffle shuffle;
  for (size_t first = 0, end = 0; first < samples.size(); first = end) {
    while (end < samples.size() && samples[end].value == samples[first].value) ++end;
    size_t count = end - first;
    if (count > 1 && !shuffle.mix(samples.subspan(first, count), count)) return false;
  }
  return true;
}

bool balance(const form_key& key, std::span<screen_sample> samples) {
  if (!shuffle_ties(samples) || !balance_order(samples, key.multiplier)) return false;
  return key.dispersed ? balance_supercell(samples, key.multiplier, key.cell)
                       : balance_simple(samples, key.multiplier);
}

}  // namespace

bool spot_screen_sample(const form_key& key, const spot_source& source, bool pattern_only,
                        form_ptr& form) {
  // All memory first: it would be a pity to find none after a long walk.
  form_ptr made = halftone_form_create(key);
  if (!made) return false;
  PoolArray<screen_sample> memory = pool_array<screen_sample>(mm_pool_temp, made->pixels());
  SpotValues values(source, key.cell.pixels());
  if (!memory || !values.prepare()) return false;
  std::span<screen_sample> samples(memory.get(), made->pixels());
  int64_t zeros;
  if (!take_samples(key, values, pattern_only, samples, zeros)) return false;
  if (pattern_only && zeros < 0) return true;
  if (!sort_values_with_index(samples)) return false;
  if (key.accurate && key.multiplier > 1 && zeros < 0 && !balance(key, samples)) return false;
  std::ranges::transform(samples, made->xs(), &screen_sample::x);
  std::ranges::transform(samples, made->ys(), &screen_sample::y);
  made->pattern_paper = static_cast<int32_t>(zeros);
  form = std::move(made);
  return true;
}

}  // namespace rip
