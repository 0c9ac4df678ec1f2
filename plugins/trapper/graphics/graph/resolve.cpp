// Making the edges of a graph planar.
//
// Each pass merges edges with the same ends, compares the fresh edges with those near them, and
// splits what crosses or passes a vertex. A split bends an edge by up to the tolerance, so its
// pieces are fresh for the next pass. The passes end because every piece is shorter than the edge
// that it came from, and vertices keep their distance. That is why a crossing takes the *nearest*
// vertex, and why an edge is not bent towards a vertex beside its end.
#include <tuple>

#include "plugins/trapper/graphics/graph/orientation.h"
#include "plugins/trapper/graphics/graph/steps.h"

namespace rip::plugin::trapper {
namespace {

constexpr int kMostPasses = 1000;

struct Split {
  uint32_t edge;
  uint32_t vertex;
  double along;  // rises from the edge's first vertex
};

void merge_equal_edges(GPS_PathComp& graph) {
  Vec<GraphEdge>& edges = graph.edges;
  // Chains of the edges that are kept, by the lower of their vertices.
  Vec<uint32_t> first(graph.vertices.size(), kNone), next(edges.size());
  uint32_t kept = 0;
  for (const GraphEdge edge : edges) {
    poll_host();
    const auto [low, high] = std::minmax(edge.from, edge.to);
    uint32_t same = first[low];
    while (same != kNone && std::max(edges[same].from, edges[same].to) != high) same = next[same];
    if (same == kNone) {
      next[kept] = std::exchange(first[low], kept);
      edges[kept++] = edge;
      continue;
    }
    GraphEdge& other = edges[same];
    graph.origin_pairs.push_back({other.origin, edge.origin.flipped_if(edge.from != other.from)});
    other.origin = {uint32_t(graph.origin_pairs.size() - 1), true, false};
    other.fresh = other.fresh && edge.fresh;
  }
  edges.resize(kept);
}

class SplitFinder {
 public:
  explicit SplitFinder(GPS_PathComp& graph)
      : graph_(graph), vertices_(graph.vertices), tolerance_(graph.vertices.tolerance()) {}

  void compare(const EdgeTree::Node& a, const EdgeTree::Node& b) {
    Lines ours, theirs;
    const size_t our_count = gather(a, b.box, ours);
    if (&a == &b) {
      for (size_t i = 1; i < our_count; i++) compare(ours[i], std::span(ours).first(i));
    } else if (our_count > 0) {
      const size_t their_count = gather(b, a.box, theirs);
      for (size_t i = 0; i < our_count; i++) compare(ours[i], std::span(theirs).first(their_count));
    }
  }

  Vec<Split> splits;

 private:
  struct Line {
    double x0, y0, x1, y1;  // grown by half the tolerance and a little
    uint32_t index;
  };
  using Lines = std::array<Line, EdgeTree::kLongestRun>;

  size_t gather(const EdgeTree::Node& leaf, const GPS_box& near, Lines& lines) const {
    size_t count = 0;
    for (uint32_t i = leaf.first; i < leaf.first + leaf.count; i++) {
      const GraphEdge& edge = graph_.edges[i];
      const GPS_box tight = GPS_box::around(vertices_[edge.from], vertices_[edge.to]);
      if (!tight.meets(near)) continue;
      const GPS_box box = tight.grown(0.51 * tolerance_);
      lines[count++] = {box.x0, box.y0, box.x1, box.y1, i};
    }
    return count;
  }

  void compare(const Line& a, std::span<const Line> others) {
    for (const Line& b : others) {
      if (a.x0 <= b.x1 && b.x0 <= a.x1 && a.y0 <= b.y1 && b.y0 <= a.y1) compare(a.index, b.index);
    }
  }

  void compare(uint32_t i, uint32_t j) {
    const GraphEdge &e = graph_.edges[i], &o = graph_.edges[j];
    if (!e.fresh && !o.fresh) return;
    // Neighbours in a ring, the usual case, can only meet again when the ring turns back.
    if (e.from == o.to && runs_on(o, e)) return;
    if (e.to == o.from && runs_on(e, o)) return;
    const size_t before = splits.size();
    split_if_passed(i, o.from);
    split_if_passed(i, o.to);
    split_if_passed(j, e.from);
    split_if_passed(j, e.to);
    const bool joined = e.from == o.from || e.from == o.to || e.to == o.from || e.to == o.to;
    if (splits.size() == before && !joined) split_if_crossing(i, j);
  }

