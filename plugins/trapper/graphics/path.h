// A path in device space, shared by count and copied on write.
#pragma once

#include <span>

#include "plugins/trapper/base/pool.h"
#include "plugins/trapper/graphics/geometry.h"

namespace rip::plugin::trapper {

enum class FillRule { nonzero, even_odd };

inline bool is_inside(int64_t winding, FillRule rule) {
  return rule == FillRule::nonzero ? winding != 0 : (winding & 1) != 0;
}

enum class SegmentKind { moveto, lineto, curveto, closepath };

// A curve is three of these: its control points and its end. A closepath holds the start of its
// subpath, and a moveto to that point follows it.
struct GPS_segment {
  GPS_point at;
  SegmentKind kind;
};

// A stretch of a long path, so that a cut can pass over it in one step.
struct PathChunk {
  GPS_box box;         // of all that it draws, the lines that close its subpaths included
  size_t end;          // behind its last segment
  size_t last_moveto;  // of the path up to there
};

class GPS_path : public Shared {
 public:
  // Of several in a row the last one counts.
  void moveto(GPS_point p);
  // These two need a current point.
  void lineto(GPS_point p) { add(SegmentKind::lineto, p); }
  void curveto(GPS_point control1, GPS_point control2, GPS_point end);
  void closepath();
  void add_polygon(std::span<const GPS_point> corners);
  void append(const GPS_path& other);
  void transform(const GPS_matrix& matrix);
  // Forgets the segments from `size` on, which must be where a subpath began.
  void truncate(size_t size);

  bool empty() const { return segments_.empty(); }
  bool is_closed() const { return closed_; }
  bool is_flat() const { return flat_; }
  GPS_point current_point() const { return segments_.back().at; }
  std::span<const GPS_segment> segments() const { return segments_; }
  // Of all points, control points included, but not of a moveto at the end.
  const GPS_box& box() const;
  std::span<const PathChunk> chunks() const;

 private:
  friend class GPS_path_walk;

  void add(SegmentKind kind, GPS_point p) {
    if (segments_.empty()) segments_.reserve(8);
    segments_.push_back({p, kind});
    closed_ = box_known_ = chunks_known_ = false;
  }

  Vec<GPS_segment> segments_;
  size_t subpath_start_ = 0;
  bool flat_ = true;
  bool closed_ = false;  // the last segment is the moveto that closepath left
  mutable bool box_known_ = false;
  mutable bool chunks_known_ = false;
  mutable GPS_box box_;
  mutable Vec<PathChunk> chunks_;
};

using PathRef = Ref<GPS_path>;

inline PathRef GPS_new_path() {
  return make_ref<GPS_path>();
}
PathRef GPS_box_path(const GPS_box& box);

struct GPS_pathelement {
  SegmentKind kind = SegmentKind::moveto;
  GPS_point from, to;
  GPS_point control1, control2;  // of a curve

  GPS_curve curve() const { return {from, control1, control2, to}; }
};

// Goes through a path, which must stay as it is meanwhile. The moveto that a final closepath left
// is not told.
class GPS_path_walk {
 public:
  explicit GPS_path_walk(const GPS_path& path)
      : rest_(path.segments().first(path.segments().size() - path.closed_)) {}

  // Null at the end.
  const GPS_pathelement* next();

 private:
  std::span<const GPS_segment> rest_;
  GPS_pathelement element_;
};

// One moveto and three linetos, closed or not, with sides along the axes.
bool GPS_path_is_rect(const GPS_path& path);

// Into how many equal steps of its parameter a curve must be cut: a power of two. A curve and its
// reverse get the same points, so shapes that abut along one still do.
uint32_t GPS_curve_steps(const GPS_curve& curve, double flatness);
// Appends lines from the curve's start, which is the path's current point.
void GPS_flatten_curve(GPS_path& path, double flatness, const GPS_curve& curve);
// The path itself when it has no curves.
PathRef GPS_flatten_path(const PathRef& path, double flatness);

}  // namespace rip::plugin::trapper
