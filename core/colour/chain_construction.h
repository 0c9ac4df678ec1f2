// Deciding through which steps a colour of some space comes to the colorants of the page.
#pragma once

#include "core/colour/color_chain.h"

namespace rip {

// False after an error.
[[nodiscard]] bool color_chain_construct(const gstate_record& gstate, const color_chain_head& head,
                                         color_chain& chain);
// Only the links that take the colour to a device space: without one in `to`, to the first that it
// comes to, which is then there.
[[nodiscard]] bool color_links_construct(const gstate_record& gstate, const color_chain_head& head,
                                         SpaceKind& to, color_link_ptr& first);

}  // namespace rip
