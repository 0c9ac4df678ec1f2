// Comparing the outlines of blends, and placing their members.
#include "core/separation/recombination/joined_blends.h"

namespace rip {

namespace {

// Tells whether two blends cover the same area and go the same way, and gives the stretch in which
// a shape shows along its blend. Shapes that move are measured along the step of their centre,
// others by their size, negated so that larger ones begin first.
double size_of(const dl_shape_description::Vector (&axes)[2]) {
  return (length(axes[0]) + length(axes[1])) / 2;
}

bool go_the_same_way(const vignette_record& a, const vignette_record& b) {
  if (a.traits.step_kind == VignetteStep::none || b.traits.step_kind == VignetteStep::none)
    return true;
  if (a.traits.step_kind != b.traits.step_kind || a.traits.framed != b.traits.framed) return false;
  constexpr double kParallel = 0.01;
  const ps_point one = a.outlines.centre_step, other = b.outlines.centre_step;
  // Opposite ways have a negative product and fail, while a step of zero passes with any other.
  // Steps of (10, 0) and (5, 0.04) give 0.4 against 0.5 and pass.
  return std::abs(cross(one, other)) <= kParallel * dot(one, other);
}

}  // namespace

joined_blend::Extent joined_blend::extent_of(const dl_shape_description& shape) const {
  if (!shape.known()) return {-HUGE_VAL, -HUGE_VAL};
  if (record.traits.step_kind == VignetteStep::move) {
    const ps_point step = record.outlines.centre_step;
    if (length(step) == 0) return {-HUGE_VAL, -HUGE_VAL};
    const double middle = dot(shape.centre, step) / length(step);
    const double half = length(shape.axes[more_parallel(shape.axes[0], shape.axes[1], step)]);
    return {middle - half, middle + half};
  }
  const bool frame = record.traits.framed && shape.kind != record.outlines.outline_second.kind;
  // A ring ends where its hole begins: a mean outer axis of 10, an inner one of 4 and no pen give
  // -10 to -4. Other shapes go on without end.
  return {frame ? -HUGE_VAL : -size_of(shape.axes) - shape.pen,
          shape.kind == ShapeKind::ring ? -size_of(shape.minor) : HUGE_VAL};
}

vignette_record record_of_fill(const dl_shape_description& shape) {
  vignette_record record = {};
  record.outlines.outline_first = shape;
  return record;
}

bool dl_vignette_match_outlines(const vignette_record& a, const vignette_record& b,
                                ps_point width) {
  auto agree = [width](const dl_shape_description& one, const dl_shape_description& other) {
    return shape_descriptions_agree(one, other, width);
  };
  const vignette_outlines &one = a.outlines, &other = b.outlines;
  if (!go_the_same_way(a, b)) return false;
  // Once the first outlines agree, the frames decide alone and the extensions aren't tried.
  if (agree(one.outline_first, other.outline_first)) {
    return !(a.traits.framed && b.traits.framed) || agree(one.outline_second, other.outline_second);
  }
  return agree(one.outline_ring, other.outline_ring) || agree(one.outline_first, other.extension) ||
         agree(one.extension, other.outline_first) || agree(one.extension, other.extension);
}

}  // namespace rip
