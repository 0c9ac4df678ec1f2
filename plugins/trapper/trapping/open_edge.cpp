// Outlines often run along the edge itself. So nothing is decided on the edge, but a hair beside
// it: a line is divided where an outline enters or leaves the narrow strip around it, and beside
// the middle of each part one looks at what covers it.
#include "plugins/trapper/trapping/open_edge.h"

#include "plugins/trapper/base/host.h"
#include "plugins/trapper/graphics/gstate.h"

namespace rip::plugin::trapper {
namespace {

// Well above the tolerance by which outlines that coincide may differ.
constexpr double kBeside = 1e-4;

// What lies within `reach` of a line.
class Strip {
 public:
  // The length is taken from `way_`, so that member must stay declared before `length_`. The axis
  // must not be a point, for nearly everything here divides by its length.
  Strip(const VeLine& axis, double reach)
      : axis_(axis), way_(axis.to - axis.from), length_(trapper::length(way_)), reach_(reach) {}

  double length() const { return length_; }
  GPS_point at(double along) const { return between(axis_.from, axis_.to, along / length_); }
  // A vector as long as the reach, pointing left. For a way of (3, 4) and a reach of 0.5 it is
  // (-0.4, 0.3).
  GPS_point side() const { return turned_left(way_) * (reach_ / length_); }

  // From where to where along the axis it lies in the strip, if it does.
  void add_part_of(const VeLine& line, Vec<std::pair<double, double>>& parts) const {
    add_part_of(line, -reach_, reach_, parts);
  }
  // The same between two heights, of which those on the left are positive.
  void add_part_of(const VeLine& line, double lowest, double highest,
                   Vec<std::pair<double, double>>& parts) const {
    const GPS_point a = line.from - axis_.from, b = line.to - axis_.from;
    // Divided by the length, the cross product gives the distance from the axis, positive on the
    // left, and the dot product the distance along it.
    const double height_a = cross(way_, a) / length_, height_b = cross(way_, b) / length_;
    if (std::min(height_a, height_b) > highest || std::max(height_a, height_b) < lowest) return;
    const double along_a = dot(way_, a) / length_, along_b = dot(way_, b) / length_;
    // An end outside the strip is moved along its line to the border. With heights from -1 to 1, a
    // line from (2, -3) to (6, 1), seen along the axis, enters at 2 + 4 * (2 / 4) = 4, so its part
    // is 4 to 6. A parallel line that gets here has both ends inside, so the division by zero is
    // not reached.
    const auto end = [&](double height, double along) {
      const double inside = std::clamp(height, lowest, highest);
      if (inside == height) return along;
      return along_a + (along_b - along_a) * ((inside - height_a) / (height_b - height_a));
    };
    // The braces matter: given a list, minmax returns values, whereas with two arguments it would
    // return references to temporaries.
    const auto [from, to] = std::minmax({end(height_a, along_a), end(height_b, along_b)});
    // Parts up to one reach past either end are kept, and are not trimmed to the axis. So a place
    // may be negative or beyond the length.
    if (from <= length_ + reach_ && to >= -reach_) parts.emplace_back(from, to);
  }

  void divide_at(double along, Vec<double>& places) const {
    // The two ends themselves are left out, since `compare` has already put them among the places.
    if (along > 0 && along < length_) places.push_back(along);
  }
  void divide_at_ends(const Vec<std::pair<double, double>>& parts, Vec<double>& places) const {
    for (const auto& [from, to] : parts) {
      divide_at(from, places);
      divide_at(to, places);
    }
  }

