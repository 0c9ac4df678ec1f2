// For walks over the objects that a native record holds.
#pragma once

#include <functional>

namespace rip {

struct ps_object;

using ObjectVisitor = std::function<void(const ps_object& object)>;

}  // namespace rip
