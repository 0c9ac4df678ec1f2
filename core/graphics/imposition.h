// What an imposed page adds to every graphics state: written by the page device, and at rest for
// every other page.
#pragma once

#include "core/graphics/matrix.h"

namespace rip {

struct clip_record;

struct imposition_state {
  bool on = false;          // cleared while BeginPage and EndPage run
  uint32_t page_stamp = 0;  // of the page in progress; clips made for another one are recomputed
  ps_matrix page_base;      // what BeginPage did to the device matrix
  clip_record* clip_chain = nullptr;  // made by BeginPage; lies under every state's own chain
};
extern imposition_state imposition;

}  // namespace rip
