// Text that comes in pieces, which may end in the middle of a character.
#pragma once

#include <cstddef>
#include <string_view>

namespace rip {

// How many bytes at the end are no character, but may become one with those that follow.
size_t unfinished_bytes(std::string_view text);

}  // namespace rip
