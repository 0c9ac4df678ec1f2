// The faces of a planar graph, and which paths cover them.
//
// Sorting the edges around each vertex links the sides into boundaries. The outer boundary of a
// connected part belongs to the face that a ray to the left meets first. One walk then enters every
// face from outside, with a winding number for each layer that changes at each edge it crosses and
// is changed back on return; so a thousand paths cost no more for a face than two.
#include "plugins/trapper/graphics/graph/orientation.h"
#include "plugins/trapper/graphics/graph/steps.h"

namespace rip::plugin::trapper {
namespace {

void sort_counter_clockwise(const GPS_PathComp& graph, GPS_point centre,
                            std::span<uint32_t> sides) {
  const auto in_lower_half = [&](GPS_point p) {
    return p.y < centre.y || (p.y == centre.y && p.x < centre.x);
  };
  std::ranges::sort(sides, [&](uint32_t i, uint32_t j) {
    const GPS_point a = graph.vertices[graph.head(i)], b = graph.vertices[graph.head(j)];
    if (in_lower_half(a) != in_lower_half(b)) return in_lower_half(b);
    return orientation(centre, a, b) > 0;
  });
}

void link_sides(GPS_PathComp& graph) {
  const uint32_t side_count = uint32_t(graph.edges.size() * 2);
  Vec<uint32_t> first(graph.vertices.size(), kNone);
  // For now the chain of the sides that leave a vertex, kept where their other sides will point on.
  Vec<uint32_t>& next = graph.next_side;
  next.resize(side_count);
  for (uint32_t side = 0; side < side_count; side++) {
    next[side ^ 1] = std::exchange(first[graph.tail(side)], side);
  }
  Vec<uint32_t> leaving;
  for (uint32_t vertex = 0; vertex < first.size(); vertex++) {
    poll_host();
    leaving.clear();
    for (uint32_t side = first[vertex]; side != kNone; side = next[side ^ 1])
      leaving.push_back(side);
    if (leaving.empty()) continue;
    if (leaving.size() > 2) sort_counter_clockwise(graph, graph.vertices[vertex], leaving);
    uint32_t clockwise = leaving.back();
    for (const uint32_t side : leaving) next[side ^ 1] = std::exchange(clockwise, side);
  }
}

struct Boundary {
  uint32_t side;                  // any of its own
  uint32_t outer_corner = kNone;  // of an outer boundary: its leftmost vertex
  uint32_t first_hole = kNone;    // outer boundaries that lie in its face
  uint32_t next_hole = kNone;
  bool entered = false;
};

// Gives the sides of one boundary their face.
Boundary walk_boundary(GPS_PathComp& graph, uint32_t start, uint32_t face) {
  Boundary boundary = {start};
  GPS_point leftmost = {GPS_box::kFar, 0};
  uint32_t side = start;
  do {
    poll_host();
    graph.faces[side] = face;
    const uint32_t next = graph.next_side[side];
    const GPS_point corner = graph.vertices[graph.head(side)];
    if (corner.x < leftmost.x || (corner.x == leftmost.x && corner.y < leftmost.y)) {
      leftmost = corner;
      boundary.outer_corner = kNone;
    }
    // The face reaches round the leftmost corner only if the boundary does not turn left there.
    if (corner == leftmost && orientation(graph.vertices[graph.tail(side)], corner,
                                          graph.vertices[graph.head(next)]) <= 0) {
      boundary.outer_corner = graph.head(side);
    }
    side = next;
  } while (side != start);
  return boundary;
}

// An edge that is not level, by its falling side: that has the face to the right of it.
struct Upright {
  GPS_point low, high;
  uint32_t side;
};

// For two that do not cross and share some height.
bool lies_right_of(const Upright& a, const Upright& b) {
  const bool a_is_later = a.low.y >= b.low.y;
  const Upright &later = a_is_later ? a : b, &earlier = a_is_later ? b : a;
  int side = orientation(earlier.low, earlier.high, later.low);
  if (side == 0) side = orientation(earlier.low, earlier.high, later.high);
  return (side < 0) == a_is_later;
}

// The side that a ray meets first which runs to the left from a hair above the point.
uint32_t side_to_the_left(const GPS_PathComp& graph, const EdgeTree& tree, GPS_point p) {
  Upright nearest = {{}, {}, kNone};
  GPS_box ray = {-GPS_box::kFar, p.y, p.x, p.y};
  tree.search_leftwards(ray, [&](uint32_t index) {
    const GraphEdge& edge = graph.edges[index];
    Upright upright = {graph.vertices[edge.to], graph.vertices[edge.from], 2 * index};
    if (upright.low.y > upright.high.y) upright = {upright.high, upright.low, 2 * index + 1};
    if (upright.low.y > p.y || upright.high.y <= p.y) return;
    if (orientation(upright.low, upright.high, p) >= 0) return;
    if (nearest.side != kNone && !lies_right_of(upright, nearest)) return;
    nearest = upright;
    const double t = (p.y - upright.low.y) / (upright.high.y - upright.low.y);
    ray.x0 = between(upright.low, upright.high, t).x - graph.vertices.tolerance();
  });
  return nearest.side;
}

// What covers the place where the walk is.
class Coverage {
 public:
  explicit Coverage(GPS_PathComp& graph)
      : graph_(graph),
        windings_(graph.layers.size()),
        layers_of_id_(std::max<size_t>(32, graph.group_of_id.size())),
        paths_of_group_(graph.groups.size()) {}

