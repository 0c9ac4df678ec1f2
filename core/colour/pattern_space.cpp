// Maps set a pattern for each of their areas, mostly in the same space. Only a restore would free
// the arrays, so the last one is used again.
#include "core/colour/pattern_space.h"

#include "core/interp/elements.h"
#include "core/interp/names.h"
#include "core/interp/vm.h"

namespace rip {

namespace {

ps_object last = ps_null();

bool holds(const ps_object& array, const ps_object& name, const ps_object& base) {
  auto same = [](const ps_object& a, const ps_object& b) {
    return a.type() == b.type() && a.bits == b.bits && a.length == b.length;
  };
  return array.is_array() && same(array.array[0], name) && same(array.array[1], base);
}

bool forget_last(int /*level*/) {
  last = ps_null();
  return true;
}

}  // namespace

bool pattern_space_over(const ps_object& base, ps_object& space) {
  const ps_object parts[2] = {sys_name(sys::Pattern), base};
  // The job may have had it from currentcolorspace, and changed it.
  if (!holds(last, parts[0], parts[1]) &&
      !array_of(parts, 2, ps_tag(PsType::array, kUnlimited), last)) {
    return false;
  }
  space = last;
  return true;
}

void pattern_space_init() {
  last = ps_null();
  register_restore_hook(forget_last);
}

}  // namespace rip
