// Tells AddressSanitizer which bytes of our own memory may be touched, so that a use after free or
// after restore is reported where it happens. Nothing in other builds.
#pragma once

#include <cstddef>

#if defined(__SANITIZE_ADDRESS__)
#include <sanitizer/asan_interface.h>
#endif

namespace rip {

#if defined(__SANITIZE_ADDRESS__)
inline void poison(const void* base, size_t size) {
  __asan_poison_memory_region(base, size);
}
inline void unpoison(const void* base, size_t size) {
  __asan_unpoison_memory_region(base, size);
}
// What lies untouchable behind each pool block.
constexpr size_t kRedZone = 16;
// How much freed address space rests before it is used again, so that stale pointers don't meet new
// contents.
constexpr size_t kResting = size_t{256} << 20;
#else
inline void poison(const void*, size_t) {}
inline void unpoison(const void*, size_t) {}
constexpr size_t kRedZone = 0;
constexpr size_t kResting = 0;
#endif

}  // namespace rip
