// One goes along the outline of each primitive that still shows, and looks at what is on both
// sides.
//
// The upper one of two neighbours has the edge between them: to the lower one it is hidden or lies
// a pixel off. So every edge is found once.
#include "plugins/trapper/trapping/borders.h"

#include "plugins/trapper/primitives/bounds.h"
#include "plugins/trapper/primitives/contents.h"
#include "plugins/trapper/primitives/crop.h"
#include "plugins/trapper/primitives/viewport.h"
#include "plugins/trapper/trapping/colour_rules.h"
#include "plugins/trapper/trapping/obstructors.h"
#include "plugins/trapper/trapping/page_pixels.h"
#include "plugins/trapper/trapping/rims.h"
#include "plugins/trapper/trapping/spread_path.h"
#include "plugins/trapper/trapping/spread_stroke.h"
#include "plugins/trapper/trapping/trap_places.h"
#include "plugins/trapper/trapping/twins.h"

namespace rip::plugin::trapper {
namespace {

using Number = PagePixels::Number;
using Sight = PagePixels::Sight;

// In pixels, from one place that is looked at to the next. On paper, 1/1200 inch is fine enough.
double step_size() {
  return std::max(1.0, ve().scale / 4);
}

// Outlines in such steps, numbered on.
class Steps {
 public:
  static constexpr uint32_t kSame = 2;  // a gap of so many is none

  struct Run {
    uint32_t first, last;

    bool goes_on_with(uint32_t step) const { return step <= last + 1 + kSame; }
  };

  // Calls `each(step, middle, side)`, with the place in pixels and the way one pixel to the left.
  template <typename Each>
  void follow(const VeCutPrim& prim, const PagePixels& pixels, Each each) {
    lines_.clear();
    rings_.clear();
    next_ = 0;
    for (const VeOutline& outline : prim.outlines) {
      GPS_point start, pen;
      const auto line_to = [&](GPS_point to) {
        if (to == pen) return;
        const GPS_point from = pixels.place_of(pen), way = pixels.place_of(to) - from;
        const double size = length(way);
        const uint32_t count = uint32_t(std::max(1.0, std::ceil(size / step_size())));
        const GPS_point side = turned_left(way) * (1 / size);
        for (uint32_t i = 0; i < count; i++) {
          each(next_ + i, from + way * ((i + 0.5) / count), side);
        }
        lines_.push_back({pen, to, next_, count});
        next_ += count;
        pen = to;
      };
      const auto finish = [&] {
        line_to(start);
        const size_t first = rings_.empty() ? 0 : rings_.back().end_line;
        if (first < lines_.size()) rings_.push_back({lines_[first].first, next_, lines_.size()});
        next_ += 2 * kSame;
      };
      for (const GPS_segment& segment : outline.path->segments()) {
        poll_host();
        if (segment.kind != SegmentKind::moveto) {
          line_to(segment.at);
          continue;
        }
        finish();
        start = pen = segment.at;
      }
      finish();
    }
  }

  double length_of(Run run) const { return (run.last + 1 - run.first) * step_size(); }
  GPS_point middle_of(Run run) const { return start_of((run.first + run.last + 1) / 2); }

  // Appends the stretches of the outlines that these runs are, each so much longer, and tells where
  // they end.
  void write(std::span<const Run> runs, uint32_t longer, bool has_round_ends, GPS_path& path,
             Vec<GPS_point>& ends) const {
    auto ring = rings_.begin();
    for (size_t i = 0; i < runs.size();) {
      while (runs[i].first >= ring->end) ++ring;
      size_t end = i + 1;
      while (end < runs.size() && runs[end].first < ring->end) end++;
      const auto of_ring = runs.subspan(i, end - i);
      i = end;
      const bool at_start = of_ring.front().first <= ring->first + kSame;
      const bool at_end = of_ring.back().last + 1 + kSame >= ring->end;
      const bool goes_round = at_start && at_end;
      if (goes_round && of_ring.size() == 1) {
        path.moveto(start_of(ring->first));
        write({ring->first, ring->end - 1}, path);
        path.closepath();
        continue;
      }
      for (size_t k = goes_round; k < of_ring.size(); k++) {
        const Run run = {std::max(of_ring[k].first, ring->first + longer) - longer,
                         std::min(of_ring[k].last + longer, ring->end - 1)};
        const bool goes_on = goes_round && k + 1 == of_ring.size();
        const uint32_t last = goes_on ? of_ring[0].last : run.last;
        // Joins are round, so a line that turns back has a round end.
        const GPS_point start = start_of(run.first);
        path.moveto(has_round_ends ? start + pixel_along(run.first) : start);
        if (has_round_ends) path.lineto(start);
        write(run, path);
        if (goes_on) write({ring->first, last}, path);
        if (has_round_ends) path.lineto(start_of(last + 1) - pixel_along(last));
        ends.push_back(start_of(of_ring[k].first));
        ends.push_back(start_of(of_ring[goes_on ? 0 : k].last + 1));
      }
    }
  }

