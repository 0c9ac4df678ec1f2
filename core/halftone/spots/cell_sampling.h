// Asking a spot function for the value of every pixel of a cell, and making an order of that.
#pragma once

#include <array>
#include <optional>

#include "core/halftone/halftone_form.h"
#include "core/halftone/spots/switched_screens.h"
#include "core/interp/object.h"

namespace rip {

constexpr int64_t kSmallestPattern = 3;  // pixels

// Where values come from: the first of these that is given.
struct spot_source {
  spot_formula formula = nullptr;
  std::optional<std::array<uint8_t, 8>> bitmap;  // eight by eight pixels over the cell
  // A procedure, a function or a number. Anything else gives every pixel the same value. The caller
  // keeps it from being freed.
  ps_object object = ps_null();
  tms_shaping shaping;
};

// Makes the form of a key. If the function has only the values 0 and 1 that is a pattern; with
// `pattern_only` the form stays null for all others. False after an error.
[[nodiscard]] bool spot_screen_sample(const form_key& key, const spot_source& source,
                                      bool pattern_only, form_ptr& form);

}  // namespace rip
