// Clips as shared elements, and the records that objects painted alike share.
#include "core/dl/clip_states.h"

#include <algorithm>

#include "core/dl/display_list.h"
#include "core/dl/edge_builder.h"
#include "core/graphics/gstate.h"
#include "core/graphics/imposition.h"
#include "core/graphics/paths/path_flatten.h"
#include "core/interp/vm.h"
#include "core/system/system_stats.h"

namespace rip {

const dl_state* current_dl_state;
pixel_box dl_clip_box;

namespace {

constexpr int kChains = 256;

struct InternTables {
  dl_clip_element* elements[kChains];
  dl_state* states[kChains];
} tables;

uint32_t mix(uint32_t hash, uint64_t value) {
  return (hash ^ static_cast<uint32_t>(value ^ (value >> 32))) * 0x9E3779B1u;
}

uint32_t element_hash(const dl_clip_element& element) {
  uint32_t hash = element.rule + element.outside;
  for (int32_t side : {element.box.x1, element.box.y1, element.box.x2, element.box.y2}) {
    hash = mix(hash, static_cast<uint32_t>(side));
  }
  if (element.shape) hash = mix(mix(hash, element.shape->size), element.shape->chain_count);
  return hash >> 24;
}

bool element_equals(const dl_clip_element& a, const dl_clip_element& b) {
  return a.box == b.box && a.parent == b.parent && a.rule == b.rule && a.outside == b.outside &&
         !a.shape == !b.shape && (!a.shape || dl_shapes_equal(*a.shape, *b.shape));
}

// The shared element equal to this one, whose shape is freed or taken over; null after VMerror.
const dl_clip_element* intern_element(const dl_clip_element& wanted, edge_list* shape) {
  dl_clip_element*& chain = tables.elements[element_hash(wanted)];
  for (dl_clip_element* element = chain; element; element = element->next) {
    if (!element_equals(*element, wanted)) continue;
    dl_fill_shape_free(shape);
    return element;
  }
  auto* element = static_cast<dl_clip_element*>(mm_alloc(mm_pool_dl, sizeof(dl_clip_element)));
  if (!element) return nullptr;
  *element = wanted;
  element->next = chain;
  return chain = element;
}

const dl_state* intern_state(const dl_clip_element* clip, int32_t screen) {
  uint32_t hash = mix(mix(0, reinterpret_cast<uintptr_t>(clip)), static_cast<uint32_t>(screen));
  dl_state*& chain = tables.states[hash >> 24];
  for (dl_state* state = chain; state; state = state->next) {
    if (state->clip == clip && state->screen == screen) return state;
  }
  auto* state = static_cast<dl_state*>(mm_alloc(mm_pool_dl, sizeof(dl_state)));
  if (!state) return nullptr;
  *state = {clip, screen, chain};
  return chain = state;
}

// Builds the elements of a clip record and of those below it. An empty clip sets the flag of the
// record and leaves no element.
bool build_element(clip_record& record, clip_record* page_chain) {
  if (record.element || (record.flags & kClipEmpty)) return true;
  clip_record* below = record.next ? record.next : page_chain;
  if (below) {
    if (!build_element(*below, record.next ? page_chain : nullptr)) return false;
    if (below->flags & kClipEmpty) {
      record.flags |= kClipEmpty;
      return true;
    }
  }
  const dl_clip_element* parent = below ? below->element : nullptr;
  dl_clip_element element = {};
  element.box = record.box;
  element.parent = parent ? parent->shapes() : nullptr;
  edge_list* shape = nullptr;
  if (!(record.flags & kClipRectangle)) {
    set_flatness_tolerance(current_gstate->line.flatness);
    if (!path_to_edge_list(record.path.first_subpath, record.box, shape)) return false;
    element.outside = record.flags & kClipKeepsBox;
    element.rule = record.flags & kClipEvenOdd ? kFillEvenOdd : kFillNonzero;
    if (shape && edge_list_bounds(*shape, record.box, element.box)) {
      if (element.outside) element.box = record.box;
    } else if (element.outside) {
      element.box = record.box;  // nothing is taken away
    } else {
      dl_fill_shape_free(shape);
      record.flags |= kClipEmpty;
      return true;
    }
    element.shape = shape;
  }
  record.element = intern_element(element, shape);
  if (vm->user.RecordStats) {
    uint32_t nesting = 0;
    for (const clip_record* one = &record; one; one = one->next) ++nesting;
    stats_count_clip(record.box, nesting);
  }
  return record.element;
}

}  // namespace

bool clip_state_prepare() {
  gstate_record& gstate = *current_gstate;
  if (!gstate.clip.element) {
    clip_record* page_chain =
        gstate.device_kind == DeviceKind::page || gstate.device_kind == DeviceKind::page_selection
            ? imposition.clip_chain
            : nullptr;
    clip_record* top = gstate.clip.chain ? gstate.clip.chain : page_chain;
    if (top) {
      if (!build_element(*top, gstate.clip.chain ? page_chain : nullptr)) return false;
      if (top->flags & kClipEmpty) {
        dl_nothing_to_paint = true;
        return true;
      }
      gstate.clip.element = top->element;
    } else {
      dl_clip_element whole = {};
      whole.box = gstate.clip.box;
      if (!(gstate.clip.element = intern_element(whole, nullptr))) return false;
    }
  }
  const dl_clip_element* element = gstate.clip.element;
  dl_clip_box = element->box;
  if (current_dl_state && current_dl_state->clip == element) return true;
  stats_count_state(current_dl_state != nullptr);
  return (current_dl_state = intern_state(element, 0));
}

void dl_reset_intern_tables() {
  tables = {};
  current_dl_state = nullptr;
}

}  // namespace rip
