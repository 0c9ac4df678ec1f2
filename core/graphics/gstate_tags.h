// Bit fields that a job attaches to the graphics state, and with it to every object that it paints.
#pragma once

#include "core/interp/object.h"

namespace rip {

struct dl_tags;

// A declaration and the values of its fields. Graphics states share the record, which is copied
// before a change. All of these take null.
struct gstate_tags;
void gstate_tags_addref(gstate_tags* tags);
void gstate_tags_release(gstate_tags* tags);
ps_object gstate_tags_declaration(const gstate_tags* tags);

// As the objects of the present page keep them. Null after VMerror.
[[nodiscard]] const dl_tags* gstate_tags_on_page(gstate_tags& tags);

}  // namespace rip
