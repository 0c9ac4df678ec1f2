// What the interpreter gives up when memory runs short.
#include "core/interp/low_memory.h"

#include "core/interp/errors.h"

namespace rip {

void serve_attention() {
  attention_needed = false;
  if (poll_interrupt()) return;
  if (!check_interrupt()) dispatch_error();
}

}  // namespace rip
