// What the interpreter gives up when memory runs short, and when.
#pragma once

namespace rip {

// At a safe point of the execution loop, when attention_needed is set: raises a pending interrupt
// or timeout, or frees memory until there is enough again.
void serve_attention();

}  // namespace rip
