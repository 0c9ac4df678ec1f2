// Screening a row of an image's cells, several lines at a time.
#pragma once

#include "core/halftone/page_screens.h"

namespace rip {

struct LevelCells {
  const int32_t* edges;  // the first pixel of each, and the one behind the last
  const uint16_t* levels;
  int32_t count;
};

constexpr int32_t kMostScreenedLines = 10;

// The lines from y on as words of the device row, from the one that holds the first cell. The lines
// lie `stride` words apart.
void halftone_row_fill_direct(const LevelCells& cells, const page_screen& screen, LevelHold& hold,
                              int32_t y, int32_t lines, uint32_t* words, size_t stride);

}  // namespace rip
