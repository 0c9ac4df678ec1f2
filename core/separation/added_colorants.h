// What a page learns from the spot colours that it paints with: which further plates it needs, and
// what their inks look like.
#pragma once

#include <array>
#include <span>
#include <string>
#include <string_view>

namespace rip {

struct colorant_set;

// Before a separated page is painted in the colour type's colour. May run its tint transform.
[[nodiscard]] bool colorants_follow_paint(int color_type);

// What a spot ink is in process inks, when nobody has told yet. It is that of the one ink that it
// is printed in, whether this has a plate or only traps on those of others.
void colorants_learn_look(colorant_set& set, std::string_view ink, const std::array<float, 4>& cmyk,
                          double least_density = 0);

// Gives plates to those of the inks that have none: to all of them, or to none when the device adds
// none or has no room. False after an error.
[[nodiscard]] bool colorants_add_plates(colorant_set& set, std::span<const std::string> inks);

// The ink has turned out to be another. Leaves plates that the device or the job has ordered.
void colorants_take_plate_back(colorant_set& set, std::string_view ink);

// Gives the tints of marks in all inks, on plates that have come since, the level and the screen of
// these. Does nothing while no plate has come. False after an error.
[[nodiscard]] bool marks_in_all_follow_plates();

// What the name would do in SeparationColorNames: on separated pages the ink has its plate from now
// on, behind the others, unless the device knows it and leaves it out. False after an error.
[[nodiscard]] bool colorant_name_spot(colorant_set& set, std::string_view name);

// What the job's operators have named and mapped on the device before holds on its next one, too.
// False after an error.
[[nodiscard]] bool colorants_follow_job(const colorant_set& before, colorant_set& set);

// Forgets all that a page has added and learned.
void colorant_set_start_page(colorant_set& set);

// VMerror when the page has been painted in parts: a new plate would lack their marks.
[[nodiscard]] bool plates_may_change();

}  // namespace rip
