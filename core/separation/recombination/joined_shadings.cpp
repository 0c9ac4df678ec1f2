// Painting a shading that was recorded plate by plate.
#include <algorithm>

#include "core/dl/clip_states.h"
#include "core/dl/shading/sample_tree.h"
#include "core/dl/shading/shading_group.h"
#include "core/dl/shading/shfill_record.h"
#include "core/graphics/ctm.h"
#include "core/graphics/gstate.h"
#include "core/separation/recombination/joined_samples.h"

namespace rip {

namespace {

// Stands in for a plate without a table of its own: two samples, at 0 and at 1, both of level 0,
// so the plate has no ink anywhere along the shading. Null means failure.
const sample_tree* shading_sample_tree_empty() {
  tree_sample ends[2] = {{0, {0}}, {1, {0}}};
  return sample_tree_make(ends, 0);
}

// A function for each plate, in their order.
bool shading_tables_reorder(const shading_info& info, PlateSet plates, shading_params& params) {
  // Without tables the loop does not run and there are no functions, as the corners bring their
  // own colours then.
  for (int plate = 0; plate < params.components && !info.tables.empty(); ++plate) {
    // With plates 0b0101 and four components, plates 0 and 2 look up their tables, and 1 and 3 get
    // the empty one.
    const sample_tree* tree = plates >> plate & 1 ? shading_table_of(info.tables, plate) : nullptr;
    if (!tree && !(tree = shading_sample_tree_empty())) return false;
    function_ptr function = sample_tree_function(*tree);
    if (!function) return false;
    params.functions.push_back(std::move(function));
  }
  return shading_find_jumps(params);
}

// A corner without a colour has only its parameter, in the first value, for the functions to take.
// Otherwise a tint for each plate takes its place, and plates that the object does not have are
// set to 0.
void shading_vertex_values(const shfill_corner& corner, PlateSet plates,
                           const shading_params& params, shading_vertex& vertex) {
  vertex.values[0] = corner.t;
  if (!corner.color) return;
  tints_of_color(*corner.color, {vertex.values, size_t(params.components)});
  for (int plate = 0; plate < params.components; ++plate) {
    if (!(plates >> plate & 1)) vertex.values[plate] = 0;
  }
}

// Goes by the PostScript shading type. The first three need no corners and return early; types 4
// and 5 are triangles and use three of the four corners, and what remains are patches.
bool replay_record(shfill_record& record, PlateSet plates, shading_params& params) {
  const std::span<ps_point> points = record.points();
  if (record.type == 1)
    return shading_split_at_discontinuities({points[0], points[1], points[2], points[3]}, params);
  if (record.type == 2) return shading_axial(record.axis, params);
  if (record.type == 3) return shading_radial(record.axis, params);
  shading_vertex corners[4];
  for (size_t i = 0; i < 4; ++i)
    shading_vertex_values(record.corners[i], plates, params, corners[i]);
  if (record.type <= 5) {
    for (size_t i = 0; i < 3; ++i) corners[i].at = points[i];
    return shading_triangle(corners[0], corners[1], corners[2], params);
  }
  // The patch points to the local corners, so it must be painted before this returns.
  shading_patch patch = {{}, {&corners[0], &corners[1], &corners[2], &corners[3]}};
  // The points go row by row: number 6 becomes points[1][2].
  for (size_t i = 0; i < 16; ++i) patch.points[i / 4][i % 4] = points[i];
  return shading_patch_paint(patch, params);
}

// Sets the tags for as long as it lives. The end clears them instead of bringing back earlier
// ones, so two of these must not overlap.
class ReplayedTags {
 public:
  explicit ReplayedTags(const dl_tags* tags) { dl_replayed_tags = tags; }
  ~ReplayedTags() { dl_replayed_tags = nullptr; }
};

}  // namespace

bool shading_replay(const dl_group& recorded, const ObjectInks& own, const JoinedInks& inks) {
  const shading_info& info = *recorded.info;
  const PlateSet plates = own.all;
  shading_params params;
  static_cast<shading_settings&>(params) = info;
  std::ranges::copy(info.domain, params.domain);
  // Counts the plates of the page, not of the object, so that places in the values and functions
  // are plate numbers.
  params.components = inks.plate_count();
  if (info.tables.empty()) params.values = params.components;
  if (!shading_tables_reorder(info, plates, params) || !set_matrix_core(info.ctm, false))
    return false;

  // Nothing here puts the matrix or these settings back.
  gstate_record& gstate = *current_gstate;
  gstate.line.flatness = info.flatness;
  gstate.trap_intent = recorded.trap_role != TrapRole::inert;
  gstate.clip.element = recorded.state->clip;
  // Declared before the group, so the tags outlast it.
  const ReplayedTags tags(recorded.state->tags);
  dl_nothing_to_paint = false;
  if (!clip_state_prepare()) return false;
  ShadingGroup group(params);
  if (!group.begin()) return false;
  dl_color_cursor_copy(params.overprint, params.piece_color);
  const bool managed = current_gstate->colour.heads[kShadingColor]->chain->managed;
  // Members of other kinds are passed over as done, so that the walk goes on.
  auto replay = [&](dl_object& member) {
    return member.kind != DlKind::shfill ||
           replay_record(static_cast<shfill_record&>(member), plates, params);
  };
  // The overprint must be marked before anything is replayed, and after an error the group is not
  // ended.
  return inks.mark_overprint(params.overprint, own, managed) &&
         recorded.members.for_members(replay) && group.end();
}

}  // namespace rip
