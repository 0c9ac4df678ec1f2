// What an operator finds again after it has run a job's procedure in its middle.
//
// It goes on with its operands, by pointer or by place, and with the VM that it allocates in. So
// whatever the procedure has taken away or replaced is put back. But numbers may change: procedures
// keep their counters on the stack.
#pragma once

#include <span>

#include "core/interp/run.h"
#include "core/interp/stack.h"
#include "core/interp/vm.h"

namespace rip {

// Keeps what runs while it lives from restoring past a save level.
class RestoreFloor {
 public:
  explicit RestoreFloor(int level) : outer_(restore_floor) { restore_floor = level; }
  ~RestoreFloor() { restore_floor = outer_; }
  RestoreFloor(const RestoreFloor&) = delete;
  RestoreFloor& operator=(const RestoreFloor&) = delete;

 private:
  int outer_;
};

class CallGuard {
 public:
  // The topmost `arguments` operands are for the procedure.
  explicit CallGuard(int arguments = 0);

  // How many operands lie below the arguments.
  int count() const { return count_; }
  // Always called, with the procedure's outcome. It fails with stackunderflow when operands were
  // missing, or it has left fewer results than it should.
  [[nodiscard]] bool leave(bool done, int results = 0);

 private:
  bool put_back();

  static constexpr int kMost = 16;  // more than any operator has

  VmMode mode_;
  RestoreFloor floor_;
  int count_;
  int kept_;
  ps_object objects_[kMost];  // no restore frees them meanwhile
};

// Executes an object in the place of its arguments, inside such a guard.
[[nodiscard]] bool call_guarded(const ps_object& object, int arguments = 0, int results = 0);
// Executes it on these operands, and takes the topmost result; the others are dropped.
[[nodiscard]] bool call_for_result(const ps_object& object, std::span<const ps_object> operands,
                                   ps_object& result);

}  // namespace rip
