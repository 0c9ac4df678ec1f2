// Units carved from pieces of control memory.
#include "memory/unit_pool.h"

#include "memory/description.h"

namespace rip {

bool UnitPool::extend() {
  char* piece = static_cast<char*>(memory_.take(kExtend));
  if (!piece) return false;
  // Counts down, so the lowest unit is added last and handed out first; units of 24 bytes make 42.
  for (size_t i = kExtend / unit_size(); i-- > 0;) add(piece + i * unit_size());
  // A unit larger than the piece yields none, and allocate() then answers null.
  return free_ != nullptr;
}

std::string UnitPool::description() const {
  Description out;
  out.text("  unrounded unit size ").hex(asked_size_).text("\n  unit size ").hex(unit_size());
  out.text("\n  segment size ").hex(kExtend);
  out.text("\n  units per segment ").count(kExtend / unit_size());
  return out.text("\n  free list begins at ").address(free_).text("\n").take();
}

}  // namespace rip
