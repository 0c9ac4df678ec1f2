// One looks across the receiver from places along the edge.
#include "plugins/trapper/trapping/bands.h"

#include "plugins/trapper/primitives/contents.h"
#include "plugins/trapper/primitives/rip_queries.h"
#include "plugins/trapper/primitives/viewport.h"
#include "plugins/trapper/trapping/obstructors.h"
#include "plugins/trapper/trapping/open_edge.h"

namespace rip::plugin::trapper {
namespace {

class BandSeer {
 public:
  // `enough`: a wider band can take the whole trap.
  BandSeer(const VeSpreadInfo& info, double enough, VeVp& viewport)
      : info_(info), enough_(enough), grid_(veGrid(viewport)), viewport_(viewport) {}

  // The width of the band, or HUGE_VAL where there is none. `in` leads into the receiver.
  double width_from(GPS_point p, GPS_point in) {
    constexpr int kSteps = 8, kHalves = 4;
    double shown = 0, ended = 0;
    for (int i = 1; i <= kSteps && ended == 0; i++) {
      const double at = enough_ * i / kSteps;
      (shows(p + in * at) ? shown : ended) = at;
    }
    if (ended == 0) return HUGE_VAL;
    for (int i = 0; i < kHalves; i++) {
      const double middle = (shown + ended) / 2;
      (shows(p + in * middle) ? shown : ended) = middle;
    }
    if (shown == 0 || !is_band(p, in, shown, ended)) return HUGE_VAL;
    // Without a trap from the other side there is twice the room.
    return has_trap_beyond_ ? shown : 2 * shown;
  }

 private:
  bool shows(GPS_point p) {
    seen_ = grid_.shown_at(p);
    return seen_ && (seen_ == &info_.receiver || veLookAlike(*seen_, info_.receiver));
  }

  // A thin shape on its ground has the whole trap, so that no paper shows. So have a line on a
  // panel and that panel, whose colour goes on behind the line.
  bool is_band(GPS_point p, GPS_point in, double width, double ended) {
    constexpr int kLooks = 16;
    const bool is_below = info_.spreader_is_above;
    shows(p + in * ended);
    if (!seen_) return false;  // it goes on beyond the page
    has_trap_beyond_ = veColorsRequireTrap(info_.receiver_colour, RipColour::of(*seen_));
    if (is_below == veIsAbove(*seen_, info_.receiver, viewport_) || !(is_below || has_trap_beyond_))
      return false;
    const GPS_point from = is_below ? p : p + in * ended, way = is_below ? -in : in;
    for (int i = 1; i <= kLooks; i++) {
      const GPS_point at = from + way * (enough_ * i / 4);
      if (shows(at)) return !shows(at + way * (2 * width + 2 * rip_pixel()));
    }
    return true;
  }

