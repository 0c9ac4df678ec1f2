// Adding paths to a graph, and the order of the steps that resolve it.
#include "plugins/trapper/graphics/graph/graph.h"

#include <bit>

#include "plugins/trapper/base/host.h"
#include "plugins/trapper/graphics/graph/steps.h"
#include "plugins/trapper/graphics/gstate.h"

namespace rip::plugin::trapper {
namespace {

// The error stays in the graph, so edges left by a half-added path are never resolved.
int fail(GPS_PathComp& graph) {
  graph.error = GPSundefined;
  return GPS_set_error(graph.error);
}

// Croppers open no group, so the last group is still the object they crop. That lets a cropper
// repeat, and lets kUpper follow kLower with or without croppers between.
bool may_follow(const GPS_PathComp& graph, uint32_t kind) {
  if (graph.groups.empty()) return kind == kBoundingBox;
  const uint32_t open = graph.groups.back().kind;
  switch (kind) {
    case kBoundingBox:
      return false;
    case kLower:
      return open == kBoundingBox;
    case kUpper:
      return open == kLower;
    default:
      return kind <= kUpperCropper && kind == open + 1 && open != kBoundingBox;
  }
}

// Outside `select_traps` the id is the number of the highest bit: 6 is binary 110, which marks bit
// 4 as present and gives id 2. Zero has no such bit and fails. `subtract` also needs path 0 to
// come first.
std::optional<uint32_t> take_id(GPS_PathComp& graph, uint32_t given) {
  if (graph.mode != GraphMode::select_traps) {
    if (given == 0) return {};
    graph.ids_present |= std::bit_floor(given);
    if (graph.mode == GraphMode::subtract && !(graph.ids_present & 1)) return {};
    return std::bit_width(given) - 1;
  }
  if (!may_follow(graph, given)) return {};
  const bool is_cropper = given != kBoundingBox && given % 2 == 0;
  // A cropper joins the open group and raises its path count. A face is covered by the object only
  // when that many of its paths cover it.
  if (!is_cropper) graph.groups.push_back({TrapPathKind(given), 0});
  graph.groups.back().path_count++;
  graph.group_of_id.push_back(uint32_t(graph.groups.size() - 1));
  return uint32_t(graph.group_of_id.size() - 1);
}

// Turns subpaths into closed rings of edges in the newest layer.
class RingBuilder {
 public:
  explicit RingBuilder(GPS_PathComp& graph) : graph_(graph) {}

  void begin(GPS_point p) { start_ = pen_ = graph_.vertices.find_or_add(p); }
  // Adds nothing when the pen is back at the start, or before the first `begin`, when both are
  // kNone.
  void close() { add_edge(start_, kNone, 0); }
  void line(GPS_point to) { add_edge(graph_.vertices.find_or_add(to), kNone, 0); }

  void curve(const GPS_curve& curve) {
    const uint32_t steps = GPS_curve_steps(curve, gstate().flatness);
    const uint32_t index = uint32_t(graph_.curves.size());
    graph_.curves.push_back({curve, steps});
    // Step 0 ends at 1/steps and the last at exactly 1, so four steps end at 0.25, 0.5, 0.75 and
    // 1.
    for (uint32_t step = 0; step < steps; step++) {
      add_edge(graph_.vertices.find_or_add(curve.at(double(step + 1) / steps)), index, step);
    }
  }

 private:
  void add_edge(uint32_t to, uint32_t curve, uint32_t step) {
    if (to == pen_) return;
    // The edge takes the index that its source is about to get, so it must be pushed before the
    // source.
    graph_.edges.push_back({pen_, to, {uint32_t(graph_.sources.size()), false, false}, true});
    graph_.sources.push_back({uint32_t(graph_.layers.size() - 1), pen_, to, curve, step});
    pen_ = to;
  }

  GPS_PathComp& graph_;
  uint32_t start_ = kNone, pen_ = kNone;
};

template <typename T>
void make_room(Vec<T>& list, size_t more) {
  // Reserving only what is needed could move the whole list for every path added; doubling keeps
  // that rare.
  if (list.size() + more > list.capacity()) list.reserve(list.size() * 2 + more + 32);
}

}  // namespace

int GPS_PathCompAddPath(GPS_PathComp& graph, uint32_t id, const GPS_path& path, FillRule rule,
                        Subpaths subpaths) {
  const auto fits = [&](const GPS_segment& segment) { return graph.vertices.can_hold(segment.at); };
  if (graph.error || !std::ranges::all_of(path.segments(), fits)) return fail(graph);
  const std::optional<uint32_t> own_id = take_id(graph, id);
  if (!own_id) return fail(graph);
  // Edges already planar are no longer fresh, so the next resolve compares them only with fresh
  // ones.
  graph.resolved = false;
  graph.vertices.reserve(path.segments().size());
  make_room(graph.edges, path.segments().size());
  make_room(graph.sources, path.segments().size());

  RingBuilder ring(graph);
  bool first = true;
  // `intersect` wants every layer to cover a face, so this one leaves no face selected.
  if (path.empty()) graph.layers.push_back({rule, *own_id});  // it covers nothing
  for (GPS_path_walk walk(path); const GPS_pathelement* element = walk.next(); first = false) {
    if (graph.sources.size() > kMostEdges) return fail(graph);
    if (element->kind == SegmentKind::moveto) {
      // Must come before the new layer is pushed, as the closing edge is booked to the newest
      // layer.
      ring.close();
      if (first || subpaths == Subpaths::each_alone) graph.layers.push_back({rule, *own_id});
      ring.begin(element->to);
    } else if (element->kind == SegmentKind::curveto) {
      ring.curve(element->curve());
    } else {
      ring.line(element->to);
    }
  }
  ring.close();
  return 0;
}

int GPS_pathcomp_resolve(GPS_PathComp& graph) {
  if (graph.error) return fail(graph);
  if (graph.resolved) return 0;
  EdgeTree tree;
  // The last pass splits nothing, so the tree still matches the edges when the faces are searched
  // with it.
  if (!make_planar(graph, tree)) return fail(graph);
  classify_faces(graph, tree);
  graph.resolved = true;
  return 0;
}

}  // namespace rip::plugin::trapper
