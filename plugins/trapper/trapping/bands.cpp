// One looks across the receiver from places along its outline, and then along the edge.
#include "plugins/trapper/trapping/bands.h"

#include "plugins/trapper/primitives/contents.h"
#include "plugins/trapper/primitives/pathtext.h"
#include "plugins/trapper/primitives/rip_queries.h"
#include "plugins/trapper/primitives/viewport.h"
#include "plugins/trapper/trapping/obstructors.h"
#include "plugins/trapper/trapping/open_edge.h"

namespace rip::plugin::trapper {
namespace {

class BandSeer {
 public:
  // Wider than `enough` it is no band.
  BandSeer(VePrim& prim, double enough, VeVp& viewport)
      : prim_(prim), enough_(enough), grid_(veGrid(viewport)), viewport_(viewport) {}

  // Of the band that it is along a good part of its outline, or HUGE_VAL. Thin shapes on their
  // ground are none: something has to lie on it.
  double usual_width() {
    constexpr size_t kLooks = 96, kLeastEdges = 16, kMostLines = 20000;
    constexpr double kHairline = .4;  // nobody sees the colour of a thinner one
    const VeArea& area = grid_.area_of(prim_);
    if (area.outline().lines.size() > kMostLines) return HUGE_VAL;
    double all = 0, past = 0;
    for (const VeLine& line : area.outline().lines) all += length(line.to - line.from);
    const double stride = all / kLooks;
    double next = stride / 2;
    size_t edges = 0;
    Vec<double> widths;
    for (const VeLine& line : area.outline().lines) {
      const double size = length(line.to - line.from);
      for (; next < past + size; next += stride) {
        const GPS_point p = between(line.from, line.to, (next - past) / size),
                        side = turned_left(line.to - line.from) * (1 / size);
        const bool on_left = area.contains(p + side * rip_pixel());
        if (on_left == area.contains(p - side * rip_pixel())) continue;
        const GPS_point in = on_left ? side : -side;
        if (!shows(p + in * rip_pixel()) || shows(p - in * rip_pixel())) continue;
        edges++;
        // On paper only what lies on it has a trap into it, and finds twice the room.
        const bool is_on_paper =
            !seen_ || (!vePrimIsIndeterminate(*seen_) &&
                       !veColorsRequireTrap(RipColour::of(prim_), RipColour::of(*seen_)));
        const double width = width_from(p, in);
        if (width * (is_on_paper ? 2 : 1) < enough_ && has_other_on_it(p, in))
          widths.push_back(width);
      }
      past += size;
    }
    if (edges < kLeastEdges || 2 * widths.size() < edges) return HUGE_VAL;
    std::ranges::sort(widths);
    const double usual = widths[widths.size() / 2];
    const auto alike =
        std::ranges::count_if(widths, [&](double width) { return is_like(width, usual); });
    // Crescents get thinner, contours don't.
    const bool gets_thin = !is_like(widths[widths.size() / 16], usual);
    return gets_thin || usual < kHairline || 2 * size_t(alike) < edges ? HUGE_VAL : usual;
  }

  // Where two contours meet it is twice as wide.
  bool is_band_at(GPS_point p, GPS_point in, double usual) {
    return !shows(p + in * (1.25 * usual + rip_pixel())) ||
           !shows(p + in * (2 * usual + rip_pixel()));
  }

 private:
  static bool is_like(double width, double usual) {
    return std::abs(width - usual) <= std::max(usual / 4, rip_pixel());
  }

  // How wide its colour shows there; `in` leads across it.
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
    beyond_ = ended;
    return shown;
  }

  bool shows(GPS_point p) {
    seen_ = grid_.shown_at(p);
    return seen_ && (seen_ == &prim_ || veLookAlike(*seen_, prim_));
  }

