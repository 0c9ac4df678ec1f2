// Halftone dictionaries, checked and taken apart before anything is built of them.
#pragma once

#include <optional>

#include "core/halftone/spots/spot_screen.h"
#include "core/halftone/threshold_screen.h"
#include "core/separation/separation_layout.h"

namespace rip {

constexpr std::string_view kDefaultMember = "Default";

// The screen that a halftone gives for one colorant.
struct halftone_member {
  std::string colorant;  // or kDefaultMember
  screen_names names;
  ps_object dictionary = ps_null();  // of a single screen: where its actual values go

  std::optional<threshold_request> thresholds;  // or else `spot`
  ps_object thresholds_home = ps_null();        // the dictionary that has them, ...
  int thresholds_key = 0;                       // ... and under which system name
  spot_request spot;
  bool inherit_frequency = false, inherit_angle = false;
  bool detect_separation = false;

  ps_object transfer = ps_null();
  ps_object dcs = ps_null();
  std::vector<colorant_placement> placements;
  bool background = false;
};

struct halftone_members {
  std::vector<halftone_member> members;
  bool by_colorant = false;  // of type 5
  std::optional<int32_t> override_level;
  // With Separations: the page is to have these plates. Besides the members, colorants that are
  // painted as another one, or as themselves where the second name is empty.
  bool separations = false;
  std::vector<std::pair<std::string, std::string>> mappings;

  const halftone_member* find(std::string_view colorant) const;
  // Default, or else the screen for gray.
  const halftone_member& fallback() const;
  // The colorant's own, that of its complement, or the fallback.
  const halftone_member& halftone_type5_member(std::string_view colorant) const;
};

// Frequency, angle and spot function of red, green, blue and gray in a dictionary of type 2.
extern const int kComponentKeys[4][3];

// These raise their errors, and run nothing. What the members refer to is held.
[[nodiscard]] bool halftone_dictionary_read(const ps_object& dictionary, HeldObjects& held,
                                            halftone_members& halftone);
// A triple of a screen operator, whose spot function may be a dictionary.
[[nodiscard]] bool screen_operands_check(const ps_object& frequency, const ps_object& angle,
                                         const ps_object& spot_function, screen_operands& screen);

}  // namespace rip
