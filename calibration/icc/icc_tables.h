// The two ways in which a profile gives colours: tone curves with a matrix, and lookup tables.
#pragma once

#include <array>
#include <span>
#include <vector>

#include "calibration/icc/icc_profile.h"

namespace rip {

// Samples at equal distances. As a tone curve, none is the identity and one a gamma times 256.
using IccCurve = std::vector<uint16_t>;

// Both need two samples; values are in the curve's own units.
double icc_curve_eval(double x, std::span<const uint16_t> curve);
double icc_curve_invert(std::span<const uint16_t> curve, double y);

using IccMatrix = std::array<XyzColor, 3>;

struct IccToneCurves {
  std::vector<IccCurve> curves;  // red, green and blue, or gray
  IccMatrix colorants = {};
};
IccResult icc_load_rgb_trc(const IccProfile& profile, IccToneCurves& loaded);
IccResult icc_load_mono_trc(const IccProfile& profile, IccToneCurves& loaded);

using IccColor = std::array<double, 4>;  // each from 0 to 1
enum class IccDirection { to_connection = 1, to_device = 2 };

struct IccLut {
  static constexpr size_t kMostChannels = 4;

  size_t inputs() const { return input_curves.size(); }
  size_t outputs() const { return output_curves.size(); }
  // Entries of 8 bits are held shifted left by 8.
  int32_t maximum() const { return type == "mft1"_icc ? 65280 : 65535; }
  // What a node of the grid gives, in the table's units.
  double node_value(size_t node, size_t output) const {
    return icc_curve_eval(grid[node * outputs() + output] / double(maximum()),
                          output_curves[output]);
  }

  IccSignature type = 0;
  int32_t grid_points = 0;  // along each input; at least 2
  IccMatrix matrix = {};
  std::vector<IccCurve> input_curves, output_curves;
  std::vector<uint16_t> grid;  // the first input changes most slowly
};
IccResult icc_load_lut(const IccProfile& profile, IccSignature tag, IccLut& lut);
IccColor icc_lut_eval(const IccLut& lut, const IccColor& color, IccDirection direction);

// From a table's units to those of a colour space.
struct IccEncoding {
  double decoded(double value) const { return value / divisor * scale + offset; }

  double scale, offset, divisor;
};
IccEncoding icc_pcs_encoding(IccSignature space, size_t channel, int32_t maximum);

// Some makers of CMYK profiles encode white and gray in Lab otherwise than they should. A probe at
// white tells them; these are the factors that put L, a and b right.
XyzColor icc_probe_crd_factors(const IccProfile& profile, const IccLut& lut);
XyzColor icc_probe_csa_factors(const IccProfile& profile, const IccLut& lut);

}  // namespace rip
