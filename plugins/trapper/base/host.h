// The way back to the program: its callbacks, polling, and the exception that ends a call.
#pragma once

#include <cstdint>

#include "framework/plugin_records.h"

namespace rip::plugin::trapper {

// What the program handed over when it bound the plug-in.
struct HostLink {
  const trap_callback_table* callbacks = nullptr;
  void* context = nullptr;
  const int32_t* countdown = nullptr;
};
inline HostLink host;

// Leaves the engine at once. Each trapping call catches it, so it never crosses a frame of the
// program.
struct CallFailure {
  TrapFailure kind;
  int32_t number = 0;
};

void run_host_poll();

// For every long loop; throws on an interrupt or a timeout.
inline void poll_host() {
  // The program's tick writes the countdown from a thread of its own.
  if (__atomic_load_n(host.countdown, __ATOMIC_RELAXED) <= 0) run_host_poll();
}

}  // namespace rip::plugin::trapper
