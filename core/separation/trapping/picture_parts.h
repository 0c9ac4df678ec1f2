// A picture or blend that lies clear of itself, as lettering that it fills does and the parts of a
// cut-out logo: how a trap is made goes by what it is made for, so each part counts by itself.
#pragma once

#include <unordered_map>
#include <vector>

#include "core/dl/member_list.h"
#include "core/separation/trapping/trap_inks.h"
#include "core/separation/trapping/trap_store.h"

namespace rip {

// The tints of parts that have one colour.
using FlatParts = std::unordered_map<const dl_object*, std::vector<float>>;

// Appends the parts, or nothing where it is one. They lie in the order of the page. False after an
// error.
[[nodiscard]] bool add_picture_parts(TrapStore& store, const dl_member& picture,
                                     std::span<const trap_ink> inks,
                                     GrowingArray<dl_member, 1>& all, FlatParts& flat);

}  // namespace rip
