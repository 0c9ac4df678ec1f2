// Finds the boxes that meet another without looking at them all.
#pragma once

#include <span>

#include "core/geometry/pixel_box.h"
#include "memory/growing_array.h"

namespace rip {

class BoxTree {
 public:
  // All are added before the tree is built. False after VMerror.
  [[nodiscard]] bool add(const pixel_box& box, uint32_t number);
  void build();

  // The numbers of those that share a pixel with the box, in rising order, until the next call.
  // Those who go through an answer ask for it again and again, with other questions between, so
  // some answers are kept. False after VMerror.
  [[nodiscard]] bool find(const pixel_box& box, std::span<const uint32_t>& numbers);

  // Whether one of them is such. They are asked in no order, up to the first that is.
  template <typename Function>
  bool any(const pixel_box& box, Function&& is_such) const {
    return any(entries_, box, is_such);
  }

 private:
  // The entry in the middle of a stretch is the root of a tree, and each half one of its branches.
  struct Entry {
    pixel_box box;
    pixel_box branches;  // around its own box and all below it
    uint32_t number;
  };
  struct Answer {
    pixel_box box = kNoPixels;
    size_t worth = 0;  // the one of least worth goes
    GrowingArray<uint32_t, 32> numbers;
  };

  static pixel_box build(std::span<Entry> entries);

  template <typename Function>
  static bool any(std::span<const Entry> entries, const pixel_box& box, Function& is_such) {
    for (pixel_box both; !entries.empty(); entries = entries.subspan(entries.size() / 2 + 1)) {
      const Entry& root = entries[entries.size() / 2];
      if (!intersect(root.branches, box, both)) break;
      if (intersect(root.box, box, both) && is_such(root.number)) return true;
      if (any(entries.first(entries.size() / 2), box, is_such)) return true;
    }
    return false;
  }

  GrowingArray<Entry, 16> entries_;
  Answer answers_[8];
  size_t least_worth_ = 0;  // of the last that went; it rises, so that large answers age as well
};

}  // namespace rip
