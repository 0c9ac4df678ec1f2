// What a plate shows alike wherever an object of other plates lies: a ground, the fill that is all
// it has of a gradient, or bare paper.
//
// Where inks go into each other an object has to be painted in all of them, or it would cover those
// that it lacks. So it is lent the ink of each plate that is no more than one fill below it.
#pragma once

#include "core/separation/recombination/joined_inks.h"
#include "core/separation/recombination/joined_objects.h"

namespace rip {

// When second colours are settled. False after an error.
[[nodiscard]] bool recombine_lend_inks_below(JoinedObjects& objects, const JoinedInks& inks,
                                             bool managed);

// Whether some object lies partly on what another plate has, so that nothing can be lent to it.
// False after an error.
[[nodiscard]] bool recombine_find_parted_inks(JoinedObjects& objects, const JoinedInks& inks,
                                              bool managed, bool& found);

// The same ink on all of a recorded shading. False after VMerror.
[[nodiscard]] bool recombine_add_to_shading(dl_group& group, int32_t colorant, uint16_t level,
                                            dl_color_entry* ink);

}  // namespace rip
