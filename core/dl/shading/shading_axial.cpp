// An axial shading is an image with a row for each step, and a fill beyond each end.
//
// Places on the axis are counted from the middle of the clip, so that an axis of any length and at
// any distance leaves the precision to what can be seen.
#include <algorithm>

#include "core/dl/device_operations.h"
#include "core/dl/shading/shading_builders.h"
#include "core/dl/shading/shading_group.h"
#include "core/graphics/ctm.h"
#include "core/graphics/gstate.h"
#include "core/graphics/paths/path_shape.h"
#include "core/images/image_args.h"
#include "core/interp/errors.h"

namespace rip {

namespace {

// Paints a colour ramp along a line by working in a space where the axis has length 1 and x runs
// along it. AxialShading::place must come first, since the other steps read the matrix and the
// visible box it sets. Then paint fills what is seen beyond the ends, leaves if the axis itself is
// out of sight, and hands the rest to paint_steps. That draws either a polygon for each step or
// one image of 12-bit samples, whose rows may be dithered between neighbouring steps.
constexpr int kSampleBits = 12;
constexpr double kTopSample = (1 << kSampleBits) - 1;

// Samples across the axis, and rows for each step: more than one where steps are dithered into each
// other.
struct Grain {
  int32_t across = 1;
  int32_t rows = 1;
};

class AxialShading {
 public:
  explicit AxialShading(shading_params& params) : params_(params) {}
  bool paint(const shading_axis& axis);

 private:
  bool place(const shading_axis& axis);
  bool fill(Interval along, double t) const;
  bool paint_steps(Interval along, Interval t);
  double points_along(Interval along) const;
  Grain grain(Interval along, int32_t steps) const;
  bool step_samples(double t, std::span<const float> decode, uint16_t* samples) const;
  bool write_samples(Interval t, int32_t steps, Grain grain, const image_args& image,
                     uint8_t* bytes) const;
  bool paint_image(Interval along, Interval t, int32_t steps);

