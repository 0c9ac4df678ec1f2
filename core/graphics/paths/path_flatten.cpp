// Replacing the curves of a path by lines.
#include "core/graphics/paths/path_flatten.h"

#include "core/interp/errors.h"
#include "core/interp/parameters/system_params.h"

namespace rip {

float flatness = 1;
float squared_tolerance = 1;

// With AdobeSetFlat the tolerance grows only with the logarithm: a flatness of 100 gives
// log10(100) + 1 = 3 pixels, so the square is 9 instead of 10000. It is kept squared because
// far_from_chord compares squared distances and so needs no root.
void set_flatness_tolerance(float new_flatness) {
  flatness = new_flatness;
  double tolerance = system_params.AdobeSetFlat ? std::log10(flatness) + 1 : double{flatness};
  squared_tolerance = static_cast<float>(tolerance * tolerance);
}

namespace {

// Neighbouring curves are told apart by marks that alternate. The toggle carries on from one path
// to the next: which of the two a curve gets means nothing.
uint8_t toggle = 1;
uint8_t next_mark() {
  // Swaps 1 and 2, since 1 ^ 3 = 2 and 2 ^ 3 = 1; 0 stays free for segments without a mark.
  toggle ^= 3;
  return toggle;
}

class Flattener {
 public:
  explicit Flattener(path_record& out) : out_(out) {}

  auto line() {
    return [this](ps_point end) { return append(end, seg_lineto); };
  }

  bool subpath(const subpath_record& source) {
    uint8_t last_source_mark = 0;
    ps_point at{};
    for (const path_segment* s = source.first; s; s = s->next) {
      if (s->type == seg_curveto) {
        const path_segment* control = s->next;
        const path_segment* end = control->next;
        mark_ = next_mark();
        if (!flatten_cubic({at, s->point(), control->point(), end->point()}, line())) return false;
        s = end;
      } else if (s->type == seg_conic) {
        // A conic takes three records: middle point, end point, and one whose x is the weight.
        // `at` is set here and the common assignment below is skipped, because the weight record
        // holds no point.
        const path_segment* end = s->next;
        mark_ = next_mark();
        if (!flatten_conic({at, s->point(), end->point()}, end->next->x, line())) return false;
        at = end->point();
        s = end->next;
        continue;
      } else {
        mark_ = renumber(s->flags, last_source_mark);
        if (!append(s->point(), s->type)) return false;
      }
      at = s->point();
    }
    return true;
  }

 private:
  // Pieces of a path that was flattened before stay together and apart from their neighbours.
  uint8_t renumber(uint8_t source_mark, uint8_t& last_source_mark) {
    // Unmarked lines stay unmarked. PoorFlattenpath drops the marks of an earlier flattening,
    // while curves flattened now still get theirs.
    if (source_mark == 0 || system_params.PoorFlattenpath) return 0;
    if (source_mark == last_source_mark) return toggle;
    last_source_mark = source_mark;
    return next_mark();
  }

  bool append(ps_point point, SegmentType type) {
    // One Flattener serves all subpaths, so this counts over the whole path.
    if (++segments_ % 65536 == 0 && !check_interrupt()) return false;
    path_segment* segment = path_segment_alloc();
    if (!segment) return raise_error(PsError::VMerror);
    *segment = {point.x, point.y, nullptr, type, mark_};
    if (type == seg_moveto || type == seg_implicit_moveto) {
      subpath_record* subpath = subpath_alloc();
      if (!subpath) {
        // The segment hangs on no subpath yet, so nothing else would free it.
        path_segment_free(segment);
        return raise_error(PsError::VMerror);
      }
      *subpath = {segment, nullptr};
      (out_.current_subpath ? out_.current_subpath->next : out_.first_subpath) = subpath;
      out_.current_subpath = subpath;
    } else {
      out_.last_segment->next = segment;
    }
    out_.last_segment = segment;
    return true;
  }

  path_record& out_;
  uint8_t mark_ = 0;
  uint32_t segments_ = 0;
};

}  // namespace

bool flatten_path(const path_record& source, path_record& flat) {
  OwnedPath out;
  Flattener flattener(out);
  for (const subpath_record* s = source.first_subpath; s; s = s->next) {
    if (!flattener.subpath(*s)) return false;
  }
  // The chains change owner here, and emptying `out` keeps them from being freed with it. Until
  // this point `flat` is untouched.
  flat.first_subpath = out.first_subpath;
  flat.current_subpath = out.current_subpath;
  flat.last_segment = out.last_segment;
  flat.has_curves = false;
  path_init(out);
  return true;
}

}  // namespace rip