  // Into the face of this side, from across its edge.
  void cross_to(uint32_t side) {
    graph_.for_each_source(side, [&](uint32_t source, bool reversed) {
      const uint32_t index = graph_.sources[source].layer;
      const GraphLayer& layer = graph_.layers[index];
      const bool was_inside = is_inside(windings_[index], layer.rule);
      windings_[index] += reversed ? -1 : 1;
      if (is_inside(windings_[index], layer.rule) != was_inside)
        count(layer.id, was_inside ? -1 : 1);
    });
  }

  uint32_t value() const {
    switch (graph_.mode) {
      case GraphMode::overlay:
        return ids_;
      case GraphMode::unite:
        return layers_ > 0;
      case GraphMode::intersect:
        return size_t(layers_) == windings_.size();
      case GraphMode::subtract:
        return ids_ == 1;
      case GraphMode::select_traps:
        break;
    }
    if (!groups_of_kind_[kBoundingBox]) return 0;
    if (groups_of_kind_[kUpper]) return GPS_PathComp::kUpperShows;
    return groups_of_kind_[kLower] ? GPS_PathComp::kLowerShows : 0;
  }

 private:
  // A layer begins (1) or ceases (-1) to cover.
  void count(uint32_t id, int change) {
    layers_ += change;
    layers_of_id_[id] += change;
    if (layers_of_id_[id] != (change > 0 ? 1 : 0)) return;
    if (graph_.mode != GraphMode::select_traps) {
      ids_ ^= 1u << id;
      return;
    }
    const uint32_t index = graph_.group_of_id[id];
    const GraphGroup& group = graph_.groups[index];
    const bool covered = paths_of_group_[index] == group.path_count;
    paths_of_group_[index] += uint32_t(change);
    if (covered || paths_of_group_[index] == group.path_count)
      groups_of_kind_[group.kind] += change;
  }

  GPS_PathComp& graph_;
  Vec<int32_t> windings_;
  // How many cover.
  int32_t layers_ = 0;
  Vec<int32_t> layers_of_id_;
  Vec<uint32_t> paths_of_group_;
  std::array<int32_t, kUpper + 1> groups_of_kind_ = {};
  uint32_t ids_ = 0;
};

// `outside` is the first of the holes in the face that has no boundary.
void cover_faces(GPS_PathComp& graph, Vec<Boundary>& boundaries, uint32_t outside) {
  struct Visit {
    uint32_t next_hole;
    uint32_t next_side;  // kNone when all have been tried
    uint32_t first_side;
    uint32_t entrance;  // the side that was crossed to, or kNone
  };
  Vec<Visit> visits;
  visits.reserve(16);
  visits.push_back({outside, kNone, kNone, kNone});
  Coverage coverage(graph);
  const auto enter = [&](uint32_t face, uint32_t entrance) {
    Boundary& boundary = boundaries[face];
    if (std::exchange(boundary.entered, true)) return;
    if (entrance != kNone) coverage.cross_to(entrance);
    graph.face_values[face] = coverage.value();
    visits.push_back({boundary.first_hole, boundary.side, boundary.side, entrance});
  };
  while (!visits.empty()) {
    poll_host();
    Visit& visit = visits.back();
    if (const uint32_t hole = visit.next_hole; hole != kNone) {
      visit.next_hole = boundaries[hole].next_hole;
      enter(hole, kNone);
    } else if (const uint32_t side = visit.next_side; side != kNone) {
      visit.next_side = graph.next_side[side] == visit.first_side ? kNone : graph.next_side[side];
      enter(graph.faces[side ^ 1], side ^ 1);
    } else {
      if (visit.entrance != kNone) coverage.cross_to(visit.entrance ^ 1);
      visits.pop_back();
    }
  }
}

}  // namespace

void classify_faces(GPS_PathComp& graph, const EdgeTree& tree) {
  link_sides(graph);
  graph.faces.assign(graph.next_side.size(), kNone);
  Vec<Boundary> boundaries;
  boundaries.reserve(16);
  for (uint32_t side = 0; side < graph.faces.size(); side++) {
    if (graph.faces[side] != kNone) continue;
    boundaries.push_back(walk_boundary(graph, side, uint32_t(boundaries.size())));
  }
  uint32_t outside = kNone;
  for (uint32_t face = 0; face < boundaries.size(); face++) {
    poll_host();
    if (boundaries[face].outer_corner == kNone) continue;
    const GPS_point corner = graph.vertices[boundaries[face].outer_corner];
    const uint32_t around = side_to_the_left(graph, tree, corner);
    uint32_t& holes = around == kNone ? outside : boundaries[graph.faces[around]].first_hole;
    boundaries[face].next_hole = std::exchange(holes, face);
  }
  graph.face_values.assign(boundaries.size(), 0);
  cover_faces(graph, boundaries, outside);
}

}  // namespace rip::plugin::trapper
