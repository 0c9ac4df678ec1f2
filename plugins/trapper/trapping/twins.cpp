// Finding a trap's twins. Most traps have none, and pay only for a look at their neighbours' tints.
#include "plugins/trapper/trapping/twins.h"

#include <ranges>

#include "plugins/trapper/graphics/graph/graph.h"
#include "plugins/trapper/graphics/path_cut.h"
#include "plugins/trapper/primitives/bounds.h"
#include "plugins/trapper/primitives/contents.h"
#include "plugins/trapper/primitives/crop.h"
#include "plugins/trapper/primitives/pathtext.h"
#include "plugins/trapper/primitives/viewport.h"
#include "plugins/trapper/trapping/obstructors.h"
#include "plugins/trapper/trapping/open_edge.h"
#include "plugins/trapper/trapping/spread_path.h"
#include "plugins/trapper/trapping/spread_stroke.h"

namespace rip::plugin::trapper {
namespace {

enum class Role { none, twin, other_colour };

struct Neighbour {
  VePrim* prim;
  Role role;  // on a side of the edge where the trap shows
};

bool is_twin_of(VePrim& prim, VePrim& other, RipColour other_colour) {
  if (!prim.trapping_candidate || prim.takes_no_spread) return false;
  // A trap's colour does not depend on the image, and one image often comes in strips.
  if (vePrimIsIndeterminate(prim) || vePrimIsIndeterminate(other)) {
    return vePrimIsIndeterminate(prim) && vePrimIsIndeterminate(other);
  }
  const RipColour colour = RipColour::of(prim);
  if (!colour.has_same_tints(other_colour) || colour.overprints() || other_colour.overprints()) {
    return false;
  }
  // Letters stand close all the time, and have traps of their own unless they touch.
  return !vePrimText(prim) || !vePrimText(other) || VePrimsZoneIntersect(prim, other);
}

Role role_of(VePrim& prim, const VeSpreadInfo& info) {
  if (&prim == &info.spreader || &prim == &info.receiver) return Role::none;
  if (info && is_twin_of(prim, info.receiver, info.receiver_colour)) return Role::twin;
  if (info.centre_line && is_twin_of(prim, info.spreader, info.spreader_colour)) return Role::twin;
  const RipColour colour = RipColour::of(prim);
  const bool may_take_trap = prim.trapping_candidate && !prim.takes_no_spread &&
                             !colour.is_white() && !colour.has_same_tints(info.receiver_colour) &&
                             !colour.has_same_tints(info.spreader_colour) &&
                             colour.density() >= info.spreader_colour.density();
  return may_take_trap ? Role::other_colour : Role::none;
}

// The bottom one first, the pair included.
Vec<Neighbour> neighbours_of(const PathRef& edge, double reach, const VeSpreadInfo& info,
                             VeVp& viewport) {
  Vec<Neighbour> neighbours;
  for (VePrim* prim : veGrid(viewport).near(edge, reach)) {
    // A picture below the spreader may be the one that spreads, though another lies above both.
    const bool is_other_picture =
        vePrimIsIndeterminate(info.receiver) &&
        veIsAbove(info.spreader, *prim, viewport) != info.spreader_is_above;
    neighbours.push_back({prim, is_other_picture ? Role::none : role_of(*prim, info)});
  }
  return neighbours;
}

// The edge of a thin outline is trapped as widely as the fill behind it would be.
double line_width_on(VePrim& twin, const VeSpreadInfo& info) {
  if (info.centre_line) return veSpreadLineWidth(info);
  const VeSpreadInfo with_twin = {info.spreader, twin, false, info.spreader_colour,
                                  info.receiver_colour};
  return std::max(veSpreadLineWidth(info), veSpreadLineWidth(with_twin));
}

// The most that any twin's trap reaches.
double widest_reach(const VeSpreadInfo& info) {
  VePrim plain;
  return line_width_on(plain, info) / 2;
}

Vec<GPS_point> open_ends(const GPS_path& edge) {
  Vec<GPS_point> ends;
  for (GPS_path_walk walk(edge); const GPS_pathelement* element = walk.next();) {
    if (element->kind == SegmentKind::moveto) {
      ends.insert(ends.end(), 2, element->to);
    } else if (element->kind == SegmentKind::closepath) {
      ends.resize(ends.size() - 2);
    } else {
      ends.back() = element->to;
    }
  }
  return ends;
}

// The places go from left to right.
bool is_among(std::span<const GPS_point> places, GPS_point p) {
  constexpr double kSame = 1e-6;
  auto place = std::ranges::lower_bound(places, p.x - kSame, {}, &GPS_point::x);
  for (; place != places.end() && place->x < p.x + kSame; ++place) {
    if (length(*place - p) < kSame) return true;
  }
  return false;
}

constexpr auto kEverywhere = [](GPS_point) { return true; };

// Traps that end where a third colour begins must meet there, perhaps round a corner.
template <typename Wanted>
PathRef with_round_ends(PathRef edge, Wanted wanted) {
  for (const GPS_point end : open_ends(*edge)) {
    poll_host();
    if (wanted(end)) veAddRoundEnd(edge.make_private(), end);
  }
  return edge;
}

// Not when it is a trap that lies on both sides of its edge.
bool ends_in_colour(GPS_point end, std::span<const Neighbour> neighbours,
                    const VeSpreadInfo& info) {
  const GPS_box speck = GPS_box::around(end, end).grown(rip_pixel());
  for (const Neighbour& each : std::views::reverse(neighbours)) {
    if (each.prim == &info.spreader || each.prim == &info.receiver) continue;
    if (!PrimColorShouldObstruct(*each.prim, info.lower(), info.upper())) continue;
    if (!veCutPrim({each.prim}, speck).outlines.empty())
      return veTrapGoesOnAt(*each.prim, info.spreader_colour, info.receiver_colour);
  }
  return false;
}

// Right only within the box.
VeOutline what_shows(VePrim& twin, std::span<VePrim* const> later, const GPS_box& box,
                     VeVp& viewport) {
  constexpr uint32_t kWhole = 1, kTakenAway = 2;
  // Long lines would cross each other all over the page.
  const auto within_box = [&](VePrim& prim) {
    const VeOutline outline = veGetClippedPrimPath({&prim}, viewport);
    return VeOutline{GPS_trim_path(outline.path, box, box).path, outline.rule};
  };
  const VeOutline whole = within_box(twin);
  if (whole.path->empty()) return whole;
  GPS_PathComp graph(kGraphTolerance, GraphMode::subtract);
  ve_check(GPS_PathCompAddPath(graph, kWhole, *whole.path, whole.rule));
  for (VePrim* prim : later) {
    poll_host();
    if (!veClipCPrim(*prim).grown(1).meets(box)) continue;
    const VeOutline cover = within_box(*prim);
    if (cover.path->empty()) continue;
    ve_check(GPS_PathCompAddPath(graph, kTakenAway, *cover.path, cover.rule));
  }
  return {ve_checked(GPS_pathcomp_result_path(graph))};
}

// Takes a trap's edge to one primitive after the other.
class TrapFollower {
 public:
  TrapFollower(const VeSpreadInfo& info, const PathRef& edge, double reach, VeVp& viewport)
      : info_(info), edge_(edge), ends_(open_ends(*edge)), reach_(reach), viewport_(viewport) {
    std::ranges::sort(ends_, {}, &GPS_point::x);
  }

