// Clips as shared elements, and the records that objects painted alike share.
#include "core/dl/clip_states.h"

#include <algorithm>
#include <bit>
#include <span>
#include <utility>

#include "core/dl/display_list.h"
#include "core/dl/edge_builder.h"
#include "core/graphics/gstate.h"
#include "core/graphics/imposition.h"
#include "core/graphics/paths/path_flatten.h"
#include "core/interp/vm.h"
#include "core/system/system_stats.h"
#include "memory/growing_array.h"

namespace rip {

const dl_state* current_dl_state;
pixel_box dl_clip_box;

namespace {

// Hash chains in the page's pool, which grow as they fill. Without memory they just get longer.
template <typename Record, uint32_t (*hash_of)(const Record&)>
class InternTable {
 public:
  Record*& chain(const Record& like) { return (grown_ ? grown_ : first_)[hash_of(like) >> shift_]; }

  // A copy of the record in the table; null after VMerror.
  Record* add(const Record& wanted) {
    auto* record = static_cast<Record*>(mm_alloc(mm_pool_dl, sizeof(Record)));
    if (!record) return nullptr;
    link(*new (record) Record(wanted));
    if (++count_ % size() == 0 && count_ >= 2 * size()) grow();
    return record;
  }

 private:
  size_t size() const { return size_t{1} << (32 - shift_); }
  void link(Record& record) { record.next = std::exchange(chain(record), &record); }

  void grow() {
    const size_t before = size();
    LowMemoryMode optional(kNoVMerror);
    auto** larger = static_cast<Record**>(mm_alloc(mm_pool_dl, 4 * before * sizeof(Record*)));
    if (!larger) return;
    std::fill_n(larger, 4 * before, nullptr);
    Record** old = std::exchange(grown_, larger);
    shift_ -= 2;
    for (Record* record : std::span(old ? old : first_, before)) {
      while (record) link(*std::exchange(record, record->next));
    }
    if (old) mm_free(mm_pool_dl, old, before * sizeof(Record*));
  }

  Record* first_[256] = {};
  Record** grown_ = nullptr;
  int shift_ = 24;
  size_t count_ = 0;
};

uint32_t mix(uint32_t hash, uint64_t value) {
  return (std::rotl(hash, 13) ^ static_cast<uint32_t>(value ^ (value >> 32))) * 0x9E3779B1u;
}

uint32_t element_hash(const dl_clip_element& element) {
  uint32_t hash = element.rule + element.outside;
  for (int32_t side : {element.box.x1, element.box.y1, element.box.x2, element.box.y2}) {
    hash = mix(hash, static_cast<uint32_t>(side));
  }
  if (element.shape) hash = mix(mix(hash, element.shape->size), element.shape->chain_count);
  return mix(hash, reinterpret_cast<uintptr_t>(element.parent));
}

uint32_t state_hash(const dl_state& state) {
  return mix(mix(0, reinterpret_cast<uintptr_t>(state.clip)), static_cast<uint32_t>(state.screen));
}

struct InternTables {
  InternTable<dl_clip_element, element_hash> elements;
  InternTable<dl_state, state_hash> states;
} tables;

bool element_equals(const dl_clip_element& a, const dl_clip_element& b) {
  return a.box == b.box && a.parent == b.parent && a.rule == b.rule && a.outside == b.outside &&
         !a.shape == !b.shape && (!a.shape || dl_shapes_equal(*a.shape, *b.shape));
}

// The shared element equal to this one, whose shape is freed or taken over; null after VMerror.
const dl_clip_element* intern_element(const dl_clip_element& wanted, edge_list* shape) {
  for (dl_clip_element* element = tables.elements.chain(wanted); element; element = element->next) {
    if (!element_equals(*element, wanted)) continue;
    dl_fill_shape_free(shape);
    return element;
  }
  return tables.elements.add(wanted);
}

const dl_state* intern_state(const dl_clip_element* clip, int32_t screen) {
  const dl_state wanted = {clip, screen, nullptr};
  for (dl_state* state = tables.states.chain(wanted); state; state = state->next) {
    if (state->clip == clip && state->screen == screen) return state;
  }
  return tables.states.add(wanted);
}

// Builds the element of a clip record on that of the one below it. An empty clip sets the flag of
// the record and leaves no element.
bool build_element(clip_record& record, const clip_record* below) {
  if (below && (below->flags & kClipEmpty)) {
    record.flags |= kClipEmpty;
    return true;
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
  return record.element;
}

// Those of a chain that have none yet, the oldest first. The page's chain lies below it.
bool build_elements(clip_record* chain, clip_record* page_chain) {
  GrowingArray<clip_record*, 16> missing;
  auto step_down = [&](const clip_record* record) {
    return record->next ? record->next : std::exchange(page_chain, nullptr);
  };
  clip_record* below = chain;
  for (; below && !below->element && !(below->flags & kClipEmpty); below = step_down(below)) {
    if (!missing.push(below)) return false;
  }
  uint32_t nesting = 0;
  if (vm->user.RecordStats) {
    for (const clip_record* record = below; record; record = record->next) ++nesting;
  }
  for (; !missing.empty(); missing.pop()) {
    clip_record& record = *missing.back();
    if (!build_element(record, below)) return false;
    nesting = record.next ? nesting + 1 : 1;
    if (record.element) stats_count_clip(record.box, nesting);
    below = &record;
  }
  return true;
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
      if (!build_elements(top, gstate.clip.chain ? page_chain : nullptr)) return false;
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
