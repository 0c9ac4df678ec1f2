// An allocator inside one block of memory that its user lends it, a page. Fences stand around the
// page and before every block, so that overwriting and bad frees are reported, through
// FcControlWarn, before they spread. All its state is in the page.
#pragma once

#include <cstddef>
#include <cstdint>

namespace rip {

// The page is aligned to 4 bytes, as its blocks will be, and has at least 44; of more than 4 GB the
// rest is not used. Answers the bytes between its fences, or 0.
size_t simpMformat(void* page, size_t page_bytes, bool zero_fill);

// Null, without a report, when there is no room.
void* simpMalloc(void* page, size_t page_bytes, size_t bytes);

// The size of the block; -1 after a report; 0, without one, for an address that is not in this
// page.
int64_t simpMfree(void* page, size_t page_bytes, void* address);

}  // namespace rip
