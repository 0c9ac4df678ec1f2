// Storing many objects into an array.
#include "core/interp/elements.h"

#include <algorithm>
#include <cstring>

#include "core/interp/access.h"
#include "core/interp/errors.h"

namespace rip {
namespace {

// Both ways of storing refuse local objects bound for global VM before they write anything, then
// copy the elements and stamp each copy with its container's flags. Overwriting also has the old
// elements saved in between, so a failure at either step leaves the array as it was.
bool may_hold_all(bool global, const ps_object* from, size_t count) {
  if (!global) return true;
  auto allowed = [](const ps_object& value) { return may_hold(true, value); };
  return std::all_of(from, from + count, allowed) || raise_error(PsError::invalidaccess);
}

void move_elements(ps_object* to, const ps_object* from, size_t count, uint8_t container_flags) {
  // The source may overlap the destination, which memcpy would not allow.
  std::memmove(to, from, count * sizeof(ps_object));
  for (size_t i = 0; i < count; ++i) to[i].set_level(container_flags);
}

}  // namespace

bool overwrite_elements(const ps_object& array, size_t first, const ps_object* from, size_t count) {
  if (count == 0) return true;
  bool global = array.global();
  ps_object* to = array.array + first;
  if (!may_hold_all(global, from, count)) return false;
  if (!save_objects_before_write(to, count, global)) return false;
  move_elements(to, from, count, vm_flags(global));
  return true;
}

bool array_of(const ps_object* from, size_t count, uint8_t tag, ps_object& array) {
  if (!may_hold_all(vm->global, from, count)) return false;
  ps_object made = ps_simple(tag);
  made.flags = vm_flags(vm->global);
  made.length = static_cast<uint16_t>(count);
  if (count > 0) {
    made.array = vm_alloc_objects(count);
    if (!made.array) return false;
    move_elements(made.array, from, count, made.flags);
  }
  // Assigned last, so that the caller's object stays unchanged on failure.
  array = made;
  return true;
}

}  // namespace rip
