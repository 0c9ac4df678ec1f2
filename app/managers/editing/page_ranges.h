// The pages of a PDF file that are to be printed, from what the operator types.
#pragma once

#include <string>
#include <string_view>

namespace rip {

struct PageRanges {
  std::string array = {};  // "2, 7-11" gives "[ 2 [ 7 11 ] ]"
  std::string fault = {};  // a message; empty when all is well
};
PageRanges TranslatePageRanges(std::string_view typed);

}  // namespace rip
