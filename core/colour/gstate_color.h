// The colour part of a graphics state, copied as one unit.
#pragma once

namespace rip {

struct color_chain_head;
struct gstate_record;

struct gstate_colour {
  color_chain_head* heads[5] = {};  // by ColorType
};

// Adds references to what the part shares.
void gstate_colour_copy(gstate_colour& to, const gstate_colour& from);
// Lets go of it. With `keep`, chains that `keep` has no counterpart of are handed over to it.
void gstate_colour_release(gstate_colour& part, gstate_colour* keep);
// True when no composite object of the part lies in local VM.
bool gstate_colour_refs_global(const gstate_colour& part);

// True when the colour type paints with a pattern.
bool gstate_colour_is_pattern(const gstate_colour& part, int color_type);

// Fill and stroke colours become the initial gray.
[[nodiscard]] bool gstate_colour_init_devicegray(gstate_record& gstate);

}  // namespace rip