  const VeSpreadInfo& info_;
  const double enough_;
  VePageGrid& grid_;
  VeVp& viewport_;
  VePrim* seen_ = nullptr;
  bool has_trap_beyond_ = false;
};

// Most colours go on for long behind an edge, or have nothing on them near it.
bool may_be_band(const VeSpreadInfo& info, const PathRef& edge, double reach, VeVp& viewport) {
  VePageGrid& grid = veGrid(viewport);
  if (info.spreader_is_above) return !grid.area_of(info.receiver).covers(edge->box().grown(reach));
  return std::ranges::any_of(grid.near(edge, reach), [&](VePrim* prim) {
    return veIsAbove(*prim, info.receiver, viewport);
  });
}

// A line of the edge, or a part of one, and how much of the trap the receiver can take there.
struct Piece {
  GPS_point from, to;
  int share;
};
constexpr int kWhole = 16;
constexpr double kEnough = 2.5;  // a wider band than so many traps still shows between two

double length_of(std::span<const Piece> pieces) {
  double all = 0;
  for (const Piece& piece : pieces) all += length(piece.to - piece.from);
  return all;
}

bool is_even(int one, int other) {
  return std::abs(one - other) <= 1 + std::min(one, other) / 4;
}

// That of a good part of a chain, if there is such a band.
int usual_share(std::span<const Piece> pieces) {
  std::array<double, kWhole + 1> lengths = {};
  for (const Piece& piece : pieces) lengths[size_t(piece.share)] += length(piece.to - piece.from);
  double most = length_of(pieces) / 3;
  int usual = kWhole;
  for (int share = 1; share < kWhole; share++) {
    double alike = 0;
    for (int other = 1; other < kWhole; other++) {
      if (is_even(share, other)) alike += lengths[size_t(other)];
    }
    if (alike > most) most = alike, usual = share;
  }
  return usual;
}

// A contour is as wide all along but for its corners, or at least goes on for a while. Where
// something else only comes near, the trap stays whole.
void leave_contours(Vec<Piece>& pieces, double shortest) {
  const int usual = length_of(pieces) < shortest ? kWhole : usual_share(pieces);
  for (size_t first = 0, end; first < pieces.size(); first = end) {
    for (end = first + 1; end < pieces.size() && is_even(pieces[end].share, pieces[first].share);)
      end++;
    const std::span run = std::span(pieces).subspan(first, end - first);
    if (is_even(run[0].share, usual) || length_of(run) < shortest) {
      for (Piece& piece : run) piece.share = usual;
    }
  }
}

}  // namespace

Map<double, PathRef> veDivideByBands(const VeSpreadInfo& info, const PathRef& edge,
                                     double line_width, VeVp& viewport) {
  const double limit = ve().params.trap_width_ratio_limit;
  const double reach = line_width / (info.centre_line ? 1 : 2);
  if (!(limit > 0) || info.from_image_side || vePrimIsIndeterminate(info.spreader) ||
      vePrimIsIndeterminate(info.receiver) || info.receiver_colour.is_black()) {
    return {{line_width, edge}};
  }
  const double enough = kEnough * reach, stride = std::max(reach, 2 * rip_pixel());
  if (!may_be_band(info, edge, enough, viewport)) return {{line_width, edge}};
  BandSeer seer(info, enough, viewport);
  // The upper one of the pair lies on the left.
  const double side = info.spreader_is_above ? -1 : 1;
  Map<double, PathRef> parts;
  veForEachChain(GPS_flatten_path(edge, gstate().flatness), [&](const PathRef& chain) {
    Vec<Piece> pieces;
    double since = HUGE_VAL;
    int share = kWhole;
    for (GPS_path_walk walk(*chain); const GPS_pathelement* line = walk.next();) {
      const double size = length(line->to - line->from);
      if (line->kind == SegmentKind::moveto || !(size > 0)) continue;
      const GPS_point in = turned_left(line->to - line->from) * (side / size);
      const int count = int(std::ceil(size / stride));
      for (int i = 0; i < count; i++) {
        const GPS_point from = between(line->from, line->to, double(i) / count),
                        to = between(line->from, line->to, double(i + 1) / count);
        if (since >= stride) {
          const double width = std::min(seer.width_from(between(from, to, .5), in), enough);
          share = width < enough
                      ? std::clamp(int(std::lround(kWhole * limit * width / reach)), 1, kWhole)
                      : kWhole;
          since = 0;
        }
        since += size / count;
        pieces.push_back({from, to, share});
      }
    }
    leave_contours(pieces, 6 * enough);
    if (std::ranges::all_of(pieces, [](const Piece& piece) { return piece.share == kWhole; })) {
      PathRef& whole = parts[line_width];
      if (!whole) whole = GPS_new_path();
      whole.make_private().append(*chain);
      return;
    }
    const Piece* last = nullptr;
    for (const Piece& piece : pieces) {
      PathRef& part = parts[line_width * piece.share / kWhole];
      if (!part) part = GPS_new_path();
      GPS_path& path = part.make_private();
      if (!last || last->share != piece.share) path.moveto(piece.from);
      path.lineto(piece.to);
      last = &piece;
    }
  });
  if (parts.size() == 1 && parts.contains(line_width)) return {{line_width, edge}};
  return parts;
}

}  // namespace rip::plugin::trapper
