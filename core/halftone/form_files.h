// Forms that took long to make, kept under Screens/ in the data folder.
#pragma once

#include "core/halftone/halftone_table.h"

namespace rip {

// What a job calls a screen, besides the name of its spot function. Empty where it has none.
struct screen_names {
  std::string halftone_name;                          // HalftoneName
  std::string member;                                 // its key in a halftone of type 5
  std::string redirected_halftone, redirected_color;  // of the type 199 that led to it
};

// The form that a file has for the key; null when there is none, or no memory for it. Damaged files
// are deleted.
form_ptr form_file_load(const form_key& key, const screen_names& names);
// Keeps the form if it is of a kind that is looked for there, in place of another with its key.
void form_file_store(halftone_form& form, const screen_description& description,
                     const screen_names& names);

// Which of five ways of repeating it such files name for a cell.
int32_t box_tile_kind(const screen_cell& cell);

}  // namespace rip
