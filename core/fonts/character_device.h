// The device that cached characters are built on: whatever is painted sets bits in one bitmap.
#pragma once

#include "core/dl/device_operations.h"
#include "core/render/clip_mask.h"
#include "core/render/render_context.h"

namespace rip {

// While it lives, graphics states of the kind `character_cache` paint into its bitmap, whose top
// left pixel is the device's origin. Devices may nest.
class CharacterDevice {
 public:
  explicit CharacterDevice(bitmap_form& bitmap);
  ~CharacterDevice();
  CharacterDevice(const CharacterDevice&) = delete;
  CharacterDevice& operator=(const CharacterDevice&) = delete;

  // The operations of the device, as device_operations has them.
  bool prepare_paint();
  AddResult add_object(const dl_object& object);
  bool fill_edges(FillFlags rule, edge_list* edges);
  bool fill_rectangle(const pixel_box& box);
  bool add_form(const bitmap_form& form, int32_t x, int32_t y);

 private:
  bool use_clip(const dl_clip_element& clip, bool& empty);

  const bitmap_form& bitmap_;
  RenderContext context_ = {};
  ClipMask mask_;
  bool has_mask_ = false;
  CharacterDevice* outer_;
};

struct device_operations;
extern const device_operations kCharacterOperations;

}  // namespace rip
