// Finding gradients that a job paints as many thin fills: not built, so no run is ever in progress.
#pragma once

#include <cstdint>

namespace rip {

struct path_record;

[[nodiscard]] inline bool end_vignette_run(int /*kind*/) {
  return true;
}
inline bool vignette_detection_active() {
  return false;
}
inline void vignette_discard_candidates() {}

// True when the path that comes next is to be held back as a candidate: until the end its objects
// go to the detector instead of the page.
inline bool vignette_capture_begin() {
  return false;
}
[[nodiscard]] inline bool vignette_capture_end(const path_record& /*path*/, uint32_t /*fill_rule*/,
                                               int /*color_type*/, bool painted) {
  return painted;
}

}  // namespace rip