  bool runs_on(const GraphEdge& in, const GraphEdge& out) const {
    const GPS_point joint = vertices_[in.to];
    return dot(joint - vertices_[in.from], vertices_[out.to] - joint) >= 0;
  }

  void split_if_passed(uint32_t index, uint32_t vertex) {
    const GraphEdge& edge = graph_.edges[index];
    if (vertex == edge.from || vertex == edge.to) return;
    const GPS_point a = vertices_[edge.from], b = vertices_[edge.to], p = vertices_[vertex];
    const double whole = squared(b - a), aside = cross(b - a, p - a);
    if (aside * aside > tolerance_ * tolerance_ * whole) return;
    if (squared(p - a) < whole && squared(p - b) < whole) split(index, vertex);
  }

  void split_if_crossing(uint32_t i, uint32_t j) {
    const GPS_point a = vertices_[graph_.edges[i].from], b = vertices_[graph_.edges[i].to];
    const GPS_point c = vertices_[graph_.edges[j].from], d = vertices_[graph_.edges[j].to];
    if (orientation(a, b, c) * orientation(a, b, d) >= 0) return;
    if (orientation(c, d, a) * orientation(c, d, b) >= 0) return;
    const double from_a = std::abs(cross(d - c, a - c)), from_b = std::abs(cross(d - c, b - c));
    const double t = from_a > 0 ? from_a / (from_a + from_b) : 0;
    // Into the other's box, so that a level or upright edge stays exactly that.
    const GPS_point crossing = GPS_box::around(c, d).nearest(a + (b - a) * t);
    const uint32_t vertex = vertices_.find_or_add(crossing);
    split(i, vertex);
    split(j, vertex);
  }

  void split(uint32_t index, uint32_t vertex) {
    const GraphEdge& edge = graph_.edges[index];
    if (vertex == edge.from || vertex == edge.to) return;
    const GPS_point start = vertices_[edge.from];
    splits.push_back({index, vertex, dot(vertices_[vertex] - start, vertices_[edge.to] - start)});
  }

  GPS_PathComp& graph_;
  VertexSet& vertices_;
  const double tolerance_;
};

void apply_splits(GPS_PathComp& graph, Vec<Split>& splits) {
  std::ranges::sort(splits, [](const Split& a, const Split& b) {
    return std::tie(a.edge, a.along, a.vertex) < std::tie(b.edge, b.along, b.vertex);
  });
  Vec<GraphEdge> pieces;
  pieces.reserve(graph.edges.size() + splits.size());
  const auto distance = [&](uint32_t a, uint32_t b) {
    return squared(graph.vertices[a] - graph.vertices[b]);
  };
  auto split = splits.begin();
  for (uint32_t i = 0; i < graph.edges.size(); i++) {
    GraphEdge rest = graph.edges[i];
    rest.fresh = false;
    for (; split != splits.end() && split->edge == i; ++split) {
      poll_host();
      if (split->vertex == rest.from) continue;
      // One that would make too long a piece is found again in the next pass.
      const double whole = distance(graph.edges[i].from, rest.to);
      if (rest.fresh && distance(rest.from, split->vertex) >= whole) continue;
      pieces.push_back({rest.from, split->vertex, rest.origin, true});
      rest.from = split->vertex;
      rest.fresh = true;
    }
    pieces.push_back(rest);
  }
  graph.edges = std::move(pieces);
}

}  // namespace

bool make_planar(GPS_PathComp& graph, EdgeTree& tree) {
  for (int pass = 0; pass < kMostPasses; pass++) {
    if (graph.edges.size() + graph.origin_pairs.size() > kMostEdges) break;
    merge_equal_edges(graph);
    tree.build(graph);
    SplitFinder finder(graph);
    tree.for_each_fresh_pair([&](const auto& a, const auto& b) { finder.compare(a, b); });
    if (finder.splits.empty()) {
      for (GraphEdge& edge : graph.edges) edge.fresh = false;
      return true;
    }
    apply_splits(graph, finder.splits);
  }
  return false;
}

}  // namespace rip::plugin::trapper
