// The set operations, each on a graph of its own.
#include "plugins/trapper/graphics/graph/boolean.h"

namespace rip::plugin::trapper {
namespace {

// Combines two paths by laying them into one graph, each marked with its own bit, and reading back
// the area or edges wanted. The bits form a mask: both together ask for the intersection, the
// first alone for what the second does not cover. Paths that lie apart are answered without a
// graph. The versions for upaths bring both operands into the current matrix, run the same
// operations and label the result with that matrix. A failure comes back as a null path or an
// empty optional.
constexpr uint32_t kFirst = 1, kSecond = 2;

bool lie_apart(const GPS_path& a, const GPS_path& b) {
  // One box is grown by the tolerance, so paths that nearly touch still go through the graph.
  return a.empty() || b.empty() || !a.box().grown(kGraphTolerance).meets(b.box());
}

// A failure stays in the graph, and shows when it is read.
GPS_PathComp overlay(const GPS_path& a, FillRule rule_a, const GPS_path& b, FillRule rule_b) {
  GPS_PathComp graph(kGraphTolerance, GraphMode::overlay);
  // Room for one vertex a segment, to save regrowth while the paths are added.
  graph.vertices.reserve(a.segments().size() + b.segments().size());
  GPS_PathCompAddPath(graph, kFirst, a, rule_a);
  GPS_PathCompAddPath(graph, kSecond, b, rule_b);
  return graph;
}

using Operation = PathRef(const PathRef&, FillRule, const PathRef&, FillRule);

std::optional<GPS_upath> on_upaths(Operation operation, const GPS_upath& a, FillRule rule_a,
                                   const GPS_upath& b, FillRule rule_b) {
  const PathRef path_a = GPS_upath_to_ctm(a), path_b = GPS_upath_to_ctm(b);
  // Either conversion may fail, and so may the operation; all three end as a null result.
  const PathRef result = path_a && path_b ? operation(path_a, rule_a, path_b, rule_b) : nullptr;
  if (!result) return {};
  return GPS_upath{result, gstate().ctm, a.keep_shape && b.keep_shape};
}

}  // namespace

PathRef GPS_self_union_path(const PathRef& path, FillRule rule) {
  // An empty path is its own union, and comes back as the same object.
  if (path->empty()) return path;
  GPS_PathComp graph(kGraphTolerance, GraphMode::unite);
  GPS_PathCompAddPath(graph, kFirst, *path, rule, Subpaths::each_alone);
  return GPS_pathcomp_result_path(graph);
}

int GPS_self_union_current_path() {
  const PathRef united = GPS_self_union_path(gstate().path, FillRule::even_odd);
  if (!united) return -1;
  // Replaced only on success, so a failure leaves the current path as it was.
  gstate().path = united;
  return 0;
}

PathRef GPS_intersect_paths(const PathRef& a, FillRule rule_a, const PathRef& b, FillRule rule_b) {
  if (lie_apart(*a, *b)) return GPS_new_path();
  GPS_PathComp graph = overlay(*a, rule_a, *b, rule_b);
  return GPS_pathcomp_result_path(graph, kFirst | kSecond);
}

PathRef GPS_difference_paths(const PathRef& a, FillRule rule_a, const PathRef& b, FillRule rule_b) {
  // The path `a` itself comes back, not rebuilt by a graph, so it must still be read with rule_a.
  if (lie_apart(*a, *b)) return a;
  GPS_PathComp graph = overlay(*a, rule_a, *b, rule_b);
  return GPS_pathcomp_result_path(graph, kFirst);
}

PathRef GPS_get_common_edges(const PathRef& a, FillRule rule_a, const PathRef& b, FillRule rule_b) {
  // Boxes that only touch are not apart: squares from 0 to 10 and from 10 to 20 still reach the
  // graph, where their shared side can be found.
  if (lie_apart(*a, *b)) return GPS_new_path();
  GPS_PathComp graph = overlay(*a, rule_a, *b, rule_b);
  return GPS_pathcomp_common_path(graph);
}

int GPS_pathcomp_add_upath(GPS_PathComp& graph, uint32_t id, const GPS_upath& upath, FillRule rule,
                           Subpaths subpaths) {
  const PathRef path = GPS_upath_to_ctm(upath);
  // If the conversion fails, the graph is never touched and cannot remember it, so the caller must
  // check for -1.
  return path ? GPS_PathCompAddPath(graph, id, *path, rule, subpaths) : -1;
}

std::optional<GPS_upath> GPS_pathcomp_result_upath(GPS_PathComp& graph, uint32_t wanted) {
  const PathRef result = GPS_pathcomp_result_path(graph, wanted);
  if (!result) return {};
  // Labelled with the matrix in force now, so it must be the same as when the upaths were added.
  return GPS_upath{result, gstate().ctm};
}

std::optional<GPS_upath> GPS_intersect_upaths(const GPS_upath& a, FillRule rule_a,
                                              const GPS_upath& b, FillRule rule_b) {
  return on_upaths(GPS_intersect_paths, a, rule_a, b, rule_b);
}

std::optional<GPS_upath> GPS_difference_upaths(const GPS_upath& a, FillRule rule_a,
                                               const GPS_upath& b, FillRule rule_b) {
  return on_upaths(GPS_difference_paths, a, rule_a, b, rule_b);
}

std::optional<GPS_upath> GPS_common_edges_upaths(const GPS_upath& a, FillRule rule_a,
                                                 const GPS_upath& b, FillRule rule_b) {
  return on_upaths(GPS_get_common_edges, a, rule_a, b, rule_b);
}

}  // namespace rip::plugin::trapper