  // `below` ends with the receiver. The walk goes down until something hides the rest.
  void go_down(std::span<const Neighbour> below, Vec<VeTwinTrap>& traps) {
    const auto lowest =
        std::ranges::find_if(below, [&](const Neighbour& each) { return may_lack_trap(each); });
    VeEdge open = edge_, near = edge_;
    later_.clear();
    if (info_.spreader_is_above) later_.push_back({&info_.spreader, 0});
    for (auto end = below.end(); end != lowest;) {
      const Neighbour& each = *--end;
      const VeArea& area = veGrid(viewport_).area_of(*each.prim);
      const double reach = reach_ + rip_pixel();
      near.show_like(open);
      near.hide_beyond(area, VeEdge::Where::outside, reach);
      if (near.is_hidden()) continue;
      const bool hides = std::all_of(lowest, end, [&](const Neighbour& lower) {
        return PrimColorShouldObstruct(*each.prim, *lower.prim, *lower.prim);
      });
      if (hides) open.hide_beyond(area, VeEdge::Where::inside, reach);
      // Piece by piece: what lies over one is little.
      if (may_lack_trap(each))
        veForEachChain(near.rest(), [&](const PathRef& chain) { add_below(each, chain, traps); });
      if (!hides) continue;
      if (open.is_hidden()) return;
      later_.push_back({each.prim, each.role == Role::twin ? line_width_on(each) : 0});
    }
  }

  void go_up(std::span<const Neighbour> above, Vec<VeTwinTrap>& traps) {
    for (const Neighbour& each : above) {
      if (each.role == Role::none) continue;
      edge_.show_all();
      add_trap(each, edge_, veGrid(viewport_).area_of(*each.prim), {}, traps);
    }
  }

