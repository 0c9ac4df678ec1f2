// Memory and polling through the program's callbacks.
#include "plugins/trapper/base/host.h"

#include "plugins/trapper/base/pool.h"

namespace rip::plugin::trapper {

// Turns the program's answers into exceptions: a negative poll is a timeout for -2 and an
// interrupt otherwise, and a null block means no memory, so callers test nothing.
void run_host_poll() {
  const int32_t answer = host.callbacks->trapcb_poll();
  if (answer < 0) throw CallFailure{answer == -2 ? kTrapTimeout : kTrapInterrupt};
}

void* pool_allocate(size_t size) {
  void* block = host.callbacks->trapcb_alloc(size);
  if (!block) throw CallFailure{kTrapNoMemory};
  return block;
}

void pool_free(void* block) {
  if (block) host.callbacks->trapcb_free(block);
}

}  // namespace rip::plugin::trapper
