// Each path is kept once, with a stencil for every way in which it has been painted.
#include "core/graphics/user_paths/user_path_cache.h"

#include <algorithm>
#include <bit>

#include "core/dl/display_list.h"
#include "core/fonts/character_cache.h"
#include "core/graphics/page_frame.h"
#include "core/graphics/paths/path_shape.h"
#include "core/interp/low_memory.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/vm.h"
#include "core/separation/trapping/trapping.h"
#include "memory/hash_chains.h"

namespace rip {

namespace {

// What records count for in CurUPathCache.
constexpr int64_t kEntryBytes = 80, kSubpathBytes = 12, kSegmentBytes = 24;
constexpr int64_t kMatrixBytes = 72, kFillBytes = 12, kStrokeBytes = 40, kDashBytes = 8;
// These are fixed charges for the accounting, not the sizes of the structs.
constexpr int64_t kFormBytes = 112;

// What makes no difference to a way of painting is left at its initial value.
struct PaintingKey {
  FillFlags rule = 0;  // 0: a stroke
  float flatness = 0;
  ps_matrix pen;
  float width = 0, miter_limit = 0, dash_offset = 0;
  uint8_t cap = 0, join = 0, dash_count = 0;
  bool own_adjust = false, adjust = false;
  int32_t smoothing = 1;  // by which thin lines go
  bool with_outline = false;
  double dash[kMaxDash] = {};

