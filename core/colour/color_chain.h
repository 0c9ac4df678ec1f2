// Colour chains: what takes the current colour of a graphics state to the colorants of its page.
//
// A head holds a colour space and the current colour in it. Graphics states share heads and copy
// one before they change it. The chain behind a head is built when it is first needed.
#pragma once

#include "core/colour/color_link.h"

namespace rip {

struct gstate_record;

enum ColorType : int {
  kFillColor = 0,
  kStrokeColor = 1,  // of PDF; PostScript sets both together
  kImageColor = 2,
  kShadingColor = 3,  // and vignettes
  kBaseColor = 4,     // the base space of an indexed one of the former
  kColorTypes = 5,
};

struct color_chain_head {
  uint32_t references = 1;
  SpaceKind kind = SpaceKind::none;
  color_link* chain = nullptr;  // null: stale
  bool is_device_black = false;
  uint8_t unpainted_mask = 0;
  ps_object space = ps_null();    // null for device spaces that were set by name
  ps_object pattern = ps_null();  // the dictionary of the current pattern
  int ncomps = 0;
  PoolArray<float> values;   // the current colour
  PoolArray<float> staging;  // where a new one is put together
};

// Converts the current colour of the colour type and leaves it in current_dl_color.
[[nodiscard]] bool color_chain_invoke_single(gstate_record& gstate, int color_type);
// Up to 256 colours; `outputs` takes a level for each output colorant of each colour.
[[nodiscard]] bool color_chain_invoke_block(gstate_record& gstate, int color_type,
                                            const float* inputs, uint32_t* outputs, int count);

[[nodiscard]] bool color_chain_validate(gstate_record& gstate, int color_type);
[[nodiscard]] bool color_chain_invalidate(gstate_record& gstate, int color_type);

// Sets a device space with its initial colour.
[[nodiscard]] bool set_device_color_space(gstate_record& gstate, int color_type, SpaceKind kind);
// The head becomes this graphics state's own.
[[nodiscard]] bool color_chain_head_make_unique(color_chain_head*& slot);
void color_chain_head_release(color_chain_head*& slot);

}  // namespace rip
