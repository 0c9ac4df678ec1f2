// The clip of a graphics state: a chain of clip records, newest first, and the box they leave.
#pragma once

#include "core/geometry/pixel_box.h"
#include "core/graphics/paths/path.h"

namespace rip {

struct dl_clip_element;
struct gstate_record;

enum ClipFlags : uint8_t {
  kClipKeepsBox = 0x02,   // iclip removes the path's area, which leaves the box as it was
  kClipRectangle = 0x04,  // the box says it all
  kClipEmpty = 0x08,
  kClipNonzero = 0x10,
  kClipEvenOdd = 0x20,
};

struct clip_record {
  uint8_t flags;
  uint32_t references;  // graphics states, clipsave records and newer clip records that point here
  uint32_t serial;      // two chains with the same first serial are the same clip
  uint32_t page_stamp;  // of the imposed page for which it was made or last transformed
  // The display list's record of it: null when made and whenever the page's list is dropped.
  const dl_clip_element* element;
  path_record path;          // closed
  pixel_box box;             // the graphics state's clip box after this record was added
  uint32_t sweep;            // the last that has cleared `element`, here and in all older records
  int32_t hook_tag;          // what a job's hooks call it, ...
  uint32_t hook_generation;  // ... until their caches are cleared
  clip_record* next;         // older
};

struct clipsave_record;

// The clip block of a graphics state.
struct clip_state {
  ps_box exact = {};                         // the clip's box in device space
  pixel_box box = {};                        // the same in pixels, within the device
  const dl_clip_element* element = nullptr;  // the display list's; null after every change
  uint32_t page_stamp = 0;
  clip_record* chain = nullptr;          // null: nothing but the device clips
  clipsave_record* clipsaves = nullptr;  // newest first
};

struct clipsave_record {
  clip_state clip;  // its `clipsaves` is the next older record
  uint32_t references;
  uint32_t sweep = 0;
};

// What the device of a graphics state lets through: the page, or the whole of a cell.
pixel_box device_box(const gstate_record& gstate);

// Adds a clip of the path to the current state. The path stays the caller's with `copy`; without it
// the record takes the segments over.
[[nodiscard]] bool clip_core(uint8_t flags, path_record& path, bool copy);
[[nodiscard]] bool init_clip();
// Boxes of the device and no chain; `release` drops the old one.
void init_clip_state(gstate_record& gstate, bool release);
// Recomputes the page's clip and the current state's against the device.
void clip_reevaluate();
[[nodiscard]] bool clipsave_core();
[[nodiscard]] bool cliprestore_core();

void clip_chain_addref(clip_record* chain);
void clip_chain_release(clip_record* chain);
void clipsave_chain_addref(clipsave_record* chain);
void clipsave_chain_release(clipsave_record* chain);

// `page_too` asks for the clip of an imposed page as well.
bool clip_has_records(const gstate_record& gstate, bool page_too);
bool clip_is_empty(const gstate_record& gstate, bool page_too);
// The newest record that a box can't stand for; null when the clip is a rectangle.
clip_record* current_clip_record(const gstate_record& gstate, bool page_too);

// True when the path is one rectangle once its corners are pixels. `small` says that no side
// exceeds 65535.
bool path_device_rectangle(const path_record& path, pixel_box* box = nullptr,
                           bool* small = nullptr);
// True when a rectangle in this colour type would hide the whole page and nothing lies on it yet.
bool rect_covers_page(const pixel_box& box, int color_type);

}  // namespace rip