 private:
  // Above the primitive at hand. Where a twin is covered by another, the trap goes on in that if it
  // is as wide there.
  struct Later {
    VePrim* prim;
    double line_width;  // of the trap on it
  };

  double line_width_on(const Neighbour& neighbour) const {
    if (neighbour.role == Role::other_colour) return veLineWidthBehind(info_);
    return trapper::line_width_on(*neighbour.prim, info_);
  }

  // One below has a trap of its own where it borders on the spreader. Only one that reaches across
  // the receiver can be missing.
  bool may_lack_trap(const Neighbour& neighbour) const {
    const VePrim& receiver = info_.receiver;
    return neighbour.role != Role::none &&
           !(receiver.has_object_width() && line_width_on(neighbour) <= receiver.stroke_width);
  }

  void add_trap(const Neighbour& neighbour, VeEdge& edge, const VeArea& area,
                const VeOutline& shows, Vec<VeTwinTrap>& traps) {
    const bool is_twin = neighbour.role == Role::twin;
    // Where one of them overprints the other, too, the two have no edge.
    VePrim& spreader = info_.spreader;
    const bool is_above = veIsAbove(*neighbour.prim, spreader, viewport_);
    if (!is_twin && RipColour::of(is_above ? *neighbour.prim : spreader).overprints()) {
      edge.hide_under(area, veSpreaderSide(info_));
    }
    const double line_width = line_width_on(neighbour);
    edge.hide_beyond(area, VeEdge::Where::outside, line_width / 2 + rip_pixel());
    if (edge.is_hidden()) return;
    const PathRef piece = is_twin ? edge.rest() : without_corners(edge.rest(), 3 * line_width / 2);
    if (piece->empty()) return;
    traps.push_back(
        {neighbour.prim, is_twin, with_round_ends(piece, kEverywhere), line_width, shows});
  }

  void add_below(const Neighbour& neighbour, const PathRef& chain, Vec<VeTwinTrap>& traps) {
    VePrim& prim = *neighbour.prim;
    const double line_width = line_width_on(neighbour);
    const GPS_box reached = chain->box().grown(line_width / 2 + 3);
    const GPS_box box = GPS_bbox_intersection(reached, veClipCPrim(prim).grown(3));
    Vec<VePrim*> later;
    for (const Later& each : later_) {
      if (neighbour.role == Role::other_colour || each.line_width < line_width)
        later.push_back(each.prim);
    }
    const VeOutline shows = what_shows(prim, later, box, viewport_);
    if (shows.path->empty()) return;
    VeArea area;
    area.assign({&shows, 1});
    VeEdge edge(chain);
    add_trap(neighbour, edge, area, shows, traps);
  }

  // Where three colours simply meet, the third one has a trap of its own from there on.
  PathRef without_corners(const PathRef& edge, double longest) const {
    PathRef rest = GPS_new_path();
    veForEachChain(edge, [&](const PathRef& chain) {
      double whole = 0;
      for (GPS_path_walk walk(*chain); const GPS_pathelement* line = walk.next();) {
        if (line->kind != SegmentKind::moveto) whole += length(line->to - line->from);
      }
      const bool is_corner =
          is_among(ends_, chain->segments().front().at) || is_among(ends_, chain->current_point());
      if (whole > longest || !is_corner) rest->append(*chain);
    });
    return rest;
  }

  const VeSpreadInfo& info_;
  VeEdge edge_;
  Vec<GPS_point> ends_;  // from left to right
  const double reach_;
  VeVp& viewport_;
  Vec<Later> later_;
};

// The edges of twins go on in each other where they cross, which lines may do thousands of times.
// As one chain they have a join there, which costs a fraction of two round ends.
class ChainJoiner {
 public:
  explicit ChainJoiner(const PathRef& edge) {
    veForEachChain(edge, [&](const PathRef& chain) {
      if (chain->is_closed()) return joined_->append(*chain);
      chains_.push_back({chain, chain->segments().front().at});
    });
    std::ranges::sort(chains_, {}, start_of);
    for (Chain& chain : chains_) {
      chain.next = find_next(chain.path->current_point());
      if (chain.next) chain.next->follows = true;
    }
  }

  PathRef join() {
    for (Chain& chain : chains_) {
      if (!chain.follows) write_from(chain);
    }
    // What is left goes round.
    for (Chain& chain : chains_) {
      if (!chain.path) continue;
      write_from(chain);
      joined_->closepath();
    }
    return joined_;
  }

 private:
  struct Chain {
    PathRef path;  // null once it is written
    GPS_point start;
    Chain* next = nullptr;
    bool follows = false;  // another one
  };

