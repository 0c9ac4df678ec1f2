// Lists of boxes that together cover an area, and stay short.
#pragma once

#include "plugins/trapper/base/pool.h"
#include "plugins/trapper/graphics/geometry.h"

namespace rip::plugin::trapper {

using VeBoxList = Vec<GPS_box>;

// No box of the list holds another. From five on, a box that overlaps others widens the one that it
// overlaps most.
void veBoxListCheckAndAdd(VeBoxList& list, const GPS_box& box);
VeBoxList veClipFBoxes(const VeBoxList& list, const GPS_box& clip);
VeBoxList veTransformFBoxes(const VeBoxList& list, const GPS_matrix& matrix);

struct VeMatrixParts {
  double scale_x, scale_y;
  double skew, rotation;  // in degrees
  GPS_point translation;
};
VeMatrixParts veMatrixParts(const GPS_matrix& matrix);

}  // namespace rip::plugin::trapper