 private:
  struct Line {
    GPS_point from, to;
    uint32_t first, count;  // steps
  };
  struct Ring {
    uint32_t first, end;  // steps
    size_t end_line;
  };

  const Line* line_of(uint32_t step) const {
    return &*(std::ranges::upper_bound(lines_, step, {}, &Line::first) - 1);
  }
  GPS_point pixel_along(uint32_t step) const {
    const Line& line = *line_of(step);
    return (line.to - line.from) * (rip_pixel() / length(line.to - line.from));
  }
  // Where a ring ends, that is its last line's.
  GPS_point start_of(uint32_t step) const {
    const Line& line = *line_of(step);
    return between(line.from, line.to, double(step - line.first) / line.count);
  }

  // From the path's current point on.
  void write(Run run, GPS_path& path) const {
    for (const Line* line = line_of(run.first); line->first + line->count <= run.last; ++line) {
      path.lineto(line->to);
    }
    path.lineto(start_of(run.last + 1));
  }

  Vec<Line> lines_;
  Vec<Ring> rings_;
  uint32_t next_ = 0;
};

}  // namespace

class VeBorderWalk {
 public:
  VeBorderWalk(VeBorders& borders, VeVp& viewport)
      : borders_(borders), viewport_(viewport), relations_(1 << 12) {}

  // Tile by tile. A trap that crosses from one to the next is one stroke all the same, of two
  // pieces.
  void go() {
    const VeFineFlatness fine;
    const GPS_bounds& page = pixels_.page();
    for (int32_t y = page.ymin; y <= page.ymax; y += kTileSide) {
      find_row({page.xmin, y, page.xmax, y + kTileSide - 1});
      for (int32_t x = page.xmin; x <= page.xmax; x += kTileSide) {
        go_over({x, y, x + kTileSide - 1, y + kTileSide - 1});
      }
    }
  }

 private:
  static constexpr int32_t kTileSide = 1024;
  static constexpr double kHair = 0.5;  // points

  struct Relation {
    Number spreader = 0, receiver = 0;
    bool spreads = false;
    bool centre_line = false, from_image = false, into_rich_black = false;
    double line_width = 0;
    double reach_behind = 0;  // the receiver, where that is thin, in pixels
    TrapColour colour = 0;    // of the spreader
  };
  struct Note {
    Number spreader, receiver;
    VeBorder::Place place;
    Steps::Run run;

    auto trap() const { return std::tuple(spreader, receiver, place); }
  };

  // A large page has thousands of tiles, and may have hundreds of thousands of primitives.
  void find_row(const GPS_bounds& tiles) {
    start(tiles);
    row_.clear();
    for (VePrim* prim : viewport_.atoms) {
      if (prim->object && pixels_.meets(*prim)) row_.push_back(prim);
    }
  }

  void start(const GPS_bounds& tile) {
    const int32_t margin = int32_t(std::min(reach_, double(kTileSide))) + 4;
    pixels_.start({tile.xmin - margin, tile.ymin - margin, tile.xmax + margin, tile.ymax + margin});
  }

