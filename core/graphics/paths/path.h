// Paths: chains of subpaths, each a chain of segments whose points are in device space.
//
// A subpath begins with a moveto. All but the last end with a close, unless they are a lone moveto.
// The last segment's point is the current point; without one the path is empty.
#pragma once

#include "core/geometry/matrix.h"

namespace rip {

enum SegmentType : uint8_t {
  seg_moveto = 1,
  seg_lineto = 3,
  seg_curveto = 5,           // three segments: two control points and the end
  seg_closepath = 10,        // its point is the subpath's start
  seg_implicit_moveto = 12,  // inserted by the system, as where a line follows a closepath
  seg_implicit_close = 13,
  seg_conic = 14,         // two segments: control point and end, then the weight
  seg_conic_weight = 15,  // x is the weight; not a point
};

struct path_segment {
  double x;
  double y;
  path_segment* next;
  SegmentType type;
  uint8_t flags;  // of pieces of a flattened curve: 1 and 2 in turn, 0 for every other line

  ps_point point() const { return {x, y}; }
};

struct subpath_record {
  path_segment* first;
  subpath_record* next;
};

constexpr uint8_t kDeclaredBox = 8;  // by setbbox

// Plain data: a copied record shares the chains, and its owner frees them.
struct path_record {
  subpath_record* first_subpath = nullptr;
  subpath_record* current_subpath = nullptr;
  path_segment* last_segment = nullptr;
  uint8_t bbox_state = 0;  // 0: `bbox` is stale; kDeclaredBox; else the mode of path_bbox
  bool has_curves = false;
  bool is_even_odd = false;    // from a hook: `fill` keeps the holes of what it stands for
  uint8_t outline_marker = 0;  // not 0: glyph outlines that pathforall must not give away
  ps_box bbox = {};
};

void path_init(path_record& path);
void path_free(subpath_record* first);  // the record that held them is not touched
// The newpath operator.
void gstate_newpath();

// A path of one's own that is freed on every way out.
class OwnedPath : public path_record {
 public:
  OwnedPath() = default;
  ~OwnedPath() { path_free(first_subpath); }
  OwnedPath(const OwnedPath&) = delete;
  OwnedPath& operator=(const OwnedPath&) = delete;
  // Hands the chains on.
  path_record release() {
    path_record path = *this;
    path_init(*this);
    return path;
  }
};

// Null without an error raised when memory has run out.
[[nodiscard]] subpath_record* subpath_alloc();
void subpath_free(subpath_record* subpath);
[[nodiscard]] path_segment* path_segment_alloc();
void path_segment_free(path_segment* segment);
// Three in a chain; null after VMerror.
[[nodiscard]] path_segment* path_curve_segments_alloc();

// ---- construction from user space, through the CTM of the current graphics state

enum class Coordinates { relative, absolute };

[[nodiscard]] bool path_moveto(Coordinates how, ps_point user, path_record& path);
[[nodiscard]] bool path_lineto(Coordinates how, ps_point user, path_record& path);
[[nodiscard]] bool path_curveto(Coordinates how, const ps_point (&user)[3], path_record& path);

// ---- construction from device space

[[nodiscard]] bool path_start(ps_point point, SegmentType type, path_record& path);
[[nodiscard]] bool path_moveto_more(ps_point point, SegmentType type, path_record& path);
[[nodiscard]] bool path_lineto_device(ps_point point, path_record& path);
[[nodiscard]] bool path_append_curve(const ps_point (&points)[3], path_record& path);
// It leaves no current point: another segment or a close must follow.
[[nodiscard]] bool path_append_conic(ps_point control, ps_point end, double weight,
                                     path_record& path);
// With seg_closepath or seg_implicit_close; the latter leaves a lone moveto alone, which would
// otherwise become a point that can be painted.
[[nodiscard]] bool path_close_subpath(SegmentType type, path_record& path);
// Not the moveto.
void path_remove_last_segment(path_record& path);

}  // namespace rip
