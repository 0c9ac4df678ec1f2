// Keeps objects while a job's procedures run: a restore that would free one is refused.
#pragma once

#include <algorithm>

#include "core/interp/stack.h"

namespace rip {

class HeldObjects {
 public:
  HeldObjects() = default;
  ~HeldObjects() { pop_objects(std::max(temporary_stack.count() - base_, 0), temporary_stack); }
  HeldObjects(const HeldObjects&) = delete;
  HeldObjects& operator=(const HeldObjects&) = delete;

  [[nodiscard]] bool hold(const ps_object& object) {
    bool freeable = object.is_composite() || object.is(PsType::name);
    return !freeable || push_object(object, temporary_stack);
  }

 private:
  int base_ = temporary_stack.count();
};

}  // namespace rip