  void go_over(const GPS_bounds& tile) {
    start(tile);
    const GPS_box part = pixels_.part();
    if (!pixels_.narrow_to_traps()) return;
    for (VePrim* prim : row_) pixels_.paint(*prim);
    if (!pixels_.has_edges()) return;
    const Vec<uint8_t> shows = pixels_.shown(viewport_.atoms.size());
    const auto is_in_tile = [&](GPS_point p) {
      return p.x >= tile.xmin && p.y >= tile.ymin && p.x < tile.xmax + 1 && p.y < tile.ymax + 1;
    };
    for (VePrim* prim : row_) {
      if (!shows[number_of(*prim)]) continue;
      own_ = number_of(*prim);
      VeCutPrim outlines = veCutPrim({prim}, part);
      veTrimToStrip(outlines, veStripAround(*prim));
      steps_.follow(outlines, pixels_, [&](uint32_t step, GPS_point p, GPS_point side) {
        if (is_in_tile(p) && places_.has_trap_at(p)) look(step, p, side);
      });
      add_noted();
    }
  }

  static double widest_trap() {
    double widest = 0;
    for (const int index : {kNormalWidth, kSmallTextWidth, kImageWidth, kBlackWidth}) {
      widest = std::max(widest, VeGetCurDefaultSpreadWidth(index));
    }
    return widest;
  }

  static Number number_of(const VePrim& prim) { return Number(prim.z_order + 1); }
  VePrim& prim_of(Number number) const { return *viewport_.atoms[number - 1]; }

  const Relation& relation(Number spreader, Number receiver) {
    Relation& known = relations_[(spreader * 0x9e3779b1u ^ receiver * 0x85ebca6bu) >> 20];
    if (known.spreader != spreader || known.receiver != receiver) {
      VePrim &a = prim_of(spreader), &b = prim_of(receiver);
      const VeSpreadInfo info = VePrimsShouldSpreadAgainst(a, b, viewport_);
      // Paper is no gap between two colours.
      const bool into_white = !vePrimIsIndeterminate(b) && RipColour::of(b).is_white();
      known = {spreader,
               receiver,
               bool(info),
               info.centre_line,
               info.from_image_side,
               info.reason == SpreadReason::into_rich_black};
      if (info) known.line_width = veSpreadLineWidth(info);
      if (!into_white && (info || info.reason == SpreadReason::colours_need_no_trap)) {
        known.reach_behind = reach_ / 2 + 1;
        // A contour takes less than the whole trap.
        if (b.has_object_width()) {
          known.reach_behind =
              std::min(known.reach_behind, veLineWidthBehind(info) / 2 * ve().scale);
        }
      }
      known.colour = info.spreader_colour.handle();
    }
    return known;
  }

  bool are_twins(Number one, Number other) const {
    const VePrim &a = prim_of(one), &b = prim_of(other);
    return vePrimIsIndeterminate(a) == vePrimIsIndeterminate(b) &&
           RipColour::of(a).has_same_tints(RipColour::of(b));
  }

  void note(Number spreader, Number receiver, VeBorder::Place place, uint32_t step) {
    if (!relation(spreader, receiver).spreads) return;
    constexpr size_t kAtATime = 8;
    const Note found = {spreader, receiver, place, {step, step}};
    for (Note& before : std::span(notes_).last(std::min(notes_.size(), kAtATime))) {
      if (before.trap() == found.trap() && before.run.goes_on_with(step)) {
        before.run.last = step;
        return;
      }
    }
    notes_.push_back(found);
  }

  // Whether what overprints there goes on above this one, which shows in `sight`.
  bool goes_on_above(Number number, Sight sight, Number other) const {
    for (; pixels_.top(sight) > number; sight = pixels_.below(sight)) {
      if (veOverprintAlike(prim_of(pixels_.top(sight)), prim_of(other))) return true;
    }
    return false;
  }

  // Whether a rich black of that ink shows there that lies above the spreader.
  bool is_rich_black(Sight sight, Number spreader, int32_t black) const {
    for (; pixels_.top(sight) > spreader; sight = pixels_.below(sight)) {
      if (veGoesOnInBlack(prim_of(pixels_.top(sight)), black)) return true;
      if (veLightensBlack(prim_of(pixels_.top(sight)), black)) return false;
    }
    return false;
  }

