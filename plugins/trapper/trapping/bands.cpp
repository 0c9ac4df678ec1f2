// One looks across the receiver from places along its outline, and then along the edge.
#include "plugins/trapper/trapping/bands.h"

#include "plugins/trapper/primitives/bounds.h"
#include "plugins/trapper/primitives/contents.h"
#include "plugins/trapper/primitives/pathtext.h"
#include "plugins/trapper/primitives/rip_queries.h"
#include "plugins/trapper/primitives/viewport.h"
#include "plugins/trapper/trapping/image_rules.h"
#include "plugins/trapper/trapping/obstructors.h"
#include "plugins/trapper/trapping/open_edge.h"
#include "plugins/trapper/trapping/seen_width.h"

namespace rip::plugin::trapper {
namespace {

constexpr double kEnough = 4;  // half of a wider band than so many traps still shows between two

class BandSeer {
 public:
  // Wider than `enough` it is no band.
  BandSeer(VePrim& prim, double enough, VeVp& viewport)
      : prim_(prim),
        enough_(enough),
        grid_(veGrid(viewport)),
        area_(grid_.area_of(prim)),
        viewport_(viewport) {}

  // Thin shapes on their ground are none: something has to lie on them.
  VeBand find_contour() {
    constexpr size_t kFewLooks = 32, kManyLooks = 96, kLeastEdges = 16, kMostLines = 20000;
    constexpr double kHairline = .4;        // nobody sees the colour of a thinner one
    constexpr double kLeastPixels = 6;      // for two sides and what they are around
    constexpr double kLeastShare = 1. / 3;  // letters that touch have none between them
    const GPS_box box = veClipCPrim(prim_);
    if (std::min(box.width(), box.height()) < kLeastPixels * rip_pixel()) return {};
    if (area_.outline().lines.size() > kMostLines) return {};
    // Outlined strokes have most of their lines inside.
    if (look(kFewLooks) < kLeastEdges && look(kManyLooks) < kLeastEdges) return {};
    if (kLeastShare * double(edges_) > double(widths_.size())) return {};
    std::ranges::sort(widths_);
    const double usual = widths_[widths_.size() / 2];
    const auto alike =
        std::ranges::count_if(widths_, [&](double width) { return is_like(width, usual); });
    // Crescents get thinner, contours don't, but where one place was rounded.
    const size_t rounded = 5 * size_t(alike) >= 4 * edges_;
    const bool gets_thin = !is_like(widths_[std::max(widths_.size() / 16, rounded)], usual);
    if (gets_thin || usual < kHairline || kLeastShare * double(edges_) > double(alike)) return {};
    return {usual, trap_for(usual), has_room(2 * usual + rip_pixel())};
  }

  // Where two contours meet it is twice as wide, between letters, too. But on a card with a border
  // these may come as close to each other. Without a spreader one looks from outside.
  bool is_band_at(GPS_point p, GPS_point in, double usual, const VePrim* spreader, bool has_room) {
    const auto ends_at = [&](double width) {
      const GPS_point end = p + in * (width + rip_pixel());
      if (shows(end)) return false;
      return !spreader || !area_.contains(end) ||
             (!has_room && seen_ && (veLookAlike(*seen_, *spreader) || vePrimText(*seen_)));
    };
    return ends_at(1.25 * usual) || ends_at(2 * usual) || ends_at(2.25 * usual);
  }

  // Whether a disc of its colour shows there.
  bool has_room_at(GPS_point p, double radius) {
    constexpr int kDirections = 8;
    bool all = shows(p);
    for (int k = 0; k < kDirections && all; k++)
      all = shows(p + heading(2 * kPi * k / kDirections) * radius);
    return all;
  }

 private:
  // From so many places along the outline. Tells how many of them show.
  size_t look(size_t count) {
    double all = 0, past = 0;
    for (const VeLine& line : area_.outline().lines) all += length(line.to - line.from);
    const double stride = all / double(count);
    double next = stride / 2;
    edges_ = 0;
    widths_.clear();
    two_sided_ = 0;
    for (const VeLine& line : area_.outline().lines) {
      const double size = length(line.to - line.from);
      for (; next < past + size; next += stride) {
        look_from(between(line.from, line.to, (next - past) / size),
                  turned_left(line.to - line.from) * (1 / size));
      }
      past += size;
    }
    return edges_;
  }

