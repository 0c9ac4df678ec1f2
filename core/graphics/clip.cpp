// Clip records and their boxes.
#include "core/graphics/clip.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "core/dl/display_list.h"
#include "core/dl/hooks/dl_hooks.h"
#include "core/graphics/gstate.h"
#include "core/graphics/imposition.h"
#include "core/graphics/page_frame.h"
#include "core/graphics/paths/path_shape.h"
#include "core/interp/errors.h"
#include "memory/mm.h"

namespace rip {

// Keeps the clip of a graphics state as a shared, reference-counted chain of records and works out
// the box that each of them leaves. clip_core() makes a record, apply_record() measures it against
// the clip in force, and the record then becomes the head of the chain. clip_reevaluate() repeats
// that calculation from the oldest record on, against the device as it is now. An imposed page has
// a chain of its own in `imposition`, which lies beneath the state's. Save and restore pass
// references to chains around and copy no records.
imposition_state imposition;

namespace {

// Each application of a record takes a fresh number, so a recalculated record no longer counts as
// the same clip.
uint32_t next_serial = 1;

clip_record* clip_record_alloc() {
  return static_cast<clip_record*>(mm_sac_alloc(mm_pool_temp, sizeof(clip_record)));
}

bool has_page_clip(const gstate_record& gstate) {
  return imposition.clip_chain && !paints_into_cell(gstate);
}

// Works out what the record leaves of the clip in force, and makes it the state's.
void apply_record(clip_record& record, clip_state& clip, const gstate_record& gstate) {
  if (!(record.flags & kClipKeepsBox) && path_device_rectangle(record.path)) {
    record.flags |= kClipRectangle;
  }
  record.serial = next_serial++;
  // The record is not linked yet, so this asks about the older ones. Emptiness is thus passed on,
  // and the newest record's flag answers for its whole chain.
  if (clip_is_empty(gstate, true)) record.flags |= kClipEmpty;
  if (!(record.flags & kClipKeepsBox)) {
    pixel_box& box = clip.box;
    if (record.path.first_subpath) {
      ps_box exact = path_extent(record.path, kBboxDrawn);
      // With nothing older, the path's extent replaces the device's box and may reach beyond it;
      // the pixel box below is still cut to the device.
      if (clip.chain || has_page_clip(gstate)) {
        exact = {std::max(exact.x1, clip.exact.x1), std::max(exact.y1, clip.exact.y1),
                 std::min(exact.x2, clip.exact.x2), std::min(exact.y2, clip.exact.y2)};
      }
      clip.exact = exact;
      pixel_box device = device_box(gstate);
      box = {
          std::max(device.x1, device_pixel(exact.x1)), std::max(device.y1, device_pixel(exact.y1)),
          std::min(device.x2, device_pixel(exact.x2)), std::min(device.y2, device_pixel(exact.y2))};
    }
    if (!record.path.first_subpath || box.x1 > box.x2 || box.y1 > box.y2) {
      record.flags |= kClipEmpty;
      // Both ends of a pixel box count, so {0, 0, 0, 0} would still let one pixel through.
      box = {0, 0, -1, -1};
    }
  }
  record.box = clip.box;
}

// The records of a chain, oldest first. Other states share them, so their links stay as they are.
std::vector<clip_record*> oldest_first(clip_record* chain) {
  std::vector<clip_record*> records;
  for (; chain; chain = chain->next) records.push_back(chain);
  std::reverse(records.begin(), records.end());
  return records;
}

}  // namespace

pixel_box device_box(const gstate_record& gstate) {
  if (gstate.device_kind == DeviceKind::null_device) return {0, 0, 0, 0};
  const pixel_box raster = {0, 0, gstate.device.width - 1, gstate.device.height - 1};
  if (paints_into_cell(gstate)) return raster;
  pixel_box page;
  return intersect(raster, page_frame.page, page) ? page : pixel_box{0, 0, -1, -1};
}

// ---------------------------------------------------------------- references

void clip_chain_addref(clip_record* chain) {
  if (chain) ++chain->references;
}

// A record holds one reference to the next older one and gives it up when it is freed. The loop
// ends at the first record that something else still points to, which leaves a shared tail alone.
void clip_chain_release(clip_record* chain) {
  while (chain && --chain->references == 0) {
    clip_record* next = chain->next;
    path_free(chain->path.first_subpath);
    mm_sac_free(mm_pool_temp, chain, sizeof(clip_record));
    chain = next;
  }
}

void clipsave_chain_addref(clipsave_record* chain) {
  if (chain) ++chain->references;
}

void clipsave_chain_release(clipsave_record* chain) {
  while (chain && --chain->references == 0) {
    clipsave_record* next = chain->clip.clipsaves;
    clip_chain_release(chain->clip.chain);
    mm_free(mm_pool_temp, chain, sizeof(clipsave_record));
    chain = next;
  }
}

// ---------------------------------------------------------------- changing the clip

bool clip_core(uint8_t flags, path_record& path, bool copy) {
  TemporaryClose close(path);
  if (!close.ok()) return false;
  std::optional<int32_t> tag;
  if (dl_hooks_active()) {
    const HookAnswer answer = run_dl_hooks_for_clip(path, flags, tag);
    // Any answer but `add` ends here with no record made; it is a failure just for `error`.
    if (answer != HookAnswer::add) return answer != HookAnswer::error;
  }
  clip_record* record = clip_record_alloc();
  if (!record) return raise_error(PsError::VMerror);
  *record = {};
  record->flags = flags;
  record->references = 1;
  if (tag) dl_hook_clip_id_add(*record, *tag);
  record->page_stamp = imposition.page_stamp;
  // A path without segments lets nothing through. The record is made all the same, with no path,
  // and the flag speaks for it.
  if (!path.last_segment) {
    record->flags |= kClipEmpty;
  } else if (copy) {
    if (!path_copy(record->path, path)) {
      mm_sac_free(mm_pool_temp, record, sizeof(clip_record));
      return false;
    }
  } else {
    record->path = path;
    // The segments now belong to the record, so the caller's path has to let go of them.
    path_init(path);
    close.keep();
  }
  clip_state& clip = current_gstate->clip;
  // This comes before linking, because apply_record() takes clip.chain for the clip that was there
  // already.
  apply_record(*record, clip, *current_gstate);
  // The state's reference to the old chain passes to the new record, so no count changes.
  record->next = clip.chain;
  clip.chain = record;
  clip.element = nullptr;
  return true;
}

void init_clip_state(gstate_record& gstate, bool release) {
  clip_state& clip = gstate.clip;
  clip.box = device_box(gstate);
  clip.exact = {static_cast<double>(clip.box.x1), static_cast<double>(clip.box.y1),
                static_cast<double>(clip.box.x2), static_cast<double>(clip.box.y2)};
  // Without `release` the caller still holds the old chain and its reference, as clip_reevaluate()
  // does.
  if (release) clip_chain_release(clip.chain);
  clip.chain = nullptr;
  clip.element = nullptr;
}

void drop_page_clip() {
  clip_chain_release(imposition.clip_chain);
  imposition.clip_chain = nullptr;
}

bool init_clip() {
  gstate_record& gstate = *current_gstate;
  init_clip_state(gstate, true);
  ++next_serial;
  if (paints_into_cell(gstate)) return true;
  if (!page_frame.imposition) {
    drop_page_clip();
  } else if (gstate.device_kind != DeviceKind::null_device) {
    // The box has just been opened to the whole device, so the page's clip has to be applied to it
    // again.
    clip_reevaluate();
  }
  return true;
}

void clip_reevaluate() {
  gstate_record& gstate = *current_gstate;
  clip_state& clip = gstate.clip;
  clip_record* chain = clip.chain;
  init_clip_state(gstate, false);
  clip.page_stamp = imposition.page_stamp;
  if (gstate.device_kind != DeviceKind::null_device && !paints_into_cell(gstate)) {
    std::vector<clip_record*> records = oldest_first(imposition.clip_chain);
    // The chain grows back record by record, so that each is measured against the older ones
    // alone.
    imposition.clip_chain = nullptr;
    for (clip_record* record : records) {
      record->flags &= ~kClipRectangle;
      apply_record(*record, clip, gstate);
      imposition.clip_chain = record;
    }
  }
  for (clip_record* record : oldest_first(chain)) {
    // A record without a path stays empty on any device; the others may have been empty merely
    // because of the old boxes.
    record->flags &= ~(kClipRectangle | (record->path.first_subpath ? kClipEmpty : 0));
    apply_record(*record, clip, gstate);
    clip.chain = record;
  }
  clip.element = nullptr;
}

bool clipsave_core() {
  void* block = mm_alloc(mm_pool_temp, sizeof(clipsave_record));
  if (!block) return raise_error(PsError::VMerror);
  clip_state& clip = current_gstate->clip;
  clip_chain_addref(clip.chain);
  // The copy still names the older clipsave record, so the state's reference to that one passes to
  // the new record.
  clip.clipsaves = new (block) clipsave_record{clip, 1};
  return true;
}

bool cliprestore_core() {
  clip_state& clip = current_gstate->clip;
  clipsave_record* save = clip.clipsaves;
  clip_state restored = save ? save->clip : saved_gstate->clip;
  if (!save) restored.clipsaves = nullptr;
  // Counted up before anything is released: the state may hold the same chain, and the older
  // clipsave record may be kept alive by `save` alone.
  clip_chain_addref(restored.chain);
  clipsave_chain_addref(restored.clipsaves);
  clip_chain_release(clip.chain);
  clipsave_chain_release(save);
  clip = restored;
  if (page_frame.imposition && clip.page_stamp != imposition.page_stamp) clip_reevaluate();
  return true;
}

// ---------------------------------------------------------------- questions

bool clip_has_records(const gstate_record& gstate, bool page_too) {
  if (gstate.device_kind == DeviceKind::null_device) return false;
  return gstate.clip.chain || (page_too && has_page_clip(gstate));
}

bool clip_is_empty(const gstate_record& gstate, bool page_too) {
  if (gstate.device_kind == DeviceKind::null_device) return true;
  if (gstate.clip.chain && (gstate.clip.chain->flags & kClipEmpty)) return true;
  return page_too && has_page_clip(gstate) && (imposition.clip_chain->flags & kClipEmpty);
}

clip_record* current_clip_record(const gstate_record& gstate, bool page_too) {
  if (gstate.device_kind == DeviceKind::null_device) return nullptr;
  // The state's records are newer than the page's and are searched first. Rectangles are passed
  // over, since the clip box already holds their effect.
  for (clip_record* chain :
       {gstate.clip.chain, page_too && has_page_clip(gstate) ? imposition.clip_chain : nullptr}) {
    for (; chain; chain = chain->next) {
      if (!(chain->flags & kClipRectangle)) return chain;
    }
  }
  return nullptr;
}

bool rect_covers_page(const pixel_box& box, int color_type) {
  const gstate_record& gstate = *current_gstate;
  const pixel_box page = imposition.clip_chain ? imposition.clip_chain->box : device_box(gstate);
  pixel_box painted;
  // intersect() fills `painted` before it is read. Uniting it with the page leaves it unchanged
  // just when it covers the page.
  return intersect(box, gstate.clip.box, painted) && unite(painted, page) == painted &&
         gstate.device_kind != DeviceKind::null_device && !paints_into_cell(gstate) &&
         (page_frame.imposition ? dl_bands_unchanged()
                                : !dl_page.has_contents && !dl_page_is_marked(kDlBegun)) &&
         !current_clip_record(gstate, false) &&
         !gstate_colour_is_pattern(gstate.colour, color_type);
}

}  // namespace rip
