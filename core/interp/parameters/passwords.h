// The two passwords of the interpreter. A password is text or a number, and the number is the same
// as its decimal digits.
#pragma once

#include "core/interp/object.h"

namespace rip {

// True when the given password is right or none is set. Raise nothing.
bool system_password_check(const ps_object& given);
bool job_password_check(const ps_object& given);

// typecheck for what can't be a password, limitcheck beyond 29 characters.
[[nodiscard]] bool system_password_set(const ps_object& password);
[[nodiscard]] bool job_password_set(const ps_object& password);

}  // namespace rip