  // And not only a line near the edge, behind which the colour goes on.
  bool has_other_on_it(GPS_point p, GPS_point in) {
    constexpr int kLooks = 16;
    const double width = beyond_;
    shows(p + in * beyond_);
    if (!seen_ || !veIsAbove(*seen_, prim_, viewport_) ||
        !veColorsRequireTrap(RipColour::of(prim_), RipColour::of(*seen_))) {
      return false;
    }
    for (int i = 1; i <= kLooks; i++) {
      const GPS_point at = p + in * (beyond_ + enough_ * i / 4);
      if (shows(at)) return !shows(at + in * (2 * width + 2 * rip_pixel()));
    }
    return true;
  }

  VePrim& prim_;
  const double enough_;
  VePageGrid& grid_;
  VeVp& viewport_;
  VePrim* seen_ = nullptr;
  double beyond_ = 0;
};

// A line of the edge, or a part of one.
struct Piece {
  GPS_point from, to;
  bool is_band;
};

// Corners are wider, and a joint narrower, than the band that they belong to.
void close_gaps(Vec<Piece>& pieces, double longest) {
  for (size_t first = 0, end; first < pieces.size(); first = end) {
    double along = 0;
    for (end = first; end < pieces.size() && pieces[end].is_band == pieces[first].is_band; end++)
      along += length(pieces[end].to - pieces[end].from);
    if (pieces[first].is_band || along > longest || end - first == pieces.size()) continue;
    for (size_t i = first; i < end; i++) pieces[i].is_band = true;
  }
}

}  // namespace

double veContourWidth(VePrim& prim, VeVp& viewport) {
  constexpr double kEnough = 2.5;  // a wider band than so many traps still shows between two
  if (!(ve().params.trap_width_ratio_limit > 0) || !prim.object || vePrimIsIndeterminate(prim) ||
      vePrimText(prim) || RipColour::of(prim).is_black()) {
    return HUGE_VAL;
  }
  const auto [known, is_new] = viewport.contour_widths.try_emplace(&prim);
  if (is_new) {
    const double enough = kEnough * VeGetCurDefaultSpreadWidth(kNormalWidth);
    known->second = BandSeer(prim, enough, viewport).usual_width();
  }
  return known->second;
}

Map<double, PathRef> veDivideByBands(const VeSpreadInfo& info, const PathRef& edge,
                                     double line_width, VeVp& viewport) {
  const double reach = line_width / (info.centre_line ? 1 : 2);
  const double usual =
      vePrimIsIndeterminate(info.spreader) ? HUGE_VAL : veContourWidth(info.receiver, viewport);
  const double narrow = line_width * usual * ve().params.trap_width_ratio_limit / reach;
  if (!(narrow < line_width)) return {{line_width, edge}};
  BandSeer seer(info.receiver, reach, viewport);
  const double stride = std::max(reach, 2 * rip_pixel());
  // The upper one of the pair lies on the left.
  const double side = info.spreader_is_above ? -1 : 1;
  Map<double, PathRef> parts;
  veForEachChain(GPS_flatten_path(edge, gstate().flatness), [&](const PathRef& chain) {
    Vec<Piece> pieces;
    double since = HUGE_VAL;
    bool is_band = false;
    for (GPS_path_walk walk(*chain); const GPS_pathelement* line = walk.next();) {
      const double size = length(line->to - line->from);
      if (line->kind == SegmentKind::moveto || !(size > 0)) continue;
      const GPS_point in = turned_left(line->to - line->from) * (side / size);
      const int count = int(std::ceil(size / stride));
      for (int i = 0; i < count; i++) {
        const GPS_point from = between(line->from, line->to, double(i) / count),
                        to = between(line->from, line->to, double(i + 1) / count);
        if (since >= stride) {
          is_band = seer.is_band_at(between(from, to, .5), in, usual);
          since = 0;
        }
        since += size / count;
        pieces.push_back({from, to, is_band});
      }
    }
    close_gaps(pieces, 5 * reach);
    const Piece* last = nullptr;
    for (const Piece& piece : pieces) {
      PathRef& part = parts[piece.is_band ? narrow : line_width];
      if (!part) part = GPS_new_path();
      GPS_path& path = part.make_private();
      if (!last || last->is_band != piece.is_band) path.moveto(piece.from);
      path.lineto(piece.to);
      last = &piece;
    }
  });
  return parts;
}

}  // namespace rip::plugin::trapper
