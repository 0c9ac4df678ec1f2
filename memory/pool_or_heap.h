// Memory for what is also done beside the interpreter's thread, where no pool may be used.
#pragma once

#include <cstdlib>

#include "memory/mm.h"

namespace rip {

// In place of a pool: the C library's heap. When that fails nothing is purged and no error raised.
constexpr mm_pool* kHeap = nullptr;

[[nodiscard]] inline void* alloc_from(mm_pool* pool, size_t size) {
  return pool == kHeap ? std::malloc(size) : mm_alloc(pool, size);
}

inline void free_to(mm_pool* pool, void* block, size_t size) {
  if (block) pool == kHeap ? std::free(block) : mm_free(pool, block, size);
}

}  // namespace rip
