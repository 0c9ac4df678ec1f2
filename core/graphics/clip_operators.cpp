// The operators that change the clip.
#include "core/graphics/gstate.h"
#include "core/interp/operators.h"

namespace rip::op {

// Runs PostScript's clip operators on the current graphics state. clip, eoclip and iclip have the
// path copied, because the current path must outlive them; cliprestore also offers its change to
// the hooks.
bool clip() {
  return clip_core(kClipNonzero, current_gstate->path, true);
}
bool eoclip() {
  return clip_core(kClipEvenOdd, current_gstate->path, true);
}
bool iclip() {
  return clip_core(kClipNonzero | kClipKeepsBox, current_gstate->path, true);
}
bool initclip() {
  return init_clip();
}
bool clipsave() {
  return clipsave_core();
}
bool cliprestore() {
  ClipChange clip(current_gstate->hooks);
  return cliprestore_core() && clip.offer();
}

}  // namespace rip::op
