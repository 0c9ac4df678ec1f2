// Painting straight into a character's bitmap.
#include "core/fonts/character_device.h"

#include <algorithm>

#include "core/dl/clip_states.h"
#include "core/dl/device_operations.h"
#include "core/dl/display_list.h"
#include "core/dl/edge_scan.h"
#include "core/interp/errors.h"
#include "core/render/paint_one_bit.h"
#include "core/render/run_form.h"

namespace rip {

namespace {

CharacterDevice* current;

// What a character procedure does outside of setcachedevice has no bitmap to go to.
template <typename Paint>
bool on_current(Paint&& paint) {
  return current ? paint(*current) : raise_error(PsError::undefined);
}

}  // namespace

CharacterDevice::CharacterDevice(bitmap_form& bitmap) : bitmap_(bitmap), outer_(current) {
  context_.target = &bitmap_;
  context_.mask = &mask_;
  current = this;
}

CharacterDevice::~CharacterDevice() {
  current = outer_;
}

bool CharacterDevice::prepare_paint() {
  dl_nothing_to_paint = false;
  if (!clip_state_prepare()) return false;
  pixel_box whole = {0, 0, bitmap_.width - 1, bitmap_.height - 1};
  const pixel_box& clip = dl_clip_box;
  context_.clip = {std::max(clip.x1, 0), std::max(clip.y1, 0), std::min(clip.x2, whole.x2),
                   std::min(clip.y2, whole.y2)};
  if (context_.clip.x1 > context_.clip.x2 || context_.clip.y1 > context_.clip.y2) {
    dl_nothing_to_paint = true;
  }
  if (dl_nothing_to_paint) return true;
  const dl_clip_element* shapes = current_dl_state->clip->shapes();
  if (shapes) {
    if (!has_mask_ && !mask_.allocate(bitmap_.width, bitmap_.height)) return false;
    has_mask_ = true;
    if (!mask_.prepare(shapes, whole)) return false;
  }
  constexpr bool kInk = true;
  context_.active = 0;
  layer_install(context_, kPaintLayer, one_bit_paint(kInk, shapes));
  return true;
}

bool CharacterDevice::fill_edges(FillFlags rule, edge_list* edges) {
  if (!edges) return true;
  EdgeScan scan(*edges, rule, context_.clip);
  bool done = dl_nothing_to_paint || scan.run([this](int32_t y, int32_t x1, int32_t x2) {
    context_.place(y);
    span_dispatch(context_, y, x1, x2);
    return true;
  });
  dl_fill_shape_free(edges);
  return done;
}

bool CharacterDevice::fill_rectangle(const pixel_box& box) {
  const pixel_box& clip = context_.clip;
  pixel_box part = {std::max(box.x1, clip.x1), std::max(box.y1, clip.y1), std::min(box.x2, clip.x2),
                    std::min(box.y2, clip.y2)};
  if (dl_nothing_to_paint || part.x1 > part.x2 || part.y1 > part.y2) return true;
  context_.place(part.y1);
  block_dispatch(context_, part.y1, part.y2, part.x1, part.x2);
  return true;
}

bool CharacterDevice::add_form(const bitmap_form& form, int32_t x, int32_t y) {
  if (!dl_nothing_to_paint) draw_form(context_, form, x, y);
  return true;
}

const device_operations kCharacterOperations = {
    [](int) { return on_current([](CharacterDevice& device) { return device.prepare_paint(); }); },
    // Nothing can be put off until the page is rendered.
    [](dl_object*, const pixel_box&) { return AddResult::no_memory; },
    [](FillFlags rule, edge_list* edges) {
      return on_current([&](CharacterDevice& device) { return device.fill_edges(rule, edges); });
    },
    dl_fill_polygon,
    [](const pixel_box& box) {
      return on_current([&](CharacterDevice& device) { return device.fill_rectangle(box); });
    },
    [](const bitmap_form* form, int32_t x, int32_t y) {
      return on_current([&](CharacterDevice& device) { return device.add_form(*form, x, y); });
    },
};

}  // namespace rip
