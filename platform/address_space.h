// Address space that is reserved as a whole and gets memory behind it piece by piece.
#pragma once

#include <cstddef>

#include "platform/error.h"

namespace rip::platform {

size_t page_size();

// `size` is a multiple of the page size; the range can't be touched until it is committed.
Error reserve_address_space(size_t size, void*& base);
void release_address_space(void* base, size_t size);
// Committed pages are zero, readable and writable, never executable.
Error commit_pages(void* base, size_t size);
void decommit_pages(void* base, size_t size);
// For memory of any origin that is about to be filled: a hint that spares most of the page faults.
void prefer_large_pages(void* start, size_t size);

// The least of the machine's memory, what its control group grants this process, and what it may
// sensibly use of a limited address space.
size_t memory_limit();
// What is left of it now, beside all other programs and with the swap space: who takes more is
// ended by the system. SIZE_MAX where nobody tells.
size_t memory_left();

}  // namespace rip::platform
