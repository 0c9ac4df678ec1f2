// The names of files on all mounted devices, as PostScript's templates select them.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace rip {

// Adds the names that match in the order in which the devices give them. False with the error
// pending; names found before it stay. A name longer than `longest` is a limitcheck.
[[nodiscard]] bool collect_file_names(std::string_view pattern, size_t longest,
                                      std::vector<std::string>& names);

}  // namespace rip
