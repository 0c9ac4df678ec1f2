// Which colour rendering holds for which kind of object.
//
// Whoever paints an image or a blend says what it is, once, before its colours are converted. With
// the intent /Detect every conversion then sees to it that the rendering for its object is in
// force.
#pragma once

#include "core/colour/gstate_color.h"

namespace rip {

// It holds until it is set again. Shadings and their base space begin as `vignette`, all else as
// `other`.
void set_object_kind_intent(gstate_record& gstate, int color_type, ObjectKind kind);
// `named_color` where the colour space has been looked up by name, whatever was set.
ObjectKind intent_of_object_kind(const gstate_record& gstate, int color_type);
// May run PostScript. color_chain_prepare calls it, and so every conversion does.
[[nodiscard]] bool set_intent_for_object_kind(gstate_record& gstate, int color_type);

int intent_kind_name(ObjectKind kind);  // a system name

}  // namespace rip
