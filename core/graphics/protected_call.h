// Running a job's procedure in the middle of painting.
#pragma once

#include <cstdint>

#include "core/interp/call_guard.h"
#include "core/interp/event_hooks.h"
#include "core/interp/object.h"

namespace rip {

struct charpath_collector;

// A graphics state for the procedure alone, with an empty path. Whatever it does there, the one
// that is being painted in stays as it is, and where it is.
class ProtectedState {
 public:
  // The procedure is to replace so many of the operands that are there by so many results.
  ProtectedState(int operands, int results);
  ProtectedState(const ProtectedState&) = delete;
  ProtectedState& operator=(const ProtectedState&) = delete;

  bool ready() const { return ready_; }
  void paint_nothing();
  // Always called, with the procedure's outcome; its error stays the one that counts.
  [[nodiscard]] bool leave(bool done);

 private:
  bool go_back();

  charpath_collector* collecting_;
  CallGuard guard_;
  int results_;
  uint32_t device_;        // the installation in force
  uint32_t id_ = 0;        // of the push; 0 when it failed
  uint32_t inner_id_ = 0;  // and of the second
  bool nothing_to_paint_;
  bool ready_ = false;
};

[[nodiscard]] bool call_protected(const ps_object& procedure, int operands, int results);
// The page device's procedures for an event that comes in the middle of painting.
[[nodiscard]] bool run_hooks_protected(EventKind kind);

}  // namespace rip
