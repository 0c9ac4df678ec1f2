// Shadings that are recorded instead of painted: while a job that comes plate by plate is put
// together again, the colours are known only when the last plate has come.
#pragma once

#include "core/dl/member_list.h"
#include "core/dl/shading/shading_builders.h"

namespace rip {

struct shfill_corner {
  float t;                // with functions
  dl_color_entry* color;  // without: one reference
};

// A member of a group that paints nothing. Its colour stands for all that it would.
struct shfill_record : dl_object {
  int32_t type;
  bool has_function;
  shading_axis axis;         // of the types 2 and 3
  shfill_corner corners[4];  // three of a triangle, four of a patch
  // In device space, behind the record: the corners of type 1 or of a triangle, or the 16 of a
  // patch, row by row.
  uint32_t point_count;

  std::span<ps_point> points() { return {reinterpret_cast<ps_point*>(this + 1), point_count}; }
};

struct shading_table {
  int32_t colorant;
  const sample_tree* tree;
};

// What the records of a group have in common. It lies in the page's pool.
struct shading_info : shading_settings {
  Interval domain[2];
  ps_matrix ctm;
  float flatness;
  pixel_box device_bounds;
  std::span<shading_table> tables;  // one for each plate; none without functions
  dl_member_list on_page;           // as in image_dl_record
};

[[nodiscard]] bool shading_info_attach(const shading_params& params, dl_group& group);
// Behind those that it has. False after VMerror.
[[nodiscard]] bool shading_info_add_tables(shading_info& info, std::span<const shading_table> more);
// Null when there is none. Of a plate that was erased and painted again the last one counts.
const sample_tree* shading_table_of(std::span<const shading_table> tables, int plate);

// As their namesakes in shading_builders.h take them.
[[nodiscard]] bool shading_record_function(const ps_point (&corners)[4], shading_params& params);
[[nodiscard]] bool shading_record_axial_radial(const shading_axis& axis, shading_params& params);
[[nodiscard]] bool shading_record_triangle(const shading_vertex& a, const shading_vertex& b,
                                           const shading_vertex& c, shading_params& params);
[[nodiscard]] bool shading_record_patch(const shading_patch& patch, shading_params& params);

}  // namespace rip