  void look_from(GPS_point p, GPS_point side) {
    const bool on_left = area_.contains(p + side * rip_pixel());
    if (on_left == area_.contains(p - side * rip_pixel())) return;
    const GPS_point in = on_left ? side : -side;
    if (!shows(p + in * rip_pixel()) || shows(p - in * rip_pixel())) return;
    edges_++;
    const bool has_outer = has_trap_with_seen();
    const auto [width, end] = veFindEnd(enough_, [&](double at) { return shows(p + in * at); });
    if (!(width < enough_) || !has_other_on_it(p, in, width, end)) return;
    const int sides = has_outer + has_trap_with_seen();
    if (2 * width >= enough_ * sides) return;
    widths_.push_back(width);
    two_sided_ += sides == 2;
  }

  bool has_trap_with_seen() const {
    if (!seen_ || vePrimIsIndeterminate(*seen_)) return seen_;
    const RipColour colour = RipColour::of(prim_), other = RipColour::of(*seen_);
    // The inks under a rich black stay back from whatever lies beside it.
    if (!colour.is_black()) return veColorsRequireTrap(colour, other);
    return other.is_white() || (colour.super_black_separation() && !other.is_black());
  }

  // Not much less than a whole one where a little more width would leave that, but half of the
  // band stays.
  double trap_for(double width) const {
    constexpr double kRise = 0.8;
    const double whole = enough_ / kEnough;
    const double of_two = 2 * two_sided_ < widths_.size() ? 2 * width : width;
    return std::max(ve().params.trap_width_ratio_limit * width,
                    std::min(of_two / kEnough, kRise * of_two - whole));
  }

  bool has_room(double radius) {
    constexpr int kPlaces = 16;
    const GPS_box box = veClipCPrim(prim_);
    for (int i = 0; i < kPlaces * kPlaces; i++) {
      if (has_room_at({box.x0 + box.width() * (i % kPlaces + .5) / kPlaces,
                       box.y0 + box.height() * (i / kPlaces + .5) / kPlaces},
                      radius)) {
        return true;
      }
    }
    return false;
  }

  static bool is_like(double width, double usual) {
    return std::abs(width - usual) <= std::max(usual / 4, 1.1 * rip_pixel());
  }

  bool shows(GPS_point p) {
    seen_ = grid_.shown_at(p);
    return seen_ && (seen_ == &prim_ || veLookAlike(*seen_, prim_));
  }

  // And not only a line near the edge, behind which the colour goes on.
  bool has_other_on_it(GPS_point p, GPS_point in, double width, double end) {
    constexpr int kLooks = 16;
    shows(p + in * end);
    VePrim* const other = seen_;
    if (!other || !veIsAbove(*other, prim_, viewport_)) return false;
    bool ends = true;
    for (int i = 1; i <= kLooks; i++) {
      const GPS_point at = p + in * (end + enough_ * i / 4);
      if (!shows(at)) continue;
      ends = !shows(at + in * (2 * width + 2 * rip_pixel()));
      break;
    }
    seen_ = other;
    return ends;
  }

