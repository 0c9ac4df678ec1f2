// Painting straight into a character's bitmap.
#include "core/fonts/character_device.h"

#include <algorithm>

#include "core/dl/clip_states.h"
#include "core/dl/device_operations.h"
#include "core/dl/display_list.h"
#include "core/geometry/edge_scan.h"
#include "core/images/image_paint.h"
#include "core/interp/errors.h"
#include "core/render/images/image_painter.h"
#include "core/render/paint_one_bit.h"
#include "core/render/run_form.h"

namespace rip {

namespace {

// Lets the page's painting operations set bits in a single character bitmap. The operation table
// at the end forwards most calls to the innermost living device, held in `current`; constructing a
// device makes it current and destroying it brings back the outer one, so devices have to end in
// reverse order. prepare_paint must come before fills, rectangles and forms, because it sets up
// the clip, mask and paint layer in the context that they share.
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

// An empty clip is no failure: the answer is true, dl_nothing_to_paint is set, and the painting
// methods test that flag before they touch the bitmap.
bool CharacterDevice::prepare_paint() {
  dl_nothing_to_paint = false;
  return clip_state_prepare() &&
         (dl_nothing_to_paint || use_clip(*current_dl_state->clip, dl_nothing_to_paint));
}

bool CharacterDevice::use_clip(const dl_clip_element& clip, bool& empty) {
  // Boxes include their last pixel, so a bitmap of 10 by 8 is the box 0, 0, 9, 7.
  pixel_box whole = {0, 0, bitmap_.width - 1, bitmap_.height - 1};
  empty = !intersect(clip.box, whole, context_.clip);
  if (empty) return true;
  const dl_clip_element* shapes = clip.shapes();
  if (shapes) {
    // The mask is allocated once, at the first clip that has shapes, and then filled anew for each
    // such clip.
    if (!has_mask_ && !mask_.allocate(bitmap_.width, bitmap_.height)) return false;
    has_mask_ = true;
    if (!mask_.prepare(shapes, whole)) return false;
  }
  constexpr bool kInk = true;
  context_.active = 0;
  layer_install(context_, kPaintLayer, one_bit_paint(kInk, shapes));
  return true;
}

// Nothing can be put off until the page is rendered. An image mask is painted at once, as the page
// would paint it, under the clip that it began with.
AddResult CharacterDevice::add_object(const dl_object& object) {
  bool empty;
  // The clip comes from the object's own state and replaces the one in the context.
  if (object.kind != DlKind::stencil || !use_clip(*object.state->clip, empty)) {
    return AddResult::no_memory;
  }
  ImagePainter painter;
  if (!empty) painter.paint_stencil(context_, *static_cast<const dl_image&>(object).record);
  if (!painter.failed()) return AddResult::merged;
  raise_error(PsError::ioerror);
  return AddResult::no_memory;
}

bool CharacterDevice::fill_edges(FillFlags rule, edge_list* edges) {
  if (!edges) return true;
  EdgeScan scan(*edges, rule, context_.clip);
  // With nothing to paint the scan is skipped, but the edges are still freed below. They are used
  // up in either case, so the caller must not touch them again.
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
  // Both ends are inclusive, so equal ends are one pixel and not an empty box. A box from x 3 to
  // 12 under a clip from 0 to 9 paints 3 to 9.
  if (dl_nothing_to_paint || part.x1 > part.x2 || part.y1 > part.y2) return true;
  context_.place(part.y1);
  block_dispatch(context_, part.y1, part.y2, part.x1, part.x2);
  return true;
}

bool CharacterDevice::add_form(const bitmap_form& form, int32_t x, int32_t y) {
  if (!dl_nothing_to_paint) draw_form(context_, form, x, y);
  return true;
}

// The entries are matched to the members of device_operations by position. The lambdas can't
// capture anything, which is why they reach the device through `current`.
const device_operations kCharacterOperations = {
    [](int) { return on_current([](CharacterDevice& device) { return device.prepare_paint(); }); },
    image_paint,
    [](dl_object* object, const pixel_box&) {
      if (current) return current->add_object(*object);
      raise_error(PsError::undefined);
      return AddResult::no_memory;
    },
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
    [](const shading_primitive&, shading_params&) { return raise_error(PsError::unregistered); },
};

}  // namespace rip
