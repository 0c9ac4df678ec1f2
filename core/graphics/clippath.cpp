// The current clip as a path.
#include <algorithm>
#include <vector>

#include "core/graphics/gstate.h"
#include "core/graphics/imposition.h"
#include "core/graphics/page_frame.h"
#include "core/graphics/paths/path_flatten.h"
#include "core/graphics/paths/path_shape.h"
#include "core/graphics/paths/region.h"
#include "core/interp/errors.h"
#include "core/interp/operators.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/vm.h"

namespace rip {

namespace {

// Builds the answer to PostScript's clippath, one path around what the clip lets through.
// clip_records() gathers the records, drop_page_rectangles() thins them out, and make_clip_path()
// folds the rectangles into one box and keeps the other shapes apart. What remains decides whether
// the result is that box, a copy of a single record's path or the intersection from
// intersect_records(). Entries of the system parameter PoorClippath steer these choices. The
// records are shared with other states, so the work is done on copies and on lists of pointers.
constexpr uint8_t kMixedOutlines = 252;

bool append_rectangle(const ps_box& box, bool reversed, path_record& path) {
  ps_point corners[4] = {{box.x1, box.y1}, {box.x2, box.y1}, {box.x2, box.y2}, {box.x1, box.y2}};
  if (reversed) std::reverse(corners, corners + 4);
  return path_append_polygon(path, corners, 4);
}

ps_box page_box() {
  const gstate_record& gstate = *current_gstate;
  if (gstate.device_kind == DeviceKind::null_device) return {0, 0, 1, 1};
  const pixel_box box = device_box(gstate);
  // The last pixel counts in full: a raster 100 pixels wide has the box 0..99 and gives edges at 0
  // and 100.
  return {double(box.x1), double(box.y1), box.x2 + 1.0, box.y2 + 1.0};
}

// The records that count, newest first. Others share the chain, so it is only looked at.
std::vector<clip_record*> clip_records(bool& of_page) {
  const gstate_record& gstate = *current_gstate;
  bool page_device_current =
      gstate.device_kind != DeviceKind::null_device && !paints_into_cell(gstate);
  std::vector<clip_record*> records;
  for (clip_record* r = gstate.clip.chain; r; r = r->next) records.push_back(r);
  of_page = records.empty();
  // The page's records are the older ones and go to the back; the callers rely on finding the
  // newest in front and the oldest last.
  if (page_device_current && (of_page || system_params.PoorClippath[0])) {
    for (clip_record* r = imposition.clip_chain; r; r = r->next) records.push_back(r);
  }
  // True just when the page's clip supplied the whole list. In mirror print, a clip with records
  // is turned round in that case alone.
  of_page = of_page && !records.empty();
  return records;
}

bool contains(const ps_box& outer, const ps_box& inner) {
  return outer.x1 <= inner.x1 && outer.y1 <= inner.y1 && outer.x2 >= inner.x2 &&
         outer.y2 >= inner.y2;
}

// A clip that needs no company comes back as it was made, unless the parameter wants it rebuilt.
bool may_copy(const clip_record& record) {
  // The path of an iclip encloses what is taken away, so it can't stand for the clip.
  if (record.flags & kClipKeepsBox) return false;
  if (record.flags & kClipRectangle) return true;
  int several = record.path.first_subpath != record.path.current_subpath;
  int even_odd = record.flags & kClipEvenOdd ? 2 : 0;
  // Entries 3 and 4 are for nonzero paths of one and of several subpaths, 5 and 6 for even-odd
  // ones: eoclip with two subpaths reads 3 + 2 + 1 = 6.
  return !system_params.PoorClippath[3 + even_odd + several];
}

uint8_t merged_marker(const std::vector<clip_record*>& records) {
  uint8_t marker = 0;
  for (const clip_record* record : records) {
    uint8_t other = record->path.outline_marker;
    // A marker of 0 doesn't count. 3, 0, 3 gives 3, while 3, 5, 3 gives 252, which no later marker
    // changes.
    if (other != 0 && other != marker) marker = marker == 0 ? other : kMixedOutlines;
  }
  return marker;
}

// What the records have in common within the box.
bool intersect_records(const std::vector<clip_record*>& records, const ps_box& box,
                       path_record& out) {
  OwnedPath frame;
  if (!append_rectangle(box, false, frame)) return false;
  // The box is the first area and bounds the result, which an iclip alone would leave without
  // limits.
  std::vector<region_area> areas{{frame.first_subpath, kFillNonzero}};
  std::vector<path_record> flat(records.size());
  set_flatness_tolerance(current_gstate->line.flatness);
  bool ok = true;
  for (size_t i = 0; ok && i < records.size(); ++i) {
    const clip_record& record = *records[i];
    ok = flatten_path(record.path, flat[i]);
    areas.push_back({flat[i].first_subpath,
                     record.flags & kClipEvenOdd ? kFillEvenOdd : kFillNonzero,
                     (record.flags & kClipKeepsBox) != 0});
  }
  ok = ok && intersect_areas(areas, box.y1, box.y2, system_params.PoorClippath[7], out);
  // `areas` points into these paths, so they are freed after the intersection, and also when a
  // step has failed.
  for (path_record& path : flat) path_free(path.first_subpath);
  return ok;
}

// As it was made, but closed for good: a stroke of the clip path goes all the way round.
bool copy_record(const clip_record& record, path_record& out) {
  if (!path_copy(out, record.path)) return false;
  for (subpath_record* subpath = out.first_subpath; subpath; subpath = subpath->next) {
    for (path_segment* s = subpath->first; s; s = s->next) {
      if (s->type == seg_implicit_close) s->type = seg_closepath;
    }
  }
  return true;
}

// Rectangles that are no smaller than the page and among the oldest records hardly count: the
// parameter says when they are left out.
void drop_page_rectangles(std::vector<clip_record*>& records) {
  const ps_box page = page_box();
  auto box_of = [](const clip_record* record) { return path_extent(record->path, kBboxDrawn); };
  auto is_page = [&](const clip_record* record) {
    return (record->flags & kClipRectangle) && contains(box_of(record), page);
  };
  // The oldest record goes if it covers the page and the next one lies within the page by itself.
  // An iclip there would not, since it needs an area to take its own from.
  while (system_params.PoorClippath[1] && records.size() > 1 && is_page(records.back()) &&
         !(records.end()[-2]->flags & kClipKeepsBox) && contains(page, box_of(records.end()[-2]))) {
    records.pop_back();
  }
  // Here the oldest stays and page-sized rectangles next to it go: of A, R1, R2, R3, newest first,
  // A and R3 are left.
  while (!system_params.PoorClippath[2] && records.size() > 1 && is_page(records.end()[-2])) {
    records.erase(records.end() - 2);
  }
}

bool same_shape(const clip_record* a, const clip_record* b) {
  auto kind = [](const path_segment* s) {
    return s->type == seg_implicit_close ? seg_closepath : s->type;
  };
  const subpath_record *one = a->path.first_subpath, *other = b->path.first_subpath;
  for (; one && other; one = one->next, other = other->next) {
    const path_segment *s = one->first, *t = other->first;
    while (s && t && kind(s) == kind(t) && s->x == t->x && s->y == t->y) s = s->next, t = t->next;
    if (s || t) return false;
  }
  // The flags count too: the same outline under another fill rule, or as an iclip, is another
  // clip.
  return !one && !other && a->flags == b->flags;
}

// A clip that lets nothing through: no path at all in the first language level, a point since.
bool empty_clip(path_record& out) {
  return vm->language_level == 1 || append_rectangle({0, 0, 0, 0}, false, out);
}

bool make_clip_path(path_record& out) {
  bool of_page;
  std::vector<clip_record*> records = clip_records(of_page);
  bool mirrored = page_frame.mirror_print;
  if (records.empty()) {
    bool nowhere = current_gstate->device_kind == DeviceKind::null_device;
    if (nowhere && vm->language_level == 1) return append_rectangle({0, 0, 0, 0}, false, out);
    return append_rectangle(page_box(), mirrored, out);
  }
  // apply_record() hands emptiness on to newer records, so the newest one tells.
  if (records.front()->flags & kClipEmpty) return empty_clip(out);
  drop_page_rectangles(records);

  // Rectangles are dealt with as one box.
  std::vector<clip_record*> shapes;
  clip_record* rectangle = nullptr;
  int rectangles = 0;
  ps_box box = page_box();
  // While this is false, `box` is merely the page's, and the first rectangle replaces it instead
  // of being cut by it.
  bool bounded = system_params.PoorClippath[0];
  for (clip_record* record : records) {
    if (!(record->flags & kClipRectangle)) {
      shapes.push_back(record);
      continue;
    }
    ps_box own = path_extent(record->path, kBboxDrawn);
    box = bounded ? ps_box{std::max(box.x1, own.x1), std::max(box.y1, own.y1),
                           std::min(box.x2, own.x2), std::min(box.y2, own.y2)}
                  : own;
    bounded = true;
    rectangle = record;
    ++rectangles;
  }
  // Some programs clip to the clip path, again and again.
  shapes.erase(std::unique(shapes.begin(), shapes.end(), same_shape), shapes.end());
  if (shapes.empty()) {
    bool alone = rectangles == 1 && !system_params.PoorClippath[0];
    // A lone rectangle keeps its own points and direction, unless entry 0 has bounded it by the
    // page.
    return alone ? copy_record(*rectangle, out) : append_rectangle(box, of_page && mirrored, out);
  }
  // A plain copy would show too much if the box cut into the shape. A bounded shape must therefore
  // lie inside the box, and entry 1 must be set.
  if (shapes.size() == 1 && may_copy(*shapes[0]) &&
      (!bounded || (system_params.PoorClippath[1] &&
                    contains(box, path_extent(shapes[0]->path, kBboxDrawn))))) {
    return copy_record(*shapes[0], out);
  }
  if (!intersect_records(shapes, box, out)) return false;
  if (!out.first_subpath) return empty_clip(out);
  if (of_page && mirrored) path_reverse(out);
  out.outline_marker = merged_marker(shapes);
  return true;
}

}  // namespace

bool op::clippath() {
  gstate_newpath();
  OwnedPath path;
  if (!make_clip_path(path)) return false;
  // The path is handed over once it is complete; after a failure the state keeps what
  // gstate_newpath() left.
  current_gstate->path = path.release();
  return true;
}

}  // namespace rip
