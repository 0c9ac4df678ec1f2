// Some programs cut a round shape into thousands of slices with gaps of a hundredth of a
// millimetre. Where pixels are smaller than that, or once the slices are turned, the gaps would let
// the ground through, and each row would meet hundreds of slices each time that the clip is drawn.
#pragma once

#include "core/dl/dl_object.h"

namespace rip {

struct path_record;

// Gives such a clip its pixels without the gaps, and leaves any other as it is. False after
// VMerror.
[[nodiscard]] bool close_slices(dl_clip_element& element, const path_record& path);

}  // namespace rip
