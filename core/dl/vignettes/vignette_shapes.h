// Whether a shape goes on with the shapes before it: by the same step each time.
#pragma once

#include <optional>

#include "core/dl/vignettes/vignette_traits.h"
#include "core/graphics/paths/path_figure.h"

namespace rip {

struct vignette_pen {
  ps_matrix matrix;
  double width;
  uint8_t cap, join;
};

struct vignette_shape {
  path_figure outer, inner;  // the second only of a ring
  bool ring = false;
  bool nested = true;    // the subpaths of a ring
  bool nonzero = false;  // the rule that a ring is filled by
  bool stroked = false;
  vignette_pen pen;

  // False when the path, whose subpaths are closed, can be no part of a blend.
  bool read(const path_record& path, const shape_tolerances& tolerances);
  bool has_hole() const {
    return !nonzero || path_figure_is_clockwise(outer) != path_figure_is_clockwise(inner);
  }
};

class ShapeRun {
 public:
  // Where the next shape is put, before it is tried or begins a run.
  vignette_shape& next() { return shapes_[1 - last_]; }
  const vignette_shape& last() const { return shapes_[last_]; }
  const vignette_shape& first() const { return state_.count > 1 ? first_ : last(); }

  void begin();
  // Whether the next shape can be taken. `accept` then does that.
  bool continues(const shape_tolerances& tolerances);
  void accept();

  // Behind rings programs paint what is left around them and in the middle.
  bool next_surrounds(const shape_tolerances& tolerances) const;
  bool next_fills_middle(const shape_tolerances& tolerances) const;
  void surround() { rest_ = next(); }
  void fill_middle() { state_.hollow = false; }

  // Whether the next shape, or else all so far, lie within a rectangle.
  bool next_is_inside(const path_figure& rectangle);
  bool all_are_inside(const path_figure& rectangle) const;

  VignetteStep step_kind() const { return state_.step_kind; }
  FigureKind kind() const { return state_.kind; }
  ps_point centre_step() const { return state_.centre_step; }
  bool framed() const { return state_.framed; }
  // Rings that grow.
  bool outwards() const { return state_.outwards; }
  bool next_is_outwards() const { return tried_.outwards; }
  const vignette_shape& outermost() const { return outwards() ? last() : first(); }
  const vignette_shape& innermost() const { return outwards() ? first() : last(); }
  bool hollow() const { return state_.hollow; }
  // What lies around them all, together with its hole.
  const std::optional<vignette_shape>& rest() const { return rest_; }
  // A disc has filled the last ring.
  bool complete() const { return state_.complete; }
  // Step by step its centre has gone astray, so it is no blend.
  bool drifted() const { return drifted_; }

 private:
  struct State {
    int count = 1;
    FigureKind kind = FigureKind::other;  // of the last shape
    VignetteStep step_kind = VignetteStep::none;
    uint8_t match_flags = kFigureIdentical | kFigureMoved | kFigureConcentric;  // what may come
    bool framed = false, outwards = false, hollow = false, complete = false;
    ps_point centre_step = {}, size_step = {};
  };

  bool next_is_strip(const shape_tolerances& tolerances);
  bool steps_agree(const shape_tolerances& tolerances);
  bool vignette_compare_shapes(const shape_tolerances& tolerances);
  bool vignette_compare_rings(const shape_tolerances& tolerances);
  bool vignette_compare_strokes(const shape_tolerances& tolerances);
  bool vignette_match_frame(uint8_t match, const shape_tolerances& tolerances);
  bool step(VignetteStep kind, uint8_t match);

  vignette_shape shapes_[2];
  int last_ = 0;
  vignette_shape first_;  // known from the second shape on
  std::optional<vignette_shape> rest_;
  State state_, tried_;
  bool drifted_ = false;
};

}  // namespace rip
