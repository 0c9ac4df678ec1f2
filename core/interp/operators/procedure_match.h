// Recognising a procedure by its structure: whether a job's is the same as a known one, whatever
// names and numbers it has put in the places that are free.
#pragma once

#include "core/interp/object.h"

namespace rip {

// `known` may use names that `definitions` defines, which stand for their values, and others, each
// of which stands for one and the same value throughout, up to three of them. Its empty strings
// stand for any string of one length; the first is given back in `captured`, which is null without
// one.
bool procedure_match(const ps_object& procedure, const ps_object& known,
                     const ps_object& definitions, ps_object& captured);

}  // namespace rip
