// Who may read and write an object, and the rules that every store into a composite object follows.
#pragma once

#include "core/interp/dict.h"
#include "core/interp/run.h"
#include "core/interp/vm.h"

namespace rip {

// The access that counts: a dictionary keeps it in its body, for all who refer to it.
inline uint8_t effective_access(const ps_object& object) {
  return object.is(PsType::dict) ? object.dict->header.access() : object.access();
}
inline bool readable(const ps_object& object) {
  return effective_access(object) >= kReadOnly || superexec_active;
}
inline bool writable(const ps_object& object) {
  return effective_access(object) == kUnlimited || superexec_active;
}

inline bool may_execute(const ps_object& object) {
  return effective_access(object) >= kExecuteOnly || superexec_active;
}
inline bool may_run(const ps_object& object) {
  return object.executable() && may_execute(object);
}
// What a job may name to be run in place of something of the system's: a procedure, a string, an
// operator or a name; null for nothing. Raises the error otherwise.
[[nodiscard]] bool check_runnable(const ps_object& value);

// A global container would outlive what lies in local VM. Before the first save nothing goes.
inline bool may_hold(bool global_container, const ps_object& value) {
  return !global_container || !value.is_composite() || value.global() || vm->save_level == 0;
}

// An element keeps its own global bit and carries the save level at which its slot was written.
inline void store_element(ps_object& slot, const ps_object& value, uint8_t container_stamp) {
  slot = value;
  slot.flags = static_cast<uint8_t>((value.flags & ps_object::kGlobal) |
                                    (container_stamp & ps_object::kLevelMask));
}

}  // namespace rip
