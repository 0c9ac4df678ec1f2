// What the pool interface needs of the size-class caches beyond mm.h.
#pragma once

#include "memory/mm.h"

namespace rip {

// The cache of every pool that has none of its own.
extern mm_sac no_size_classes;

// After a pool has dropped all its blocks, the cached ones among them.
void forget_cached_blocks(mm_pool* pool);

}  // namespace rip
