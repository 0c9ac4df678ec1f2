// Whether two objects have the same contents, however deep and even where they contain themselves.
// Who writes objects into a file asks this, so as to write each only once.
#pragma once

#include "core/interp/object.h"

namespace rip {

// False with limitcheck pending for objects nested 32 deep. Streams are compared by their
// dictionaries; one that is still being written is completed for that.
bool ps_object_equal(const ps_object& a, const ps_object& b);

// The entries of a dictionary and of its extensions.
uint32_t dict_entry_total(const ps_object& dict);

}  // namespace rip