  VePrim& prim_;
  const double enough_;
  VePageGrid& grid_;
  const VeArea& area_;
  VeVp& viewport_;
  size_t edges_ = 0, two_sided_ = 0;
  Vec<double> widths_;
  VePrim* seen_ = nullptr;
};

// A line of the edge, or a part of one.
struct Piece {
  GPS_point from, to;
  bool is_band;
  double line_width = 0;  // where these differ
};

// Goes along in pieces that are no longer than a stride, and tells when one has been made since the
// last look, or a sharper corner turned. `in` leads across the receiver.
template <typename Each>
void for_each_look(const PathRef& lines, double side, double stride, Each each,
                   double corner = -HUGE_VAL) {
  double since = HUGE_VAL;
  GPS_point last;
  for (GPS_path_walk walk(*lines); const GPS_pathelement* line = walk.next();) {
    const double size = length(line->to - line->from);
    if (line->kind == SegmentKind::moveto || !(size > 0)) continue;
    const GPS_point in = turned_left(line->to - line->from) * (side / size);
    if (dot(std::exchange(last, in), in) < corner) since = HUGE_VAL;
    const int count = int(std::ceil(size / stride));
    for (int i = 0; i < count; i++) {
      const bool is_new = since >= stride;
      since = (is_new ? 0 : since) + size / count;
      each(between(line->from, line->to, double(i) / count),
           between(line->from, line->to, double(i + 1) / count), in, is_new);
    }
  }
}

// Corners are wider, and a joint narrower, than the band that they belong to.
void close_gaps(Vec<Piece>& pieces, double longest, bool are_bands = false) {
  for (size_t first = 0, end; first < pieces.size(); first = end) {
    double along = 0;
    for (end = first; end < pieces.size() && pieces[end].is_band == pieces[first].is_band; end++)
      along += length(pieces[end].to - pieces[end].from);
    const bool are_others = pieces[first].is_band != are_bands;
    if (are_others || along > longest || end - first == pieces.size()) continue;
    for (size_t i = first; i < end; i++) pieces[i].is_band = !are_bands;
  }
}

// Calls `each(first, end, along)` for the stretches in which `alike(piece, next)` holds.
template <typename Alike, typename Each>
void for_each_stretch(Vec<Piece>& pieces, Alike alike, Each each) {
  for (size_t first = 0, end; first < pieces.size(); first = end) {
    double along = 0;
    for (end = first; end == first || (end < pieces.size() && alike(pieces[end - 1], pieces[end]));
         end++)
      along += length(pieces[end].to - pieces[end].from);
    each(first, end, along);
  }
}

// See veAddRoundEnd.
bool is_round_end(const Vec<Piece>& pieces) {
  return std::ranges::all_of(pieces, [&](const Piece& piece) {
    return length(piece.to - pieces.front().from) < rip_pixel();
  });
}

// To what ends there.
void narrow_round_end(Vec<Piece>& pieces, const Vec<Piece>& ends) {
  const GPS_point end = pieces.front().from;
  for (const Piece& last : ends) {
    if (std::min(length(last.from - end), length(last.to - end)) >= 2 * rip_pixel()) continue;
    for (Piece& piece : pieces) piece.line_width = std::min(piece.line_width, last.line_width);
  }
}

// Where two gaps cross, one looks along the other.
void level_peaks(Vec<Piece>& pieces, double longest) {
  const auto are_alike = [](const Piece& one, const Piece& next) {
    return one.line_width == next.line_width;
  };
  for_each_stretch(pieces, are_alike, [&](size_t first, size_t end, double along) {
    const double before = first > 0 ? pieces[first - 1].line_width : 0,
                 after = end < pieces.size() ? pieces[end].line_width : 0,
                 beside = std::max(before, after);
    if (along > longest || beside == 0 || beside >= pieces[first].line_width) return;
    for (size_t i = first; i < end; i++) pieces[i].line_width = beside;
  });
}

// Where three colours meet, two edges come as close together for a moment. `widest` is that of the
// gap whose trap is whole.
void fill_wedges(Vec<Piece>& pieces, double line_width, double widest) {
  constexpr double kSteep = .15;
  const auto are_narrow = [&](const Piece& one, const Piece& next) {
    return (one.line_width < line_width) == (next.line_width < line_width);
  };
  for_each_stretch(pieces, are_narrow, [&](size_t first, size_t end, double along) {
    const std::span stretch = std::span(pieces).subspan(first, end - first);
    const auto [least, most] = std::ranges::minmax(stretch, {}, &Piece::line_width);
    const double change = (most.line_width - least.line_width) / line_width * widest;
    if (change <= kSteep * along && widest <= along) return;
    for (Piece& piece : stretch) piece.line_width = line_width;
  });
}

// As of a fir, whose needles have nothing but wedges between them.
bool is_mostly_narrow(const Vec<Piece>& pieces, double line_width) {
  constexpr double kMuch = .3;
  double all = 0, narrow = 0;
  for (const Piece& piece : pieces) {
    const double along = length(piece.to - piece.from);
    all += along;
    if (piece.line_width < line_width) narrow += along;
  }
  return narrow > kMuch * all;
}

// The parts of an edge by what `look(place, in)` tells of each piece: whether it stays bare, and
// how wide its stroke is. `side` is 1 to look to the left, -1 to look to the right.
template <typename Look, typename Tidy>
Map<double, PathRef> divide_by_looks(const PathRef& edge, double side, double line_width,
                                     double stride, Look look, Tidy tidy,
                                     double corner = -HUGE_VAL) {
  const auto go_straight_on = [](const Piece& one, const Piece& next) {
    const GPS_point way = one.to - one.from, next_way = next.to - next.from;
    return std::abs(cross(way, next_way)) < 1e-6 * length(way) * length(next_way);
  };
  Map<double, PathRef> parts;
  bool has_thin = false;
  veForEachChain(GPS_flatten_path(edge, gstate().flatness), [&](const PathRef& chain) {
    Vec<Piece> pieces;
    std::pair<bool, double> seen;
    for_each_look(
        chain, side, stride,
        [&](GPS_point from, GPS_point to, GPS_point in, bool is_new) {
          if (is_new) seen = look(between(from, to, .5), in);
          pieces.push_back({from, to, seen.first, seen.second});
        },
        corner);
    if (!pieces.empty()) tidy(pieces);
    for (size_t i = 0; i < pieces.size(); i++) {
      const Piece& piece = pieces[i];
      has_thin = has_thin || piece.is_band || piece.line_width < line_width;
      if (piece.is_band) continue;
      const auto goes_on = [&](const Piece& other) {
        return !other.is_band && other.line_width == piece.line_width;
      };
      PathRef& part = parts[piece.line_width];
      if (!part) part = GPS_new_path();
      GPS_path& path = part.make_private();
      if (i == 0 || !goes_on(pieces[i - 1])) path.moveto(piece.from);
      const bool ends = i + 1 == pieces.size() || !goes_on(pieces[i + 1]);
      if (ends || !go_straight_on(piece, pieces[i + 1])) path.lineto(piece.to);
    }
  });
  if (!has_thin) return {{line_width, edge}};
  return parts;
}

// Of each chain that is closed, how wide what it goes round is; endless for others.
Vec<double> widths_within(const PathRef& edge) {
  Vec<double> widths;
  GPS_point start, at;
  double twice_area = 0, around = 0;
  const auto finish = [&] {
    // Not of round ends, see veAddRoundEnd.
    const bool is_ring = around > rip_pixel() && at == start;
    if (!widths.empty())
      widths.back() = is_ring ? veWidthOfBox(std::abs(twice_area) / 2, around) : HUGE_VAL;
    twice_area = around = 0;
  };
  for (const GPS_segment& segment : edge->segments()) {
    if (segment.kind == SegmentKind::moveto) {
      finish();
      widths.push_back(HUGE_VAL);
      start = segment.at;
    } else {
      twice_area += cross(at - start, segment.at - start);
      around += length(segment.at - at);
    }
    at = segment.at;
  }
  finish();
  return widths;
}

// Programs fill lettering once more below its contour, in the same colour. Where that body ends
// along what lies on it, the contour shows there.
VePrim& seen_receiver(const VeSpreadInfo& info, const PathRef& edge, VeVp& viewport) {
  constexpr int kLooks = 8;
  constexpr double kBeside = 2;  // pixels
  if (veBandOf(info.receiver, viewport).width < HUGE_VAL) return info.receiver;
  const double stride = veLength(edge) / kLooks, side = info.spreader_is_above ? -1 : 1;
  VePrim* contour = nullptr;
  const PathRef lines = GPS_flatten_path(edge, gstate().flatness);
  for_each_look(lines, side, stride, [&](GPS_point from, GPS_point to, GPS_point in, bool is_new) {
    if (contour || !is_new) return;
    VePrim* seen = veGrid(viewport).shown_at(between(from, to, .5) + in * (kBeside * rip_pixel()));
    if (seen && seen != &info.receiver && veLookAlike(*seen, info.receiver) &&
        veBandOf(*seen, viewport).width < HUGE_VAL)
      contour = seen;
  });
  return contour ? *contour : info.receiver;
}

}  // namespace

const VeBand& veBandOf(VePrim& prim, VeVp& viewport) {
  static const VeBand none;
  if (!(ve().params.trap_width_ratio_limit > 0) || !prim.object || vePrimIsIndeterminate(prim) ||
      vePrimText(prim)) {
    return none;
  }
  const auto [known, is_new] = viewport.bands.try_emplace(&prim);
  if (is_new) {
    const bool is_black = RipColour::of(prim).is_black();
    const double enough =
        kEnough * VeGetCurDefaultSpreadWidth(is_black ? kBlackWidth : kNormalWidth);
    known->second = BandSeer(prim, enough, viewport).find_contour();
  }
  return known->second;
}

Map<double, PathRef> veDivideByBands(const VeSpreadInfo& info, const PathRef& edge,
                                     double line_width, VeVp& viewport) {
  // Black hides what runs under it, but not what stays back.
  if (vePrimIsIndeterminate(info.spreader) ||
      (info.receiver_colour.is_black() && info.reason != SpreadReason::into_rich_black)) {
    return {{line_width, edge}};
  }
  VePrim& receiver = seen_receiver(info, edge, viewport);
  const VeBand& contour = veBandOf(receiver, viewport);
  const double reach = line_width / (info.centre_line ? 1 : 2);
  const double narrow = line_width * contour.trap / reach;
  if (!(narrow < line_width)) return {{line_width, edge}};
  BandSeer seer(receiver, reach, viewport);
  const double stride = std::max(reach, 2 * rip_pixel()), room = 2 * contour.width + rip_pixel();
  const VePrim* spreader = info.spreader_is_above ? &info.spreader : nullptr;
  // The upper one of the pair lies on the left.
  const double side = info.spreader_is_above ? -1 : 1;
  const PathRef lines = GPS_flatten_path(edge, gstate().flatness);
  bool has_room = contour.has_room;
  for_each_look(lines, side, stride, [&](GPS_point from, GPS_point to, GPS_point in, bool is_new) {
    const GPS_point p = between(from, to, .5);
    has_room = has_room || (spreader && is_new && seer.has_room_at(p + in * (1.1 * room), room));
  });
  Map<double, PathRef> parts;
  veForEachChain(lines, [&](const PathRef& chain) {
    Vec<Piece> pieces;
    bool is_band = false;
    for_each_look(chain, side, stride,
                  [&](GPS_point from, GPS_point to, GPS_point in, bool is_new) {
                    const GPS_point p = between(from, to, .5);
                    if (is_new) is_band = seer.is_band_at(p, in, contour.width, spreader, has_room);
                    pieces.push_back({from, to, is_band});
                  });
    close_gaps(pieces, 2 * (contour.width + stride));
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
  if (!parts.contains(narrow)) return {{line_width, edge}};
  return parts;
}

Map<double, PathRef> veDivideByThinParts(const VeSpreadInfo& info, const PathRef& edge,
                                         double line_width, VeVp& viewport) {
  constexpr double kThin = 12;  // traps
  // Times. Beside a pale part nobody sees paper.
  constexpr float kDarker = 3, kDarkerThanPale = 1.5, kPale = .25;
  VePrim& image = info.upper();
  if (!vePrimIsIndeterminate(image) || info.spreader_is_above ||
      !callbacks().trapcb_density_below) {
    return {{line_width, edge}};
  }
  const float ground = info.spreader_colour.density();
  const float light = std::max(ground / kDarker, std::min(ground / kDarkerThanPale, kPale));
  const bool is_light = veDensityBelow(image) <= light;
  // Blends are even, and slow to ask.
  if (!is_light && !vePrimIsRaster(image)) return {{line_width, edge}};
  const double reach = line_width / 2, stride = std::max(reach, 2 * rip_pixel());
  VePageGrid& grid = veGrid(viewport);
  const auto shows = [&](GPS_point p) {
    const VePrim* seen = grid.shown_at(p);
    return !seen || seen->z_order > image.z_order || !veLookAlike(*seen, info.spreader);
  };
  // Hair may have tens of thousands of edges.
  Map<std::pair<double, double>, bool> light_places;
  const auto is_light_at = [&](GPS_point p) {
    const double size = kThin * reach;
    const auto [known, is_new] =
        light_places.try_emplace({std::floor(p.x / size), std::floor(p.y / size)});
    if (is_new) known->second = veDensityAt(image, p).value_or(kNoPicture) <= light;
    return known->second;
  };
  // As a drawn line's, in steps, lest each piece has its own.
  const auto width_on = [&](double across) {
    const double most = 2 * ve().params.trap_width_ratio_limit * across;
    double width = line_width;
    while (width > most && width > 2 * rip_pixel()) width /= 2;
    return width;
  };
  const auto look = [&](GPS_point p, GPS_point in) {
    const GPS_point aside = turned_left(in) * (1.5 * rip_pixel());  // not along a corner's side
    const auto [shown, ended] = veFindEnd(kThin * reach, [&](double at) {
      return shows(p + in * at + aside) || shows(p + in * at - aside);
    });
    const bool is_thin = ended < kThin * reach;
    // The stem of a white flower is dark.
    const bool stays_bare =
        is_thin && (vePrimIsRaster(image) ? is_light_at(p + in * (shown / 2)) : is_light);
    return std::pair(stays_bare, is_thin ? width_on(shown) : line_width);
  };
  return divide_by_looks(edge, 1, line_width, stride, look, [&](Vec<Piece>& pieces) {
    close_gaps(pieces, kThin * reach);
    close_gaps(pieces, 4 * kThin * reach, true);  // as at the tip of a triangle
  });
}

Map<double, PathRef> veDivideByIslands(const VeSpreadInfo& info, const PathRef& edge,
                                       double line_width, VeVp&) {
  constexpr int kWidths = 8;
  const double reach = line_width / (info.centre_line ? 1 : 2),
               share = ve().params.trap_width_ratio_limit;
  if (info.receiver_colour.is_black() && info.reason != SpreadReason::into_rich_black)
    return {{line_width, edge}};
  const Vec<double> widths = widths_within(edge);
  if (widths.size() < 2 || !(*std::ranges::min_element(widths) * share < reach))
    return {{line_width, edge}};
  Map<double, PathRef> parts;
  size_t next = 0;
  veForEachChain(edge, [&](const PathRef& chain) {
    const double most = std::max(widths[next++] * share, rip_pixel());
    PathRef& part = parts[line_width * std::min(1., std::ceil(most / reach * kWidths) / kWidths)];
    if (!part) part = GPS_new_path();
    part.make_private().append(*chain);
  });
  return parts;
}

Map<double, PathRef> veDivideByGaps(const VeSpreadInfo& info, const PathRef& edge,
                                    double line_width, VeVp& viewport) {
  constexpr double kWidths[] = {.125, .25, .5, .75};  // of the whole trap
  // That comes from both sides, also of one shape.
  const bool fills_gaps = info.spreader_is_above;
  VePrim &ground = info.lower(), &shape = info.upper();
  const auto is_shape = [](VePrim& prim) {
    constexpr double kShort = 8;  // times as wide: a dot of a tone
    const GPS_box box = veClipCPrim(prim);
    return !vePrimText(prim) && (!prim.has_object_width() ||
                                 std::max(box.width(), box.height()) < kShort * prim.stroke_width);
  };
  const double reach = line_width / (info.centre_line ? 1 : 2),
               share = ve().params.trap_width_ratio_limit;
  if (!(share > 0) || reach < std::max(1.5, 4 * share) * rip_pixel() ||
      vePrimIsIndeterminate(ground) || !is_shape(ground) || !is_shape(shape) ||
      (info.receiver_colour.is_black() && info.reason != SpreadReason::into_rich_black)) {
    return {{line_width, edge}};
  }
  VePageGrid& grid = veGrid(viewport);
  // Each look compares a point with all outlines there.
  constexpr double kMostCompared = 20e6;
  // One dot may stand for all lines of its colour, whose traps are one stroke.
  const GPS_box box = veClipCPrim(shape);
  if (shape.has_object_width() && veLength(edge) > 4 * (box.width() + box.height()))
    return {{line_width, edge}};
  if (veLength(edge) / reach * double(grid.area_of(shape).outline().lines.size()) > kMostCompared)
    return {{line_width, edge}};
  const auto is_ground = [&](const VePrim* seen) {
    return !seen || seen == &ground || veLookAlike(*seen, ground);
  };
  const auto look = [&](GPS_point p, GPS_point in) {
    double wider = 0;
    for (const double narrow : kWidths) {
      const double before = std::exchange(wider, narrow);
      VePrim* beyond = grid.shown_at(p + in * (narrow * reach / share));
      if (is_ground(beyond)) continue;
      const double middle = (before + narrow) / 2;
      const bool ends_before = !is_ground(grid.shown_at(p + in * (middle * reach / share)));
      const double width = (middle + (ends_before ? before : narrow)) / 2;
      const bool is_gap = (fills_gaps || beyond != &shape) && is_shape(*beyond) &&
                          veIsAbove(*beyond, ground, viewport);
      return std::pair(false, (is_gap ? width : 1) * line_width);
    }
    return std::pair(false, line_width);
  };
  // Where gaps cross, one of them goes on both ways.
  const auto width_at_crossing = [&](GPS_point end) {
    constexpr int kWays = 16;
    for (const double narrow : kWidths) {
      const auto is_open = [&](int way) {
        return is_ground(
            grid.shown_at(end + heading((way + .5) * 2 * kPi / kWays) * (narrow * reach / share)));
      };
      for (int way = 0; way < kWays; way++) {
        const int back = way + kWays / 2;
        if (is_open(way) && (is_open(back - 1) || is_open(back)) && !is_open(way + kWays / 4) &&
            !is_open(back + kWays / 4)) {
          return narrow * line_width;
        }
      }
    }
    return line_width;
  };
  constexpr double kCorner = .7;  // of some 45 degrees
  Vec<Piece> ends;                // of the chains so far
  return divide_by_looks(
      edge, -1, line_width, 2 * reach, look,
      [&](Vec<Piece>& pieces) {
        if (is_round_end(pieces)) {
          const double width = width_at_crossing(pieces.front().from);
          for (Piece& piece : pieces) piece.line_width = width;
          narrow_round_end(pieces, ends);
          return;
        }
        const auto narrows = std::ranges::adjacent_find(pieces, std::greater(), &Piece::line_width);
        if (pieces.front().from == pieces.back().to && narrows != pieces.end())
          std::ranges::rotate(pieces, narrows + 1);  // a stretch mustn't begin in the middle
        if (!fills_gaps || !is_mostly_narrow(pieces, line_width))
          fill_wedges(pieces, line_width, reach / share);
        level_peaks(pieces, reach / share);
        for (const Piece& end : {pieces.front(), pieces.back()})
          if (end.line_width < line_width) ends.push_back(end);
      },
      kCorner);
}

Map<double, PathRef> veDivideByShadows(const VeSpreadInfo& info, const PathRef& edge,
                                       double line_width, VeVp& viewport) {
  constexpr double kWidths = 8;  // lest each piece has its own
  const double reach = line_width / (info.centre_line ? 1 : 2),
               share = ve().params.trap_width_ratio_limit;
  // The same shape, of which not even half shows.
  const auto is_shadow = [](VePrim& prim, VePrim& shape) {
    const GPS_box own = veClipCPrim(prim), box = veClipCPrim(shape);
    const GPS_point way = own.centre() - box.centre();
    return std::abs(own.width() - box.width()) < 2 * rip_pixel() &&
           std::abs(own.height() - box.height()) < 2 * rip_pixel() && length(way) > rip_pixel() &&
           2 * std::abs(way.x) < box.width() && 2 * std::abs(way.y) < box.height();
  };
  const bool is_lower = is_shadow(info.lower(), info.upper());
  VePrim& shadow = is_lower ? info.lower() : info.upper();
  if (!(share > 0) || reach < std::max(1.5, 4 * share) * rip_pixel() ||
      (&shadow != &info.receiver && !info.centre_line) || shadow.has_object_width() ||
      vePrimIsIndeterminate(info.spreader) || vePrimIsIndeterminate(info.receiver) ||
      (info.receiver_colour.is_black() && info.reason != SpreadReason::into_rich_black)) {
    return {{line_width, edge}};
  }
  VePageGrid& grid = veGrid(viewport);
  const auto hides_some = [&](VePrim* prim) {
    return is_shadow(shadow, *prim) && veIsAbove(*prim, shadow, viewport);
  };
  if (!is_lower && std::ranges::none_of(grid.near(edge, reach / share), hides_some))
    return {{line_width, edge}};
  const auto look = [&](GPS_point p, GPS_point in) {
    VePrim* beyond = nullptr;
    const auto [shown, ended] = veFindEnd(reach / share, [&](double at) {
      VePrim* seen = grid.shown_at(p + in * at);
      const bool shows = seen == &shadow || (seen && veLookAlike(*seen, shadow));
      if (!shows) beyond = seen;
      return shows;
    });
    const bool is_strip = ended < HUGE_VAL && (is_lower || (beyond && hides_some(beyond)));
    const double width = std::ceil(kWidths * shown * share / reach) / kWidths * line_width;
    return std::pair(false, is_strip ? width : line_width);
  };
  Vec<Piece> ends;  // of the chains so far
  return divide_by_looks(edge, is_lower ? -1 : 1, line_width, reach, look, [&](Vec<Piece>& pieces) {
    if (is_round_end(pieces)) return narrow_round_end(pieces, ends);
    ends.push_back(pieces.front());
    ends.push_back(pieces.back());
  });
}

Map<double, PathRef> veDivideByStrips(const VeSpreadInfo& info, const PathRef& edge,
                                      double line_width, VeVp& viewport) {
  constexpr double kWidths = 8;  // lest each piece has its own
  constexpr double kFinest = 4;  // pixels, of which traps from both sides would leave nothing
  const double reach = line_width / (info.centre_line ? 1 : 2),
               share = ve().params.trap_width_ratio_limit;
  const bool is_lower = veComesFromPicture(info.lower());
  VePrim& part = is_lower ? info.lower() : info.upper();
  if (!(share > 0) || vePrimIsIndeterminate(part) || !veComesFromPicture(part) ||
      (info.receiver_colour.is_black() && info.reason != SpreadReason::into_rich_black)) {
    return {{line_width, edge}};
  }
  const bool loses_ink = &part == &info.receiver || info.centre_line;
  VePageGrid& grid = veGrid(viewport);
  const auto look = [&](GPS_point p, GPS_point in) {
    const VePrim* beyond = nullptr;
    const auto [shown, ended] = veFindEnd(reach / share, [&](double at) {
      const VePrim* seen = grid.shown_at(p + in * at);
      const bool shows = seen == &part || (seen && veLookAlike(*seen, part));
      if (!shows) beyond = seen;
      return shows;
    });
    // What spreads goes on below its letter.
    const bool is_strip =
        ended < HUGE_VAL && (loses_ink || !beyond || !veComesFromPicture(*beyond));
    if (!is_strip) return std::pair(false, line_width);
    const double width = std::ceil(kWidths * shown * share / reach) / kWidths * line_width;
    return std::pair(loses_ink && shown < kFinest * rip_pixel(),
                     std::clamp(width, std::min(2 * rip_pixel(), line_width), line_width));
  };
  Vec<Piece> ends;  // of the chains so far
  return divide_by_looks(edge, is_lower ? -1 : 1, line_width, reach, look, [&](Vec<Piece>& pieces) {
    close_gaps(pieces, 2 * reach / share);
    if (is_round_end(pieces)) return narrow_round_end(pieces, ends);
    ends.push_back(pieces.front());
    ends.push_back(pieces.back());
  });
}

}  // namespace rip::plugin::trapper
