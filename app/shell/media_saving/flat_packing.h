// Finding a page its place on a flat: along rows, turned where that wastes less.
#pragma once

#include <span>

#include "app/shell/media_saving/open_flats.h"

namespace rip {

struct PackingRules {
  float margin = 0;
  // The places of other pages of the group, whose plates may not have come to this flat.
  std::span<const PagePosition> reserved = {};
};

// Both add the page to the flat, or answer false and may mark the flat as full. An empty flat takes
// any page.
bool pack_page(OpenFlat& flat, const FlatPage& page, const PackingRules& rules);
bool place_page_at(OpenFlat& flat, const FlatPage& page, const PagePosition& position,
                   const PackingRules& rules);

// Of a page that is on the flat.
bool hangs_over(const OpenFlat& flat, const FlatPage& page);
float flat_coverage(const OpenFlat& flat);

}  // namespace rip
