// Building the tree of boxes: the leaves are halved across their longer side, level by level.
#include "plugins/trapper/graphics/graph/edge_tree.h"

namespace rip::plugin::trapper {
namespace {

// Cuts the edge list, in its order, into runs. A run ends after kLongestRun edges, or sooner where
// the next edge does not start at the vertex where the last one ended. A ring of 20 edges gives
// leaves of 8, 8 and 4.
Vec<EdgeTree::Node> leaves_of(const GPS_PathComp& graph) {
  Vec<EdgeTree::Node> leaves;
  const Vec<GraphEdge>& edges = graph.edges;
  leaves.reserve(edges.size() / EdgeTree::kLongestRun + 16);
  for (uint32_t i = 0; i < edges.size();) {
    poll_host();
    EdgeTree::Node leaf = {{}, i, 0, false};
    leaf.box.add(graph.vertices[edges[i].from]);
    do {
      leaf.box.add(graph.vertices[edges[i].to]);
      leaf.fresh |= edges[i].fresh;
      i++;
    } while (++leaf.count < EdgeTree::kLongestRun && i < edges.size() &&
             edges[i].from == edges[i - 1].to);
    leaf.box = leaf.box.grown(graph.vertices.tolerance());
    leaves.push_back(leaf);
  }
  return leaves;
}

struct Centre {
  float x, y;
  uint32_t leaf;
};

// Only partitions about the median, in linear time; neither half is sorted. The centres may be
// rounded to float because they decide the grouping alone, while the boxes come from the leaves.
void put_lower_half_first(std::span<Centre> centres) {
  GPS_box box;
  for (const Centre& centre : centres) box.add(GPS_point{centre.x, centre.y});
  const auto middle = centres.begin() + centres.size() / 2;
  if (box.width() > box.height()) {
    std::ranges::nth_element(centres, middle, {}, [](const Centre& centre) { return centre.x; });
  } else {
    std::ranges::nth_element(centres, middle, {}, [](const Centre& centre) { return centre.y; });
  }
}

}  // namespace

void EdgeTree::build(const GPS_PathComp& graph) {
  const Vec<Node> leaves = leaves_of(graph);
  // Emptying first lets the resize below make every node anew, so no box or count of an earlier
  // build survives.
  nodes_.clear();
  if (leaves.empty()) return;
  Vec<Centre> centres(leaves.size());
  for (uint32_t i = 0; i < leaves.size(); i++) {
    centres[i] = {float(leaves[i].box.centre().x), float(leaves[i].box.centre().y), i};
  }
  Vec<std::span<Centre>> shares;  // of each node
  shares.reserve(2 * leaves.size());
  shares.push_back(centres);
  nodes_.resize(2 * leaves.size() - 1);
  for (size_t i = 0; i < nodes_.size(); i++) {
    poll_host();
    const std::span<Centre> share = shares[i];
    if (share.size() == 1) {
      nodes_[i] = leaves[share[0].leaf];
      continue;
    }
    if (share.size() > 2) put_lower_half_first(share);
    // Children get the next two free numbers, so they always come after their parent. Three leaves
    // make five nodes: the root has 1 and 2, and node 2 has 3 and 4.
    nodes_[i].first = uint32_t(shares.size());
    shares.push_back(share.first(share.size() / 2));
    shares.push_back(share.subspan(share.size() / 2));
  }
  // Backwards, so that both children are complete before their parent takes in their boxes.
  for (size_t i = nodes_.size(); i-- > 0;) {
    Node& node = nodes_[i];
    if (node.count > 0) continue;
    for (const Node& child : std::span(nodes_).subspan(node.first, 2)) {
      node.box.add(child.box);
      node.fresh |= child.fresh;
    }
  }
}

}  // namespace rip::plugin::trapper
