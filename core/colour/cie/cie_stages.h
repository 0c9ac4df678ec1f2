// The stages that CIE conversions are made of. Each works in place on colours that lie one behind
// the other.
#pragma once

#include <array>
#include <span>

#include "core/colour/cie/standard_procedures.h"
#include "core/colour/color_procedure.h"

namespace rip {

using cie_triple = std::array<float, 3>;

// The colours that a space or a device has for its lightest and its darkest.
struct cie_points {
  cie_triple white = {}, black = {};
  cie_triple relative_white = {}, relative_black = {};  // those of the medium
};

struct cie_range {
  float low = 0, high = 1;

  bool operator==(const cie_range&) const = default;
  // What is no number becomes the lower end.
  float clip(float value) const {
    value = value > low ? value : low;
    return value < high ? value : high;
  }
  // 0 at the lower end and 1 at the upper; 0 where they are the same.
  float share_of(float value) const { return high == low ? 0 : (value - low) / (high - low); }
};

// A range for each component.
void cie_clip(std::span<const cie_range> ranges, float* values, int count);

// In the order of a dictionary: what the first component adds to each result, then the second.
struct cie_matrix {
  std::array<float, 9> m = {1, 0, 0, 0, 1, 0, 0, 0, 1};

  bool operator==(const cie_matrix&) const = default;
  void apply(float* values, int count) const;
  // False when there is none.
  bool invert(cie_matrix& inverse) const;
};

// A procedure for one component. Until it is set it does nothing.
class cie_procedure {
 public:
  [[nodiscard]] bool set(const ps_object& procedure, std::span<const ps_object> arrays = {});
  bool given() const { return given_; }
  [[nodiscard]] bool apply(float* values, int stride, int count) const;

 private:
  bool given_ = false;
  cie_function function_ = nullptr;
  color_procedure procedure_;
};

// A procedure for each component.
[[nodiscard]] bool cie_apply(std::span<const cie_procedure> procedures, float* values, int count);

// From the scale of L*, a* and b* to the share of the white point.
inline double lab_factor(double x) {
  return x >= 6.0 / 29 ? x * x * x : (x - 4.0 / 29) * (108.0 / 841);
}

}  // namespace rip
