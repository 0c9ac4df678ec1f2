// The objects of all plates of a page, in one order.
//
// A plate's objects must keep their order, and nothing else matters to it, since no other object
// touches its ink. So each new object is merged with the first one that matches it behind the last
// match, or else put in right there. An index by shapes finds that one without a walk, also when
// the plates have nothing in common.
#pragma once

#include <span>

#include "core/dl/device_operations.h"
#include "core/dl/dl_object.h"
#include "memory/growing_array.h"

namespace rip {

struct joined_object {
  dl_object* object;
  pixel_box bounds;
  uint32_t place;  // of one that is put in: before which of the earlier plates' objects
};

// The objects lie in the page's pool, and go with it.
class JoinedObjects {
 public:
  // `screened`: the colorant that takes its screen from this plate, or kNoColorant. False after
  // VMerror.
  [[nodiscard]] bool begin_plate(int32_t screened);
  AddResult add(dl_object* object, const pixel_box& bounds);
  // What the plate in progress has painted so far does not count.
  void forget_plate(int plate);

  [[nodiscard]] bool finish();
  std::span<joined_object> all() { return {held_.data(), held_.size()}; }

 private:
  joined_object* find_match(const dl_object& object, const pixel_box& bounds);
  bool dl_object_merge_screens(dl_object& held, const dl_object& object) const;

  GrowingArray<joined_object, 1> held_, added_;
  GrowingArray<uint64_t, 1> index_;  // key and place of the captured ones among the held, sorted
  uint32_t cursor_ = 0;
  int32_t screened_ = kNoColorant;
};

}  // namespace rip
