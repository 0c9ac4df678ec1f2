// The colour part of a graphics state, copied as one unit.
#pragma once

#include <cstdint>
#include <optional>

#include "core/interp/object_visitor.h"

namespace rip {

struct color_chain_head;
struct color_settings;
struct gstate_record;

// What can have a colour rendering of its own.
enum class ObjectKind : uint8_t { picture, logo, vignette, named_color, other };

// What setcolorrenderingintent was given: a kind of object for everything, or one of the last two.
enum class RenderingIntent : uint8_t { picture, logo, vignette, named_color, other, none, detect };

inline bool intent_is_explicit(RenderingIntent intent) {
  return intent < RenderingIntent::none;
}

struct gstate_colour {
  color_chain_head* heads[5] = {};     // by ColorType; null without a colour
  color_settings* settings = nullptr;  // null only before start-up has come to it
  bool overprint[2] = {};              // fill and all others, stroke
  // Process inks that a colour lacks overprint too. What setoverprintmode was given is kept beside
  // what is in force.
  bool overprint_mode = true;
  bool requested_overprint_mode = true;

  RenderingIntent intent = RenderingIntent::none;
  // Whose rendering is in force. Without one the next colour looks for that of its object.
  std::optional<ObjectKind> rendered_kind = ObjectKind::other;
  ObjectKind object_kind[5] = {ObjectKind::other, ObjectKind::other, ObjectKind::other,
                               ObjectKind::vignette, ObjectKind::vignette};  // by ColorType
};

// At start-up: gray colours and the default settings. False when there is no memory.
[[nodiscard]] bool gstate_colour_init(gstate_record& gstate);

// Adds references to what the part shares.
void gstate_colour_copy(gstate_colour& to, const gstate_colour& from);
void gstate_colour_release(gstate_colour& part);
void gstate_colour_each_object(const gstate_colour& part, const ObjectVisitor& each);

// True when the colour type paints with a pattern.
bool gstate_colour_is_pattern(const gstate_colour& part, int color_type);

// The job's parameters have another overprint mode: it holds for all graphics states since the last
// save.
void overprint_mode_changed(bool mode);

// Fill and stroke colours become the initial gray.
[[nodiscard]] bool gstate_colour_init_devicegray(gstate_record& gstate);

}  // namespace rip
