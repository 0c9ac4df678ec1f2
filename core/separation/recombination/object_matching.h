// Whether an object of one plate is the same mark as an object of the plates before.
#pragma once

#include "core/dl/member_list.h"
#include "core/dl/shape_description.h"
#include "core/geometry/matrix.h"

namespace rip {

struct plate_mark {
  dl_object& object;
  const pixel_box& bounds;
  const dl_shape_description& shape;
};

// By how much a job may have trapped a shape.
struct match_tolerance {
  static constexpr int32_t kOfCharacters = 2;  // pixels

  ps_point width;  // RecombineTrapWidth, in pixels
  int32_t pixels;  // by which the boxes of such shapes can differ
  bool weak;       // RecombineWeakMergeTest: clips that have no description are taken for the same

  int32_t reach() const { return std::max(pixels, kOfCharacters); }
};
match_tolerance current_match_tolerance();

// They take the area to the same place. Each page of an imposed sheet gets its matrix anew, which
// comes out the same but for the last bits.
bool matrices_agree(const ps_matrix& a, const ps_matrix& b, const ps_box& area);

// Equal for objects that are equal.
uint32_t dl_object_match_key(const dl_object& object, const pixel_box& bounds);

// They paint the same pixels; images may lie a pixel apart.
bool recombine_objects_equal(const plate_mark& held, const plate_mark& mark);
// They are one mark, within the tolerance.
bool recombine_objects_match(const plate_mark& held, const plate_mark& mark,
                             const match_tolerance& tolerance);
// Of their clips.
enum class ClipBoxes {
  agree,
  may_contain,  // or one lies anywhere within the other
  any,
};
bool dl_state_match_tolerant(const dl_state& a, const dl_state& b, const match_tolerance& tolerance,
                             ClipBoxes boxes);

// They paint the same area, whatever they show there: a plate has one fill where another has a
// gradient.
bool recombine_areas_agree(const plate_mark& a, const plate_mark& b,
                           const match_tolerance& tolerance);
// The lower one, a fill, lies wherever the other does.
bool recombine_area_covers(const plate_mark& lower, const plate_mark& upper,
                           const match_tolerance& tolerance);

// Gives the held object the inks and samples of an equal one, which is left to be freed. False
// after VMerror.
[[nodiscard]] bool recombine_merge_objects(dl_object& held, dl_object& object);
// The same for the tables and corners of a recorded shading alone.
[[nodiscard]] bool shading_group_merge_tables(dl_group& held, const dl_group& group);

}  // namespace rip
