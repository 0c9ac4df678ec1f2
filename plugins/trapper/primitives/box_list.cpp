// Adding to, cutting and transforming lists of boxes.
#include "plugins/trapper/primitives/box_list.h"

namespace rip::plugin::trapper {

// Keeps lists of boxes short while they grow, cuts or transforms them, and splits a matrix into
// its parts. Adding drops a box that a listed one holds, then removes those that the new one
// holds. Cutting and transforming build new lists without that check, so boxes in these may hold
// each other.
void veBoxListCheckAndAdd(VeBoxList& list, const GPS_box& box) {
  if (std::ranges::any_of(list, [&](const GPS_box& listed) { return listed.contains(box); }))
    return;
  std::erase_if(list, [&](const GPS_box& listed) { return box.contains(listed); });
  GPS_box* best = nullptr;
  double largest = 0;
  for (GPS_box& listed : list) {
    const GPS_box overlap = GPS_bbox_intersection(listed, box);
    if (overlap.empty() || overlap.width() * overlap.height() < largest) continue;
    largest = overlap.width() * overlap.height();
    best = &listed;
  }
  // With five listed and overlaps of 4 and 9, the box with 9 is widened; one that overlaps none
  // still becomes the sixth.
  if (best && list.size() >= 5) {
    best->add(box);
  } else {
    list.insert(list.begin(), box);
  }
}

VeBoxList veClipFBoxes(const VeBoxList& list, const GPS_box& clip) {
  VeBoxList clipped;
  for (const GPS_box& box : list) {
    if (box.meets(clip)) clipped.push_back(GPS_bbox_intersection(box, clip));
  }
  return clipped;
}

VeBoxList veTransformFBoxes(const VeBoxList& list, const GPS_matrix& matrix) {
  VeBoxList transformed;
  for (const GPS_box& box : list) transformed.push_back(GPS_transform_box(matrix, box));
  return transformed;
}

VeMatrixParts veMatrixParts(const GPS_matrix& matrix) {
  // These are the images of the unit axes; x needs a length, as it is divided by. For x = (2, 0)
  // and y = (3, 3) the scales are 2 and 6 / 2 = 3, the skew 45 degrees and the rotation 0.
  const GPS_point x = {matrix.a, matrix.b}, y = {matrix.c, matrix.d};
  return {length(x), cross(x, y) / length(x),
          std::atan2(dot(x, y), cross(x, y)) / kRadiansPerDegree, angle_of(x) / kRadiansPerDegree,
          matrix.translation()};
}

}  // namespace rip::plugin::trapper
