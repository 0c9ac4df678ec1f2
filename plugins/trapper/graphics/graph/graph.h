// The path-composition graph: paths laid over each other, from which unions, intersections,
// differences and the edges that need a trap are read.
//
// Its daily input is degenerate, so only one step knows the tolerance. Points snap to vertices, and
// edges are split where they cross or pass a vertex, until exact arithmetic finds them planar
// (resolve.cpp). Splitting keeps every ring closed, so the winding numbers of the faces, found by
// exact tests alone (faces.cpp), cannot disagree. Results are the boundaries between faces, put
// together again into the lines and curves that they came from (trace.cpp).
#pragma once

#include "plugins/trapper/graphics/graph/vertices.h"
#include "plugins/trapper/graphics/path.h"

namespace rip::plugin::trapper {

constexpr double kGraphTolerance = 0.00001;

enum class GraphMode {
  overlay,       // a face knows the set of paths that cover it
  unite,         // faces that any path covers
  intersect,     // faces that all cover
  subtract,      // faces that path 0 alone covers
  select_traps,  // edges between the visible parts of two objects
};

// What a path is in the mode `select_traps`. They come in this order; croppers may repeat or be
// missing. An object covers what its path and all of its croppers cover.
enum TrapPathKind : uint32_t {
  kBoundingBox,
  kLower,
  kLowerCropper,
  kUpper,
  kUpperCropper,
};

enum class Subpaths { together, each_alone };

// Which source segments run along an edge: one, or a pair of further origins.
struct EdgeOrigin {
  uint32_t index : 30;  // of the source or the pair
  uint32_t is_pair : 1;
  uint32_t reversed : 1;  // against the edge

  EdgeOrigin flipped_if(bool flip) const { return {index, is_pair, reversed != flip}; }
};

struct GraphEdge {
  uint32_t from, to;
  EdgeOrigin origin;
  bool fresh;  // not yet compared with the edges near it
};

// A line of an added path, or a step of one of its curves.
struct GraphSource {
  uint32_t layer;
  uint32_t from, to;  // vertices
  uint32_t curve;     // or kNone
  uint32_t step;
};

struct GraphCurve {
  GPS_curve curve;
  uint32_t steps;
};

// Rings that have one winding number: a path, or one of its subpaths.
struct GraphLayer {
  FillRule rule;
  uint32_t id;
};

// An object of the mode `select_traps`.
struct GraphGroup {
  TrapPathKind kind;
  uint32_t path_count;
};

struct GPS_PathComp {
  // A tolerance that is not above 0 is 0.01.
  GPS_PathComp(double tolerance, GraphMode mode)
      : mode(mode), vertices(tolerance > 0 ? tolerance : 0.01) {}

  // An edge has two sides: 2e runs from its first vertex, 2e + 1 back. A side's face is to its
  // left.
  uint32_t tail(uint32_t side) const {
    return side & 1 ? edges[side / 2].to : edges[side / 2].from;
  }
  uint32_t head(uint32_t side) const { return tail(side ^ 1); }
  uint32_t value(uint32_t side) const { return face_values[faces[side]]; }

  // Calls `each(source, reversed)` for all that run along a side.
  template <typename Each>
  void for_each_source(uint32_t side, Each each) {
    EdgeOrigin origin = edges[side / 2].origin.flipped_if(side & 1);
    for (;;) {
      for (; origin.is_pair; origin = origin_pairs[origin.index][1].flipped_if(origin.reversed)) {
        pending_origins.push_back(origin_pairs[origin.index][0].flipped_if(origin.reversed));
      }
      each(uint32_t(origin.index), bool(origin.reversed));
      if (pending_origins.empty()) return;
      origin = pending_origins.back();
      pending_origins.pop_back();
    }
  }

  GraphMode mode;
  int32_t error = 0;  // once set, every operation fails with it

  // What was added.
  Vec<GraphLayer> layers;
  Vec<GraphSource> sources;
  Vec<GraphCurve> curves;
  uint32_t ids_present = 0;   // a bit for each, but in `select_traps`
  Vec<uint32_t> group_of_id;  // in `select_traps`
  Vec<GraphGroup> groups;

  VertexSet vertices;
  Vec<GraphEdge> edges;
  Vec<std::array<EdgeOrigin, 2>> origin_pairs;
  Vec<EdgeOrigin> pending_origins;  // the stack of `for_each_source`

  // What resolving finds. A face with holes is several of these "faces", one for each boundary.
  bool resolved = true;
  Vec<uint32_t> next_side;  // along the face
  Vec<uint32_t> faces;      // of each side
  // The set of ids in `overlay`; kLowerShows, kUpperShows or 0 in `select_traps`; else 1 or 0.
  Vec<uint32_t> face_values;

  static constexpr uint32_t kLowerShows = 1, kUpperShows = 2;
};

// `id` is a TrapPathKind, or in the other modes a mask whose highest bit is the path's id. Curves
// are flattened at the current flatness. A path without segments is an error.
int GPS_PathCompAddPath(GPS_PathComp& graph, uint32_t id, const GPS_path& path, FillRule rule,
                        Subpaths subpaths = Subpaths::together);

// What follows does this by itself. More paths may be added afterwards.
int GPS_pathcomp_resolve(GPS_PathComp& graph);

// The outline of the faces that the mode selects, in `overlay` of those whose set is `wanted`; it
// does not cross itself. In `select_traps` the common path. Null when the graph has failed.
PathRef GPS_pathcomp_result_path(GPS_PathComp& graph, uint32_t wanted = 1);
// The chains of edges between faces that are covered, and covered differently; each edge once.
PathRef GPS_pathcomp_common_path(GPS_PathComp& graph);
// 1 when that path would be empty, 0 when not, or -1.
int GPS_pathcomp_is_empty(GPS_PathComp& graph);

}  // namespace rip::plugin::trapper
