// Change Roam Color: the colours in which the views show a page's separations.
#pragma once

#include "framework/plugin_records.h"

namespace rip {

// True when it was confirmed; only then has the list changed.
bool ChangeRoamColor(PageColorant* colorants);

}  // namespace rip
