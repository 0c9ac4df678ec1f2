// Boxes, copies, transformations and reversal of whole paths.
#include "core/graphics/paths/path_shape.h"

#include <algorithm>

#include "core/graphics/gstate.h"
#include "core/interp/errors.h"
#include "core/interp/vm.h"

namespace rip {

namespace {

// Calls `each` for the points of a subpath that count for its box.
template <typename Function>
void for_counted_points(const subpath_record& subpath, BboxMode mode, Function&& each) {
  // The modes differ in what they make of a subpath that is only a moveto: kBboxDrawn leaves it
  // out, kBboxLanguage does so from language level 2 on, and otherwise its point counts. A moveto
  // followed by an explicit closepath counts in each case.
  const path_segment* s = subpath.first;
  if (mode == kBboxDrawn && (!s->next || s->next->type == seg_implicit_close)) return;
  bool skip_lone_moveto = mode == kBboxLanguage && vm->language_level >= 2;
  for (; s; s = s->next) {
    if (s->type == seg_implicit_moveto || s->type == seg_conic_weight) continue;
    if (skip_lone_moveto && s->type == seg_moveto) {
      if (!s->next) return;
      if (s->next->type == seg_implicit_close) {
        // Steps onto the implicit close, and the loop then steps past it, so neither record is
        // counted.
        s = s->next;
        continue;
      }
    }
    each(s->point());
  }
}

// The `else` is enough because the box starts as a single point and x1 <= x2 holds from then on: a
// point left of x1 cannot also be right of x2.
void widen(ps_box& box, ps_point p) {
  if (p.x < box.x1) {
    box.x1 = p.x;
  } else if (p.x > box.x2) {
    box.x2 = p.x;
  }
  if (p.y < box.y1) {
    box.y1 = p.y;
  } else if (p.y > box.y2) {
    box.y2 = p.y;
  }
}

// The box of the points as `map` sees them. It starts at the first point, counted or not.
template <typename Map>
ps_box box_of(const path_record& path, BboxMode mode, Map&& map) {
  // The path must have a subpath with a first point; callers check for an empty path.
  ps_point first = map(path.first_subpath->first->point());
  ps_box box{first.x, first.y, first.x, first.y};
  for (const subpath_record* s = path.first_subpath; s; s = s->next) {
    for_counted_points(*s, mode, [&](ps_point p) { widen(box, map(p)); });
  }
  return box;
}

template <typename Function>
void for_all_points(path_record& path, Function&& each) {
  for (subpath_record* subpath = path.first_subpath; subpath; subpath = subpath->next) {
    for (path_segment* s = subpath->first; s; s = s->next) {
      if (s->type != seg_conic_weight) each(*s);
    }
  }
}

// The records keep their points, and each takes over the kind of segment that reaches it now.
void reverse_subpath(subpath_record& subpath) {
  // The subpath must end with a close unless it is a single point. For example, moveto A, lineto
  // B, lineto C, close becomes moveto C, lineto B, lineto A, close, with the close now at C.
  path_segment* old_first = subpath.first;
  if (!old_first->next) return;
  SegmentType moveto = old_first->type;
  path_segment* reversed = nullptr;  // what lies behind s, the other way round
  path_segment* s = old_first;
  while (path_segment* next = s->next) {
    if (next->type == seg_conic_weight) {
      // It stands behind its conic's end, which from here on is the point two places back.
      path_segment* weight = next;
      next = weight->next;
      weight->next = reversed->next->next;
      reversed->next->next = weight;
    }
    // A segment's kind is stored at its end point. Run backwards, the segment from s to next ends
    // at s, so s takes over next's kind and flags.
    s->type = next->type;
    s->flags = next->flags;
    s->next = reversed;
    reversed = s;
    s = next;
  }
  // s is the close: it stays at the end and leads to the new start.
  s->x = reversed->x;
  // The old start is now the last point. If the first segment was a conic, its weight was hung
  // behind the old start, and the close must go behind that weight.
  s->y = reversed->y;
  (old_first->next ? old_first->next : old_first)->next = s;
  reversed->type = moveto;
  reversed->flags = 0;
  subpath.first = reversed;
}

}  // namespace

const ps_box& path_bbox(path_record& path, BboxMode mode) {
  // The box is kept for one mode at a time, so asking for another computes it afresh. A declared
  // box answers for every mode.
  if (path.bbox_state != mode && path.bbox_state != kDeclaredBox) {
    path.bbox = path_extent(path, mode);
    path.bbox_state = mode;
  }
  return path.bbox;
}

bool path_declare_box(const ps_box& user, path_record& path) {
  constexpr double kMargin = 1e-5;  // for points that rounding puts outside
  if (user.x1 > user.x2 || user.y1 > user.y2) return raise_error(PsError::rangecheck);
  ps_box box = bbox_transform(user, current_gstate->ctm);
  box = {box.x1 - kMargin, box.y1 - kMargin, box.x2 + kMargin, box.y2 + kMargin};
  // A box only grows by a declaration: it is joined with the earlier box or, when there is none,
  // with the extent of the points so far.
  if (path.bbox_state != 0 || path.first_subpath) {
    const ps_box& old = path.bbox_state != 0 ? path.bbox : path_bbox(path, kBboxAll);
    box = {std::min(box.x1, old.x1), std::min(box.y1, old.y1), std::max(box.x2, old.x2),
           std::max(box.y2, old.y2)};
  }
  path.bbox = box;
  path.bbox_state = kDeclaredBox;
  return true;
}

ps_box path_extent(const path_record& path, BboxMode mode) {
  return box_of(path, mode, [](ps_point p) { return p; });
}

ps_box path_bbox_transformed(path_record& path, BboxMode mode, const ps_matrix& matrix) {
  // Unless the matrix is general, the box kept for the path can be mapped instead of visiting the
  // points. Otherwise each point is mapped first, which gives a tighter box than mapping the
  // corners.
  if (matrix.kind != kGeneral) return bbox_transform(path_bbox(path, mode), matrix);
  return box_of(path, mode, [&](ps_point p) { return transform_point(p, matrix); });
}

bool path_copy(path_record& to, const path_record& from) {
  OwnedPath out;
  // Where the next copied segment is to be hung: first the subpath's `first`, then the `next` of
  // the segment before.
  path_segment** link = nullptr;
  for (const subpath_record* subpath = from.first_subpath; subpath; subpath = subpath->next) {
    subpath_record* copy = subpath_alloc();
    if (!copy) {
      // After a failure `to` is empty, not half a copy.
      path_init(to);
      return raise_error(PsError::VMerror);
    }
    *copy = {nullptr, nullptr};
    (out.current_subpath ? out.current_subpath->next : out.first_subpath) = copy;
    out.current_subpath = copy;
    link = &copy->first;
    for (const path_segment* s = subpath->first; s; s = s->next) {
      path_segment* segment = path_segment_alloc();
      if (!segment) {
        path_init(to);
        return raise_error(PsError::VMerror);
      }
      *segment = *s;
      segment->next = nullptr;
      *link = segment;
      link = &segment->next;
      out.last_segment = segment;
    }
  }
  out.bbox_state = from.bbox_state;
  out.has_curves = from.has_curves;
  out.is_even_odd = from.is_even_odd;
  out.outline_marker = from.outline_marker;
  out.bbox = from.bbox;
  // Chains that `to` still holds are overwritten, not freed.
  to = out.release();
  return true;
}

void path_append(path_record& to, path_record& from) {
  if (!from.first_subpath) return;
  (to.current_subpath ? to.current_subpath->next : to.first_subpath) = from.first_subpath;
  to.current_subpath = from.current_subpath;
  to.last_segment = from.last_segment;
  to.has_curves |= from.has_curves;
  // The box covered only the old part, so the next path_bbox has to compute it again.
  to.bbox_state = 0;
  // The records now belong to `to`; `from` must forget them or they would have two owners.
  path_init(from);
}

bool path_append_polygon(path_record& path, const ps_point* points, int count) {
  // Built apart, so that `path` is unchanged if memory runs out halfway. At least one point is
  // needed.
  OwnedPath polygon;
  if (!path_start(points[0], seg_moveto, polygon)) return false;
  for (int i = 1; i < count; ++i) {
    if (!path_lineto_device(points[i], polygon)) return false;
  }
  if (!path_close_subpath(seg_closepath, polygon)) return false;
  path_append(path, polygon);
  return true;
}

void path_translate(path_record& path, double dx, double dy) {
  for_all_points(path, [&](path_segment& s) {
    s.x += dx;
    s.y += dy;
  });
  // Done even when no box is valid: with bbox_state 0 the numbers are not used.
  path.bbox = {path.bbox.x1 + dx, path.bbox.y1 + dy, path.bbox.x2 + dx, path.bbox.y2 + dy};
}

void path_transform(path_record& path, const ps_matrix& matrix) {
  for_all_points(path, [&](path_segment& s) {
    ps_point p = transform_point(s.point(), matrix);
    s.x = p.x;
    s.y = p.y;
  });
  if (path.bbox_state == 0) return;
  if ((matrix.kind & 2) && path.first_subpath) {  // a turned box would fit its path loosely
    path.bbox = path_extent(path, static_cast<BboxMode>(path.bbox_state));
  } else {
    path.bbox = bbox_transform(path.bbox, matrix);
  }
}

void path_replace_conics(path_record& path) {
  for (subpath_record* subpath = path.first_subpath; subpath; subpath = subpath->next) {
    for (path_segment* from = subpath->first; from->next; from = from->next) {
      if (from->next->type != seg_conic) continue;
      path_segment *first = from->next, *second = first->next, *third = second->next;
      const ps_point middle = first->point(), end = second->point();
      // This share of the way to the middle point places the cubic's controls. Weight 1, a plain
      // quadratic, gives 4 / 6 = 2/3, which is exact; weight 0.7071, a quarter circle, gives about
      // 0.5523. The weight must be read before its record is overwritten below.
      const double k = 4 * third->x / (3 * (1 + third->x));
      auto put = [&](path_segment* segment, ps_point p, double share) {
        *segment = {p.x + share * (middle.x - p.x), p.y + share * (middle.y - p.y), segment->next,
                    seg_curveto, 0};
      };
      put(first, from->point(), k);
      put(second, end, k);
      // The weight record becomes the end point, so three records serve again and `from` finds a
      // real point there when another conic follows.
      put(third, end, 0);
    }
  }
}

bool path_same_points(const subpath_record* a, const subpath_record* b) {
  for (; a && b; a = a->next, b = b->next) {
    const path_segment *s = a->first, *t = b->first;
    for (; s && t; s = s->next, t = t->next) {
      // Compares exactly, without tolerance, and ignores flags. A conic's weight is compared too,
      // as the x of its record.
      if (s->type != t->type || s->x != t->x || s->y != t->y) return false;
    }
    if (s != t) return false;
  }
  // Equal only if both lists ran out together.
  return a == b;
}

int path_count_drawn_subpaths(const path_record& path) {
  int count = 0;
  for (const subpath_record* s = path.first_subpath; s; s = s->next) {
    count += s->first->next && s->first->next->type != seg_implicit_close;
  }
  return count;
}

void path_reverse(path_record& path) {
  for (subpath_record* s = path.first_subpath; s; s = s->next) reverse_subpath(*s);
  if (!path.current_subpath) return;
  path_segment* last = path.current_subpath->first;
  while (last->next) last = last->next;
  path.last_segment = last;
}

TemporaryClose::TemporaryClose(path_record& path) : path_(path), last_(path.last_segment) {
  ok_ = path_close_subpath(seg_implicit_close, path);
}

TemporaryClose::~TemporaryClose() {
  // Nothing was added, as for a subpath that was closed already. Otherwise exactly one record is
  // taken off, so the path must not grow while this object lives.
  if (path_.last_segment == last_) return;
  path_segment_free(path_.last_segment);
  last_->next = nullptr;
  path_.last_segment = last_;
}

}  // namespace rip
