// The screens that are in use, by their numbers: a form for each colorant, and one for all others.
//
// A screen stays while a graphics state has it, and until the end of a page that has it. Equal
// screens have one number. 0 is none at all.
#pragma once

#include <map>
#include <string_view>
#include <utility>

#include "core/halftone/halftone_form.h"

namespace rip {

constexpr int32_t kDefaultColorant = -2;

// What was asked for and what came of it, in lines an inch and degrees. Zeros for thresholds.
struct screen_description {
  double frequency = 0, angle = 0;
  double actual_frequency = 0, actual_angle = 0;
  double deviated_frequency = 0;  // the ruling that the accurate search settled on
  double frequency_inaccuracy = 0, angle_inaccuracy = 0;

  bool operator==(const screen_description&) const = default;
};

// What generation hands over.
struct made_screen {
  form_ptr form;
  screen_description description;
  std::string halftone_name;
  bool for_colorant = false;  // a halftone of type 5 has named the colorant
  cell_point centre;          // the place of the cell that lies at the phase

  bool operator==(const made_screen&) const = default;
};

struct screen_entry : made_screen {
  int32_t colorant = kDefaultColorant;  // kNoColorant: the page does not know it
  std::string colorant_name;            // texts, since a restore may take names away
  cell_point phase;
  bool used = false;          // a tint of it is on the page
  bool uncalibrated = false;  // the calibration was made for another screen or device

  screen_tile tile() const {
    screen_tile placed = form->tile;
    placed.origin = {phase.x - centre.x, phase.y - centre.y};
    return placed;
  }
};

struct screen_record {
  std::vector<screen_entry> entries;  // by colorant; one is the default
  int32_t users = 0;
  bool on_page = false;

  // The colorant's own entry, or the default one.
  const screen_entry* find(int32_t colorant) const;
  screen_entry* find(int32_t colorant) {
    return const_cast<screen_entry*>(std::as_const(*this).find(colorant));
  }
};

// Whatever runs PostScript or polls may change it.
std::map<int32_t, screen_record>& halftone_table();

// At start-up: there are no screens, whatever an earlier run has left.
void halftone_table_init();

// The number of a screen with these entries, for one more user.
int32_t screen_file(std::vector<screen_entry> entries);
void screen_retain(int32_t screen);
void screen_release(int32_t screen);

// Null when there is no such screen.
screen_record* find_screen(int32_t screen);
screen_entry* find_screen_entry(int32_t screen, int32_t colorant);
halftone_form* find_screen_form(int32_t screen, int32_t colorant);

// What programs and devices know an entry by; -1 for a pattern.
int32_t screen_id_of(int32_t screen, const screen_entry& entry);
// What the page's runs name it by. The page device says when they are runs of whole colours, which
// name a screen for all of their inks.
extern bool runs_have_whole_colors;
int32_t screen_index_of(int32_t screen, const screen_entry& entry);

// The display list has got an object under the screen.
void screen_note_on_page(int32_t screen);
// The display list is empty again.
void halftone_cache_page_reset();
// Between these two, a page that is painted in parts keeps its screens and the levels announced for
// them: for objects that are long in the making.
void halftone_use_begin();
void halftone_use_end();

// A screen like `target` but for one colorant, which has that of `source`; it stays until the end
// of the page. 0 when the target is that already.
int32_t screen_merge(int32_t target, int32_t source, int32_t colorant);
// Every screen that has an entry for `source` gets one for a colorant that recombination has found.
void screen_copy_for_colorant(int32_t colorant, std::string_view name, int32_t source,
                              cell_point phase);

// Cyan for Red, Red for Cyan, Black for Gray, ...; empty for what is no process colorant.
std::string_view complementary_colorant(std::string_view name);
// 0 to 3 for red, green, blue, gray and their complements; 4 for all others.
int process_index_of(std::string_view name);

}  // namespace rip