 private:
  VeLine axis_;
  GPS_point way_;
  double length_, reach_;
};

// Much of a slanted line's own box is far from it.
bool passes_by(const VeLine& line, double reach, const GPS_box& box) {
  // Keeps a box that lies just at the limit from being dismissed by a rounding error.
  constexpr double kRounding = 1e-6;
  const GPS_point way = line.to - line.from;
  // Half the extent of the box across the line. This and `aside` are both multiplied by the line's
  // length, which saves a division. For a way of (10, 10) and a 2 by 2 box centred at (8, 0) from
  // its start, 80 - 20 = 60, and 60 / 14.1 is a distance of about 4.2.
  const double half = (std::abs(way.x) * box.height() + std::abs(way.y) * box.width()) / 2;
  const double aside = std::abs(cross(way, box.centre() - line.from)) - half;
  return aside > 0 && aside > (reach + kRounding) * length(way);
}

// Puts a chain together again from its open and its hidden stretches.
class ChainWriter {
 public:
  // Of those stretches that are open, or of the others.
  ChainWriter(GPS_path& path, bool open, double shortest)
      : path_(path), open_(open), shortest_(shortest) {}

  void add(const VeLine& piece, bool open) {
    // The stretch must be there before `leaves_out` is asked, which looks at the last one.
    if (stretches_.empty() || stretches_.back().open != open) stretches_.push_back({{}, open, 0});
    if (leaves_out(open)) return;
    stretches_.back().pieces.push_back(piece);
    stretches_.back().length += length(piece.to - piece.from);
  }

  // Whether more of the stretch under way makes no difference: the others are only kept while they
  // may melt away.
  bool leaves_out(bool open) const {
    // Once a stretch of the unwanted kind is long enough not to melt, its pieces will not be
    // written, so neither they nor its further length matter.
    return open != open_ && !stretches_.empty() && stretches_.back().open == open &&
           stretches_.back().length >= shortest_;
  }
  bool has_all() const { return has_all_; }
  void leave_out_chain() { has_all_ = false; }

  void finish(bool closed) {
    // Short gaps are closed before short open stretches are judged. With a shortest of 3, open 2,
    // hidden 1, open 2 becomes one open stretch of 5. The other way round, all of it would end up
    // hidden.
    melt_short(false);
    melt_short(true);
    const bool is_ring = closed && stretches_.size() == 1;
    // The start of a closed chain is no real break. If it begins and ends alike, its first stretch
    // is joined on behind the last, so that the pieces follow each other across the start.
    if (closed && !is_ring && stretches_.front().open == stretches_.back().open) {
      append(stretches_.back(), stretches_.front());
      stretches_.erase(stretches_.begin());
    }
    for (const Stretch& stretch : stretches_) {
      if (stretch.open == open_) write(stretch.pieces, is_ring);
      has_all_ = has_all_ && stretch.open == open_;
    }
    stretches_.clear();
  }

 private:
  // Of the unwanted kind, the pieces and the length may be incomplete, so they serve only to
  // decide on melting.
  struct Stretch {
    Vec<VeLine> pieces;
    bool open;
    double length;
  };

  static void append(Stretch& stretch, const Stretch& more) {
    stretch.pieces.insert(stretch.pieces.end(), more.pieces.begin(), more.pieces.end());
    stretch.length += more.length;
  }

  void melt_short(bool open) {
    // Must be read before the list is taken away below. A stretch that is alone has no neighbour
    // to melt into, so another limit holds for it.
    const double shortest = stretches_.size() == 1 ? VeEdge::kShortest : shortest_;
    for (Stretch& stretch : std::exchange(stretches_, {})) {
      if (stretch.open == open && stretch.length < shortest) stretch.open = !open;
      // A stretch that was turned now has the state of its neighbours, and the three become one.
      if (stretches_.empty() || stretches_.back().open != stretch.open) {
        stretches_.push_back(std::move(stretch));
      } else {
        append(stretches_.back(), stretch);
      }
    }
  }

  void write(std::span<const VeLine> pieces, bool closed) {
    path_.moveto(pieces.front().from);
    // In a ring, the last piece is left to closepath: four pieces give a moveto, three linetos and
    // the closepath.
    for (const VeLine& piece : pieces.first(pieces.size() - closed)) path_.lineto(piece.to);
    if (closed) path_.closepath();
  }

