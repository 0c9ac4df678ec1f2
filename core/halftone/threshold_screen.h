// Screens that a job gives as thresholds: a pixel turns to paper when the level reaches its own.
#pragma once

#include "core/halftone/form_files.h"
#include "core/halftone/halftone_table.h"
#include "core/interp/object.h"

namespace rip {

// One or two rectangles, row by row from the top; the second lies below the first.
struct threshold_request {
  int32_t width = 0, height = 0, width2 = 0, height2 = 0;
  bool wide = false;  // two bytes each
  bool extra_grays = false;
  ps_object thresholds = ps_null();  // a string or a file

  int64_t pixels() const { return int64_t{width} * height + int64_t{width2} * height2; }
  int64_t bytes() const { return pixels() * (wide ? 2 : 1); }
  screen_cell cell() const {
    return width2 ? screen_cell{width2, height, height2, width} : screen_cell{width, 0, height, 0};
  }
};

// Takes the thresholds out of an open file, into one that can be read again and that replaces it in
// the request. A string, a closed file and a file that is such a one stay.
[[nodiscard]] bool threshold_source_take(threshold_request& request);

// After that. For a closed file the screen must be known by its names. False after an error.
[[nodiscard]] bool threshold_screen_make(const threshold_request& request,
                                         const screen_names& names, made_screen& screen);

}  // namespace rip
