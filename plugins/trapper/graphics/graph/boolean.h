// Set operations on filled paths. Either rule fills a result. Null is a failure, with the error
// set; an empty result is an empty path.
#pragma once

#include "plugins/trapper/graphics/graph/graph.h"
#include "plugins/trapper/graphics/upath.h"

namespace rip::plugin::trapper {

// Each subpath is filled on its own, so that none is a hole in another.
PathRef GPS_self_union_path(const PathRef& path, FillRule rule);
int GPS_self_union_current_path();

PathRef GPS_intersect_paths(const PathRef& a, FillRule rule_a, const PathRef& b, FillRule rule_b);
// When the two lie apart this is `a` itself, which still needs its own rule.
PathRef GPS_difference_paths(const PathRef& a, FillRule rule_a, const PathRef& b, FillRule rule_b);
// The edges that have paths on both sides, but not the same ones: open and closed chains.
PathRef GPS_get_common_edges(const PathRef& a, FillRule rule_a, const PathRef& b, FillRule rule_b);

// A user path into a graph, and a graph's result as one, under the current matrix.
int GPS_pathcomp_add_upath(GPS_PathComp& graph, uint32_t id, const GPS_upath& upath, FillRule rule,
                           Subpaths subpaths = Subpaths::together);
std::optional<GPS_upath> GPS_pathcomp_result_upath(GPS_PathComp& graph, uint32_t wanted = 1);

// The set operations for user paths, under the current matrix. Nothing is a failure.
std::optional<GPS_upath> GPS_intersect_upaths(const GPS_upath& a, FillRule rule_a,
                                              const GPS_upath& b, FillRule rule_b);
std::optional<GPS_upath> GPS_difference_upaths(const GPS_upath& a, FillRule rule_a,
                                               const GPS_upath& b, FillRule rule_b);
std::optional<GPS_upath> GPS_common_edges_upaths(const GPS_upath& a, FillRule rule_a,
                                                 const GPS_upath& b, FillRule rule_b);

}  // namespace rip::plugin::trapper