  // Whether the receiver has no edge of black there, as far as plates may move.
  bool lies_between_blacks(Number spreader, Number receiver, Sight beside, GPS_point p,
                           GPS_point way) {
    const Relation& trap = relation(spreader, receiver);
    if (!trap.into_rich_black) return false;
    const int32_t black = *RipColour::of(prim_of(receiver)).super_black_separation();
    if (!is_rich_black(beside, spreader, black)) return false;
    const double reach = trap.line_width / 2 * ve().scale;
    Sight last = beside;
    // No pixel is left out, for a rule may be as thin. The outline itself is up to two off.
    for (double depth = 2; depth < reach + 1; depth++) {
      const Sight sight = pixels_.at(p + way * depth);
      if (sight != last && !is_rich_black(sight, spreader, black)) return false;
      last = sight;
    }
    return true;
  }

  bool is_black_overprint(Number number) {
    std::optional<bool>& known = black_overprints_[number - 1];
    if (!known) known = veIsBlackOverprint(prim_of(number));
    return *known;
  }

  // Whether solid black overprints the lower one there, as far as plates may move.
  bool lies_under_black(Number lower, Sight beside, GPS_point p, GPS_point way) {
    Sight black = beside;
    while (pixels_.top(black) > lower &&
           (pixels_.top(black) >= own_ || !is_black_overprint(pixels_.top(black)))) {
      black = pixels_.below(black);
    }
    const Number number = pixels_.top(black);
    if (number <= lower) return false;
    for (double depth = 2; depth < kUnderBlack * reach_ + 1; depth++) {
      if (!pixels_.has(pixels_.at(p + way * depth), number)) return false;
    }
    return true;
  }

  // What lies behind the receiver within reach of the spreader, which shows in `beside`.
  void look_behind(Number spreader, Sight beside, Number receiver, uint32_t step, GPS_point p,
                   GPS_point ahead) {
    const double reach_behind = relation(spreader, receiver).reach_behind;
    if (reach_behind == 0) return;
    const double stride = std::max(step_size(), reach_ / 8);
    Sight last = 0;
    for (double depth = stride; depth < reach_ + 1; depth += stride) {
      const Sight sight = pixels_.at(p + ahead * depth);
      if (sight == last || pixels_.has(sight, spreader) || pixels_.has(sight, receiver)) continue;
      last = sight;
      for (Sight each = sight; each; each = pixels_.below(each)) {
        const Number found = pixels_.top(each);
        const bool is_deep = depth > reach_behind;
        if (!is_deep && !relation(spreader, found).spreads) continue;
        if (goes_on_above(spreader, beside, found)) continue;
        const bool is_twin = are_twins(receiver, found);
        if (!is_twin && is_deep) return;
        if (!is_twin && vePrimIsIndeterminate(prim_of(found))) continue;  // a line beside a line
        note(spreader, found, is_twin ? VeBorder::on_twin : VeBorder::behind, step);
      }
    }
  }

  // Where one no longer shows, and how far beside that it mustn't either: tips and crossings are as
  // thin, but only for a few pixels.
  struct Limit {
    GPS_point place, ahead;
  };
  bool is_thin(Number number, const Limit& limit) const {
    const auto has = [&](GPS_point p) { return pixels_.has(pixels_.at(p), number); };
    return !has(limit.place + limit.ahead) && !has(limit.place - limit.ahead);
  }

  // Whether the one that shows outside is a rim on what shows a little farther out.
  bool has_rim_outside(Sight outside, Sight beyond, const Limit& limit) const {
    const Number rim = top_below_own(outside), below = top_below_own(beyond);
    return rim && below && below < rim && !pixels_.has(beyond, rim) && !are_twins(rim, below) &&
           is_thin(rim, limit) && veHasRim(prim_of(rim), prim_of(own_), viewport_);
  }
  Number top_below_own(Sight sight) const {
    while (pixels_.top(sight) >= own_) sight = pixels_.below(sight);
    return pixels_.top(sight);
  }
  // Whether the primitive at hand is a rim there of what lies above it.
  bool is_rim(const Limit& limit) const {
    Sight sight = pixels_.at(limit.place);
    while (pixels_.below(sight)) sight = pixels_.below(sight);
    const Number lowest = pixels_.top(sight);
    return lowest > own_ && is_thin(own_, limit) && !RipColour::of(prim_of(lowest)).overprints() &&
           veHasRim(prim_of(own_), prim_of(lowest), viewport_);
  }

