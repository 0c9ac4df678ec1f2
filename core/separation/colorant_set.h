// The colorants of a page.
#pragma once

namespace rip {

struct colorant_set;

inline void colorant_set_addref(colorant_set* /*set*/) {}
inline void colorant_set_release(colorant_set* /*set*/) {}

}  // namespace rip
