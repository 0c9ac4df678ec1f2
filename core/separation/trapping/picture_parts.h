// A picture or blend that lies clear of itself, as lettering that it fills does and the parts of a
// cut-out logo: how a trap is made goes by what it is made for, so each part counts by itself.
#pragma once

#include "core/dl/member_list.h"
#include "core/separation/trapping/trap_store.h"

namespace rip {

// Appends the parts, or nothing where it is one. They lie in the order of the page. False after an
// error.
[[nodiscard]] bool add_picture_parts(TrapStore& store, const dl_member& picture,
                                     GrowingArray<dl_member, 1>& all);

}  // namespace rip