  // Whether the outline at hand goes round a crack at `p`: the contour goes on across from there,
  // and not only at a corner, or on both sides.
  bool is_crack(GPS_point p, GPS_point out, GPS_point ahead) {
    const auto has = [&](GPS_point place) { return pixels_.has(pixels_.at(place), own_); };
    const double width = veCrack() * ve().scale;
    const GPS_point far = p + out * width, near = p + out * 0.75,
                    aside = turned_left(out) * (width + 1);
    return ((has(far) && has(far + ahead) && has(far - ahead)) ||
            (has(near + aside) && has(near - aside))) &&
           veIsContour(prim_of(own_), viewport_);
  }

  void look(uint32_t step, GPS_point p, GPS_point side) {
    constexpr double kDeeper = 1.25, kShort = 4;
    // The outline goes round the outermost pixels, so between these it is up to one pixel off.
    Sight off_left = 0, off_right = 0;
    for (double aside = 0.25; aside < 2; aside += 0.25) {
      const Sight left = pixels_.at(p + side * aside), right = pixels_.at(p - side * aside);
      const bool on_left = pixels_.has(left, own_), on_right = pixels_.has(right, own_);
      if (!on_left && !on_right) {
        if (aside >= 1) return;
        off_left = left, off_right = right;
      }
      if (on_left == on_right) continue;
      const GPS_point out = on_left ? -side : side, ahead = turned_left(side) * kShort;
      const Sight inside = on_left ? left : right;
      if (is_rim({p - out * (aside + kDeeper), ahead})) return;
      if (is_crack(p + out * aside, out, ahead)) return;
      Sight outside = on_left ? off_left : off_right;
      if (!outside) outside = on_left ? right : left;
      const Limit limit = {p + out * (aside + kDeeper), ahead};
      const Sight beyond = pixels_.at(limit.place);
      const bool has_rim = has_rim_outside(outside, beyond, limit);
      look_at(step, p, out, aside, inside, outside, !has_rim);
      if (has_rim) look_at(step, p, out, aside, inside, beyond, true);
      return;
    }
  }

  // What shows outside may spread into the primitive at hand only if that `takes` it.
  void look_at(uint32_t step, GPS_point p, GPS_point out, double aside, Sight inside, Sight outside,
               bool takes) {
    for (Sight each = outside; each; each = pixels_.below(each)) {
      const Number other = pixels_.top(each);
      if (other > own_ || goes_on_above(own_, inside, other)) continue;
      if (!relation(other, own_).into_rich_black && lies_under_black(other, outside, p, out))
        continue;
      if (takes && !lies_between_blacks(other, own_, outside, p, out)) {
        note(other, own_, VeBorder::beside, step);
      }
      if (!lies_between_blacks(own_, other, inside, p, -out)) {
        note(own_, other, VeBorder::beside, step);
      }
      if (!reaches_behind_) continue;
      look_behind(own_, inside, other, step, p + out * aside, out);
      if (takes) look_behind(other, outside, own_, step, p, -out);
    }
  }

  void add_noted() {
    std::ranges::sort(notes_, {}, [](const Note& note) {
      return std::tuple_cat(note.trap(), std::tuple(note.run.first));
    });
    for (size_t i = 0; i < notes_.size();) {
      poll_host();
      const Note& first = notes_[i];
      runs_.clear();
      for (; i < notes_.size() && notes_[i].trap() == first.trap(); i++) {
        const Steps::Run run = notes_[i].run;
        if (!runs_.empty() && runs_.back().goes_on_with(run.first)) {
          runs_.back().last = std::max(runs_.back().last, run.last);
        } else {
          runs_.push_back(run);
        }
      }
      if (are_hairs(first.spreader, first.receiver))
        std::erase_if(runs_, [&](Steps::Run run) { return is_crossing(first, run); });
      if (relation(first.spreader, first.receiver).line_width / 2 >= kWideTrap)
        std::erase_if(runs_, [&](Steps::Run run) { return is_speck(first.spreader, run); });
      if (!runs_.empty()) add(first);
    }
    notes_.clear();
  }

