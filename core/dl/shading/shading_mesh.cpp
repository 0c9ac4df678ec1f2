// Meshes: how their data make up triangles and patches.
#include <algorithm>

#include "core/dl/shading/shading_builders.h"
#include "core/dl/shading/shading_mesh_data.h"
#include "core/dl/shading/shfill_record.h"
#include "core/interp/errors.h"
#include "memory/growing_array.h"

namespace rip {

namespace {

// Cuts the data of a mesh into triangles and patches, which are painted, or recorded when
// recombining is deferred. shading_mesh reads the functions if there are any, opens the data and
// picks a reader by type. The readers ask shading_data_more before each vertex or patch, then take
// the flag, if the type has one, the points and the colours in the order of the data. What
// neighbours share is kept from one round to the next: three corners, a row of the lattice, or the
// last patch.
bool add_triangle(const shading_vertex& a, const shading_vertex& b, const shading_vertex& c,
                  shading_params& params) {
  return params.recombine_deferred() ? shading_record_triangle(a, b, c, params)
                                     : shading_triangle(a, b, c, params);
}

bool read_vertex(shading_data_source& data, shading_vertex& vertex) {
  return data.shading_read_point(vertex.at) && data.shading_read_color(vertex.values);
}

// ---------------------------------------------------------------- triangles

bool shading_free_form_mesh(shading_data_source& data, shading_params& params) {
  shading_vertex vertices[3];
  shading_vertex* corners[] = {&vertices[0], &vertices[1], &vertices[2]};
  int missing = 0;  // of a triangle that has been begun
  for (bool more, first = true; data.shading_data_more(more); first = false) {
    if (!more) return missing == 0 || raise_error(PsError::rangecheck);
    int32_t flag;
    if (!data.shading_read_flag(flag)) return false;
    // The flag counts only where a triangle begins. With the second and third vertex of a new one
    // it is read and passed over.
    if (missing == 0) {
      if (flag < 0 || flag > (first ? 0 : 2)) return raise_error(PsError::rangecheck);
      missing = flag == 0 ? 3 : 1;
      // Only pointers move, and the new vertex goes into the last place. Flag 1 turns a b c into b
      // c a, so b and c stay; flag 2 makes it a c b, so a and c stay.
      if (flag > 0) std::rotate(corners + flag - 1, corners + flag, corners + 3);
    }
    if (!read_vertex(data, *corners[3 - missing])) return false;
    if (--missing == 0 && !add_triangle(*corners[0], *corners[1], *corners[2], params))
      return false;
  }
  // Reached only when shading_data_more has failed; the end of the data returns from inside the
  // loop.
  return false;
}

// The row before, which is replaced as the next one is read.
class LatticeRow {
 public:
  explicit LatticeRow(size_t values) : values_(values) {}

  bool append(const shading_vertex& vertex) {
    if (!points_.push({}) || !all_values_.resize(points_.size() * values_)) return false;
    put(points_.size() - 1, vertex);
    return true;
  }
  void put(size_t i, const shading_vertex& vertex) {
    points_[i] = vertex.at;
    std::copy_n(vertex.values, values_, &all_values_[i * values_]);
  }
  void get(size_t i, shading_vertex& vertex) const {
    vertex.at = points_[i];
    std::copy_n(&all_values_[i * values_], values_, vertex.values);
  }

