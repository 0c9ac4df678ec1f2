// The text of simple objects, as `cvs` and everything that writes objects out gives it.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "core/interp/object.h"

namespace rip {

// Always reads back as a real: "5.0", "0.5", "1e+10".
std::string real_object_text(double value);

// The text of a number, boolean, name, operator, string or PDF object; nothing for other types. It
// lies in `scratch` or in the object.
std::optional<std::string_view> object_to_text(const ps_object& object, std::string& scratch);

}  // namespace rip