  GPS_path& path_;
  const bool open_;
  const double shortest_;
  Vec<Stretch> stretches_;
  bool has_all_ = true;
};

}  // namespace

double veLength(const PathRef& path) {
  double sum = 0;
  for (GPS_path_walk walk(*path); const GPS_pathelement* element = walk.next();) {
    // The closing line counts as well. A curve would count only as the straight line between its
    // ends.
    if (element->kind != SegmentKind::moveto) sum += length(element->to - element->from);
  }
  return sum;
}

// Half the sum of the cross products of each line's ends. The square (0,0), (2,0), (2,2), (0,2)
// gives (0 + 4 + 4 + 0) / 2 = 4, and the same square run the other way -4. The subpaths must be
// closed.
double veSignedArea(const PathRef& path) {
  double twice_area = 0;
  for (GPS_path_walk walk(*path); const GPS_pathelement* element = walk.next();) {
    if (element->kind != SegmentKind::moveto) twice_area += cross(element->from, element->to);
  }
  return twice_area / 2;
}

double veAreaAround(const PathRef& path) {
  // The sign goes only after summing, so a hole that runs against its outline is subtracted.
  return std::abs(veSignedArea(path));
}

// The shorter side of a box with this area and this outline. Area 12 and outline 14 give half = 7,
// the root of 49 - 48 = 1, and (7 - 1) / 2 = 3. What is rounder than a square would have a
// negative root; it is taken as zero, which gives a quarter of the outline.
double veWidthOfBox(double area, double outline) {
  const double half = outline / 2;
  return (half - std::sqrt(std::max(half * half - 4 * area, 0.0))) / 2;
}

VeEdge::VeEdge(const PathRef& path, double shortest) : path_(path), shortest_(shortest) {
  const PathRef flat = GPS_flatten_path(path, gstate().flatness);
  edge_.lines.reserve(flat->segments().size());
  // A chain is stored as the index past its last line, so chains of three and four lines end at 3
  // and 7. One without lines is not stored.
  const auto end_chain = [&](bool closed) {
    const uint32_t end = uint32_t(edge_.lines.size());
    if (end > (chains_.empty() ? 0 : chains_.back().end)) chains_.push_back({end, closed});
  };
  for (GPS_path_walk walk(*flat); const GPS_pathelement* element = walk.next();) {
    if (element->kind == SegmentKind::moveto) {
      end_chain(false);
      continue;
    }
    // Lines without length are dropped, since `Strip` divides by the length. A closepath that adds
    // no line still marks its chain as closed.
    if (element->to != element->from) edge_.lines.push_back({element->from, element->to});
    if (element->kind == SegmentKind::closepath) end_chain(true);
  }
  end_chain(false);
  edge_.divide();
  // Comes last, as it sizes `hidden_` by the number of lines.
  show_all();
}

// Lines are known by their index here, so both edges must have been made from the same lines.
void VeEdge::show_like(const VeEdge& other) {
  open_lines_ = other.open_lines_;
  hidden_ = other.hidden_;
  gaps_ = other.gaps_;
}

void VeEdge::show_all() {
  open_lines_ = edge_.lines.size();
  hidden_.assign(open_lines_, false);
  gaps_.clear();
}

// Where these parts of the area's outline keep farther away from a line than `reach`, the line is
// covered as a whole or not at all, and it is hidden if that is as `when_covered` says. Other lines
// go to `divide(line, strip)`.
template <typename Divide>
void VeEdge::compare(const VeArea& area, std::span<const VeArea::Part> parts, double reach,
                     bool when_covered, Divide divide) {
  const VeLineRuns& outline = area.outline();
  // The outline is narrowed down in steps, first to the runs near a group, then to those near a
  // run, and last to the lines near a single line.
  Vec<const VeLineRuns::Run*> near_group, runs_near;
  // Where the line before ended.
  GPS_point end;
  bool is_known = false, covered = false;
  // No outline comes within reach of this line, so its cover cannot change along it, and one look
  // at its start is enough. A line that begins where it ended takes over the answer.
  const auto take_whole = [&](uint32_t index) {
    const VeLine& line = edge_.lines[index];
    if (!is_known || line.from != end) covered = area.contains(line.from, parts);
    is_known = true;
    end = line.to;
    if (covered == when_covered) hide(index);
  };
  const auto compare_run = [&](const VeLineRuns::Run& run) {
    const auto keeps_away = [near = run.box.grown(reach)](const VeLineRuns::Run* other) {
      return !other->box.meets(near);
    };
    runs_near = near_group;
    std::erase_if(runs_near, keeps_away);
    for (uint32_t i = run.first; i < run.end; i++) {
      if (hidden_[i]) {
        // The cover may change along a line that is skipped, so the next one has to look anew.
        is_known = false;
        continue;
      }
      lines_near_.clear();
      const GPS_box near = edge_.lines[i].box().grown(reach);
      for (const VeLineRuns::Run* other : runs_near) {
        if (!other->box.meets(near) || passes_by(edge_.lines[i], reach, other->box)) continue;
        for (const VeLine& line : outline.lines_of(*other)) {
          if (line.box().meets(near)) lines_near_.push_back(&line);
        }
      }
      if (!lines_near_.empty()) {
        const Strip strip(edge_.lines[i], reach);
        near_.clear();
        for (const VeLine* line : lines_near_) strip.add_part_of(*line, near_);
        // Boxes may meet though no line enters the strip. Then the line is still taken as a whole.
        if (!near_.empty()) {
          // With both ends among the places, the parts between them make up the whole line.
          places_.assign({0, strip.length()});
          divide(i, strip);
          is_known = false;
          continue;
        }
      }
      take_whole(i);
    }
  };
  for (const VeLineRuns::Run& group : edge_.groups) {
    const GPS_box near = group.box.grown(reach);
    // As most of a long edge does.
    if (!area.box().meets(near)) {
      // A group counts in runs and a run in lines, so the last run of the group tells where its
      // lines end.
      const uint32_t last = edge_.runs[group.end - 1].end;
      if (!when_covered) hide(edge_.runs[group.first].first, last);
      // Nothing of this group is covered, so a next line that goes on from its end needs no look
      // at the area.
      is_known = true;
      covered = false;
      end = edge_.lines[last - 1].to;
      continue;
    }
    poll_host();
    near_group.clear();
    for (const VeLineRuns::Run& other : area.groups_of(parts)) {
      if (!other.box.meets(near)) continue;
      for (const VeLineRuns::Run& run : outline.runs_of(other)) {
        if (run.box.meets(near)) near_group.push_back(&run);
      }
    }
    std::ranges::for_each(edge_.runs_of(group), compare_run);
  }
}

void VeEdge::hide(uint32_t line) {
  // The line must still be open, or it would be counted twice. `compare` passes over hidden ones.
  hidden_[line] = true;
  open_lines_--;
}

void VeEdge::hide(uint32_t first, uint32_t end) {
  const std::span lines = std::span(hidden_).subspan(first, end - first);
  // Some of these may be hidden already, so only the open ones are counted, and before they are
  // overwritten.
  open_lines_ -= size_t(std::ranges::count(lines, false));
  std::ranges::fill(lines, true);
}

// Between the places that divide it.
template <typename Hides>
void VeEdge::hide_parts(uint32_t line, Hides hides) {
  // Each part between two places is judged by its middle. Places 0, 10, 4 and 6 are tried at 2, 5
  // and 8, and if only 5 is hidden, the gap is 4 to 6.
  std::ranges::sort(places_);
  const size_t gaps_before = gaps_.size();
  bool all_hidden = true;
  for (size_t i = 1; i < places_.size(); i++) {
    if (places_[i] == places_[i - 1]) continue;
    const bool is_hidden = hides((places_[i - 1] + places_[i]) / 2);
    if (is_hidden) gaps_.push_back({line, places_[i - 1], places_[i]});
    all_hidden = all_hidden && is_hidden;
  }
  if (!all_hidden) return;
  // If every part is hidden, the gaps just added give way to the whole line, so that it leaves the
  // count of open lines.
  gaps_.resize(gaps_before);
  hide(line);
}

void VeEdge::hide_under(const VeArea& area, Sides sides, double reach) {
  compare(area, area.parts(), std::max(reach, kBeside), true,
          [&](uint32_t line, const Strip& strip) {
            strip.divide_at_ends(near_, places_);
            hide_parts(line, [&](double place) {
              const GPS_point on_edge = strip.at(place);
              const auto right = [&] { return area.contains(on_edge - strip.side()); };
              const auto left = [&] { return area.contains(on_edge + strip.side()); };
              // With `Sides::each`, both sides have to be covered. Left or right asks about that
              // side alone, and otherwise one covered side is enough.
              if (sides == Sides::each) return right() && left();
              return (sides != Sides::left && right()) || (sides != Sides::right && left());
            });
          });
}

void VeEdge::hide_under_all(const VeArea& area, Sides side, double reach,
                            const std::function<bool(GPS_point)>& shows) {
  // The strip's side points left, so the sign turns it to the side that is asked for.
  const double way = side == Sides::left ? 1 : -1;
  compare(area, area.parts(), reach, true, [&](uint32_t line, const Strip& strip) {
    strip.divide_at_ends(near_, places_);
    hide_parts(line, [&](double place) {
      const GPS_point on_edge = strip.at(place), far = strip.side() * way;
      // `far` is as long as the reach, so this scales it down to a hair beside the edge. There the
      // area must cover; at full reach it is also enough that nothing shows.
      return area.contains(on_edge + far * (kBeside / reach)) &&
             (area.contains(on_edge + far) || !shows(on_edge + far));
    });
  });
}

void VeEdge::hide_without(const VeArea& area, Sides side, double reach) {
  const double way = side == Sides::left ? 1 : -1;
  // A line far from the outline is hidden if it lies outside, as the area then cannot be there
  // within reach either.
  compare(area, area.parts(), reach, false, [&](uint32_t line, const Strip& strip) {
    strip.divide_at_ends(near_, places_);
    hide_parts(line,
               [&](double place) { return !area.contains(strip.at(place) + strip.side() * way); });
  });
}

void VeEdge::hide_unless(Covers covers, const VeArea& area, Sides side, double reach) {
  const bool when_covered = covers == Covers::nothing;
  const double way = side == Sides::left ? 1 : -1;
  // The zone leaves out a hair next to the edge. On the left with a reach of 0.5 it runs from
  // 0.0001 to 0.5, on the right from -0.5 to -0.0001.
  const auto [lowest, highest] = std::minmax({way * kBeside, way * reach});
  compare(area, area.parts(), reach, when_covered, [&](uint32_t line, const Strip& strip) {
    // What `compare` found spans both sides and the edge itself. It is replaced by what lies in
    // the zone, so an outline that runs along the edge does not count.
    near_.clear();
    for (const VeLine* other : lines_near_) strip.add_part_of(*other, lowest, highest, near_);
    strip.divide_at_ends(near_, places_);
    hide_parts(line, [&](double place) {
      const auto has = [&](const auto& part) { return part.first < place && place < part.second; };
      const GPS_point beside = strip.at(place) + strip.side() * (way * kBeside / reach);
      // Where an outline crosses the zone, the area covers neither all nor nothing of it, so the
      // place is hidden in both cases. Elsewhere, one point speaks for the whole zone.
      return std::ranges::any_of(near_, has) || area.contains(beside) == when_covered;
    });
  });
}

void VeEdge::hide_beyond(const VeArea& area, Where where, double reach) {
  const bool inside = where == Where::inside;
  const auto hide_beyond_parts = [&](std::span<const VeArea::Part> parts) {
    compare(area, parts, reach, inside, [&](uint32_t line, const Strip& strip) {
      // Each part is widened by the reach both ways. With a part from 4 to 5 and a reach of 2, the
      // line stays open from 2 to 7.
      for (const auto& [from, to] : near_) {
        strip.divide_at(from - reach, places_);
        strip.divide_at(to + reach, places_);
      }
      hide_parts(line, [&](double place) {
        const auto reaches = [&](const auto& part) {
          return part.first - reach <= place && place <= part.second + reach;
        };
        return std::ranges::none_of(near_, reaches) &&
               area.contains(strip.at(place), parts) == inside;
      });
    });
  };
  // An area without parts goes this way too, for the loop below would not look at the edge at all.
  if (inside || area.parts().empty()) return hide_beyond_parts(area.parts());
  // What is far from a clipped shape may be near its clip, whose sides are no edges there.
  for (const VeArea::Part& part : area.parts()) hide_beyond_parts({&part, 1});
}

double VeEdge::hidden_length() const {
  double sum = 0;
  for (size_t i = 0; i < hidden_.size(); i++) {
    if (hidden_[i]) sum += length(edge_.lines[i].to - edge_.lines[i].from);
  }
  for (const Gap& gap : gaps_) sum += gap.to - gap.from;
  return sum;
}

PathRef VeEdge::stretches(bool open) {
  // If all of the edge is wanted, the path goes back as it came, with its curves.
  if (open_lines_ == (open ? edge_.lines.size() : 0) && gaps_.empty()) return path_;
  // Gaps on lines that were later hidden as a whole are dropped, and the rest are sorted by line,
  // so that one iterator can follow the loop over the lines.
  std::erase_if(gaps_, [&](const Gap& gap) { return hidden_[gap.line]; });
  std::ranges::sort(gaps_, {}, [](const Gap& gap) { return std::pair(gap.line, gap.from); });
  PathRef path = GPS_new_path();
  ChainWriter writer(*path, open, shortest_);
  auto gap = gaps_.begin();
  uint32_t i = 0;
  const auto next_open = [&](uint32_t end) {
    return uint32_t(std::find(hidden_.begin() + i, hidden_.begin() + end, false) - hidden_.begin());
  };
  for (const auto& [end, closed] : chains_) {
    // A chain with no open line can be passed over without moving `gap`, since hidden lines have
    // no gaps left.
    if (open && next_open(end) == end) {
      i = end;
      writer.leave_out_chain();
      continue;
    }
    poll_host();
    for (; i < end; i++) {
      if (hidden_[i] && writer.leaves_out(false)) {
        // The hidden stretch is long enough already, so the loop jumps to the next open line.
        i = next_open(end);
        if (i == end) break;
      }
      const VeLine& line = edge_.lines[i];
      const double whole = length(line.to - line.from);
      double done = 0;
      const auto add_up_to = [&](double along, bool open) {
        // Gaps from several calls may overlap. On a line of 10 with gaps 2 to 5 and 4 to 7, the 4
        // is ignored, and the pieces are open to 2, hidden to 5 and to 7, then open to 10.
        if (along <= done) return;
        writer.add(
            {between(line.from, line.to, done / whole), between(line.from, line.to, along / whole)},
            open);
        done = along;
      };
      for (; gap != gaps_.end() && gap->line == i; ++gap) {
        add_up_to(gap->from, true);
        add_up_to(gap->to, false);
      }
      add_up_to(whole, !hidden_[i]);
    }
    writer.finish(closed);
  }
  // Melting may have left nothing out after all. Then the path as it came is better than its
  // flattened copy.
  return writer.has_all() ? path_ : path;
}

}  // namespace rip::plugin::trapper
