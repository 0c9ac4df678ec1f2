// A tree of boxes over the edges of a graph, to find those that are near each other.
#pragma once

#include "plugins/trapper/base/host.h"
#include "plugins/trapper/graphics/graph/graph.h"

namespace rip::plugin::trapper {

class EdgeTree {
 public:
  // A leaf is a run of edges that follow each other: they lie close together for free.
  static constexpr uint32_t kLongestRun = 8;

  struct Node {
    GPS_box box;     // grown by the tolerance
    uint32_t first;  // a leaf's first edge, or the first of two children
    uint16_t count;  // of a leaf's edges; 0 for other nodes
    bool fresh;      // some edge below is
  };

  void build(const GPS_PathComp& graph);

  // Calls `each(a, b)` for the leaves whose boxes meet, a leaf and itself included, as far as one
  // of the two is fresh.
  template <typename Each>
  void for_each_fresh_pair(Each each) const {
    Vec<std::pair<uint32_t, uint32_t>> pending;
    pending.reserve(64);
    const auto consider = [&](uint32_t i, uint32_t j) {
      const Node &a = nodes_[i], &b = nodes_[j];
      if ((a.fresh || b.fresh) && a.box.meets(b.box)) pending.emplace_back(i, j);
    };
    if (!nodes_.empty()) consider(0, 0);
    while (!pending.empty()) {
      poll_host();
      // Of two nodes, that with the lower number is nearer to the root.
      auto [i, j] = pending.back();
      pending.pop_back();
      if (nodes_[i].count > 0 || (nodes_[j].count == 0 && j < i)) std::swap(i, j);
      const uint32_t child = nodes_[i].first;
      if (nodes_[i].count > 0) {
        each(nodes_[i], nodes_[j]);
      } else if (i == j) {
        consider(child, child);
        consider(child + 1, child + 1);
        consider(child, child + 1);
      } else {
        consider(child, j);
        consider(child + 1, j);
      }
    }
  }

  // Calls `each(edge)` for the edges in the leaves that meet `box`, those on the right first. It
  // may make the box smaller.
  template <typename Each>
  void search_leftwards(const GPS_box& box, Each each) const {
    // The tree is balanced, so this is more than its depth.
    std::array<uint32_t, 64> pending;
    size_t count = 0;
    if (!nodes_.empty()) pending[count++] = 0;
    while (count > 0) {
      const Node& node = nodes_[pending[--count]];
      if (!node.box.meets(box)) continue;
      for (uint32_t i = 0; i < node.count; i++) each(node.first + i);
      if (node.count > 0) continue;
      const bool second_is_right = nodes_[node.first + 1].box.x1 > nodes_[node.first].box.x1;
      pending[count++] = node.first + !second_is_right;
      pending[count++] = node.first + second_is_right;
    }
  }

 private:
  Vec<Node> nodes_;  // the root first
};

}  // namespace rip::plugin::trapper
