// An edge, and the areas that lie over and near it. That costs what comes near the edge: the areas
// are never compared with each other, however often they cross.
#pragma once

#include <functional>

#include "plugins/trapper/primitives/area.h"

namespace rip::plugin::trapper {

// Calls `each(chain)` for the open and closed chains of a path.
template <typename Each>
void veForEachChain(const PathRef& edge, Each each) {
  PathRef chain;
  for (GPS_path_walk walk(*edge); const GPS_pathelement* line = walk.next();) {
    if (line->kind == SegmentKind::moveto) {
      if (chain) each(chain);
      chain = GPS_new_path();
      chain->moveto(line->to);
    } else if (line->kind == SegmentKind::closepath) {
      chain->closepath();
    } else if (line->kind == SegmentKind::curveto) {
      chain->curveto(line->control1, line->control2, line->to);
    } else {
      chain->lineto(line->to);
    }
  }
  if (chain) each(chain);
}

double veLength(const PathRef& path);
// Parts that run round in opposite ways take each other away. Below zero if it runs clockwise.
double veSignedArea(const PathRef& path);
double veAreaAround(const PathRef& path);
// The lesser side of one with that area and outline.
double veWidthOfBox(double area, double outline);

// Chains of lines, of which more and more is hidden.
class VeEdge {
 public:
  // Well above what comes of corners, where the strips beside two lines don't quite meet.
  static constexpr double kShortest = 6.4e-3;

  // What is hidden or open for less than `shortest` is as what lies beside it.
  explicit VeEdge(const PathRef& path, double shortest = kShortest);

  enum class Sides { left, right, both, each };
  // Hides the parts that have the area on one of these sides, or on each, so far away at the most.
  void hide_under(const VeArea& area, Sides sides, double reach = 0);
  // Only where it covers all that lies between: nothing `shows` behind it.
  void hide_under_all(const VeArea& area, Sides side, double reach,
                      const std::function<bool(GPS_point)>& shows);
  // Hides the parts beside which the area has ended that far away.
  void hide_without(const VeArea& area, Sides side, double reach);
  // Hides the parts unless the area covers all, or nothing, within `reach` on the left or right.
  enum class Covers { all, nothing };
  void hide_unless(Covers covers, const VeArea& area, Sides side, double reach);
  // Hides what lies farther than `reach` from the area's outline, inside or outside.
  enum class Where { inside, outside };
  void hide_beyond(const VeArea& area, Where where, double reach);

  void show_all();
  // What another one of the same path does.
  void show_like(const VeEdge& other);
  // Of what a single call has hidden.
  double hidden_length() const;
  bool is_hidden() const { return open_lines_ == 0; }
  // The path itself when nothing has hidden a part of it.
  PathRef rest() { return stretches(true); }
  PathRef hidden() { return stretches(false); }

 private:
  struct Gap {
    uint32_t line;
    double from, to;  // along it
  };
  struct Chain {
    uint32_t end;  // behind its last line
    bool closed;
  };

  template <typename Divide>
  void compare(const VeArea& area, std::span<const VeArea::Part> parts, double reach,
               bool when_covered, Divide divide);
  template <typename Hides>
  void hide_parts(uint32_t line, Hides hides);
  void hide(uint32_t line);
  void hide(uint32_t first, uint32_t end);
  PathRef stretches(bool open);

  PathRef path_;
  double shortest_;
  VeLineRuns edge_;
  Vec<Chain> chains_;
  Vec<uint8_t> hidden_;  // of each line, when all of it is
  size_t open_lines_ = 0;
  Vec<Gap> gaps_;  // in the other lines

  // Of the line at hand: where an area's outline comes near it, and how that divides it.
  Vec<const VeLine*> lines_near_;
  Vec<std::pair<double, double>> near_;
  Vec<double> places_;
};

}  // namespace rip::plugin::trapper
