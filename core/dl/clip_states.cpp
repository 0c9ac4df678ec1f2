// Clips as shared elements, and the records that objects painted alike share.
#include "core/dl/clip_states.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include "core/dl/clip_slices.h"
#include "core/dl/display_list.h"
#include "core/dl/shape_description.h"
#include "core/graphics/gstate.h"
#include "core/graphics/gstate_tags.h"
#include "core/graphics/imposition.h"
#include "core/graphics/painting_stats.h"
#include "core/graphics/paths/edge_builder.h"
#include "core/graphics/paths/path_flatten.h"
#include "core/halftone/halftone_state.h"
#include "core/halftone/halftone_table.h"
#include "core/interp/vm.h"
#include "core/separation/recombination/recombination.h"
#include "memory/growing_array.h"
#include "memory/hash_chains.h"

namespace rip {

// Turns the clip records of a graphics state into a chain of elements, and joins the topmost with
// a screen, a pattern and tags into a state record. Elements and states are looked up in tables
// before they are made, so equal ones can share an address and later steps compare addresses
// alone. Records are built from the oldest up, since an element needs the address of its parent.
// The finished element stays in the graphics state, and the state record goes to current_dl_state
// for new objects. The records live in mm_pool_dl, so the tables must be emptied when that pool is
// dropped.
const dl_state* current_dl_state;
pixel_box dl_clip_box;

namespace {

// The edges are left out: only the size and chain count of a shape go in, and element_equals
// settles the rest. What is hashed here must be compared there too, or equal elements would get
// different hashes and never be found.
uint32_t element_hash(const dl_clip_element& element) {
  uint32_t hash = element.rule + element.outside;
  for (int32_t side : {element.box.x1, element.box.y1, element.box.x2, element.box.y2}) {
    hash = hash_mix(hash, static_cast<uint32_t>(side));
  }
  if (element.shape)
    hash = hash_mix(hash_mix(hash, element.shape->size), element.shape->chain_count);
  return hash_mix(hash, reinterpret_cast<uintptr_t>(element.parent));
}

// Hashing addresses is enough, because intern_state compares by address as well.
uint32_t state_hash(const dl_state& state) {
  return hash_mix(hash_mix(hash_mix(0, reinterpret_cast<uintptr_t>(state.pattern) ^
                                           reinterpret_cast<uintptr_t>(state.tags)),
                           reinterpret_cast<uintptr_t>(state.clip)),
                  static_cast<uint32_t>(state.screen));
}

// Serves both the stored tags and the bare words that dl_tags_for looks for, so that the two hash
// alike.
uint32_t words_hash(std::span<const uint32_t> words) {
  return std::accumulate(words.begin(), words.end(), 0u, hash_mix);
}
uint32_t tags_hash(const dl_tags& tags) {
  return words_hash(tags.words());
}

// The chains run through the next field of the records themselves, so a record can be in one table
// only.
struct InternTables {
  HashChains<dl_tags, &dl_tags::next, tags_hash> tags{mm_pool_dl};
  HashChains<dl_clip_element, &dl_clip_element::next, element_hash> elements{mm_pool_dl};
  HashChains<dl_state, &dl_state::next, state_hash> states{mm_pool_dl};
} tables;

// Null after VMerror.
template <typename Table, typename Record>
Record* add_copy(Table& table, const Record& wanted) {
  auto* record = static_cast<Record*>(mm_alloc(mm_pool_dl, sizeof(Record)));
  if (record) table.add(*new (record) Record(wanted));
  return record;
}

// The parent is compared by address. The description is not compared, so an element that is found
// keeps the one it was made with.
bool element_equals(const dl_clip_element& a, const dl_clip_element& b) {
  return a.box == b.box && a.parent == b.parent && a.rule == b.rule && a.outside == b.outside &&
         !a.shape == !b.shape && (!a.shape || dl_shapes_equal(*a.shape, *b.shape));
}

// The shared element equal to this one, whose shape is freed or taken over; null after VMerror.
const dl_clip_element* intern_element(const dl_clip_element& wanted, edge_list* shape = nullptr,
                                      const path_record* path = nullptr) {
  const dl_clip_element* known =
      tables.elements.find(element_hash(wanted),
                           [&](const dl_clip_element& one) { return element_equals(one, wanted); });
  // The known element has an equal shape of its own, so the one handed in is not needed.
  if (known) return dl_fill_shape_free(shape), known;
  dl_clip_element* added = add_copy(tables.elements, wanted);
  // Only a new element has its slices closed, as one that is found has been through this. A caller
  // that gives a shape must give its path too.
  return !added || !shape || close_slices(*added, *path) ? added : nullptr;
}

const dl_state* intern_state(const dl_clip_element* clip, int32_t screen, const dl_pattern* pattern,
                             const dl_tags* tags) {
  const dl_state wanted = {clip, screen, pattern, tags, nullptr};
  const dl_state* known = tables.states.find(state_hash(wanted), [&](const dl_state& one) {
    return one.clip == clip && one.screen == screen && one.pattern == pattern && one.tags == tags;
  });
  return known ? known : add_copy(tables.states, wanted);
}

// Null for a shape that has none. Without memory it is matched as such a one.
auto describe(const path_record& path) {
  const dl_shape_description shape =
      dl_path_describe(path, shape_tolerances_for(current_gstate->device.matrix));
  return shape.known() ? pool_new<dl_shape_description>(mm_pool_dl, shape) : nullptr;
}

// Builds the element of a clip record on that of the one below it. An empty clip sets the flag of
// the record and leaves no element.
bool build_element(clip_record& record, const clip_record* below) {
  // Nothing comes through an empty clip below, so the flag is passed upwards without building any
  // edges.
  if (below && (below->flags & kClipEmpty)) {
    record.flags |= kClipEmpty;
    return true;
  }
  const dl_clip_element* parent = below ? below->element : nullptr;
  dl_clip_element element = {};
  element.box = record.box;
  // Only elements with shapes are linked. A parent that is a mere box adds nothing, because this
  // element's box is cut to the parent's further down.
  element.parent = parent ? parent->shapes() : nullptr;
  edge_list* shape = nullptr;
  if (!(record.flags & kClipRectangle)) {
    set_flatness_tolerance(current_gstate->line.flatness);
    if (!path_to_edge_list(record.path.first_subpath, record.box, shape)) return false;
    element.outside = record.flags & kClipKeepsBox;
    element.rule = record.flags & kClipEvenOdd ? kFillEvenOdd : kFillNonzero;
    if (shape && edge_list_bounds(*shape, record.box, element.box)) {
      // What is kept lies around the shape, so its bounds say nothing. With a record box of 0 to
      // 99 and a shape from 10 to 19, an ordinary clip shrinks to 10 to 19 and this one stays at 0
      // to 99.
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
  // A shape's box may be smaller than its record's, and its mask says nothing beyond it.
  if (parent && !intersect(element.box, parent->box, element.box)) {
    dl_fill_shape_free(shape);
    record.flags |= kClipEmpty;
    return true;
  }
  // Made only while recombination is active, and only for a clip with a shape.
  auto description = shape && recombine_is_active() ? describe(record.path) : nullptr;
  element.description = description.get();
  record.element = intern_element(element, shape, &record.path);
  // The element holds our description only if it was added just now, and then takes it over. If an
  // older element was found, ours is freed on return.
  if (record.element && record.element->description == description.get()) description.release();
  return record.element;
}

// Those of a chain that have none yet, the oldest first. The page's chain lies below it.
bool build_elements(clip_record* chain, clip_record* page_chain) {
  GrowingArray<clip_record*, 16> missing;
  // Moves on to the page's chain once the first chain ends. The exchange clears page_chain, so the
  // walk ends after that.
  auto step_down = [&](const clip_record* record) {
    return record->next ? record->next : std::exchange(page_chain, nullptr);
  };
  clip_record* below = chain;
  // Stops at the first record that is already settled, by an element or as empty. That one, or
  // null, becomes the base for the oldest of the missing.
  for (; below && !below->element && !(below->flags & kClipEmpty); below = step_down(below)) {
    if (!missing.push(below)) return false;
  }
  uint32_t nesting = 0;
  if (vm->user.RecordStats) {
    for (const clip_record* record = below; record; record = record->next) ++nesting;
  }
  for (; !missing.empty(); missing.pop()) {
    clip_record& record = *missing.back();
    // Records built before a failure keep their elements, so a later call goes on from there.
    if (!build_element(record, below)) return false;
    // Counts within each chain. If two page records and three of the job's own are missing, the
    // depths are 1, 2, 1, 2, 3.
    nesting = record.next ? nesting + 1 : 1;
    if (record.element) stats_count_clip(record.box, nesting);
    below = &record;
  }
  return true;
}

}  // namespace

// An element that is already there is taken as valid, so whoever changes the clip must clear it.
// The flag dl_nothing_to_paint is set for an empty clip and otherwise left as it was.
bool clip_elements_prepare() {
  gstate_record& gstate = *current_gstate;
  if (!gstate.clip.element) {
    clip_record* page_chain =
        gstate.device_kind == DeviceKind::page || gstate.device_kind == DeviceKind::page_selection
            ? imposition.clip_chain
            : nullptr;
    clip_record* top = gstate.clip.chain ? gstate.clip.chain : page_chain;
    if (top) {
      // The page's chain is passed only when it isn't the top itself, or it would be walked twice.
      if (!build_elements(top, gstate.clip.chain ? page_chain : nullptr)) return false;
      if (top->flags & kClipEmpty) {
        // The element stays null and dl_clip_box keeps its old value, so callers must look at the
        // flag first.
        dl_nothing_to_paint = true;
        return true;
      }
      gstate.clip.element = top->element;
    } else {
      // Without any clip record the element is just the box of the graphics state.
      dl_clip_element whole = {};
      whole.box = gstate.clip.box;
      if (!(gstate.clip.element = intern_element(whole))) return false;
    }
  }
  dl_clip_box = gstate.clip.element->box;
  return true;
}

bool clip_state_prepare(const dl_pattern* pattern) {
  if (!clip_elements_prepare()) return false;
  const dl_clip_element* element = current_gstate->clip.element;
  // The clip is empty. That is no failure, and current_dl_state stays as it was.
  if (!element) return true;
  const int32_t screen = screen_of(*current_gstate);
  const dl_tags* tags = dl_replayed_tags;
  if (current_gstate->tags && !(tags = gstate_tags_on_page(*current_gstate->tags))) return false;
  const dl_state* old = current_dl_state;
  // Painting on with nothing changed needs no lookup in the table.
  if (old && old->clip == element && old->screen == screen && old->pattern == pattern &&
      old->tags == tags)
    return true;
  stats_count_state(old && old->clip != element, old && old->pattern != pattern);
  return (current_dl_state = dl_state_for(element, screen, pattern, tags));
}

// The clip in the graphics state is left alone, so the next clip_elements_prepare sets dl_clip_box
// back to it.
bool clip_state_use_box(const pixel_box& box, int32_t screen) {
  dl_clip_element wanted = {};
  wanted.box = dl_clip_box = box;
  dl_nothing_to_paint = false;
  const dl_clip_element* element = intern_element(wanted);
  return element && (current_dl_state = dl_state_for(element, screen));
}

const dl_state* dl_state_for(const dl_clip_element* clip, int32_t screen, const dl_pattern* pattern,
                             const dl_tags* tags) {
  // Noted even if the record exists already. State records are made by way of this function alone,
  // so no screen in use is missed.
  screen_note_on_page(screen);
  return intern_state(clip, screen, pattern, tags);
}

const dl_tags* dl_tags_for(const dl_tags::TypedSets& typed, std::span<const uint32_t> words) {
  const dl_tags* known = tables.tags.find(words_hash(words), [&](const dl_tags& one) {
    return one.typed == typed && std::ranges::equal(one.words(), words);
  });
  // The words lie right behind the record in one block: three of them add 12 bytes.
  void* block = known ? nullptr : mm_alloc(mm_pool_dl, sizeof(dl_tags) + words.size_bytes());
  // Either the tags are known, or memory has run out and this is null.
  if (!block) return known;
  auto* tags = new (block) dl_tags{typed, uint32_t(words.size()), nullptr};
  // The words must be in place before the record is added, since its hash is taken from them.
  std::ranges::copy(words, reinterpret_cast<uint32_t*>(tags + 1));
  tables.tags.add(*tags);
  return tags;
}

// Adds an element on top of the state's clip that lets through what lies outside the shape. The
// box stays whole. A fill lends its edges without a copy, while a rectangle gets edges built from
// its four sides.
const dl_state* dl_state_outside(const dl_state& state, const dl_object& shape) {
  dl_clip_element element = {state.clip->box, state.clip->shapes(), nullptr, kFillNonzero, true,
                             nullptr};
  if (shape.kind == DlKind::fill) {
    element.shape = static_cast<const dl_fill&>(shape).edges;
    element.rule = static_cast<const dl_fill&>(shape).rule;
  } else {
    const pixel_box& box = static_cast<const dl_rect&>(shape).box;
    EdgeBuilder builder(element.box);
    edge_list* edges;
    builder.edge_moveto(box.x1, box.y1);
    if (!builder.fill_edge_lineto(box.x2, box.y1) || !builder.fill_edge_lineto(box.x2, box.y2) ||
        !builder.fill_edge_lineto(box.x1, box.y2) || !builder.fill_edge_lineto(box.x1, box.y1) ||
        !builder.edge_list_close(edges)) {
      return nullptr;
    }
    element.shape = edges;
  }
  // Not shared, since its shape isn't.
  const dl_clip_element* own = pool_new<dl_clip_element>(mm_pool_dl, element).release();
  // The new element has an address of its own, so this always makes a new state record.
  return own ? dl_state_for(own, state.screen, state.pattern, state.tags) : nullptr;
}

// The box is taken as it is and not cut to the state's own, so the caller must see to it that it
// lies within. The state's shapes still apply through the parent.
const dl_state* dl_state_within(const dl_state& state, const pixel_box& box) {
  dl_clip_element wanted = {};
  wanted.box = box;
  wanted.parent = state.clip->shapes();
  const dl_clip_element* element = intern_element(wanted);
  return element ? dl_state_for(element, state.screen, state.pattern, state.tags) : nullptr;
}

void dl_reset_intern_tables() {
  // The records go with the pool and are not freed one by one. Elements held by clip records and
  // graphics states are not cleared here.
  tables = {};
  current_dl_state = nullptr;
}

}  // namespace rip
