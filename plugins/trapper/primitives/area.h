// Outlines as lines, for those who ask what lies near an edge again and again.
#pragma once

#include <span>

#include "plugins/trapper/primitives/prim_path.h"

namespace rip::plugin::trapper {

struct VeLine {
  GPS_point from, to;

  GPS_box box() const { return GPS_box::around(from, to); }
};

// Lines in runs, and these in groups, most of which can be passed over.
struct VeLineRuns {
  struct Run {
    GPS_box box;
    uint32_t first, end;
  };

  std::span<const VeLine> lines_of(const Run& run) const {
    return std::span(lines).subspan(run.first, run.end - run.first);
  }
  std::span<const Run> runs_of(const Run& group) const {
    return std::span(runs).subspan(group.first, group.end - group.first);
  }
  void clear();
  // Makes runs of the lines that have none yet, and groups of those runs.
  void divide();

  Vec<VeLine> lines;
  Vec<Run> runs;
  Vec<Run> groups;
};

// Where all of some outlines cover.
class VeArea {
 public:
  struct Part {
    FillRule rule;
    uint32_t first, end;  // of its groups
    bool is_level;        // a ray down meets fewer of its lines than one to the left
  };

  void assign(std::span<const VeOutline> outlines);

  bool contains(GPS_point p) const { return contains(p, parts_); }
  // The same of some of the outlines.
  bool contains(GPS_point p, std::span<const Part> parts) const;
  // All of it, and by far: an outline near it counts against that.
  bool covers(const GPS_box& box) const;
  const VeLineRuns& outline() const { return outline_; }
  // One for each outline.
  std::span<const Part> parts() const { return parts_; }
  std::span<const VeLineRuns::Run> groups_of(std::span<const Part> parts) const {
    if (parts.empty()) return {};
    return std::span(outline_.groups).first(parts.back().end).subspan(parts.front().first);
  }
  // Around all that it covers.
  const GPS_box& box() const { return box_; }

 private:
  // The groups of a part with thousands, such as a traced colour with all its specks, by where they
  // lie across the ray.
  struct Strips {
    double from = 0, size = 0;
    Vec<Vec<uint32_t>> groups;
  };
  const Strips* strips_of(const Part& part) const;

  VeLineRuns outline_;
  GPS_box box_;
  Vec<Part> parts_;
  mutable Vec<Strips> strips_;  // one for each part, when somebody has asked
};

}  // namespace rip::plugin::trapper
