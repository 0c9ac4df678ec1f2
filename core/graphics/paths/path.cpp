// Building paths, segment by segment.
#include "core/graphics/paths/path.h"

#include <algorithm>

#include "core/graphics/gstate.h"
#include "core/interp/errors.h"
#include "core/interp/parameters/system_params.h"
#include "memory/mm.h"

namespace rip {

// ---------------------------------------------------------------- records

subpath_record* subpath_alloc() {
  // Keeps paths as linked records and extends them at the end. The functions for user space take
  // their points through to_device; admit_points then checks them against a declared box or marks
  // the cached one stale, and only after that are new records linked in. The last segment serves
  // as the current point, and its type decides what has to happen first: after a closepath a new
  // subpath begins, while an implicit close is overwritten by a line and removed for a curve.
  // Records are allocated before they are linked, so a failure leaves no broken chain.
  return static_cast<subpath_record*>(mm_sac_alloc(mm_pool_temp, sizeof(subpath_record)));
}
void subpath_free(subpath_record* subpath) {
  mm_sac_free(mm_pool_temp, subpath, sizeof(subpath_record));
}
path_segment* path_segment_alloc() {
  return static_cast<path_segment*>(mm_sac_alloc(mm_pool_temp, sizeof(path_segment)));
}
void path_segment_free(path_segment* segment) {
  mm_sac_free(mm_pool_temp, segment, sizeof(path_segment));
}

// The chain grows from back to front, and its points and types are left for the caller to fill in.
// When an allocation fails, the segments already made are freed, so the caller gets three or none.
path_segment* path_curve_segments_alloc() {
  path_segment* first = nullptr;
  for (int i = 0; i < 3; ++i) {
    path_segment* segment = path_segment_alloc();
    if (!segment) {
      while (first) {
        path_segment* next = first->next;
        path_segment_free(first);
        first = next;
      }
      raise_error(PsError::VMerror);
      return nullptr;
    }
    segment->next = first;
    first = segment;
  }
  return first;
}

void path_init(path_record& path) {
  path = {};
}

void path_free(subpath_record* first) {
  while (first) {
    for (path_segment* segment = first->first; segment;) {
      path_segment* next = segment->next;
      path_segment_free(segment);
      segment = next;
    }
    subpath_record* next = first->next;
    subpath_free(first);
    first = next;
  }
}

void gstate_newpath() {
  path_record& path = current_gstate->path;
  path_free(path.first_subpath);
  path_init(path);
}

// ---------------------------------------------------------------- appending

namespace {

// The cached box is stale after any new point. A declared one stays, and may confine the points.
bool admit_points(const ps_point* points, int count, path_record& path) {
  if (path.bbox_state != kDeclaredBox) {
    path.bbox_state = 0;
    return true;
  }
  if (!system_params.RangeCheckPath) return true;
  const ps_box& box = path.bbox;
  for (int i = 0; i < count; ++i) {
    ps_point p = points[i];
    // Points on the border pass. Because the condition is a negated conjunction, a NaN coordinate
    // is refused as well.
    if (!(p.x >= box.x1 && p.x <= box.x2 && p.y >= box.y1 && p.y <= box.y2)) {
      return raise_error(PsError::rangecheck);
    }
  }
  return true;
}

bool append_segment(ps_point point, SegmentType type, path_record& path) {
  path_segment* segment = path_segment_alloc();
  if (!segment) return raise_error(PsError::VMerror);
  *segment = {point.x, point.y, nullptr, type, 0};
  path.last_segment->next = segment;
  path.last_segment = segment;
  return true;
}

// Both records are allocated before the path is touched, so VMerror leaves it as it was. The
// subpath before is not closed here; callers that need that do it first.
bool append_subpath(ps_point point, SegmentType type, path_record& path) {
  path_segment* segment = path_segment_alloc();
  subpath_record* subpath = segment ? subpath_alloc() : nullptr;
  if (!subpath) {
    if (segment) path_segment_free(segment);
    return raise_error(PsError::VMerror);
  }
  *segment = {point.x, point.y, nullptr, type, 0};
  *subpath = {segment, nullptr};
  (path.current_subpath ? path.current_subpath->next : path.first_subpath) = subpath;
  path.current_subpath = subpath;
  path.last_segment = segment;
  return true;
}

bool is_moveto(SegmentType type) {
  return type == seg_moveto || type == seg_implicit_moveto;
}

// A relative point starts from the current one and knows no translation.
ps_point to_device(Coordinates how, ps_point user, ps_point from) {
  const ps_matrix& ctm = current_gstate->ctm;
  // With a CTM that doubles and then moves by (10, 20), the absolute point (3, 4) becomes (16,
  // 28). The same pair taken relative to that point gives (22, 36), since only the doubling
  // applies to it.
  ps_point v = transform_vector(user, ctm);
  if (how == Coordinates::relative) return {v.x + from.x, v.y + from.y};
  return {v.x + ctm.tx, v.y + ctm.ty};
}

// A closed subpath is over: what is drawn next begins one at the point where it closed.
bool leave_closed_subpath(path_record& path) {
  return path.last_segment->type != seg_closepath ||
         append_subpath(path.last_segment->point(), seg_implicit_moveto, path);
}

}  // namespace

void path_remove_last_segment(path_record& path) {
  // Links lead forward only, so the segment before the last is found by walking the current
  // subpath from its moveto.
  path_segment* before = path.current_subpath->first;
  while (before->next != path.last_segment) before = before->next;
  before->next = nullptr;
  path_segment_free(path.last_segment);
  path.last_segment = before;
}

bool path_start(ps_point point, SegmentType type, path_record& path) {
  return append_subpath(point, type, path);
}

bool path_moveto_more(ps_point point, SegmentType type, path_record& path) {
  path_segment& last = *path.last_segment;
  // Movetos in a row don't pile up: the last one is shifted and takes the new type, so no subpath
  // remains for the earlier position.
  if (is_moveto(last.type)) {
    last.x = point.x;
    last.y = point.y;
    last.type = type;
    return true;
  }
  // Only the last subpath may stay open, so the current one gets an implicit close before the next
  // begins. To one that ends in a closepath, path_close_subpath adds nothing.
  return path_close_subpath(last.type == seg_closepath ? seg_closepath : seg_implicit_close,
                            path) &&
         append_subpath(point, type, path);
}

bool path_moveto(Coordinates how, ps_point user, path_record& path) {
  if (how == Coordinates::relative && !path.last_segment) {
    return raise_error(PsError::nocurrentpoint);
  }
  // For an empty path the zero point is a mere filler: a relative moveto has been turned away
  // above, and an absolute one ignores it.
  ps_point point =
      to_device(how, user, path.last_segment ? path.last_segment->point() : ps_point{});
  if (!admit_points(&point, 1, path)) return false;
  if (!path.last_segment) return path_start(point, seg_moveto, path);
  return path_moveto_more(point, seg_moveto, path);
}

bool path_lineto_device(ps_point point, path_record& path) {
  path_segment& last = *path.last_segment;
  if (path.bbox_state != 0 && path.bbox_state != kDeclaredBox && last.type == seg_lineto) {
    // Programs ask for the box after each line; a subpath with a line counts in every mode.
    if (!append_segment(point, seg_lineto, path)) return false;
    // The mode stays valid because the box grows along with the path: 0 0 10 10 and the point (12,
    // 5) give 0 0 12 10. Going through admit_points would mark it stale and cost a walk over the
    // whole path at the next request.
    ps_box& box = path.bbox;
    box = {std::min(box.x1, point.x), std::min(box.y1, point.y), std::max(box.x2, point.x),
           std::max(box.y2, point.y)};
    return true;
  }
  if (!admit_points(&point, 1, path)) return false;
  if (last.type == seg_implicit_close) {  // nobody asked for it: the subpath goes on
    last.x = point.x;
    last.y = point.y;
    last.type = seg_lineto;
    return true;
  }
  return leave_closed_subpath(path) && append_segment(point, seg_lineto, path);
}

bool path_lineto(Coordinates how, ps_point user, path_record& path) {
  if (!path.last_segment) return raise_error(PsError::nocurrentpoint);
  return path_lineto_device(to_device(how, user, path.last_segment->point()), path);
}

namespace {

// The segments of a curve; the first of them, or null after an error.
path_segment* append_three(const ps_point (&points)[3], path_record& path) {
  // The points are checked first, so that a rangecheck doesn't leave an extra moveto behind.
  if (!admit_points(points, 3, path) || !leave_closed_subpath(path)) return nullptr;
  // Allocated before the implicit close is taken away, so that running out of memory leaves that
  // close in place.
  path_segment* const first = path_curve_segments_alloc();
  if (!first) return nullptr;
  if (path.last_segment->type == seg_implicit_close) path_remove_last_segment(path);
  path_segment* curve = path.last_segment->next = first;
  for (const ps_point& point : points) {
    *curve = {point.x, point.y, curve->next, seg_curveto, 0};
    path.last_segment = curve;
    curve = curve->next;
  }
  path.has_curves = true;
  return first;
}

}  // namespace

bool path_append_curve(const ps_point (&points)[3], path_record& path) {
  return append_three(points, path);
}

bool path_append_conic(ps_point control, ps_point end, double weight, path_record& path) {
  // The end goes in twice so that the box check sees nothing but real points. The third segment is
  // overwritten below with the weight, which must not be checked as a coordinate.
  path_segment* first = append_three({control, end, end}, path);
  if (!first) return false;
  first->type = first->next->type = seg_conic;
  *path.last_segment = {weight, 0, nullptr, seg_conic_weight, 0};
  return true;
}

bool path_curveto(Coordinates how, const ps_point (&user)[3], path_record& path) {
  if (!path.last_segment) return raise_error(PsError::nocurrentpoint);
  // Read once, before anything is appended: all three relative points count from the current
  // point, not from one another.
  ps_point from = path.last_segment->point();
  return path_append_curve(
      {to_device(how, user[0], from), to_device(how, user[1], from), to_device(how, user[2], from)},
      path);
}

// Adds one segment at most. An empty path or a closed subpath stays as it is, and an implicit
// close takes the wanted type instead of being followed by a second close. A new segment gets the
// point of the moveto, which brings the current point back to the start.
bool path_close_subpath(SegmentType type, path_record& path) {
  if (!path.last_segment || path.last_segment->type == seg_closepath) return true;
  if (path.last_segment->type == seg_implicit_close) {
    path.last_segment->type = type;
    return true;
  }
  if (type == seg_implicit_close && is_moveto(path.last_segment->type)) return true;
  return append_segment(path.current_subpath->first->point(), type, path);
}

}  // namespace rip
