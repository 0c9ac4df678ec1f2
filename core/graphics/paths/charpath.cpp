// Collecting the outlines of glyph procedures.
#include "core/graphics/paths/charpath.h"

#include <algorithm>

#include "core/graphics/gstate.h"
#include "core/graphics/paths/path_shape.h"
#include "core/interp/errors.h"

namespace rip {

// Gathers painted outlines into the path that was current when collecting began. char_path_begin
// links the caller's marker in front of this chain, charpath_append_path adds to the target of the
// foremost marker, and char_path_end puts the outer one back. The calls must therefore nest, and a
// marker must outlive its collecting.
charpath_collector* charpath_collecting = nullptr;

namespace {

constexpr uint8_t kMixedOutlines = 252;

// A moveto after a moveto takes its place, also where it begins an outline: else every character's
// reference point would count in the path's box.
void append_in_place(path_record& target, path_record& added) {
  subpath_record* last = target.current_subpath;
  subpath_record* first = added.first_subpath;
  // True when the target ends in a moveto with nothing drawn from it.
  bool lone = last && last->first == target.last_segment && last->first->type == seg_moveto;
  if (!lone || first->first->type != seg_moveto) return path_append(target, added);
  path_segment_free(last->first);
  last->first = first->first;
  last->next = first->next;
  target.last_segment = added.last_segment;
  // With a single subpath added, its current subpath is the record freed below, so the target
  // keeps its own.
  if (added.current_subpath != first) target.current_subpath = added.current_subpath;
  target.has_curves |= added.has_curves;
  subpath_free(first);
  path_init(added);
}

}  // namespace

bool char_path_begin(charpath_collector& marker, bool strokes) {
  path_record& path = current_gstate->path;
  if (!path.last_segment) return raise_error(PsError::nocurrentpoint);
  if (!path_moveto_more(path.last_segment->point(), seg_moveto, path)) return false;
  marker = {&path, strokes, charpath_collecting};
  charpath_collecting = &marker;
  return true;
}

bool char_path_end(const charpath_collector& marker, bool result) {
  charpath_collecting = marker.outer;
  return result;
}

bool charpath_append_path(path_record& path, bool keep_path) {
  if (!path.first_subpath) return true;
  path_record added;
  if (!keep_path) {
    added = path;
    // The segments now belong to `added`; emptying the source keeps them from having two owners.
    path_init(path);
  } else if (!path_copy(added, path)) {
    return false;
  }
  path_record& target = *charpath_collecting->target;
  uint8_t marker = target.outline_marker;
  // Marker 0 takes over the first other one; a different one after that gives kMixedOutlines,
  // which then stays.
  if (added.outline_marker != 0 && added.outline_marker != marker) {
    marker = marker == 0 ? added.outline_marker : kMixedOutlines;
  }
  uint8_t box_state = target.bbox_state;
  ps_box box = target.bbox;
  if (box_state != 0) {
    // Measured before the joining, which can leave `added` empty.
    ps_box more = path_extent(added, kBboxAll);
    box = {std::min(box.x1, more.x1), std::min(box.y1, more.y1), std::max(box.x2, more.x2),
           std::max(box.y2, more.y2)};
  }
  append_in_place(target, added);
  target.outline_marker = marker;
  target.bbox_state = box_state;
  target.bbox = box;
  return true;
}

}  // namespace rip
