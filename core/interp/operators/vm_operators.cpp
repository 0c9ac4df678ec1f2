// The operators on PostScript VM: where new objects go, and how much there is.
#include <algorithm>

#include "core/host_services.h"
#include "core/interp/errors.h"
#include "core/interp/low_memory.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"
#include "core/interp/vm.h"
#include "memory/mm.h"

namespace rip {
namespace {

constexpr int32_t kDefaultThreshold = 500000;
constexpr size_t kDisplayListReserve = 0x60000;

bool integer_operand(int32_t& value) {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  if (!operand(0).is(PsType::integer)) return raise_error(PsError::typecheck);
  value = operand(0).integer;
  return true;
}

int32_t saturated(size_t size) {
  return static_cast<int32_t>(std::min<size_t>(size, INT32_MAX));
}

void report(const char* text) {
  if (host_services.monitor) host_services.monitor(text);
}

}  // namespace

namespace op {

bool setglobal() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  if (!operand(0).is(PsType::boolean)) return raise_error(PsError::typecheck);
  set_vm_mode(operand(0).integer);
  pop_operands(1);
  return true;
}
bool setshared() {
  return setglobal();
}

bool currentglobal() {
  return push_boolean(vm->global);
}
bool currentshared() {
  return currentglobal();
}

bool gcheck() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  operand(0) = ps_boolean(!operand(0).is_composite() || operand(0).global());
  return true;
}
bool scheck() {
  return gcheck();
}

bool vmstatus() {
  const mm_pool* pool = vm->global ? mm_vm_global : mm_vm_local;
  size_t size = mm_pool_size(pool);
  size_t display_list = mm_pool_size(mm_pool_dl);
  size_t headroom = display_list > kDisplayListReserve ? display_list - kDisplayListReserve : 0;
  size_t most =
      size + mm_pool_free_size(mm_pool_temp) + cache_memory() + mm_free_estimate() + headroom;
  return push_integer(vm->save_level / 2 - 1) &&
         push_integer(saturated(size - mm_pool_free_size(pool))) && push_integer(saturated(most));
}

// Nothing is ever collected: restore frees what a job has left behind.
bool vmreclaim() {
  int32_t mode = 0;
  if (!integer_operand(mode)) return false;
  if (mode < -2 || mode > 2) return raise_error(PsError::rangecheck);
  if (mode > 0) {
    report("Forced Garbage Collecting..\n");
    report("done\n");
  } else {
    vm->user.VMReclaim = mode;
  }
  pop_operands(1);
  return true;
}

bool setvmthreshold() {
  int32_t threshold = 0;
  if (!integer_operand(threshold)) return false;
  if (threshold < -1) return raise_error(PsError::rangecheck);
  vm->user.VMThreshold = threshold == -1 ? kDefaultThreshold : threshold;
  pop_operands(1);
  return true;
}

}  // namespace op
}  // namespace rip