  shading_params& params_;
  ps_matrix to_device_;  // x runs along the axis, whose length is 1
  ps_box seen_ = {};     // around the clip, in that space
  double start_ = 0;     // x where the axis begins
};

bool AxialShading::place(const shading_axis& axis) {
  const auto [from, to] = axis.ends;
  const double dx = to.x - from.x, dy = to.y - from.y;
  // The second axis is the first turned by a right angle in user space, so stripes of constant x
  // follow the CTM even when it skews.
  matrix_mult(make_matrix(dx, dy, -dy, dx, from.x, from.y), current_gstate->ctm, to_device_);
  // Kept before the translation is replaced, as start_ is computed from it. For an axis from 1000
  // to 2000 across the device and a clip around 1250, start_ becomes -0.25 and the axis runs from
  // there to 0.75.
  const ps_point begin = {to_device_.tx, to_device_.ty};
  const pixel_box& clip = params_.clip();
  to_device_.tx = (clip.x1 + clip.x2) / 2;
  to_device_.ty = (clip.y1 + clip.y2) / 2;
  ps_matrix inverse;
  if (!matrix_inverse(to_device_, inverse)) return raise_error(PsError::undefinedresult);
  // Leaves a margin of a pixel around the clip, so that rounding bares no edge.
  seen_ = bbox_transform({clip.x1 - 1.0, clip.y1 - 1.0, clip.x2 + 2.0, clip.y2 + 2.0}, inverse);
  start_ = transform_point(begin, inverse).x;
  // One infinity or NaN among the five is enough to make the sum not finite.
  return std::isfinite(start_ + seen_.x1 + seen_.x2 + seen_.y1 + seen_.y2) ||
         raise_error(PsError::undefinedresult);
}

bool AxialShading::fill(Interval along, double t) const {
  ps_point corners[] = {
      {along.low, seen_.y1}, {along.high, seen_.y1}, {along.high, seen_.y2}, {along.low, seen_.y2}};
  for (ps_point& corner : corners) corner = transform_point(corner, to_device_);
  OwnedPath path;
  return path_append_polygon(path, corners, 4) && shading_fill_path(params_, path, t);
}

double AxialShading::points_along(Interval along) const {
  return length_in_points(to_device_.a, to_device_.b) * (along.high - along.low);
}

Grain AxialShading::grain(Interval along, int32_t steps) const {
  // The grain is 100 samples to the inch: 100 points across give 139 samples, and 50 points along
  // in 10 steps give ceil(6.94) = 7 rows for each step.
  constexpr double kPerPoint = 100.0 / 72, kMostSamples = 1 << 24;
  const double height = seen_.y2 - seen_.y1;
  const double across =
      std::ceil(kPerPoint * length_in_points(to_device_.c, to_device_.d) * height);
  const double rows = std::ceil(kPerPoint * points_along(along) / steps);
  // Finer than the device's pixels in both directions.
  const bool too_fine =
      across > std::hypot(to_device_.c, to_device_.d) * height &&
      rows * steps > std::hypot(to_device_.a, to_device_.b) * (along.high - along.low);
  // Failing any of these, a step is one row of one sample. The last limit bounds the memory for
  // the samples.
  const bool dithers = params_.anti_alias && across >= 2 && rows >= 2 && !too_fine &&
                       across * rows * steps * params_.components <= kMostSamples;
  return dithers ? Grain{int32_t(across), int32_t(rows)} : Grain{};
}

bool AxialShading::step_samples(double t, std::span<const float> decode, uint16_t* samples) const {
  float components[kMostComponents];
  uint16_t levels[kMostComponents];
  // Converted only for the record of what overprints.
  if (!shading_poll() || !shading_eval_functions(params_, &t, Side::upper, components) ||
      !shading_convert(params_, components, levels)) {
    return false;
  }
  for (size_t i = 0; i < size_t(params_.components); ++i) {
    const double low = decode[2 * i], share = (components[i] - low) / (decode[2 * i + 1] - low);
    // The place within the Decode range, held to 0 to 1 and rounded: 25 in a range of 0 to 100
    // gives 0.25 * 4095 + 0.5, cut to 1024.
    samples[i] = static_cast<uint16_t>(clip(share, {0, 1}) * kTopSample + 0.5);
  }
  return true;
}

// The bytes are 0 before.
bool AxialShading::write_samples(Interval t, int32_t steps, Grain grain, const image_args& image,
                                 uint8_t* bytes) const {
  const std::span<const float> decode(image.decode.get(), 2 * size_t(params_.components));
  auto t_of = [&](int32_t step) {
    // The middle of a step: four steps over 0 to 1 take 0.125, 0.375, 0.625 and 0.875. The one
    // after the last, asked for as a neighbour, is held at t.high.
    return std::lerp(t.low, t.high, std::min((step + 0.5) / steps, 1.0));
  };
  uint16_t colors[2][kMostComponents];
  uint32_t seed = 0;
  if (!step_samples(t_of(0), decode, colors[0])) return false;
  for (int32_t step = 0; step < steps; ++step) {
    // The two buffers take turns: an even step has its colour in the first and the next step's in
    // the second, so each colour is computed once.
    if (!step_samples(t_of(step + 1), decode, colors[~step & 1])) return false;
    for (auto left = uint32_t(grain.rows); left > 0; --left, bytes += image.bytes(grain.across)) {
      for (size_t x = 0, place = 0; x < size_t(grain.across); ++x) {
        seed = seed * 0x7FF8A3ED + 0x2AA01D31;
        // `left` falls from grain.rows to 1, so the next step's colour gets likelier row by row:
        // with 4 rows the remainder is 0 to 4 and the chance goes from 1/5 to 4/5. With a single
        // row the remainder is 0 and the step keeps its own colour. The seed starts at 0 for every
        // image, so the pattern repeats.
        const bool next = left <= seed % uint32_t(grain.rows | 1);
        for (uint16_t sample : std::span(colors[(step + next) & 1], size_t(params_.components))) {
          // Two samples share three bytes: 0xABC and 0xDEF become AB CD EF. The halves of the
          // middle byte are joined by OR, which is why the bytes must start as 0. Each row begins
          // on a new byte.
          const unsigned bits = place & 1 ? sample : sample << 4u;
          uint8_t* to = bytes + place++ * 3 / 2;
          to[0] |= static_cast<uint8_t>(bits >> 8);
          to[1] |= static_cast<uint8_t>(bits);
        }
      }
    }
  }
  return true;
}

bool AxialShading::paint_image(Interval along, Interval t, int32_t steps) {
  const Grain dither = grain(along, steps);
  image_args image;
  image.width = dither.across;
  image.height = image.rows_per_block = steps * dither.rows;
  image.bits = kSampleBits;
  image.components = params_.components;
  image.color_type = kShadingColor;
  image.pixel_centres = true;
  if (!image_args_alloc_decode(image)) return false;
  for (int i = 0; i < image.components; ++i) {
    Interval range;
    if (!color_component_range(*current_gstate, kShadingColor, i, range)) return false;
    image.decode[size_t(2 * i)] = static_cast<float>(range.low);
    image.decode[size_t(2 * i + 1)] = static_cast<float>(range.high);
  }
  const size_t size = image.bytes(image.width) * size_t(image.height);
  PoolArray<uint8_t> bytes = pool_array<uint8_t>(mm_pool_temp, size);
  // Decode must be filled by now, as the samples are scaled by it. The overprint is settled after
  // the last step has been converted and before anything is painted.
  if (!bytes || !write_samples(t, steps, dither, image, bytes.get()) ||
      !shading_settle_overprint(params_)) {
    return false;
  }
  image.samples = {bytes.get(), size};
  // Crosses the axes: the columns of the image run across the axis, its rows along it from
  // along.low.
  ps_matrix samples = make_matrix(0, (seen_.y2 - seen_.y1) / image.width,
                                  (along.high - along.low) / image.height, 0, along.low, seen_.y1);
  matrix_mult(samples, to_device_, samples);
  const ps_matrix ctm = current_gstate->ctm;
  const bool done = set_matrix_core(samples, false) && device_ops.image(operand_stack, image);
  // The CTM is put back first, so that it is restored even when the image failed.
  return set_matrix_core(ctm, false) && done;
}

bool AxialShading::paint_steps(Interval along, Interval t) {
  int32_t steps;
  if (!shading_step_count(t, points_along(along), params_, steps)) return false;
  // A single step needs no image, and the form `fill` gets each step as a path of its own.
  if (steps > 1 && params_.rendering_form != ShadingForm::fill) return paint_image(along, t, steps);
  for (int32_t i = 0; i < steps; ++i) {
    // Neighbours compute their common edge by the same expression, so no gap opens between them.
    const Interval stripe = {std::lerp(along.low, along.high, double(i) / steps),
                             std::lerp(along.low, along.high, double(i + 1) / steps)};
    if (!fill(stripe, std::lerp(t.low, t.high, (i + 0.5) / steps))) return false;
  }
  return true;
}

bool AxialShading::paint(const shading_axis& axis) {
  constexpr double kLong = 8;  // times what is seen of it
  if (!place(axis)) return false;
  Interval along = {start_, start_ + 1}, t = params_.domain[0];
  // Where the axis begins beyond the visible box, the fill ends with the box.
  if (axis.extend[0] && seen_.x1 < along.low &&
      !fill({seen_.x1, std::min(along.low, seen_.x2)}, t.low)) {
    return false;
  }
  if (axis.extend[1] && seen_.x2 > along.high &&
      !fill({std::max(along.high, seen_.x1), seen_.x2}, t.high)) {
    return false;
  }
  if (seen_.x2 <= along.low || seen_.x1 >= along.high) return true;
  // Otherwise the steps are the same under any clip, so that parts of one shading fit together.
  if ((seen_.x2 - seen_.x1) * kLong < 1 && points_along(along) > 2000) {
    // The axis has length 1, so the distance from start_ is the share of the domain: with start_
    // at -0.25 and the range cut to -0.05 to 0.05, a domain of 0 to 1 becomes 0.2 to 0.3.
    along = {std::max(along.low, seen_.x1), std::min(along.high, seen_.x2)};
    t = {std::lerp(t.low, t.high, along.low - start_),
         std::lerp(t.low, t.high, along.high - start_)};
  }
  return paint_steps(along, t);
}

}  // namespace

bool shading_axial(const shading_axis& axis, shading_params& params) {
  const auto [from, to] = axis.ends;
  // An axis without length paints nothing and is no error; its matrix would have no inverse.
  return (from.x == to.x && from.y == to.y) || AxialShading(params).paint(axis);
}

}  // namespace rip
