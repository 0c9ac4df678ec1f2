// From a ruling, an angle and a spot function to a screen of the current device.
#pragma once

#include <list>

#include "core/halftone/form_files.h"
#include "core/halftone/halftone_state.h"
#include "core/halftone/halftone_table.h"
#include "core/interp/held_objects.h"

namespace rip {

struct spot_request {
  screen_operands operands;
  bool double_screens = false;
  bool override_frequency = true;  // the system parameters and the page may replace them
  bool override_angle = true;
  ps_object changes = ps_null();  // ScreenChanges: frequency angle -> frequency angle
};

// Makes the screens of one halftone. What its colorants have in common is done once, so that a
// job's procedure runs once for each pixel of a cell.
class SpotScreens {
 public:
  SpotScreens(HeldObjects& held, std::vector<sampled_function> earlier)
      : held_(held), earlier_(std::move(earlier)) {}

  // All answer false after an error. A pattern is made as it is asked for, whatever the overrides
  // say; the form stays null when the function is none.
  [[nodiscard]] bool make_pattern(const spot_request& request, const screen_names& names,
                                  made_screen& screen);
  [[nodiscard]] bool spot_screen_generate(const spot_request& request, const screen_names& names,
                                          std::string_view colorant, made_screen& screen);
  // For the next time that this halftone is made.
  std::vector<sampled_function> sampled() const { return {functions_.begin(), functions_.end()}; }

 private:
  struct Function : sampled_function {
    ps_object object;  // bound and unwrapped
    std::string name;  // that it has of its own
    bool small = false;
    bool may_be_pattern = false;
    std::string registered;  // the name that newsf has given it
    bool asked = false;      // newsf
    std::vector<form_ptr> earlier_forms;

    form_ptr known_form(const form_key& key);
  };

  Function* resolve(const ps_object& given);

  HeldObjects& held_;
  std::vector<sampled_function> earlier_;
  std::list<Function> functions_;
};

// The plate of a job that was separated before comes as Black; this is the colorant that it is for.
std::string screened_colorant(std::string_view colorant);

}  // namespace rip