  // Compares all of `dash`, which works because the places beyond `dash_count` stay zero.
  bool operator==(const PaintingKey&) const = default;
};

// Owns the form in `stencil`, which is freed together with it in `free_old_shapes`.
struct CachedShape {
  PaintingKey key;
  placed_form stencil;
  int64_t bytes;
  uint32_t last_use;  // generation of the page
  CachedShape* next;
};

// Lies in two lists at once, the chain of the table for finding and the list of all for purging,
// and must leave both before it is freed.
struct CachedPath {
  path_record path;
  uint32_t hash;
  int64_t bytes;
  CachedShape* shapes;
  CachedPath* chained;  // in the table
  CachedPath* next;     // among all
};

uint32_t hash_of(const CachedPath& entry) {
  return entry.hash;
}

struct Cache {
  HashChains<CachedPath, &CachedPath::chained, hash_of> table{mm_pool_temp};
  CachedPath* all = nullptr;
  // The sum of `bytes` over all paths and shapes; whatever adds or frees one must keep it so.
  int64_t bytes = 0;
  int32_t forms = 0;
  uint32_t purged = 0;  // generation of the page that has all that is left
} cache;

// Two paintings with equal keys share a stencil, so anything that alters the pixels has to be in
// here. A fill without curves leaves flatness out and is found again after flatness changes.
PaintingKey key_of(const path_record& path, const path_painting& how) {
  PaintingKey key;
  key.with_outline = trapping_is_active();
  // Round ends and corners are curves too.
  if (path.has_curves || how.stroke) key.flatness = current_gstate->line.flatness;
  if (!how.stroke) return key.rule = how.rule, key;
  const line_params& line = how.stroke->line;
  key.pen = how.stroke->matrix;
  // The same pen in another place draws the same shape.
  key.pen.tx = key.pen.ty = 0;
  key.width = line.width;
  key.cap = line.cap;
  key.join = line.join;
  // The limit has an effect on mitered joins alone.
  if (line.join == 0) key.miter_limit = line.miter_limit;
  key.dash_offset = line.dash_offset;
  key.dash_count = line.dash_count;
  std::copy_n(line.dash, line.dash_count, key.dash);
  key.own_adjust = how.stroke->own_stroke_adjust;
  key.adjust = how.stroke->stroke_adjust;
  key.smoothing = page_frame.resampling_factor;
  return key;
}

// Counts the bytes on the same walk: one subpath of four segments makes 80 + 12 + 4 * 24 = 188.
// Segment types don't enter the hash, so equal hashes still need `path_same_points`.
uint32_t userpath_hash(const path_record& path, int64_t& bytes) {
  uint32_t hash = 0;
  bytes = kEntryBytes;
  for (const subpath_record* subpath = path.first_subpath; subpath; subpath = subpath->next) {
    bytes += kSubpathBytes;
    for (const path_segment* s = subpath->first; s; s = s->next) {
      // The factor keeps points with x and y swapped from adding up to the same sum.
      hash = hash_mix(hash, std::bit_cast<uint64_t>(s->x) + 3 * std::bit_cast<uint64_t>(s->y));
      bytes += kSegmentBytes;
    }
  }
  return hash;
}

CachedPath* upath_cache_find_entry(const path_record& path, uint32_t hash) {
  return cache.table.find(hash, [&](const CachedPath& entry) {
    return entry.hash == hash && path_same_points(entry.path.first_subpath, path.first_subpath);
  });
}

// The font cache's limit holds for both together.
int64_t room() {
  auto left = [] {
    int64_t shared = int64_t{system_params.MaxFontCache} - character_cache_status().bytes;
    return std::min<int64_t>(system_params.MaxUPathCache, shared) - cache.bytes;
  };
  if (left() < vm->user.MaxUPathItem) upath_cache_purge();
  return left();
}

CachedPath* add_entry(const path_record& path, uint32_t hash, int64_t bytes) {
  auto entry = pool_new<CachedPath>(mm_pool_temp);
  // The cache needs its own copy, as the caller's path doesn't live as long.
  if (!entry || !path_copy(entry->path, path)) return nullptr;
  entry->hash = hash;
  entry->bytes = bytes;
  entry->next = cache.all;
  cache.table.add(*entry);
  cache.bytes += bytes;
  return cache.all = entry.release();
}

// Takes the form over, or frees it.
bool upath_cache_insert(const path_record& path, const PaintingKey& key, placed_form& stencil) {
  int64_t path_bytes;
  const uint32_t hash = userpath_hash(path, path_bytes);
  // `room` may purge, so it has to come before the entry is looked up.
  const int64_t form_bytes = kFormBytes + int64_t(stencil.form->size), free_bytes = room();
  const int64_t bytes = kMatrixBytes + form_bytes +
                        (key.rule ? kFillBytes : kStrokeBytes + kDashBytes * key.dash_count);
  CachedPath* entry = upath_cache_find_entry(path, hash);
  const bool wanted =
      form_bytes <= vm->user.MaxUPathItem && bytes + (entry ? 0 : path_bytes) <= free_bytes;
  // The shape comes first: if there is no memory for it, no path is added that would have no
  // shapes.
  auto shape = wanted ? pool_new<CachedShape>(mm_pool_temp) : nullptr;
  if (shape && !entry) entry = add_entry(path, hash, path_bytes);
  if (!shape || !entry) {
    form_free(mm_pool_temp, std::exchange(stencil.form, nullptr));
    // A form that is over the limits is no error, just not kept; false means that memory ran out.
    return !wanted;
  }
  *shape = {key, stencil, bytes, dl_page.generation, entry->shapes};
  entry->shapes = shape.release();
  cache.bytes += bytes;
  ++cache.forms;
  return true;
}

// Keeps the shapes that the current page has used and takes the rest out. `place` points at the
// link to the shape, so the first one needs no special case.
void free_old_shapes(CachedPath& entry) {
  for (CachedShape** place = &entry.shapes; *place;) {
    CachedShape* shape = *place;
    if (shape->last_use == dl_page.generation) {
      place = &shape->next;
      continue;
    }
    *place = shape->next;
    cache.bytes -= shape->bytes;
    --cache.forms;
    form_free(mm_pool_temp, shape->stencil.form);
    PoolDelete<CachedShape>{mm_pool_temp}(shape);
  }
}

}  // namespace

void upath_cache_init() {
  cache = {};
  // Lets the handling of low memory empty this cache too.
  set_purge_action(PurgeAction::user_paths, [](int) { return upath_cache_purge(); });
}

// False is an error. True with no form in `stencil` means that there is none for this painting.
bool upath_cache_form(const path_record& path, const path_painting& how, placed_form& stencil) {
  // Trapping goes by a stroke's width and pieces, which a stencil doesn't tell.
  if (how.stroke && trapping_is_active()) return true;
  const PaintingKey key = key_of(path, how);
  int64_t path_bytes;
  const CachedPath* entry = upath_cache_find_entry(path, userpath_hash(path, path_bytes));
  for (CachedShape* shape = entry ? entry->shapes : nullptr; shape; shape = shape->next) {
    if (shape->key != key) continue;
    // Keeps the shape from being purged while this page lasts.
    shape->last_use = dl_page.generation;
    stencil = shape->stencil;
    return true;
  }
  const int64_t needed = kFormBytes + (entry ? 0 : path_bytes);
  // For a new path of 188 bytes, 112 + 188 = 300 come off the room. `entry` may not be used after
  // this, since `room` can free it. The charges for matrix and painting are not included, so
  // `upath_cache_insert` may still turn the form down.
  const int64_t limit = std::min(vm->user.MaxUPathItem - kFormBytes, room() - needed);
  return upath_cache_make_form(path, how, limit, stencil) &&
         (!stencil.form || upath_cache_insert(path, key, stencil));
}

bool upath_cache_purge() {
  // After one purge all that is left was used on this page, and so is whatever is added later; a
  // second purge would find nothing.
  if (std::exchange(cache.purged, dl_page.generation) == dl_page.generation) return false;
  const int64_t before = cache.bytes;
  for (CachedPath** place = &cache.all; *place;) {
    CachedPath* entry = *place;
    free_old_shapes(*entry);
    // A path stays as long as one of its shapes does.
    if (entry->shapes) {
      place = &entry->next;
      continue;
    }
    *place = entry->next;
    // The table finds the entry by its hash and chain, so this must happen before it is deleted.
    cache.table.remove(*entry);
    cache.bytes -= entry->bytes;
    path_free(entry->path.first_subpath);
    PoolDelete<CachedPath>{mm_pool_temp}(entry);
  }
  // Tells the caller whether any memory was gained.
  return cache.bytes < before;
}

upath_cache_status upath_cache_usage() {
  return {static_cast<int32_t>(cache.bytes), cache.forms};
}

}  // namespace rip
