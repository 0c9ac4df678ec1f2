// The page with its traps, for as long as it is being output.
//
// The display list's objects are numbered (trap_objects.h), and each zone has the plug-in look at
// those near it (zone_run.h), as outlines (object_outlines.h). What comes back waits with the
// object that it lies on (trap_painter.h). Then objects and traps are hung into new bands, which
// stand in for the page's own. So these never change, and a page that is output again is trapped
// afresh.
#pragma once

#include "core/dl/display_list.h"
#include "core/separation/trapping/trap_store.h"

namespace rip {

class TrappedPage {
 public:
  TrappedPage() = default;
  ~TrappedPage();

  // Does nothing unless trapping is active and there is a zone. After an error the page is as it
  // was, and must not go out.
  [[nodiscard]] bool make();

 private:
  TrapStore store_;
  dl_band* own_bands_ = nullptr;
};

}  // namespace rip
