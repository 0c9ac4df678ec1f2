// The screens of a page as its painters see them: constant while a separation is painted.
#pragma once

#include <algorithm>
#include <deque>
#include <string>
#include <utility>

#include "core/halftone/level_cache.h"

namespace rip {

// One colorant under one screen.
struct page_screen {
  int32_t screen = 0;
  int32_t colorant = 0;
  uint16_t top_level = 1;  // paper; 0 is full ink, and what lies between is a tint
  screen_tile tile;
  LevelCache* levels = nullptr;
  int32_t run_index = -1;  // by which run lines name it; they need nothing else

  bool is_tint(uint16_t level) const { return level > 0 && level < top_level; }
  // Of a tint, laid out as `tile` says. Valid until the hold is used again.
  const uint32_t* level_bitmap(uint16_t level, LevelHold& hold) const {
    return levels->bitmap(level, hold);
  }
  // In place of bitmaps, where it is not null: `turn_map_word` gives the words of each level.
  const int16_t* turns() const { return levels ? levels->turns() : nullptr; }
};

struct PageScreens {
  std::vector<page_screen> screens;  // by screen, then by colorant
  std::deque<LevelCache> caches;
  bool prepared = false;
  std::string usage;  // for the screen log

  // Without a screen there is only ink and paper.
  const page_screen& find(int32_t screen, int32_t colorant) const {
    static constexpr page_screen kUnscreened = {};
    auto key = [](const page_screen& one) { return std::pair(one.screen, one.colorant); };
    auto found = std::ranges::lower_bound(screens, std::pair(screen, colorant), {}, key);
    return found != screens.end() && key(*found) == std::pair(screen, colorant) ? *found
                                                                                : kUnscreened;
  }
};

}  // namespace rip
