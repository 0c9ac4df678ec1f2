// What simple figure a shape is, in a few numbers: by these a shape that a job has trapped is known
// again on its other plates. All is in device space.
#pragma once

#include "core/graphics/paths/path_figure.h"

namespace rip {

enum class ShapeKind : uint8_t {
  none,
  line,  // a straight stroke, as the rectangle that it paints
  rectangle,
  ellipse,
  bevelled,  // rectangles whose corners are lines, ...
  rounded,   // ... quarters of an ellipse, ...
  cornered,  // ... or other curves
  ring,      // between two ellipses
};

struct dl_shape_description {
  struct Vector {
    float x = 0, y = 0;

    Vector() = default;
    Vector(ps_point point) : x(float(point.x)), y(float(point.y)) {}
    operator ps_point() const { return {x, y}; }
  };

  ShapeKind kind = ShapeKind::none;
  float pen = 0;  // half the width of the stroke that goes round it; 0 for an area
  Vector centre;
  Vector axes[2];   // from the centre to the middle of two sides
  Vector minor[2];  // those of a ring's hole, or what a corner takes off each

  bool known() const { return kind != ShapeKind::none; }
};

// `hole` makes a ring of it.
dl_shape_description dl_fill_shape_describe(const path_figure& figure, const path_figure* hole,
                                            const shape_tolerances& tolerances);
// Of a path with one subpath.
dl_shape_description dl_path_describe(const path_record& path, const shape_tolerances& tolerances);

// No side lies further from the other's than `width`, wherever their paths begin and whichever way
// round they run.
bool shape_descriptions_agree(const dl_shape_description& a, const dl_shape_description& b,
                              ps_point width);

}  // namespace rip
