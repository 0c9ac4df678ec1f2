// Building, measuring, walking and flattening paths.
#include "plugins/trapper/graphics/path.h"

#include "plugins/trapper/base/host.h"

namespace rip::plugin::trapper {

void GPS_path::moveto(GPS_point p) {
  // The old moveto goes before the index is taken, so subpath_start_ points at the new one, where
  // closepath reads its point.
  if (!empty() && segments_.back().kind == SegmentKind::moveto) segments_.pop_back();
  subpath_start_ = segments_.size();
  add(SegmentKind::moveto, p);
}

void GPS_path::curveto(GPS_point control1, GPS_point control2, GPS_point end) {
  for (const GPS_point p : {control1, control2, end}) add(SegmentKind::curveto, p);
  flat_ = false;
}

void GPS_path::closepath() {
  if (empty() || closed_) return;
  const GPS_point start = segments_[subpath_start_].at;
  add(SegmentKind::closepath, start);
  moveto(start);
  // Both add and moveto clear this, so it is set last. A second closepath in a row then adds
  // nothing.
  closed_ = true;
}

void GPS_path::add_polygon(std::span<const GPS_point> corners) {
  moveto(corners.front());
  for (const GPS_point corner : corners.subspan(1)) lineto(corner);
  closepath();
}

void GPS_path::append(const GPS_path& other) {
  if (other.empty()) return;
  if (!empty() && segments_.back().kind == SegmentKind::moveto) segments_.pop_back();
  // Worked out before the insert, while size() is still the offset of the other's segments: with 5
  // here and a start at 3 there, it is 8.
  subpath_start_ = segments_.size() + other.subpath_start_;
  segments_.insert(segments_.end(), other.segments_.begin(), other.segments_.end());
  flat_ = flat_ && other.flat_;
  closed_ = other.closed_;
  box_known_ = chunks_known_ = false;
}

void GPS_path::transform(const GPS_matrix& matrix) {
  for (GPS_segment& segment : segments_) segment.at = GPS_transform(matrix, segment.at);
  box_known_ = chunks_known_ = false;
}

void GPS_path::truncate(size_t size) {
  segments_.resize(size);
  // This lies behind the last segment, so a moveto must come before the next lineto, curveto or
  // closepath. What is left may still have curves, so only an emptied path becomes flat again.
  subpath_start_ = size;
  flat_ = flat_ || size == 0;
  closed_ = box_known_ = chunks_known_ = false;
}

const GPS_box& GPS_path::box() const {
  if (box_known_) return box_;
  // A lone moveto still counts, so its box is that one point. The bool is subtracted below as 0 or
  // 1.
  const bool ends_in_moveto = segments_.size() > 1 && segments_.back().kind == SegmentKind::moveto;
  GPS_box box;
  for (size_t i = 0; i < segments_.size() - ends_in_moveto; i++) box.add(segments_[i].at);
  box_ = box;
  box_known_ = true;
  return box_;
}

std::span<const PathChunk> GPS_path::chunks() const {
  if (chunks_known_) return chunks_;
  chunks_.clear();
  // As many chunks as each has segments: that makes a cut cheapest.
  const size_t chunk_size = 16 + size_t(std::sqrt(double(segments_.size())) / 2);
  size_t last_moveto = 0;
  for (size_t i = 0; i < segments_.size();) {
    GPS_box box;
    // The chunk's first segment is drawn from the point before it, so that point belongs to the
    // box, too.
    box.add(segments_[i > 0 ? i - 1 : 0].at);
    for (const size_t end = std::min(i + chunk_size, segments_.size()); i < end; i++) {
      if (segments_[i].kind == SegmentKind::moveto) {
        // A fill closes an open subpath by a line from its last point, already in the box, to its
        // start.
        box.add(segments_[last_moveto].at);
        last_moveto = i;
      } else if (segments_[i].kind == SegmentKind::curveto) {
        box.add(GPS_box::around(segments_[i].at, segments_[i + 1].at));
        i += 2;
      }
      box.add(segments_[i].at);
    }
    // A curve is never split between chunks, so i can be up to two past the planned end.
    chunks_.push_back({box, i, last_moveto});
  }
  chunks_known_ = true;
  return chunks_;
}

PathRef GPS_box_path(const GPS_box& box) {
  PathRef path = GPS_new_path();
  path->add_polygon(box.corners());
  return path;
}

const GPS_pathelement* GPS_path_walk::next() {
  if (rest_.empty()) return nullptr;
  poll_host();
  element_.kind = rest_[0].kind;
  element_.from = element_.to;
  if (element_.kind == SegmentKind::curveto) {
    element_.control1 = rest_[0].at;
    element_.control2 = rest_[1].at;
    // With the control points gone, the lines below find the curve's end in front, as for other
    // kinds.
    rest_ = rest_.subspan(2);
  }
  element_.to = rest_[0].at;
  rest_ = rest_.subspan(1);
  return &element_;
}

bool GPS_path_is_rect(const GPS_path& path) {
  GPS_point p[4];
  size_t count = 0;
  for (GPS_path_walk walk(path); const GPS_pathelement* element = walk.next(); count++) {
    const SegmentKind expected = count == 0  ? SegmentKind::moveto
                                 : count < 4 ? SegmentKind::lineto
                                             : SegmentKind::closepath;
    // A closed rectangle ends after five elements, as the walk omits the final moveto. A further
    // subpath fails here by its moveto.
    if (element->kind != expected) return false;
    if (count < 4) p[count] = element->to;
  }
  const auto same = [](double a, double b) { return std::abs(a - b) < 1e-7; };
  if (same(p[0].x, p[1].x)) {
    return same(p[2].x, p[3].x) && same(p[0].y, p[3].y) && same(p[1].y, p[2].y);
  }
  return same(p[0].y, p[1].y) && same(p[2].y, p[3].y) && same(p[0].x, p[3].x) &&
         same(p[1].x, p[2].x);
}

uint32_t GPS_curve_steps(const GPS_curve& curve, double flatness) {
  const GPS_point bend1 = (curve.start + curve.control2) - curve.control1 * 2;
  const GPS_point bend2 = (curve.end + curve.control1) - curve.control2 * 2;
  double squared_error = std::max(squared(bend1), squared(bend2)) * 0.5625;
  uint32_t steps = 1;
  // Twice the steps make a quarter of the error, hence 16 for its square. If the larger bend has
  // length 8 and flatness is 1, 36 falls to 2.25, then to about 0.14: 4 steps. The limit stops the
  // doubling at 131072, even for a flatness of 0.
  for (; flatness * flatness < squared_error && steps <= 65536; steps *= 2) squared_error /= 16;
  return steps;
}

void GPS_flatten_curve(GPS_path& path, double flatness, const GPS_curve& curve) {
  const uint32_t steps = GPS_curve_steps(curve, flatness);
  for (uint32_t i = 1; i < steps; i++) path.lineto(curve.at(double(i) / steps));
  // The end is taken as given, not computed, so that the next segment starts exactly there.
  path.lineto(curve.end);
}

PathRef GPS_flatten_path(const PathRef& path, double flatness) {
  if (path->is_flat()) return path;
  PathRef flat = GPS_new_path();
  for (GPS_path_walk walk(*path); const GPS_pathelement* element = walk.next();) {
    switch (element->kind) {
      case SegmentKind::moveto:
        flat->moveto(element->to);
        break;
      case SegmentKind::lineto:
        flat->lineto(element->to);
        break;
      case SegmentKind::curveto:
        GPS_flatten_curve(*flat, flatness, element->curve());
        break;
      case SegmentKind::closepath:
        // This adds a moveto of its own, which the one that the walk tells after an inner
        // closepath replaces.
        flat->closepath();
        break;
    }
  }
  return flat;
}

}  // namespace rip::plugin::trapper