  // Nobody sees paper where two so thin lines cross, and drawings of networks cross a million
  // times.
  bool are_hairs(Number one, Number other) const {
    const auto is_hair = [&](const VePrim& prim) {
      return prim.has_object_width() && prim.stroke_width < kHair * ve().point;
    };
    return is_hair(prim_of(one)) && is_hair(prim_of(other));
  }
  // The lower line goes on behind the one at hand: others may end there, as in an area of lines.
  bool is_crossing(const Note& pair, Steps::Run run) const {
    constexpr double kAslant = 6;
    constexpr int kWays = 16;
    VePrim& lower = prim_of(pair.spreader == own_ ? pair.receiver : pair.spreader);
    const double width = prim_of(own_).stroke_width;
    if (steps_.length_of(run) >= kAslant * std::max(width, double(lower.stroke_width)) * ve().scale)
      return false;
    if (pair.place != VeBorder::beside) return true;
    const GPS_point middle = steps_.middle_of(run);
    const VeArea& area = veGrid(viewport_).area_of(lower);
    const auto is_there = [&](GPS_point way) { return area.contains(middle + way); };
    for (int way = 0; way < kWays; way++) {
      const GPS_point ahead = heading(way * 2 * kPi / kWays);
      if (is_there(ahead * -(2 * rip_pixel())) && is_there(ahead * (1.5 * width))) return true;
    }
    return false;
  }

  bool is_speck(Number spreader, Steps::Run run) const {
    if (steps_.length_of(run) >= veSpeck() * ve().scale) return false;
    const GPS_point middle = steps_.middle_of(run), p = pixels_.place_of(middle);
    Sight last = 0;  // most places show the same
    const auto shows = [&](GPS_point way) {
      const Sight seen = pixels_.at(p + way * ve().scale);
      if (std::exchange(last, seen) == seen) return false;
      for (Sight sight = seen; sight; sight = pixels_.below(sight)) {
        if (veAreNextTo(prim_of(pixels_.top(sight)), prim_of(spreader))) return true;
      }
      return false;
    };
    const auto reaches = [&](GPS_point way) {
      return veGrid(viewport_).area_of(prim_of(spreader)).contains(middle + way);
    };
    return veIsLoneSpeck(shows, reaches);
  }

  VeBorder& border_of(Number spreader, Number receiver, VeBorder::Place place) {
    const Relation& trap = relation(spreader, receiver);
    // Both are clipped to the receiver, and a clip costs more than a stroke.
    if (place == VeBorder::on_twin && !trap.centre_line) place = VeBorder::beside;
    // A centre-line trap must lie above both.
    const bool with_upper = trap.centre_line && place == VeBorder::beside;
    const VeBorders::Key key = {
        prim_of(with_upper ? std::max(spreader, receiver) : receiver).z_order,
        prim_of(receiver).z_order, place, trap.colour, trap.line_width};
    VeBorder& border = borders_.borders_[key];
    if (!border.edge) border = {&prim_of(spreader), &prim_of(receiver), place, GPS_new_path()};
    return border;
  }

  GPS_path& edge_of_image(const Note& note) {
    const std::pair key(prim_of(note.spreader).z_order, prim_of(note.receiver).z_order);
    PathRef& edge = borders_.image_edges_[key];
    if (!edge) edge = GPS_new_path();
    return *edge;
  }

  void add(const Note& note) {
    const Relation trap = relation(note.spreader, note.receiver);
    const bool is_beside = note.place == VeBorder::beside;
    if (trap.from_image && !is_beside) return;
    GPS_path& edge = trap.from_image ? edge_of_image(note)
                                     : *border_of(note.spreader, note.receiver, note.place).edge;
    // Narrow traps meet others by going on for their own width: round ends would cost more than
    // they do.
    constexpr double kNarrow = 2.5;  // in pixels, and above 900 dpi in those of 900
    const bool is_narrow = trap.line_width * std::min(ve().scale, 3.0) < kNarrow;
    const double width = trap.line_width / 2 * ve().scale / step_size();
    // A wide one that is not clipped would stick out with a step round the corner.
    const bool is_clipped = !is_beside || !trap.centre_line;
    const bool has_round_ends = is_clipped && !is_narrow && !trap.from_image &&
                                !vePrimIsIndeterminate(prim_of(note.receiver));
    // Where a neighbour begins is known to a step.
    const double longer = is_narrow ? std::max(std::round(width), 1.0) : trap.from_image;
    ends_.clear();
    steps_.write(runs_, uint32_t(longer), has_round_ends, edge, ends_);
    if (trap.from_image || is_narrow || !is_beside) return;
    for (const GPS_point end : ends_) {
      if (is_clipped) {
        go_round(end, note);
      } else if (goes_on_at(end, note)) {
        veAddRoundEnd(edge, end);
      }
    }
  }

