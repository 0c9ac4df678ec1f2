// Finds the few of many boxes that a ray goes through.
#pragma once

#include <cstdint>
#include <vector>

#include "plugins/crdmaker/colour.h"

namespace rip::plugin::crdmaker {

struct Box {
  Lab low, high;

  void add(const Lab& point);
  Box widened(double margin) const;
  bool holds(const Lab& p) const {
    return p.l >= low.l && p.l <= high.l && p.a >= low.a && p.a <= high.a && p.b >= low.b &&
           p.b <= high.b;
  }
};

class BoxIndex {
 public:
  BoxIndex() = default;
  explicit BoxIndex(const std::vector<Box>& boxes);

  // Their numbers, rising. Boxes that the ray all but touches may be among them.
  std::vector<uint32_t> along(const Lab& origin, const Lab& direction) const;

 private:
  // A tree in the order of its visits: what lies within a node stands right behind it.
  struct Node {
    Box box;
    uint32_t next;    // the first node that is not within it
    uint32_t number;  // of a leaf's box
  };
  void add_nodes(const std::vector<Box>& boxes, uint32_t* first, uint32_t* end);

  std::vector<Node> nodes_;
};

}  // namespace rip::plugin::crdmaker