  static double start_of(const Chain& chain) { return chain.start.x; }

  Chain* find_next(GPS_point end) {
    const double gap = rip_pixel() / 64;
    auto chain = std::ranges::lower_bound(chains_, end.x - gap, {}, start_of);
    for (; chain != chains_.end() && chain->start.x <= end.x + gap; ++chain) {
      if (!chain->follows && length(chain->start - end) <= gap) return &*chain;
    }
    return nullptr;
  }

  void write_from(Chain& first) {
    joined_->moveto(first.start);
    for (Chain* chain = &first; chain && chain->path; chain = chain->next) {
      const PathRef path = std::exchange(chain->path, nullptr);
      for (GPS_path_walk walk(*path); const GPS_pathelement* line = walk.next();) {
        if (line->kind == SegmentKind::curveto) {
          joined_->curveto(line->control1, line->control2, line->to);
        } else if (line->kind == SegmentKind::lineto) {
          joined_->lineto(line->to);
        }
      }
    }
  }

  Vec<Chain> chains_;  // from left to right
  PathRef joined_ = GPS_new_path();
};

// As the lines of a guilloche do. Round ends and pairs would then take the cube of their number.
bool is_crossed_often(const VeSpreadInfo& info, VeVp& viewport) {
  constexpr size_t kOften = 64;
  std::optional<VeCrossedEdge>& known = info.receiver.crossed_edge;
  if (!known || known->image != &info.spreader) {
    const PathRef edge = FullGetStrokeSpreadPath(info, veSpreadLineWidth(info), viewport);
    known = {&info.spreader, open_ends(*edge).size() > kOften};
  }
  return known->often;
}

// Whether the receiver has a twin within `reach` that lies above the image, however far from that.
// A grid's line has the same answer for thousands of images.
bool has_twin_above_image(const VeSpreadInfo& info, double reach, VeVp& viewport) {
  std::optional<VeTopTwin>& known = info.receiver.top_twin;
  if (!known || known->reach != reach) {
    known = {reach, -1};
    for (RipObjectsNear near(veClipCPrim(info.receiver).grown(reach));
         VePrim* prim = near.next();) {
      const int32_t z_order = VeGetPrimZorder(*prim, viewport);
      if (prim != &info.receiver && z_order > known->z_order &&
          is_twin_of(*prim, info.receiver, info.receiver_colour)) {
        known->z_order = z_order;
      }
    }
  }
  return known->z_order > VeGetPrimZorder(info.spreader, viewport);
}

PathRef choke_edge(const VeSpreadInfo& info, VeVp& viewport) {
  const double line_width = veSpreadLineWidth(info);
  const GPS_box box = veClipCPrim(info.receiver).grown(line_width / 2);
  // Only exact edges meet at their ends.
  const bool joins = is_crossed_often(info, viewport);
  const auto& edge_of = joins ? veGetExactEdge : FullGetStrokeSpreadPath;
  const double reach = line_width / 2 + (joins ? rip_pixel() : 1);
  PathRef edge = edge_of(info, line_width, viewport);
  Vec<GPS_point> ends = open_ends(*edge);
  // Of the twins along a grid's line, few come near the image.
  const GPS_box near_image = GPS_bbox_intersection(box, veReachOfImage(info.spreader));
  for (RipObjectsNear near(near_image, info.spreader.object); VePrim* prim = near.next();) {
    if (prim == &info.receiver || !veIsAbove(*prim, info.spreader, viewport)) continue;
    if (!is_twin_of(*prim, info.receiver, info.receiver_colour)) continue;
    const PathRef its_edge =
        GPS_lines_near(edge_of({info.spreader, *prim}, line_width, viewport), box.grown(2 * reach));
    VeEdge part(its_edge);
    const VeArea& receiver = veGrid(viewport).area_of(info.receiver);
    part.hide_beyond(receiver, VeEdge::Where::outside, reach);
    if (part.is_hidden()) continue;
    edge.make_private().append(*part.rest());
    const Vec<GPS_point> its_ends = open_ends(*its_edge);
    ends.insert(ends.end(), its_ends.begin(), its_ends.end());
  }
  if (!has_twin_above_image(info, line_width / 2, viewport)) return edge;
  if (!joins) return with_round_ends(edge, kEverywhere);
  // Where a twin's edge is only cut off, it is too far away to matter.
  std::ranges::sort(ends, {}, &GPS_point::x);
  return with_round_ends(ChainJoiner(edge).join(),
                         [&](GPS_point end) { return is_among(ends, end); });
}

// As the sky below all of a photograph and its caption, which shows nowhere near them. The strips
// of a photograph overlap by little.
bool lies_under(VePrim& ground, VePrim& image, VeVp& viewport) {
  if (!vePrimIsIndeterminate(ground) || !veIsAbove(image, ground, viewport)) return false;
  const GPS_box both = GPS_bbox_intersection(veClipCPrim(ground), veClipCPrim(image));
  return std::min(both.width(), both.height()) > 2 * VeGetCurDefaultSpreadWidth(kImageWidth);
}

}  // namespace

double veLineWidthBehind(const VeSpreadInfo& info) {
  return GetSpreadAmount(info) + 2 * rip_pixel();
}

Vec<VeOutline> veImagesBesideHidden(const VeSpreadInfo& info, const GPS_box& box, VeVp& viewport) {
  Vec<VeOutline> images;
  for (RipObjectsNear near(box); VePrim* prim = near.next();) {
    if (prim == &info.spreader || !veIsAbove(info.receiver, *prim, viewport)) continue;
    if (lies_under(*prim, info.spreader, viewport)) continue;
    if (is_twin_of(*prim, info.spreader, info.spreader_colour)) {
      images.push_back(veGetClippedPrimPathWithin(*prim, box, viewport));
    } else if (!images.empty() && !vePrimIsIndeterminate(*prim) &&
               RipColour::of(*prim).hides_all() &&
               !RipColour::of(*prim).has_same_tints(info.receiver_colour)) {
      // A copy of the receiver gives way like that.
      const VeOutline above = veGetClippedPrimPathWithin(*prim, box, viewport);
      for (VeOutline& image : images) image = veSubtractOutline(image, above);
    }
    std::erase_if(images, [](const VeOutline& image) { return image.path->empty(); });
  }
  return images;
}

GPS_box veReachOfImage(VePrim& image) {
  double widest = 0;
  for (const int index : {kNormalWidth, kSmallTextWidth, kImageWidth, kBlackWidth}) {
    widest = std::max(widest, VeGetCurDefaultSpreadWidth(index));
  }
  // An edge is known to a few pixels, or to a few steps along an outline.
  return veClipCPrim(image).grown(2 * widest + 4 + 8 * rip_pixel());
}

PathRef veGetChokeEdge(const VeSpreadInfo& info, VeVp& viewport) {
  const VePathKey key = {.kind = CachedPathKind::choke_edge, .other = &info.spreader};
  return veCachedPath(info.receiver, key, [&] { return VeOutline{choke_edge(info, viewport)}; })
      .path;
}

bool veHasChokeEdgeOf(const VeSpreadInfo& info, const VeSpreadInfo& other, VeVp& viewport) {
  return is_twin_of(other.receiver, info.receiver, info.receiver_colour) &&
         veSpreadLineWidth(other) == veSpreadLineWidth(info) && is_crossed_often(info, viewport);
}

bool veHasOtherColours(const VeSpreadInfo& info, std::span<VePrim* const> prims) {
  if (info.spreader_colour.is_white() || info.receiver_colour.is_white() ||
      info.spreader_colour.has_same_tints(info.receiver_colour)) {
    return false;
  }
  return std::ranges::any_of(
      prims, [&](VePrim* prim) { return role_of(*prim, info) == Role::other_colour; });
}

VeTrapCourse veFollowIntoTwins(const VeSpreadInfo& info, const PathRef& edge, VeVp& viewport) {
  const double reach = widest_reach(info);
  const Vec<Neighbour> neighbours = neighbours_of(edge, reach, info, viewport);
  // Over a picture the end of a darker shape would be a ball.
  VeTrapCourse course = {with_round_ends(edge, [&](GPS_point end) {
    return info.centre_line ? ends_in_colour(end, neighbours, info)
                            : !vePrimIsIndeterminate(info.receiver);
  })};
  const auto plays_no_part = [](const Neighbour& each) { return each.role == Role::none; };
  if (std::ranges::all_of(neighbours, plays_no_part)) return course;

  const VePrim& painted_with = info.centre_line ? info.upper() : info.receiver;
  const auto above = std::ranges::find_if(neighbours, [&](const Neighbour& each) {
    return veIsAbove(*each.prim, painted_with, viewport);
  });
  TrapFollower follower(info, edge, reach, viewport);
  // A centre-line trap is not clipped, and so lies on the twins below as it is.
  if (!info.centre_line) follower.go_down({neighbours.begin(), above}, course.below);
  follower.go_up({above, neighbours.end()}, course.above);
  return course;
}

}  // namespace rip::plugin::trapper
