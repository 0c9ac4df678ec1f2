// Moves colours that a device can't print onto the surface of its gamut.
#pragma once

#include <optional>
#include <vector>

#include "plugins/crdmaker/hull.h"
#include "plugins/crdmaker/render_styles.h"

namespace rip::plugin::crdmaker {

// An arc from (0, 0) to (1, 1): below the straight line for a bias above 0.
class BiasCurve {
 public:
  explicit BiasCurve(double bias);
  double operator()(double x) const;

 private:
  double side_ = 0;  // of its centre that it runs on; 0 for the straight line
  double centre_x_ = 0, centre_y_ = 0, radius_squared_ = 0;
};

struct crd_mapping {
  // Where the line through all lightnesses of one a* and b* enters and leaves the gamut.
  struct Column {
    Lab top;
    std::optional<Lab> bottom;
  };

  const crd_hull* hull;
  Lab black, white;
  Lab axis;                         // its a* and b* are those of neutral colours
  double axis_bottom, axis_top;     // between these lightnesses the axis is in the gamut
  bool by_columns;                  // else colours are drawn towards the axis
  double target_start, target_end;  // of the axis, for the darkest and the lightest colours
  BiasCurve bias;
  std::vector<std::optional<Column>> columns = {};  // one for each a* and b* of the table
  size_t column = 0;
};

crd_mapping crd_mapping_new(const crd_hull& hull, const Lab& paper, const Lab& axis,
                            const Settings& settings, size_t column_count);
void crd_mapping_next_column(crd_mapping& mapping);

// The neutral colour of a lightness. Near its ends the axis bends towards black and white.
Lab crd_axis_anchor(const crd_mapping& mapping, double lightness);
Lab crd_surface_towards_anchor(const crd_mapping& mapping, const Lab& colour);
// For a colour outside: a blend of the one that keeps its lightness and one that keeps more chroma.
Lab crd_gamut_map(crd_mapping& mapping, const Lab& colour);

inline Lab crd_axis_shift(const crd_mapping& mapping, const Lab& colour) {
  return {colour.l, colour.a + mapping.axis.a, colour.b + mapping.axis.b};
}
inline Lab crd_axis_unshift(const crd_mapping& mapping, const Lab& colour) {
  return {colour.l, colour.a - mapping.axis.a, colour.b - mapping.axis.b};
}
inline double crd_white_range(const crd_mapping& mapping) {
  return mapping.white.l - mapping.black.l;
}

}  // namespace rip::plugin::crdmaker
