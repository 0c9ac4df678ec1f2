// Running the procedures of events, and `runhooks`.
#include "core/interp/event_hooks.h"

#include <algorithm>

#include "core/interp/dict.h"
#include "core/interp/errors.h"
#include "core/interp/held_objects.h"
#include "core/interp/operators.h"
#include "core/interp/run.h"
#include "core/interp/stack.h"

namespace rip {
namespace {

// Runs the procedures found in a page device dictionary under an event's name, in the order of
// their own names. A flag for each event, kept between calls, lets an event be skipped without a
// lookup. The table is indexed by EventKind and searched backwards by runhooks, so its order must
// be that of the enumeration.
constexpr sys::Number kEventNames[kEventKinds] = {sys::StartImage,    sys::EndImage,
                                                  sys::StartVignette, sys::EndVignette,
                                                  sys::StartPainting, sys::StartPartialRender,
                                                  sys::StartRender,   sys::EndRender,
                                                  sys::StartJob,      sys::EndJob};

bool enabled[kEventKinds] = {true, true, true, true, true, true, true, true, true, true};

struct Hook {
  name_record* name;  // null when there is none left
  ps_object procedure;
};

// The hook with the smallest name after `last`. Looked for anew each time, since a hook may change
// the dictionary.
bool next_hook(const ps_object& hooks, const name_record* last, Hook& next) {
  next.name = nullptr;
  return dict_each(hooks, [&](const ps_object& key, ps_object& value) {
    // Answering false here ends the walk, and with it the whole run of hooks.
    if (!key.is(PsType::name)) return raise_error(PsError::typecheck);
    bool later = !last || key.name->text() > last->text();
    // With A, B and C in the dictionary and A run last, B is chosen whatever the slot order. The
    // comparison is strict, so the same name is not chosen twice.
    if (later && (!next.name || key.name->text() < next.name->text())) next = {key.name, value};
    return true;
  });
}

}  // namespace

bool event_hook_flag(EventKind kind) {
  return enabled[static_cast<int>(kind)];
}

void set_event_hook_flag(EventKind kind, bool on) {
  enabled[static_cast<int>(kind)] = on;
}

void set_event_hook_flags(bool on) {
  std::fill(std::begin(enabled), std::end(enabled), on);
}

bool run_event_hooks(const ps_object& page_device, EventKind kind) {
  bool& flag = enabled[static_cast<int>(kind)];
  if (!flag || !page_device.is(PsType::dict)) return true;
  // A miss and an error both come back as null; only a cleared pending_error tells them apart
  // below.
  pending_error = PsError::none;
  const ps_object* found =
      dict_lookup_checked(page_device, sys_name(kEventNames[static_cast<int>(kind)]));
  if (!found) return pending_error == PsError::none;
  if (!found->is(PsType::dict)) return raise_error(PsError::typecheck);
  // A copy, since a hook may change the slot that `found` points to.
  ps_object hooks = *found;
  HeldObjects held;
  if (!held.hold(hooks)) return false;
  // Comes back on once a hook is found. An empty dictionary therefore leaves the event off, while
  // an absent one has returned above with the flag untouched.
  flag = false;
  Hook hook = {nullptr, ps_null()};
  for (;;) {
    // Read before the call, because next_hook clears the name in the same `hook`.
    const name_record* last = hook.name;
    if (!next_hook(hooks, last, hook)) return false;
    if (!hook.name) return true;
    flag = true;
    HeldObjects running;
    if (!running.hold(ps_name(hook.name)) || !execute_object(hook.procedure, true)) return false;
  }
}

namespace op {

bool runhooks() {
  if (operand_count() < 2) return raise_error(PsError::stackunderflow);
  ps_object dict = operand(1);
  const ps_object& name = operand(0);
  if (!name.is(PsType::name) || !dict.is(PsType::dict)) return raise_error(PsError::typecheck);
  auto found = std::find(std::begin(kEventNames), std::end(kEventNames), name.name->system_number);
  if (found == std::end(kEventNames)) return raise_error(PsError::rangecheck);
  // `name` refers to the operand stack and is done with by now; `dict` was copied and outlives the
  // pop.
  pop_operands(2);
  return run_event_hooks(dict, static_cast<EventKind>(found - std::begin(kEventNames)));
}

}  // namespace op
}  // namespace rip