  // Calls `each(number)` for what meets a pair at the end of its edge.
  template <typename Each>
  void for_others_at(GPS_point end, const Note& pair, Each each) {
    const GPS_point p = pixels_.place_of(end);
    const VePrim &a = prim_of(pair.spreader), &b = prim_of(pair.receiver);
    const auto plays_no_part = [&](Number number) {
      return number == pair.spreader || number == pair.receiver ||
             (number && !PrimColorShouldObstruct(prim_of(number), a, b));
    };
    Number last = 0;
    for (size_t turn = 0; turn < around_.size(); turn++) {
      constexpr double kStraight = 1.5, kAslant = 1.06;
      constexpr GPS_point kWays[] = {{kStraight, 0},      {kAslant, kAslant}, {0, kStraight},
                                     {-kAslant, kAslant}, {-kStraight, 0},    {-kAslant, -kAslant},
                                     {0, -kStraight},     {kAslant, -kAslant}};
      around_[turn] = pixels_.at(p + kWays[turn]);
    }
    for (size_t turn = 0; turn < around_.size(); turn++) {
      Sight sight = around_[turn];
      if (turn > 0 && sight == around_[turn - 1]) continue;
      while (plays_no_part(pixels_.top(sight))) sight = pixels_.below(sight);
      const Number other = pixels_.top(sight);
      if (other && std::exchange(last, other) != other) each(other);
    }
  }

  // Side by side round that end.
  bool meet_there(Number one, Number other) const {
    for (size_t i = 0; i < around_.size(); i++) {
      const Sight here = around_[i], next = around_[(i + 1) % around_.size()];
      if (pixels_.has(here, one) && pixels_.has(next, other)) return true;
      if (pixels_.has(here, other) && pixels_.has(next, one)) return true;
    }
    return false;
  }

  bool goes_on_at(GPS_point end, const Note& pair) {
    const RipColour a = RipColour::of(prim_of(pair.spreader)),
                    b = RipColour::of(prim_of(pair.receiver));
    bool has_others = false, all_go_on = true;
    for_others_at(end, pair, [&](Number third) {
      has_others = true;
      all_go_on = all_go_on && veTrapGoesOnAt(prim_of(third), a, b);
    });
    return has_others && all_go_on;
  }

  // A corner may have the receiver's colour all round it, in several primitives. Those that lie
  // beside the spreader have an edge of their own there.
  void go_round(GPS_point end, const Note& pair) {
    for_others_at(end, pair, [&](Number third) {
      if (!meet_there(pair.spreader, third) && are_twins(pair.receiver, third) &&
          relation(pair.spreader, third).spreads) {
        veAddRoundEnd(*border_of(pair.spreader, third, VeBorder::on_twin).edge, end);
      }
    });
  }

  VeBorders& borders_;
  VeVp& viewport_;
  const double reach_ = widest_trap() * ve().scale;  // in pixels
  // A trap of one of the program's pixels ends where anything behind the receiver begins.
  const bool reaches_behind_ = reach_ >= 1.5;
  const VeTrapPlaces places_{viewport_, reach_ + step_size() + 4};
  PagePixels pixels_{viewport_, places_};
  Vec<Relation> relations_;
  Steps steps_;
  Vec<VePrim*> row_;  // what comes near the tiles at this height, from the bottom

  Vec<std::optional<bool>> black_overprints_ = Vec<std::optional<bool>>(viewport_.atoms.size());

  // Of the primitive at hand.
  Number own_ = 0;
  Vec<Note> notes_;
  Vec<Steps::Run> runs_;
  Vec<GPS_point> ends_;
  std::array<Sight, 8> around_ = {};  // the end at hand
};

VeBorders::VeBorders(VeVp& viewport) {
  VeBorderWalk(*this, viewport).go();
}

const VeBorders* veBorders(VeVp& viewport) {
  VePageGrid& grid = veGrid(viewport);
  if (!viewport.borders) {
    viewport.borders = grid.is_crowded() ? create<VeBorders>(viewport) : nullptr;
  }
  return *viewport.borders;
}

}  // namespace rip::plugin::trapper
