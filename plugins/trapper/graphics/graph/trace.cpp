// Reading results out of a resolved graph. Edges that came from one line or curve become one again.
#include "plugins/trapper/base/host.h"
#include "plugins/trapper/graphics/graph/graph.h"

namespace rip::plugin::trapper {
namespace {

// Sides in a row that follow one line or curve.
struct Run {
  // Sources of the first and last side, in walking order. They differ only where the run passes
  // from one step of a curve to the next.
  uint32_t first_source, last_source;
  bool reversed;
  uint32_t from, to;  // vertices
};

class Tracer {
 public:
  explicit Tracer(GPS_PathComp& graph) : graph_(graph), seen_(graph.faces.size()) {}

  // `wanted(left, right)` is asked about the values on the two sides of a boundary.
  template <typename Wanted>
  PathRef trace(Wanted wanted) {
    // Side and `side ^ 1` are the two sides of one edge, so the second value is the one across the
    // boundary.
    const auto is_wanted = [&](uint32_t side) {
      return wanted(graph_.value(side), graph_.value(side ^ 1));
    };
    // Both conditions in use reject a side with equal values across it, so a loop starts on a true
    // boundary and never on an edge inside a region.
    for (uint32_t start = 0; start < seen_.size(); start++) {
      if (seen_[start] || !is_wanted(start)) continue;
      collect_loop(start);
      // Begin behind a gap, so that no chain is cut in two.
      const auto gap = std::ranges::find_if_not(loop_, is_wanted);
      const bool closed = gap == loop_.end();
      // With W wanted and G not, W W G W becomes G W W W: one chain of three, not chains of two
      // and one. Without a gap this changes nothing and the chain is closed.
      std::ranges::rotate(loop_, gap);
      for (const uint32_t side : loop_) {
        if (is_wanted(side)) {
          add_side(side);
        } else {
          write_chain(false);
        }
      }
      write_chain(closed);
    }
    return path_;
  }

 private:
  // Round a region of faces with one value; the edges inside it are passed over.
  void collect_loop(uint32_t side) {
    loop_.clear();
    while (!seen_[side]) {
      poll_host();
      seen_[side] = true;
      loop_.push_back(side);
      side = graph_.next_side[side];
      while (graph_.value(side) == graph_.value(side ^ 1)) side = graph_.next_side[side ^ 1];
    }
  }

  // A curve's steps are neighbouring sources. After source 7 of a curve, 8 continues a forward run
  // and 6 a reversed one. A line continues only as the same source.
  bool continues(const Run& run, uint32_t source, bool reversed) const {
    if (reversed != run.reversed) return false;
    if (source == run.last_source) return true;
    const uint32_t curve = graph_.sources[source].curve;
    return curve != kNone && curve == graph_.sources[run.last_source].curve &&
           source == (reversed ? run.last_source - 1 : run.last_source + 1);
  }

  // Coinciding lines leave several sources on one edge. One that carries on the last run is
  // preferred; otherwise the lowest starts a new run, so the choice does not depend on their
  // order.
  void add_side(uint32_t side) {
    Run fresh = {kNone, kNone, false, graph_.tail(side), graph_.head(side)};
    uint32_t continuation = kNone;
    graph_.for_each_source(side, [&](uint32_t source, bool reversed) {
      if (!runs_.empty() && continues(runs_.back(), source, reversed)) continuation = source;
      if (source < fresh.first_source) fresh = {source, source, reversed, fresh.from, fresh.to};
    });
    if (continuation == kNone) return runs_.push_back(fresh);
    runs_.back().last_source = continuation;
    runs_.back().to = fresh.to;
  }

  // Where on its curve a vertex is that lies on one of the curve's steps.
  double parameter(uint32_t source_index, uint32_t vertex) const {
    const GraphSource& source = graph_.sources[source_index];
    const GPS_point start = graph_.vertices[source.from];
    const GPS_point step = graph_.vertices[source.to] - start;
    // Projected onto the chord and clamped, since snapping can move a vertex slightly off the
    // step. Halfway along step 2 of 8 gives (2 + 0.5) / 8 = 0.3125.
    const double part = dot(graph_.vertices[vertex] - start, step) / squared(step);
    return (source.step + std::clamp(part, 0.0, 1.0)) / graph_.curves[source.curve].steps;
  }

  void pc_reconstruct_path(const Run& run) {
    const uint32_t curve = graph_.sources[run.first_source].curve;
    if (curve == kNone) return path_->lineto(graph_.vertices[run.to]);
    // A reversed run has the larger parameter first. The end point is the vertex itself and not
    // the computed end of the piece, so that neighbours join exactly.
    const GPS_curve piece = graph_.curves[curve].curve.part(parameter(run.first_source, run.from),
                                                            parameter(run.last_source, run.to));
    path_->curveto(piece.control1, piece.control2, graph_.vertices[run.to]);
  }

  void write_chain(bool closed) {
    if (runs_.empty()) return;
    Run& first = runs_.front();
    // A closed loop may start in the middle of a line. The last run then leads into the first,
    // which takes over its beginning.
    if (closed && runs_.size() > 1 && continues(runs_.back(), first.first_source, first.reversed)) {
      first.first_source = runs_.back().first_source;
      first.from = runs_.back().from;
      runs_.pop_back();
    }
    path_->moveto(graph_.vertices[first.from]);
    for (const Run& run : runs_) pc_reconstruct_path(run);
    if (closed) path_->closepath();
    runs_.clear();
  }

  GPS_PathComp& graph_;
  PathRef path_ = GPS_new_path();
  Vec<uint8_t> seen_;  // of each side
  Vec<uint32_t> loop_;
  Vec<Run> runs_;
};

// A boundary between two values other than 0, taken from the higher side so that it comes once: 3
// beside 2 counts, 2 beside 3 and 3 beside 0 do not.
bool is_common(uint32_t left, uint32_t right) {
  return left > right && right != 0;
}

}  // namespace

// `wanted` matters only in overlay mode; elsewhere the region of value 1 is outlined. Null when
// the graph cannot be resolved.
PathRef GPS_pathcomp_result_path(GPS_PathComp& graph, uint32_t wanted) {
  if (graph.mode == GraphMode::select_traps) return GPS_pathcomp_common_path(graph);
  if (GPS_pathcomp_resolve(graph) < 0) return nullptr;
  if (graph.mode != GraphMode::overlay) wanted = 1;
  return Tracer(graph).trace(
      [&](uint32_t left, uint32_t right) { return left == wanted && right != wanted; });
}

PathRef GPS_pathcomp_common_path(GPS_PathComp& graph) {
  if (GPS_pathcomp_resolve(graph) < 0) return nullptr;
  return Tracer(graph).trace(is_common);
}

// Answers 1 when no boundary passes `is_common`, so an area of value 1 surrounded by 0 still
// counts as empty. -1 means that resolving failed.
int GPS_pathcomp_is_empty(GPS_PathComp& graph) {
  if (GPS_pathcomp_resolve(graph) < 0) return -1;
  for (uint32_t side = 0; side < graph.faces.size(); side++) {
    if (is_common(graph.value(side), graph.value(side ^ 1))) return 0;
  }
  return 1;
}

}  // namespace rip::plugin::trapper
