// CalGray, CalRGB and Lab.
#include <algorithm>
#include <cmath>

#include "core/colour/cie/cie_dictionary.h"
#include "core/colour/cie/cie_space.h"
#include "core/interp/number.h"

namespace rip {
namespace {

// The value goes through unit_value before the power is taken. An exponent of 1 skips std::pow;
// otherwise the power is worked out in double and rounded to float once, so 0.5 with gamma 2 gives
// 0.25.
float with_gamma(float value, float gamma) {
  value = unit_value(value);
  return gamma == 1 ? value : static_cast<float>(std::pow(double{value}, double{gamma}));
}

class CalGray : public cie_space {
 public:
  CalGray() : cie_space(1) {}

  bool read(const ps_object& space) override {
    cie_dictionary dict(space.array[1], *this);
    const ps_object* gamma;
    if (!dict.check() || !dict.source_points(points) ||
        !dictmatch_key(space.array[1], {sys::Gamma, {PsType::integer, PsType::real}}, gamma)) {
      return false;
    }
    // Without a Gamma entry the pointer is null and gamma_ keeps its 1, for which with_gamma
    // leaves the curve straight.
    if (gamma) gamma_ = static_cast<float>(number_value(*gamma));
    return true;
  }

  // Each input makes three outputs, so out needs room for 3 * count floats and must not overlap
  // in: the second write would already destroy the second input. Light 0.5 under white 0.9, 1, 0.8
  // gives 0.45, 0.5, 0.4.
  bool convert(const float* in, float* out, int count) override {
    for (int i = 0; i < count; ++i) {
      float light = with_gamma(in[i], gamma_);
      for (float white : points.white) *out++ = light * white;
    }
    return true;
  }

 private:
  float gamma_ = 1;
};

class CalRgb : public cie_space {
 public:
  CalRgb() : cie_space(3) {}

  bool read(const ps_object& space) override {
    cie_dictionary dict(space.array[1], *this);
    return dict.check() && dict.source_points(points) && dict.numbers(sys::Gamma, gamma_) &&
           dict.numbers(sys::Matrix, matrix_.m);
  }

  bool convert(const float* in, float* out, int count) override {
    // The remainder picks the component's own gamma: index 4 is the second component of the second
    // colour and takes gamma_[1]. The matrix then works in place on the decoded values, so the
    // curves must come first.
    for (int i = 0; i < 3 * count; ++i) out[i] = with_gamma(in[i], gamma_[size_t(i % 3)]);
    matrix_.apply(out, count);
    return true;
  }

 private:
  cie_triple gamma_ = {1, 1, 1};
  cie_matrix matrix_;
};

class Lab : public cie_space {
 public:
  Lab() : cie_space(3) {}

  bool read(const ps_object& space) override {
    cie_dictionary dict(space.array[1], *this);
    // Set before the dictionary is read, as Range covers just the last two components: the span
    // starts at ranges + 1, and the first keeps 0 to 100.
    ranges[0] = {0, 100};
    ranges[1] = ranges[2] = {-100, 100};
    if (!dict.check() || !dict.source_points(points) || !dict.ranges(sys::Range, {ranges + 1, 2})) {
      return false;
    }
    return cie_ranges_check(input_ranges());
  }

  bool convert(const float* in, float* out, int count) override {
    for (int i = 0; i < count; ++i, in += 3, out += 3) {
      // Clipping keeps l between 16/116 and 1. For 100, 50, -20, l is 1, and both l + a and l - b
      // come to 1.1. All three inputs are read before the first output is written, so in and out
      // may be the same array.
      double l = (ranges[0].clip(in[0]) + 16.0) / 116;
      double a = ranges[1].clip(in[1]) / 500.0, b = ranges[2].clip(in[2]) / 200.0;
      out[0] = static_cast<float>(points.white[0] * lab_factor(l + a));
      out[1] = static_cast<float>(points.white[1] * lab_factor(l));
      out[2] = static_cast<float>(points.white[2] * lab_factor(l - b));
    }
    return true;
  }
};

}  // namespace

// The caller gets a new object that has yet to read its dictionary; a kind other than the first
// two gives Lab.
cie_space* calibrated_space_create(SpaceKind kind) {
  if (kind == SpaceKind::cal_gray) return new CalGray;
  if (kind == SpaceKind::cal_rgb) return new CalRgb;
  return new Lab;
}

}  // namespace rip
