// Four inks print most colours in many ways. This chooses the amount of black, between the least
// and the most with which a colour can be had.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "plugins/crdmaker/ink_search.h"

namespace rip::plugin::crdmaker {

struct crd_black_generation {
  struct Try {
    size_t level;
    int64_t successes;
  };

  std::vector<double> levels;  // the amounts that are tried, dense near none
  std::vector<Try> order;      // those that have often succeeded come first
  double share;                // of the way from the least black to the most
  // Between these lightnesses the share falls to nothing: black dots show in light colours.
  double fade_start, fade_end;
};

// Refuses a name that is not one of the five from "Minimum" to "Maximum".
crd_black_generation crd_black_generation_new(std::string_view name, size_t level_count,
                                              double threshold, double paper_lightness);

// A colour that no black prints gets the nearest that was found.
SearchResult crd_black_convert(crd_black_generation& black, crd_device_model& model,
                               const Lab& wanted);

}  // namespace rip::plugin::crdmaker
