// What the core reads from and stores into statusdict.
#pragma once

#include "core/interp/object.h"

namespace rip {

// Null, with `unregistered` pending, when there is no statusdict or it lacks the key.
ps_object* statusdict_value(int system_name);
[[nodiscard]] bool statusdict_store(int system_name, const ps_object& value);

}  // namespace rip
