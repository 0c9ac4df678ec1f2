// Graphics states that a job keeps in PostScript VM.
#pragma once

#include "core/graphics/gstate.h"

namespace rip {

// The newest first.
extern gstate_record* gstate_objects_local;
extern gstate_record* gstate_objects_global;

void gstate_objects_init();

// An object that holds a copy of the current state. invalidaccess when it would let global VM refer
// to local VM.
[[nodiscard]] bool gstate_object_make(ps_object& object);
// Replaces the state in an object, which a restore brings back. Access has been checked.
[[nodiscard]] bool gstate_object_store(const ps_object& object, const gstate_record& state);

}  // namespace rip
