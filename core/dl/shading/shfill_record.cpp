// Recording the pieces of a shading.
#include "core/dl/shading/shfill_record.h"

#include <algorithm>

#include "core/colour/plate_mixture.h"
#include "core/dl/objects.h"
#include "core/dl/shading/sample_tree.h"
#include "core/dl/shading/shading_group.h"
#include "core/graphics/gstate.h"

namespace rip {

namespace {

struct Recorded {
  std::span<const ps_point> points;
  std::span<const shading_vertex* const> corners = {};
  shading_axis axis = {};
};

// The bounds of a patch's 16 points hold the whole patch, since a Bézier surface stays within the
// hull of its control points. Without points the result is kNoPixels.
pixel_box bounds_of(std::span<const ps_point> points) {
  pixel_box box = kNoPixels;
  for (ps_point point : points) {
    const int32_t x = device_pixel(point.x), y = device_pixel(point.y);
    box = unite(box, {x, y, x, y});
  }
  return box;
}

bool color_from_tree(const Recorded& piece, const shading_params& params, dl_color_cursor& color) {
  // Inverted at first, so that the first corner sets both ends: values of 0.3, 0.7 and 0.5 end as
  // 0.3 to 0.7. Without corners the whole first domain counts.
  Interval t = piece.corners.empty() ? params.domain[0] : Interval{HUGE_VAL, -HUGE_VAL};
  for (const shading_vertex* corner : piece.corners) {
    t = {std::min<double>(t.low, corner->values[0]), std::max<double>(t.high, corner->values[0])};
  }
  // The separation has to be one of the channels, or there is no `top` to read.
  const double top =
      std::ranges::find(params.channels, params.separation, &shading_channel::colorant)->top;
  // Adding a half rounds to the nearest level: 0.25 with a top of 255 is 63.75, which becomes 64.
  const auto level = static_cast<uint16_t>(shading_sample_range_max(*params.tree, t) * top + 0.5);
  return dl_color_make(1, &params.separation, &level, color, kColorKnockout);
}

// Gives the record's corners their own colours as well.
bool shading_record_color(const Recorded& piece, const shading_params& params,
                          shfill_record& record, dl_color_cursor& color) {
  for (size_t i = 0; i < piece.corners.size(); ++i)
    record.corners[i].t = piece.corners[i]->values[0];
  if (record.has_function) return color_from_tree(piece, params, color);
  for (size_t i = 0; i < piece.corners.size(); ++i) {
    uint16_t levels[kMostComponents];
    dl_color_cursor own;
    if (!shading_convert(params, piece.corners[i]->values, levels) ||
        !shading_make_color(params, levels, own)) {
      return false;
    }
    // The entry's one reference passes to the record here. `t` goes back to 0, as it has a meaning
    // only with functions.
    record.corners[i] = {0, own.entry};
    if (i == 0) dl_color_cursor_copy(color, own);
    if (!dl_color_max_values(color, own)) return false;
  }
  return true;
}

bool shading_shfill_add(const Recorded& piece, shading_params& params) {
  pixel_box bounds = params.clip();
  // A piece wholly outside the clip is dropped, and that is a success. Axial and radial shadings
  // come without points and keep the clip as their bounds.
  if (!piece.points.empty() && !intersect(bounds_of(piece.points), bounds, bounds)) return true;
  shading_use_device(params, params.piece_color);
  shfill_record* record = dl_new_shfill(piece.points);
  if (!record) return false;
  record->type = params.type;
  record->has_function = !params.functions.empty();
  record->axis = piece.axis;
  dl_color_cursor color;
  const bool done = shading_record_color(piece, params, *record, color) && dl_commit_object();
  // This comes before `done` is looked at, so that the record has the colour on both ways out,
  // whether it is added or freed.
  dl_object_take_color(*record, color);
  if (done) return dl_add_new_object(record, bounds);
  dl_object_free(record);
  return false;
}

}  // namespace

// To be called once the group has its members, since their bounds and colours are read here.
bool shading_info_attach(const shading_params& params, dl_group& group) {
  auto info = pool_new<shading_info>(mm_pool_dl);
  if (!info) return false;
  // Assigns the common base alone; what shading_info adds to it is filled in below.
  static_cast<shading_settings&>(*info) = params;
  std::ranges::copy(params.domain, info->domain);
  info->ctm = current_gstate->ctm;
  info->flatness = current_gstate->line.flatness;
  info->device_bounds = group.members.bounds;
  if (params.tree) {
    auto table = pool_new<shading_table>(mm_pool_dl, params.separation, params.tree);
    if (!table) return false;
    info->tables = {table.release(), 1};
  }
  info->on_page = params.on_page;
  group.info = info.release();
  // Recombination goes by the group's colour.
  dl_color_cursor color;
  const bool done = group.members.for_members([&](const dl_object& member) {
    // Only the first member finds no entry yet. Its colour starts the maximum, into which all
    // members are then merged.
    if (!color.entry) dl_color_cursor_from_slot(member.color, color);
    return dl_color_max_values(color, dl_color_open(member.color));
  });
  color.color_flags = params.overprint.color_flags;
  dl_object_take_color(group, color);
  return done;
}

// The span changes only when the new array is filled, so after a failure `info` still has its old
// tables.
bool shading_info_add_tables(shading_info& info, std::span<const shading_table> more) {
  const size_t count = info.tables.size() + more.size();
  auto* tables = static_cast<shading_table*>(mm_alloc(mm_pool_dl, count * sizeof(shading_table)));
  if (!tables) return false;
  // The old tables go first and `more` behind them, an order on which shading_table_of relies.
  std::ranges::copy(more, std::ranges::copy(info.tables, tables).out);
  info.tables = {tables, count};
  return true;
}

const sample_tree* shading_table_of(std::span<const shading_table> tables, int plate) {
  const sample_tree* tree = nullptr;
  for (const shading_table& table : tables) {
    // The search goes on after a match, so that a later table of the same plate replaces an
    // earlier one.
    if (table.colorant == kFirstPlateColorant + plate) tree = table.tree;
  }
  return tree;
}

bool shading_record_function(const ps_point (&corners)[4], shading_params& params) {
  return shading_shfill_add({corners}, params);
}

bool shading_record_axial_radial(const shading_axis& axis, shading_params& params) {
  return shading_shfill_add({{}, {}, axis}, params);
}

bool shading_record_triangle(const shading_vertex& a, const shading_vertex& b,
                             const shading_vertex& c, shading_params& params) {
  const ps_point points[] = {a.at, b.at, c.at};
  const shading_vertex* const corners[] = {&a, &b, &c};
  return shading_shfill_add({points, corners}, params);
}

bool shading_record_patch(const shading_patch& patch, shading_params& params) {
  ps_point points[16];
  // Row i starts at 4 * i, so the last point of row 2 lands at 11.
  for (int i = 0; i < 4; ++i) std::ranges::copy(patch.points[i], &points[4 * i]);
  return shading_shfill_add({points, patch.corners}, params);
}

}  // namespace rip
