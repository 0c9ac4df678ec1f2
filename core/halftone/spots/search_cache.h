// The results of the last 64 accurate searches, kept from run to run in Screens/SCREENCACHESTRUCTS.
#pragma once

#include <optional>

#include "core/halftone/spots/accurate_search.h"

namespace rip {

// Results hold for these alone.
struct search_settings {
  double frequency_accuracy = 0, angle_accuracy = 0, deviation = 0;
  int32_t largest_cell = -1;  // pixels
  int32_t angle_set = 0;      // 1: 15, 75, 45; 2: 0, 60, 30; 0: others 30 apart; -1: the rest
  bool within_tolerance = false;

  bool operator==(const search_settings&) const = default;
};

struct search_request {
  device_resolution resolution;
  double frequency;
  double angle;  // from 0 to 45
  ZeroAdjust zero;
  uint32_t set_angles;  // a hash of them, for sets that their class does not tell apart
};

// At start-up: the file is read when it is first needed.
void search_cache_init();

std::optional<found_screen> search_cache_find(const search_settings& settings,
                                              const search_request& request);
// Nothing happens when it is there.
void search_cache_insert(const search_settings& settings, const search_request& request,
                         const found_screen& screen);

}  // namespace rip
