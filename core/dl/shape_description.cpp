// Describing figures, and comparing descriptions.
#include "core/dl/shape_description.h"

#include <algorithm>

namespace rip {

namespace {

// Where the four quarters of an ellipse meet, its axes end.
void describe_ellipse(const path_figure& figure, dl_shape_description::Vector (&axes)[2]) {
  // Quarters i and i + 2 begin at opposite ends of one axis, so half the difference is a
  // semi-axis: (10, 5) and (2, 5) give (4, 0).
  for (int i = 0; i < 2; ++i) axes[i] = (figure.all[i].from - figure.all[i + 2].from) * 0.5;
}

ShapeKind kind_of(Corners corners) {
  if (corners == Corners::lines) return ShapeKind::bevelled;
  return corners == Corners::elliptic ? ShapeKind::rounded : ShapeKind::cornered;
}

}  // namespace

// A hole is accepted only where both figures are ellipses about nearly the same centre. A figure
// that fits nothing keeps ShapeKind::none although its centre is set, so known() has to be asked
// first.
dl_shape_description dl_fill_shape_describe(const path_figure& figure, const path_figure* hole,
                                            const shape_tolerances& tolerances) {
  dl_shape_description shape;
  shape.centre = box_centre(figure.box);
  if (path_is_ellipse(figure, tolerances)) {
    if (hole && !(path_is_ellipse(*hole, tolerances) &&
                  near(box_centre(hole->box), shape.centre, tolerances.centre))) {
      return {};
    }
    shape.kind = hole ? ShapeKind::ring : ShapeKind::ellipse;
    describe_ellipse(figure, shape.axes);
    if (hole) describe_ellipse(*hole, shape.minor);
  } else if (hole) {
    return {};
  } else if (path_is_rectangle(figure, tolerances)) {
    shape.kind = ShapeKind::rectangle;
    for (int i = 0; i < 2; ++i) shape.axes[i] = figure.all[i].chord() * 0.5;
  } else if (rounded_rectangle rounded; path_is_rounded_rectangle(figure, tolerances, rounded)) {
    shape.kind = kind_of(rounded.corners);
    for (int i = 0; i < 2; ++i) {
      // `sides` are the straight parts alone: 6 between two radii of 2 gives 3 + 2 = 5, half of
      // the full 10.
      shape.axes[i] = rounded.sides[i] * 0.5 + rounded.radii[i];
      shape.minor[i] = rounded.radii[i];
    }
  }
  return shape;
}

dl_shape_description dl_path_describe(const path_record& path, const shape_tolerances& tolerances) {
  const subpath_record* only = path.first_subpath;
  path_figure figure;
  if (!only || only->next || !path_figure_read(*only, tolerances, figure)) return {};
  return dl_fill_shape_describe(figure, nullptr, tolerances);
}

bool shape_descriptions_agree(const dl_shape_description& a, const dl_shape_description& b,
                              ps_point width) {
  auto same_axis = [width](ps_point one, ps_point other) {
    return near(one, other, width) || near(one * -1, other, width);
  };
  auto same_pair = [&](const auto& one, const auto& other) {
    // A path that begins at another side may swap the axes: (4, 0) and (0, 2) agree with (0, -2)
    // and (4, 0), one of them with its sign turned.
    return (same_axis(one[0], other[0]) && same_axis(one[1], other[1])) ||
           (same_axis(one[0], other[1]) && same_axis(one[1], other[0]));
  };
  // Asking `a` alone is enough, because the kinds must be equal. A stroke does not agree with an
  // area, however thin its pen.
  return a.known() && a.kind == b.kind && near(a.centre, b.centre, width) &&
         (a.pen > 0) == (b.pen > 0) && std::abs(a.pen - b.pen) < std::max(width.x, width.y) &&
         same_pair(a.axes, b.axes) && same_pair(a.minor, b.minor);
}

}  // namespace rip
