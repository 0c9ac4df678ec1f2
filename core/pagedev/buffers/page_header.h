// The header of a page-buffer file: the page's description as a configuration record, spaces for
// it to grow, and a line that marks where the binary part begins.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "core/pagedev/buffers/page_description.h"

namespace rip {

extern const std::string_view kPageHeaderEnd;

// The text, without the space and the marker.
std::string format_page_header(const PageDescription& page);

// The length of the header area that a text gets in a new file, with the marker.
size_t page_header_area(std::string_view text);

// Reads the text in front of the marker.
[[nodiscard]] bool parse_page_header(std::string_view text, PageDescription& page,
                                     int32_t& version);

}  // namespace rip
