// What objects painted alike have in common, kept once: the clip as a chain of elements, and the
// state record that points to it.
#pragma once

#include "core/dl/dl_object.h"

namespace rip {

struct clip_record;

// Turns the clip of the current graphics state into elements. Sets dl_nothing_to_paint and
// dl_clip_box. False after VMerror.
[[nodiscard]] bool clip_elements_prepare();
// That, and makes its state record the one that new objects get.
[[nodiscard]] bool clip_state_prepare(const dl_pattern* pattern = nullptr);
// The same for a box in place of that clip.
[[nodiscard]] bool clip_state_use_box(const pixel_box& box, int32_t screen);

// For what is painted long after the job has asked for it, in a graphics state without tags.
inline const dl_tags* dl_replayed_tags = nullptr;

// The record for new objects, and the box of what may be painted.
extern const dl_state* current_dl_state;
extern pixel_box dl_clip_box;

// The same without the area of a rectangle or fill, which stays as long as the record is used. Null
// after VMerror.
[[nodiscard]] const dl_state* dl_state_outside(const dl_state& state, const dl_object& shape);

// The same cut to a box that lies within its own.
[[nodiscard]] const dl_state* dl_state_within(const dl_state& state, const pixel_box& box);

// The page's pool is being dropped.
void dl_reset_intern_tables();

// The shared record for a clip and a screen, which stays until the page ends. Null after VMerror.
[[nodiscard]] const dl_state* dl_state_for(const dl_clip_element* clip, int32_t screen,
                                           const dl_pattern* pattern = nullptr,
                                           const dl_tags* tags = nullptr);
[[nodiscard]] const dl_tags* dl_tags_for(const dl_tags::TypedSets& typed,
                                         std::span<const uint32_t> words);

}  // namespace rip