 private:
  size_t values_;
  GrowingArray<ps_point, 16> points_;
  GrowingArray<float, 64> all_values_;
};

bool shading_lattice_mesh(shading_data_source& data, int32_t per_row, shading_params& params) {
  // This also keeps the remainders below from dividing by zero.
  if (per_row < 2) return raise_error(PsError::rangecheck);
  const auto width = static_cast<size_t>(per_row);
  LatticeRow row(size_t(params.values));
  shading_vertex above[2], here[2];
  bool more;
  for (size_t count = 0; data.shading_data_more(more); ++count) {
    // Whole rows, and not just one: with a width of 3, counts of 0, 6 and 9 pass, but 3 and 7 do
    // not.
    if (!more) return (count % width == 0 && count != width) || raise_error(PsError::rangecheck);
    // Two places used by turns are enough: column 3 goes into place 1, and column 2 is still in
    // place 0.
    const size_t i = count % width, now = i & 1, left = now ^ 1;
    if (!read_vertex(data, here[now])) return false;
    if (count < width) {
      if (!row.append(here[now])) return false;
      continue;
    }
    // The old vertex has to be taken out before the new one replaces it.
    row.get(i, above[now]);
    row.put(i, here[now]);
    if (i > 0 && !(add_triangle(above[left], above[now], here[left], params) &&
                   add_triangle(above[now], here[left], here[now], params))) {
      return false;
    }
  }
  return false;
}

// ---------------------------------------------------------------- patches

// As they come: once around, then the inner ones.
constexpr int kPointOrder[16][2] = {{0, 0}, {0, 1}, {0, 2}, {0, 3}, {1, 3}, {2, 3}, {3, 3}, {3, 2},
                                    {3, 1}, {3, 0}, {2, 0}, {1, 0}, {1, 1}, {1, 2}, {2, 2}, {2, 1}};
constexpr int kAround = 12;

ps_point& point_in_order(shading_patch& patch, int i) {
  return patch.points[kPointOrder[i][0]][kPointOrder[i][1]];
}

// The formula is for the inner point next to corner 0, 0. Exclusive or with 3 swaps 0 with 3 and 1
// with 2, which serves the other corners. It reads only the twelve points of the boundary, so
// these must be in place first. The weights add up to 9: on an even grid where x equals u, the sum
// is 6 - 6 + 12 - 3 = 9, so x is 1.
void shading_coons_interior(shading_patch& patch) {
  for (int flip_u : {0, 3}) {
    for (int flip_v : {0, 3}) {
      auto inner = [&](double ps_point::*axis) {
        auto p = [&](int u, int v) { return patch.points[u ^ flip_u][v ^ flip_v].*axis; };
        return (-4 * p(0, 0) + 6 * (p(0, 1) + p(1, 0)) - 2 * (p(0, 3) + p(3, 0)) +
                3 * (p(3, 1) + p(1, 3)) - p(3, 3)) /
               9;
      };
      patch.points[1 ^ flip_u][1 ^ flip_v] = {inner(&ps_point::x), inner(&ps_point::y)};
    }
  }
}

class PatchReader {
 public:
  PatchReader(shading_data_source& data, shading_params& params) : data_(data), params_(params) {}
  bool shading_patch_mesh();

 private:
  void share_edge(int flag);
  bool read_patch(bool whole);

  shading_data_source& data_;
  shading_params& params_;
  shading_vertex vertices_[4];
  shading_vertex* corners_[4] = {&vertices_[0], &vertices_[1], &vertices_[2], &vertices_[3]};
  shading_patch patch_ = {};
};

// Makes one side of the last patch the first side of the next. Flag 1 takes points 3 to 6, and
// flag 3 takes 9, 10, 11 and, by the remainder, 0. They go through a copy because the first row
// may be source and target at once. The corners turn along, so that the colours stay with their
// points.
void PatchReader::share_edge(int flag) {
  ps_point edge[4];
  for (int i = 0; i < 4; ++i) edge[i] = point_in_order(patch_, (3 * flag + i) % kAround);
  std::ranges::copy(edge, patch_.points[0]);
  std::rotate(corners_, corners_ + flag, corners_ + 4);
}

// With a shared side, points 0 to 3 and colours 0 and 1 are there already, so reading begins at
// point 4 and colour 2. The points all come before the first colour.
bool PatchReader::read_patch(bool whole) {
  const bool coons = params_.type == 6;
  for (int i = whole ? 0 : 4; i < (coons ? kAround : 16); ++i) {
    if (!data_.shading_read_point(point_in_order(patch_, i))) return false;
  }
  if (coons) shading_coons_interior(patch_);
  for (int i = 0; i < 4; ++i) {
    if ((whole || i >= 2) && !data_.shading_read_color(corners_[i]->values)) return false;
    corners_[i]->at = point_in_order(patch_, 3 * i);
    patch_.corners[i] = corners_[i];
  }
  return true;
}

bool PatchReader::shading_patch_mesh() {
  for (bool more, first = true; data_.shading_data_more(more); first = false) {
    if (!more) return true;
    int32_t flag;
    if (!data_.shading_read_flag(flag)) return false;
    if (flag < 0 || flag > (first ? 0 : 3)) return raise_error(PsError::undefined);
    // This must come before reading, which overwrites the points of the last patch.
    if (flag > 0) share_edge(flag);
    if (!read_patch(flag == 0) ||
        !(params_.recombine_deferred() ? shading_record_patch(patch_, params_)
                                       : shading_patch_paint(patch_, params_))) {
      return false;
    }
  }
  return false;
}

}  // namespace

bool shading_mesh(const shading_keys& keys, shading_params& params) {
  shading_data_source data(params);
  if ((is_given(keys.function) && !shading_read_domain_and_functions(keys, params)) ||
      !data.open(keys)) {
    return false;
  }
  if (keys.type == 4) return shading_free_form_mesh(data, params);
  if (keys.type == 5) return shading_lattice_mesh(data, keys.vertices_per_row.integer, params);
  return PatchReader(data, params).shading_patch_mesh();
}

}  // namespace rip
