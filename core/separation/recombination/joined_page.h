// From the inks that objects have on the plates to the display list of their page.
#pragma once

#include <span>
#include <string>

#include "core/separation/recombination/joined_objects.h"

namespace rip {

// `names` are those of the plates. False after an error; the page is incomplete then.
[[nodiscard]] bool recombine_convert_page(JoinedObjects& objects,
                                          std::span<const std::string> names);

}  // namespace rip
