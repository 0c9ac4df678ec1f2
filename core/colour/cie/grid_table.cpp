// Reading grid tables, and interpolating in them.
#include "core/colour/cie/grid_table.h"

#include <algorithm>

#include "core/interp/access.h"
#include "core/interp/errors.h"

namespace rip {
namespace {

// Where a value lies along one dimension.
struct Place {
  size_t next;  // from the line below it to the one above, in entries
  float fraction;
};

// One dimension after the other, the last first.
template <int kDimensions>
float blend(const uint16_t* corner, const Place* places) {
  // With no dimension left the corner is the entry itself, which ends the recursion.
  if constexpr (kDimensions == 0) {
    return *corner;
  } else {
    // Each level halves the way: three dimensions read 8 entries, four read 16. Between 100 and
    // 200, a fraction of 0.25 gives 125. Where `next` is 0, both sides are the same entry and the
    // fraction has no effect.
    float low = blend<kDimensions - 1>(corner, places + 1);
    float high = blend<kDimensions - 1>(corner + places->next, places + 1);
    return low + (high - low) * places->fraction;
  }
}

}  // namespace

bool read_grid_sizes(const ps_object* numbers, std::span<int32_t> sizes) {
  for (int32_t& size : sizes) {
    if (!numbers->is(PsType::integer)) return raise_error(PsError::typecheck);
    size = numbers++->integer;
  }
  // `sizes` must not be empty, as minmax needs an element. 0, 0, 0 passes as no table, while 0, 2,
  // 2 is a rangecheck.
  auto [least, most] = std::ranges::minmax(sizes);
  return least >= 1 || (least == 0 && most == 0) || raise_error(PsError::rangecheck);
}

bool grid_table::set_grid(std::span<const int32_t> sizes, std::span<const cie_range> ranges,
                          int outputs) {
  constexpr size_t kMostEntries = size_t{1} << 26;
  dimensions_ = static_cast<int>(sizes.size());
  outputs_ = outputs;
  size_ = size_t(outputs);
  // Goes from the last dimension to the first, so that each stride is the product of all that
  // varies faster. Sizes 2, 3 and 4 with 3 outputs give strides 36, 12 and 3, and 72 entries.
  for (size_t i = sizes.size(); i-- > 0;) {
    float width = ranges[i].high - ranges[i].low;
    // Five lines over a range of 0 to 2 make 2 lines a unit. A range without width gets 0 rather
    // than a division by zero, and all its values fall on the first line.
    axes_[i] = {sizes[i], size_, ranges[i].low, width == 0 ? 0 : float(sizes[i] - 1) / width};
    size_ *= size_t(sizes[i]);
    // Tested after every factor, so the next multiplication starts from a product within the
    // limit.
    if (size_ > kMostEntries || sizes[i] > UINT16_MAX) return raise_error(PsError::limitcheck);
  }
  return true;
}

bool grid_table::allocate() {
  // Takes its size from set_grid, which has to come first.
  entries_ = pool_array<uint16_t>(mm_pool_color, size_);
  return entries_ != nullptr;
}

// Goes down through `depth` levels of arrays, checking type, access and length at each, and calls
// `function` for the strings in grid order. `depth` must be at least 1, since the length of a
// string is the stride of the dimension before it.
template <typename Function>
bool grid_table::each_string(const ps_object& object, int dimension, int depth,
                             Function function) const {
  bool innermost = dimension == depth;
  if (innermost ? !object.is(PsType::string) : !object.is_array()) {
    return raise_error(PsError::typecheck);
  }
  if (!readable(object)) return raise_error(PsError::invalidaccess);
  size_t length = innermost ? axes_[dimension - 1].stride : size_t(axes_[dimension].size);
  if (object.length != length) return raise_error(PsError::rangecheck);
  if (innermost) return function(object), true;
  for (int i = 0; i < object.length; ++i) {
    if (!each_string(object.array[i], dimension + 1, depth, function)) return false;
  }
  return true;
}

bool grid_table::read_strings(const ps_object& array, int depth) {
  // Memory is taken only for a table that is there.
  if (!each_string(array, 0, depth, [](const ps_object&) {}) || !allocate()) return false;
  uint16_t* next = entries_.get();
  // The second walk copies. The first has shown that the strings together hold exactly as many
  // bytes as there are entries, so `next` ends at the end of the table.
  return each_string(array, 0, depth, [&next](const ps_object& string) {
    next = std::copy_n(string.string, string.length, next);
  });
}

template <int kDimensions>
void grid_table::interpolate(const float* in, float* out, int count, float scale) const {
  // What lies this close above a line counts as on it, and blend then reads no neighbour in that
  // dimension.
  constexpr float kOnTheLine = 1e-5f;
  const int outputs = outputs_;
  for (int c = 0; c < count; ++c, in += kDimensions, out += outputs) {
    Place places[kDimensions];
    const uint16_t* corner = entries_.get();
#pragma GCC unroll 4
    for (int i = 0; i < kDimensions; ++i) {
      const Axis& axis = axes_[i];
      float place = cie_range{0, float(axis.size - 1)}.clip((in[i] - axis.low) * axis.lines_a_unit);
      auto line = static_cast<int32_t>(place);
      float fraction = place - float(line);
      // On the last line there is no fraction, and so no look beyond it.
      places[i] = {fraction > kOnTheLine ? axis.stride : 0, fraction};
      corner += size_t(line) * axis.stride;
    }
    // The outputs of a point lie side by side, so moving the corner by j gives the same neighbours
    // for output j.
    for (int j = 0; j < outputs; ++j) out[j] = blend<kDimensions>(corner + j, places) * scale;
  }
}

void grid_table::look_up(const float* in, float* out, int count, float scale) const {
  // Any other number of dimensions is taken for four, so the grid must have been set with three or
  // four.
  if (dimensions_ == 3) return interpolate<3>(in, out, count, scale);
  interpolate<4>(in, out, count, scale);
}

}  // namespace rip
