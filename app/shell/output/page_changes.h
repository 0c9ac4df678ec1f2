// The same change to many pages. Writing to all their files would hold up the windows, so that is
// done a few at a time. Whoever opens one of them by its number finds it changed.
#pragma once

#include <cstdint>
#include <functional>
#include <span>

#include "core/pagedev/buffers/page_description.h"

namespace rip {

void ChangePagesInTurn(std::span<const uint32_t> pages,
                       const std::function<void(PageDescription&)>& change);

// These do nothing for a page that has no change to come.
void FinishPageChange(uint32_t page);
void DropPageChange(uint32_t page);  // its file goes
void FinishPageChanges();

}  // namespace rip
