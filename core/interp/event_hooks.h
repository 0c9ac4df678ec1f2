// Procedures that a job has put into the page device dictionary for the interpreter's own events.
#pragma once

#include "core/interp/object.h"

namespace rip {

enum class EventKind {
  StartImage,
  EndImage,
  StartVignette,
  EndVignette,
  StartPainting,
  StartPartialRender,
  StartRender,
  EndRender,
  StartJob,
  EndJob,
};
constexpr int kEventKinds = 10;

// Runs the event's procedures, in the order of their names. An event without any is switched off
// until the page device changes.
[[nodiscard]] bool run_event_hooks(const ps_object& page_device, EventKind kind);

bool event_hook_flag(EventKind kind);
void set_event_hook_flag(EventKind kind, bool on);
void set_event_hook_flags(bool on);

}  // namespace rip
