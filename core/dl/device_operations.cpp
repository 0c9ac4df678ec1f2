// The painting operations of each kind of device, and those of the page: rectangles, edge lists and
// cached forms become objects in the page's bands.
#include "core/dl/device_operations.h"

#include <algorithm>

#include "core/dl/clip_states.h"
#include "core/dl/member_collector.h"
#include "core/dl/objects.h"
#include "core/dl/prepare_paint.h"
#include "core/dl/shading/shading_builders.h"
#include "core/dl/vignettes/vignette.h"
#include "core/fonts/character_device.h"
#include "core/graphics/gstate.h"
#include "core/graphics/painting_stats.h"
#include "core/graphics/paths/edge_builder.h"
#include "core/images/image_paint.h"
#include "core/separation/recombination/undecided_page.h"
#include "core/separation/trapping/trapping.h"

namespace rip {

device_operations device_ops;

namespace {

bool page_skipped;
bool marks_sought;

// ---------------------------------------------------------------- cached forms

// Characters of one string lie close together, so they go into one object.
struct PendingForms {
  dl_forms* object = nullptr;
  int32_t capacity = 1;  // forms that it may still take, or that the next one is made for
  pixel_box bounds = {};
} pending;

struct BandRange {
  int32_t first;
  int32_t last;
};

BandRange bands_of(const pixel_box& box) {
  return {box.y1 / dl_page.band_height,
          std::min(box.y2 / dl_page.band_height, dl_page.band_count - 1)};
}

// Joining saves an object, but hangs all of its forms into the bands of each.
bool worth_joining(const pixel_box& box) {
  if (box.y1 >= pending.bounds.y1 && box.y2 <= pending.bounds.y2) return true;
  BandRange own = bands_of(pending.bounds), more = bands_of(box);
  int32_t added = std::max(0, own.first - more.first) + std::max(0, more.last - own.last);
  return 8 * (added - (more.last - more.first + 1)) <= 32 * pending.capacity;
}

bool page_add_form(const bitmap_form* form, int32_t x, int32_t y) {
  pixel_box box = {x, y, x + form->width - 1, y + form->height - 1};
  if (dl_nothing_to_paint || !intersect(box, dl_clip_box, box)) return dl_commit_object();
  if (pending.object && !worth_joining(box) && !dl_commit_object()) return false;
  if (!pending.object) {
    int32_t capacity = std::max(pending.capacity, 1);
    pending.object = dl_new_forms(capacity);
    if (!pending.object) return false;
    pending.capacity = capacity;
    pending.bounds = box;
  }
  pending.bounds = unite(pending.bounds, box);
  pending.object->entries[pending.object->count++] = {form, x, y};
  return --pending.capacity > 0 || dl_commit_object();
}

// ---------------------------------------------------------------- the page

bool page_fill_rectangle(const pixel_box& box) {
  pixel_box visible;
  if (dl_nothing_to_paint || !intersect(box, dl_clip_box, visible)) return true;
  if (!dl_commit_object()) return false;
  dl_rect* rect = dl_new_rect(box);
  return rect && dl_add_new_object(rect, visible);
}

bool page_fill_edges(FillFlags rule, edge_list* edges) {
  if (!edges) return true;
  pixel_box bounds;
  if (dl_nothing_to_paint || !edge_list_bounds(*edges, dl_clip_box, bounds)) {
    dl_fill_shape_free(edges);
    return true;
  }
  dl_fill* fill = dl_commit_object() ? dl_new_fill(edges, rule) : nullptr;
  if (!fill) {
    dl_fill_shape_free(edges);
    return false;
  }
  return dl_add_new_object(fill, bounds);
}

// A job can make a cell's graphics state the current one when no cell is being recorded.
AddResult dl_pattern_add_object(dl_object* object, const pixel_box& bounds) {
  MemberCollector* collector = MemberCollector::current();
  if (!collector || dl_color_is_none(object->color)) return AddResult::invisible;
  return collector->add(object, bounds) ? AddResult::kept : AddResult::no_memory;
}

AddResult page_add_object(dl_object* object, const pixel_box& bounds) {
  if (MemberCollector::current()) return dl_pattern_add_object(object, bounds);
  if (recombine_is_intercepting()) return recombine_add_object(object, bounds);
  // The procedures of an image may have shown meanwhile that the page has no plates.
  return recombine_is_active() && dl_object_is_captured(*object)
             ? add_as_on_page(object, bounds)
             : dl_page_add_object(object, bounds);
}

constexpr device_operations kPageOperations = {
    page_prepare_paint, image_paint,         page_add_object, page_fill_edges,
    dl_fill_polygon,    page_fill_rectangle, page_add_form,   shading_page_primitive,
};

// ---------------------------------------------------------------- the null device

constexpr device_operations kNullOperations = {
    [](int) {
      dl_nothing_to_paint = true;
      return true;
    },
    image_paint,
    [](dl_object*, const pixel_box&) { return AddResult::invisible; },
    [](FillFlags, edge_list* edges) {
      dl_fill_shape_free(edges);
      return true;
    },
    [](const int32_t*, const int32_t*, int, bool) { return true; },
    [](const pixel_box&) { return true; },
    [](const bitmap_form*, int32_t, int32_t) { return true; },
    [](const shading_primitive&, shading_params&) { return true; },
};

}  // namespace

bool dl_add_new_object(dl_object* object, const pixel_box& bounds) {
  if (vignette_intercepts) return vignette_add_object(object, bounds);
  AddResult result = device_ops.add_object(object, bounds);
  if (result == AddResult::kept) {
    stats_count_object();
  } else {
    dl_object_free(object);
  }
  return result != AddResult::no_memory;
}

bool dl_fill_polygon(const int32_t* x, const int32_t* y, int count, bool skip_repeats) {
  EdgeBuilder builder(dl_clip_box);
  builder.edge_moveto(x[0], y[0]);
  for (int i = 1; i <= count; ++i) {
    if (skip_repeats && x[i] == builder.x() && y[i] == builder.y()) continue;
    if (!builder.fill_edge_lineto(x[i], y[i])) return false;
  }
  edge_list* edges;
  return builder.edge_list_close(edges) && device_ops.fill_edges(kFillNonzero, edges);
}

bool dl_commit_object(int capacity) {
  dl_forms* object = pending.object;
  pending.object = nullptr;
  announced_objects = std::max(capacity, 1);
  // Plates need not show their text in the same pieces, and each character has its own traps.
  pending.capacity = recombine_is_intercepting() || trapping_is_active() ? 1 : capacity;
  return !object || dl_add_new_object(object, pending.bounds);
}

void select_device_operations(DeviceKind kind) {
  if (kind == DeviceKind::character_cache) {
    device_ops = kCharacterOperations;
  } else if (kind == DeviceKind::page ||
             // Which joined page a mark belongs to is known only when it is painted.
             (kind == DeviceKind::page_selection &&
              (!page_skipped || marks_sought || recombine_is_active()))) {
    device_ops = kPageOperations;
  } else if (kind == DeviceKind::pattern_cell || kind == DeviceKind::pattern_variant) {
    device_ops = kPageOperations;
    device_ops.add_object = dl_pattern_add_object;
  } else {
    device_ops = kNullOperations;
  }
}

void set_device_kind(DeviceKind kind) {
  current_gstate->device_kind = kind;
  select_device_operations(kind);
}

bool current_page_skipped() {
  return page_skipped && current_gstate->device_kind != DeviceKind::page &&
         !recombine_is_intercepting();
}

void set_current_page_skipped(bool skipped) {
  page_skipped = skipped;
  marks_sought = false;
  select_device_operations(current_gstate->device_kind);
}

void seek_marks_on_skipped_page() {
  marks_sought = true;
  select_device_operations(current_gstate->device_kind);
}

}  // namespace rip
