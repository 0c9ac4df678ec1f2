// The colour part of a graphics state, copied as one unit.
#pragma once

namespace rip {

struct gstate_record;

struct gstate_colour {};

// Adds references to what the part shares.
inline void gstate_colour_copy(gstate_colour& to, const gstate_colour& from) {
  to = from;
}
// Lets go of it. With `keep`, chains that `keep` has no counterpart of are handed over to it.
inline void gstate_colour_release(gstate_colour& /*part*/, gstate_colour* /*keep*/) {}
// True when no composite object of the part lies in local VM.
inline bool gstate_colour_refs_global(const gstate_colour& /*part*/) {
  return true;
}

// True when the colour type paints with a pattern.
inline bool gstate_colour_is_pattern(const gstate_colour& /*part*/, int /*color_type*/) {
  return false;
}

// Fill and stroke colours become the initial gray.
[[nodiscard]] inline bool gstate_colour_init_devicegray(gstate_record& /*gstate*/) {
  return true;
}

}  // namespace rip
