// A character on its way through the hooks.
//
// One that they do not know yet is described: its program runs without painting or caching, between
// the Begin and End of its target, and its objects are offered. It is then offered as a whole, and
// painted as it would be without hooks. So hooks that drop nothing change no pixel, and nothing
// that they have changed gets into the character cache.
#pragma once

#include <functional>

#include "core/dl/hooks/hook_targets.h"

namespace rip {

enum class CharacterRun {
  plain,     // paint it, from the cache or into it
  measure,   // only its advance is wanted
  outline,   // add it to the path that charpath collects
  describe,  // run its program, without the cache
  replay,    // the same, to paint what the hooks have left of it
};

// The current font is set up, and `event` names the character.
[[nodiscard]] bool run_dl_hooks_for_character(character_event event, ps_point position,
                                              const std::function<bool(CharacterRun)>& run);

// For the innermost character that is being described or replayed. Its procedure has given its
// metrics with this operator, in a state that was pushed on `outside`:
[[nodiscard]] bool begin_dl_hook_character(int operator_name, const gstate_record& outside);
// or its outline is ready, in device space; `pen` is null for a filled one.
HookAnswer run_dl_hooks_for_outline(const path_record& outline, const stroke_params* pen,
                                    const ps_matrix& glyph_to_device);

}  // namespace rip
