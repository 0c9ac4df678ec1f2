// What an imposed page adds to every graphics state. The page device writes it while its own
// `imposition` is on.
#pragma once

#include "core/geometry/matrix.h"

namespace rip {

struct clip_record;

struct imposition_state {
  uint32_t page_stamp = 0;  // of the page in progress; clips made for another one are recomputed
  ps_matrix page_base;      // what BeginPage did to the device matrix
  clip_record* clip_chain = nullptr;  // made by BeginPage; lies under every state's own chain
};
extern imposition_state imposition;

void drop_page_clip();

}  // namespace rip
