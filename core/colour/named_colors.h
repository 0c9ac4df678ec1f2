// Spot colours by their names: what they look like, and what they are in process inks.
#pragma once

#include <array>
#include <string_view>

#include "core/interp/object.h"

namespace rip {

// Every element is a name or a string.
bool is_array_of_names(const ps_object& object);

// Asks the procset TsnNamedColor for the colorants of a Separation or DeviceN space in the
// resources that `order` names. The last two are set when it has found them.
[[nodiscard]] bool named_color_lookup(const ps_object& space, const ps_object& order, bool& found,
                                      ps_object& alternative, ps_object& tint_transform);

// What a plate's ink is in process inks, and who says so.
struct process_color {
  enum Priority { none, named_colors, job_array, custom_colors, process_name };

  std::array<float, 4> cmyk = {};
  Priority priority = none;
};

// Asks those who count at least as much as the one who has answered so far, and leaves the colour
// as it is when none of them knows. False after an error.
[[nodiscard]] bool process_equivalent(std::string_view name, process_color& color);
// The same, but asks the job alone. Whether it knows.
bool job_tells_equivalent(std::string_view name, process_color& color);

// For every value that a job stores while the plate `name` is recombined: some list their custom
// colours as [[c m y k (name) any] ...].
void recombine_note_custom_colors(const ps_object& value, std::string_view name,
                                  process_color& color);

// The first four elements, when they are numbers. Raises nothing.
bool cmyk_from_array(const ps_object& array, std::array<float, 4>& cmyk);

}  // namespace rip
