// Loading and evaluating curves and tables.
#include "calibration/icc/icc_tables.h"

#include <algorithm>
#include <cmath>

namespace rip {
namespace {

// Reads tone curves and lookup tables from profile tags and evaluates them. Loaders check the
// sizes in a tag before they read, and then move one running offset through its data. Evaluation
// works on fractions from 0 to 1: icc_lut_eval sends a colour through the input curves, the grid
// and the output curves, and towards the connection space through the matrix as well. The probes
// run that evaluation on white to choose correction factors for CMYK tables in Lab.
constexpr size_t kLongestCurve = 4096;  // that a PostScript array is made of

// Moves `at` past the entries; the caller has already checked that they are there. A byte of 255
// becomes 65280, which is the maximum of an 8-bit table.
IccCurve read_entries(IccBytes data, size_t& at, size_t count, size_t width) {
  IccCurve entries(count);
  for (uint16_t& entry : entries) {
    entry = width == 1 ? uint16_t(data.u8(at) << 8) : data.u16(at);
    at += width;
  }
  return entries;
}

IccCurve read_curve_entries(IccBytes data, size_t& at, size_t count, size_t width) {
  IccCurve curve = read_entries(data, at, count, width);
  if (count <= kLongestCurve) return curve;
  IccCurve fewer(kLongestCurve);
  // Samples the long curve anew at equal distances, with both ends kept. `at` has already passed
  // all of the original entries, so what follows is still found.
  for (size_t i = 0; i < fewer.size(); ++i) {
    fewer[i] = uint16_t(icc_curve_eval(double(i) / (kLongestCurve - 1), curve) + 0.5);
  }
  return fewer;
}

// Phones describe their screens so: y = (a x + b) ^ g + e from d on, and c x + f before.
bool read_formula(const IccProfile& profile, IccSignature signature, IccToneCurves& loaded) {
  // How many numbers each kind of formula has, by its index.
  constexpr size_t kNumbers[] = {1, 3, 4, 5, 7};
  constexpr size_t kEntries = 1024;
  const std::optional<IccBytes> data = profile.tag(signature, "para"_icc, 12);
  if (!data || data->u16(8) >= std::size(kNumbers)) return false;
  const size_t kind = data->u16(8);
  if (12 + 4 * kNumbers[kind] > data->size()) return false;
  double numbers[7] = {1, 1};  // g a b c d e f
  for (size_t i = 0; i < kNumbers[kind]; ++i) numbers[i] = data->fixed(12 + 4 * i);
  auto [g, a, b, c, d, e, f] = numbers;
  // These two kinds have no slope below the break, only a constant, and the break lies where a x +
  // b is 0. With a = 2, b = -1 and c = 0.1, kind 2 gives d = 0.5 and stays at 0.1 before it.
  if (kind == 1 || kind == 2) {
    e = f = kind == 2 ? c : 0;
    d = -b / a;
    c = 0;
  }
  IccCurve curve(kEntries);
  for (size_t i = 0; i < kEntries; ++i) {
    const double x = double(i) / (kEntries - 1);
    // A negative base with a broken exponent would give no number, so it is held at 0.
    const double y = x >= d ? std::pow(std::max(a * x + b, 0.0), g) + e : c * x + f;
    // A negative exponent on a base of 0, for example, is infinite and can't be stored.
    if (!std::isfinite(y)) return false;
    curve[i] = uint16_t(std::clamp(y, 0.0, 1.0) * 65535 + 0.5);
  }
  loaded.curves.push_back(std::move(curve));
  return true;
}

// Adds to the curves already loaded, so callers clear them first. A tag that isn't a sampled curve
// is tried as a formula. Counts of 0 and 1 are accepted and stand for the identity and a gamma.
bool icc_read_curve(const IccProfile& profile, IccSignature signature, IccToneCurves& loaded) {
  size_t at = 12;
  const std::optional<IccBytes> data = profile.tag(signature, "curv"_icc, at);
  if (!data) return read_formula(profile, signature, loaded);
  if (!data || data->u32(8) > (data->size() - at) / 2) return false;
  loaded.curves.push_back(read_curve_entries(*data, at, data->u32(8), 2));
  return true;
}

// All inputs from `input` on, between the nodes around `places`; the last input first.
double interpolate(const IccLut& lut, const IccColor& places, size_t input, size_t node,
                   size_t output) {
  if (input == lut.inputs()) return lut.grid[node * lut.outputs() + output];
  // Each input splits the work in two, so four inputs read 16 nodes. At the last node `high` stays
  // on `low`: of 33 points, place 32 uses node 32 twice.
  const auto points = size_t(lut.grid_points), low = size_t(places[input]);
  const size_t high = std::min(low + 1, points - 1);
  const double below = interpolate(lut, places, input + 1, node * points + low, output);
  const double above = interpolate(lut, places, input + 1, node * points + high, output);
  return below + (above - below) * (places[input] - double(low));
}

struct Probe {
  IccSignature type;
  int32_t grid_points;  // 0: any
  IccColor white;       // as this maker has it in Lab
  XyzColor factors;
};

// Where the usual encoding puts L of 100 and a or b of 0: at 65280 and 32768 of 65535, or at 255
// and 128 of 255.
constexpr double kWhite16 = 65280.0 / 65535, kGray16 = 32768.0 / 65535, kGray8 = 128.0 / 255;
// Stretches 65280 to 65535.
constexpr double kWider = 257.0 / 256;

// The first match wins. The usual encodings stand at the top with factors of 1, so a profile that
// keeps to them is left alone.
constexpr Probe kRenderingProbes[] = {
    {"mft2"_icc, 0, {kWhite16, kGray16, kGray16}, {1, 1, 1}},
    {"mft1"_icc, 0, {1, kGray8, kGray8}, {1, 1, 1}},
    {"mft2"_icc, 0, {1, kGray8, kGray8}, {kWider, kWider, kWider}},
    {"mft2"_icc, 0, {1, kGray16, kGray16}, {kWider, 1, 1}},
    {"mft1"_icc,
     32,
     {1, 0.5012017725490195, 0.5012017725490195},
     {1, 0.99848790625, 0.99848790625}},
};
constexpr Probe kSpaceProbes[] = {
    {"mft2"_icc, 0, {kWhite16, kGray16, kGray16}, {1, 1, 1}},
    {"mft1"_icc, 0, {1, kGray8, kGray8}, {1, 1, 1}},
    {"mft2"_icc, 0, {1, kGray16, kGray16}, {kWhite16, 1, 1}},
};

bool is_within(const IccColor& color, const IccColor& expected, const IccColor& tolerances) {
  for (size_t i = 0; i < color.size(); ++i) {
    if (std::abs(color[i] - expected[i]) > tolerances[i]) return false;
  }
  return true;
}

template <typename Test>
XyzColor first_match(const IccProfile& profile, const IccLut& lut, std::span<const Probe> probes,
                     Test matches) {
  if (profile.header.connection_space != "Lab "_icc || profile.data_channels != 4) return {1, 1, 1};
  for (const Probe& probe : probes) {
    const bool grid_fits = probe.grid_points == 0 || probe.grid_points == lut.grid_points;
    // The test evaluates the table, so it comes last, after the cheap comparisons.
    if (probe.type == lut.type && grid_fits && matches(probe.white)) return probe.factors;
  }
  return {1, 1, 1};
}

}  // namespace

double icc_curve_eval(double x, std::span<const uint16_t> curve) {
  const double place = x * double(curve.size() - 1);
  // Written as a negation so that a NaN also ends here and is never turned into an index.
  if (!(place > 0)) return curve.front();
  if (x >= 1 || size_t(place) + 1 >= curve.size()) return curve.back();
  const auto i = size_t(place);
  // With samples 0, 100, 400 and x = 0.75 the place is 1.5, which gives 250.
  return curve[i] + (curve[i + 1] - curve[i]) * (place - double(i));
}

double icc_curve_invert(std::span<const uint16_t> curve, double y) {
  // The sign lets one search serve rising and falling curves. The samples must run in one
  // direction.
  const double sign = curve.front() < curve.back() ? 1 : -1;
  auto is_before = [&](size_t i) { return sign * curve[i] < sign * y; };
  size_t low = 0, high = curve.size() - 1;
  if (sign * y >= sign * curve[high]) return 1;
  if (!is_before(low)) return 0;
  // Throughout, `low` is before y and `high` isn't, so the two samples differ and the division
  // below can't be by 0. In 0, 100, 400 a y of 250 ends between 1 and 2 and gives 0.75.
  while (high - low > 1) {
    const size_t middle = (low + high) / 2;
    (is_before(middle) ? low : high) = middle;
  }
  return (double(low) + (y - curve[low]) / (curve[high] - curve[low])) / double(curve.size() - 1);
}

IccResult icc_load_rgb_trc(const IccProfile& profile, IccToneCurves& loaded) {
  constexpr IccSignature kCurves[] = {"rTRC"_icc, "gTRC"_icc, "bTRC"_icc};
  constexpr IccSignature kColorants[] = {"rXYZ"_icc, "gXYZ"_icc, "bXYZ"_icc};
  loaded = {};
  for (size_t i = 0; i < 3; ++i) {
    const std::optional<XyzColor> colorant = profile.icc_read_xyz_tag(kColorants[i]);
    // On failure the channels read so far stay in `loaded`, so it is of use only after ok.
    if (!colorant || !icc_read_curve(profile, kCurves[i], loaded)) return IccResult::inconsistent;
    loaded.colorants[i] = *colorant;
  }
  return IccResult::ok;
}

IccResult icc_load_mono_trc(const IccProfile& profile, IccToneCurves& loaded) {
  loaded = {};
  return icc_read_curve(profile, "kTRC"_icc, loaded) ? IccResult::ok : IccResult::inconsistent;
}

IccResult icc_load_lut(const IccProfile& profile, IccSignature tag, IccLut& lut) {
  lut = {};
  const std::optional<IccBytes> narrow = profile.tag(tag, "mft1"_icc, 48);
  const std::optional<IccBytes> data = narrow ? narrow : profile.tag(tag, "mft2"_icc, 52);
  if (!data) return IccResult::inconsistent;
  const size_t inputs = data->u8(8), outputs = data->u8(9), points = data->u8(10);
  const size_t before = narrow ? 256 : data->u16(48), after = narrow ? 256 : data->u16(50);
  // Two is the least that interpolation can work with, for curves and grid alike.
  if (std::min(inputs, outputs) < 1 || std::max(inputs, outputs) > IccLut::kMostChannels ||
      std::min({points, before, after}) < 2) {
    return IccResult::inconsistent;
  }
  size_t values = outputs, at = narrow ? 48 : 52;
  for (size_t i = 0; i < inputs; ++i) values *= points;
  const size_t width = narrow ? 1 : 2;
  // The one size check for all reads below. Three inputs, four outputs, 33 points and 8 bits need
  // 48 + 768 + 143748 + 1024 = 145588 bytes.
  if (at + (inputs * before + values + outputs * after) * width > data->size()) {
    return IccResult::inconsistent;
  }
  lut.type = data->u32(0);
  lut.grid_points = int32_t(points);
  lut.matrix = {data->xyz(12), data->xyz(24), data->xyz(36)};
  // The count of inputs is the number of curves loaded, so each push moves the loop on. Input
  // curves, grid and output curves must be read in this order, as they share `at`.
  while (lut.inputs() < inputs) {
    lut.input_curves.push_back(read_curve_entries(*data, at, before, width));
  }
  lut.grid = read_entries(*data, at, values, width);
  while (lut.outputs() < outputs) {
    lut.output_curves.push_back(read_curve_entries(*data, at, after, width));
  }
  return IccResult::ok;
}

IccColor icc_lut_eval(const IccLut& lut, const IccColor& color, IccDirection direction) {
  const double maximum = lut.maximum();
  IccColor places = {}, result = {};
  for (size_t i = 0; i < lut.inputs(); ++i) {
    places[i] = icc_curve_eval(color[i], lut.input_curves[i]) / maximum * (lut.grid_points - 1);
  }
  for (size_t i = 0; i < lut.outputs(); ++i) {
    const double between = interpolate(lut, places, 0, 0, i) / maximum;
    result[i] = icc_curve_eval(between, lut.output_curves[i]) / maximum;
  }
  if (direction == IccDirection::to_device) return result;
  // A copy, because each row needs all three values from before the matrix.
  const IccColor plain = result;
  for (size_t row = 0; row < 3; ++row) {
    const XyzColor& factors = lut.matrix[row];
    result[row] = factors[0] * plain[0] + factors[1] * plain[1] + factors[2] * plain[2];
  }
  return result;
}

IccEncoding icc_pcs_encoding(IccSignature space, size_t channel, int32_t maximum) {
  if (space == "XYZ "_icc) return {2, 0, 65536};
  if (space != "Lab "_icc) return {1, 0, double(maximum)};
  // Lab is scaled so that 65280 decodes to an L of 100 and 32768 to an a or b of 0.
  return channel == 0 ? IccEncoding{100.0 * 256 / 255, 0, 65536} : IccEncoding{256, -128, 65536};
}

XyzColor icc_probe_crd_factors(const IccProfile& profile, const IccLut& lut) {
  constexpr double kInk = 1.0 / 512;
  return first_match(profile, lut, kRenderingProbes, [&](const IccColor& white) {
    const IccColor inks = icc_lut_eval(lut, white, IccDirection::to_device);
    // The right white is the one that prints with practically no ink in all four channels.
    return is_within(inks, {}, {kInk, kInk, kInk, kInk});
  });
}

XyzColor icc_probe_csa_factors(const IccProfile& profile, const IccLut& lut) {
  constexpr IccColor kTolerances = {9.961089494163424e-06, 3.906309605554284e-06,
                                    3.906309605554284e-06, 0};
  return first_match(profile, lut, kSpaceProbes, [&](const IccColor& white) {
    // The other way round: no ink at all must give the white of the probe. A table with three
    // outputs leaves the fourth value at exactly 0, so that tolerance can be 0.
    return is_within(icc_lut_eval(lut, {}, IccDirection::to_connection), white, kTolerances);
  });
}

}  // namespace rip
