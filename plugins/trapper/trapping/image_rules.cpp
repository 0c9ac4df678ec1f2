// The five rules for images, and what is tried when their first choice cannot be had.
#include "plugins/trapper/trapping/image_rules.h"

#include "plugins/trapper/graphics/scan.h"
#include "plugins/trapper/primitives/bounds.h"
#include "plugins/trapper/primitives/contents.h"
#include "plugins/trapper/primitives/page_grid.h"
#include "plugins/trapper/primitives/pathtext.h"
#include "plugins/trapper/primitives/rip_queries.h"
#include "plugins/trapper/primitives/viewport.h"
#include "plugins/trapper/trapping/colour_rules.h"
#include "plugins/trapper/trapping/decision.h"
#include "plugins/trapper/trapping/obstructors.h"
#include "plugins/trapper/trapping/open_edge.h"

namespace rip::plugin::trapper {
namespace {

struct ImagePair {
  RipColour flat, image;
  bool image_on_top;
  bool is_gradient;
  bool lies_on_layer;
  bool only_beside;  // where the colour lies there is another ground
  VePrim& flat_prim;
  VePrim& image_prim;
};

// In the inks that most of an image has.
RipColour common_colour(const VePrim& image) {
  return RipColour(ask_rip<TrapColour>(callbacks().trapcb_common_color, image.object));
}

// Of a blend, by inks. It is stored behind the common one.
RipColour strongest_colour(RipColour common) {
  return RipColour(common.handle() + 1);
}

// A metallic alone, which can't go on under others' edges: where it covers them they go on under
// it, but for black, which might shine through.
bool covers_alone(const ImagePair& pair) {
  constexpr float kTrace = 0.1f;
  if (pair.flat.is_black() || pair.flat.has_opaque() || !pair.image.has_opaque() ||
      !callbacks().trapcb_common_color) {
    return false;
  }
  const RipColour common = common_colour(pair.image_prim),
                  most = pair.is_gradient ? strongest_colour(common) : common;
  if (!most.has_opaque()) return false;
  int32_t inks = 0, ink = 0;
  for (int32_t i = 0; i < separation_count(); i++)
    if (most.value(i).value_or(0) > kTrace) inks++, ink = i;
  return inks == 1 && veDensityBelow(pair.flat_prim) >= tint_density(ink, kOpaqueTint);
}

// One plate has all of both, so nothing can come apart.
bool have_one_ink(const ImagePair& pair) {
  const auto inks_of = [](RipColour colour, auto has) {
    int32_t count = 0, last = -1;
    for (int32_t i = 0; i < separation_count(); i++) {
      if (has(colour.value(i))) count++, last = i;
    }
    return count == 1 ? last : -1;
  };
  const int32_t ink = inks_of(pair.flat, [](auto tint) { return tint.value_or(0) > 0; });
  return ink >= 0 && callbacks().trapcb_common_color &&
         inks_of(common_colour(pair.image_prim), [](auto tint) { return tint.has_value(); }) == ink;
}

// As around a box that fades in a lighter tint of its frame's colour, where no paper can show.
bool is_tint_of_flat(const ImagePair& pair) {
  if (!pair.image_on_top || !pair.is_gradient || !callbacks().trapcb_common_color) return false;
  const RipColour common = common_colour(pair.image_prim), strongest = strongest_colour(common);
  for (int32_t i = 0; i < separation_count(); i++) {
    const float tint = pair.flat.value(i).value_or(0);
    const bool is_foreign = common.value(i) && tint <= kTraceOfInk;
    if (is_foreign || strongest.value(i).value_or(0) > tint + kTraceOfInk) return false;
  }
  return true;
}

bool one_overprints(const ImagePair& pair) {
  const bool asks_flat = !pair.image_on_top && pair.flat.leaves_inks();
  if (!callbacks().trapcb_common_color) return asks_flat;
  if (!asks_flat && !pair.lies_on_layer) return false;
  const RipColour image = common_colour(pair.image_prim);
  return (pair.lies_on_layer && veOverprints(image, pair.flat, false)) ||
         (asks_flat && veOverprints(pair.flat, image, true));
}

// As beside the title bar of a blended box, or a caption on a photograph, that ends with it. Under
// the bar's edge the box would show, which can't give way as a flat one does.
bool lies_only_beside(VePrim& image, VePrim& flat, VeVp& viewport) {
  if (!callbacks().trapcb_common_color) return false;
  const double rim = 2 * rip_pixel();  // images may end before their boxes
  const GPS_box box = veClipCPrim(flat), inside = box.grown(-rim);
  if (inside.empty()) return false;
  VePrim* panel = nullptr;
  for (GPS_point corner : inside.corners()) {
    VePrim* ground = veGrid(viewport).ground_of(flat, corner);
    if (!ground || ground == &image || (panel && ground != panel)) return false;
    panel = ground;
  }
  const GPS_box below = veClipCPrim(*panel), beside = veClipCPrim(image);
  if (!vePrimIsIndeterminate(*panel) || !below.grown(rim).contains(box)) return false;
  // Lettering that has its corners on a cut-out may reach beyond that.
  const PathRef outline = veGetClippedPrimPath({&flat}, viewport).path;
  for (GPS_path_walk walk(*outline); const GPS_pathelement* element = walk.next();) {
    if (inside.contains(GPS_box::around(element->to, element->to)) &&
        veGrid(viewport).ground_of(flat, element->to) != panel) {
      return false;
    }
  }
  if (beside.grown(rim).contains(box)) return panel->z_order > image.z_order;
  // What ends within a tile of a photograph may lie near the next one.
  const bool is_bar =
      std::abs(box.width() - below.width()) < rim || std::abs(box.height() - below.height()) < rim;
  return is_bar && !inside.meets(beside);
}

// What varies much has no colour that would do all along an edge, so the other spreads over it.
// Beside a pale one nobody sees paper.
float density_beside(VePrim& image) {
  constexpr float kPale = 0.15f, kVaries = 4;
  const RipColour common = common_colour(image);
  float density = 0;
  for (int32_t i = 0; i < separation_count(); i++) {
    density += tint_density(i, common.value(i).value_or(0));
  }
  const float usual = veDensityBelow(image);
  return usual > kPale && usual > kVaries * density ? kNoPicture : density;
}

// An image that lies on top can't spread, so it counts as the darkest there is.
float image_density(const ImagePair& pair) {
  if (pair.only_beside) return density_beside(pair.image_prim);
  if (pair.image_on_top || !callbacks().trapcb_density_below) return pair.image.density();
  return veDensityBelow(pair.flat_prim);
}

// Black doesn't spread into opaque inks, for it would eat small letters. Nor does a picture that is
// as dark below them.
bool is_gold_on_black(const ImagePair& pair) {
  constexpr float kAsBlack = 1.2f;
  if (pair.image_on_top || pair.only_beside || !pair.flat.has_opaque()) return false;
  const float density = image_density(pair);
  return density > kAsBlack && density < kNoPicture;
}

// Of like density, they share the trap.
bool is_shared(TrapImageRule rule, const ImagePair& pair) {
  return rule == TrapImageRule::center ||
         (rule == TrapImageRule::normal &&
          CheckCenterLine(pair.flat, pair.flat.density(), pair.image, image_density(pair)));
}

bool image_spreads(SpreadReason reason) {
  return reason == SpreadReason::image_into_colour || reason == SpreadReason::gradient_into_colour;
}

// Either way the trap is the flat colour's main inks, printed over the image.
SpreadReason with_trap_colour(const ImagePair& pair, SpreadReason reason) {
  const bool made = VeSetIndeterminantSpreadColor(pair.flat, pair.image, veClearSpreadColor());
  return made ? reason : SpreadReason::no_trap_colour;
}

SpreadReason SpreadColorIntoImage(const ImagePair& pair, bool special_case) {
  if (!special_case && pair.flat.is_black()) return SpreadReason::black_against_image;
  if (!special_case && !pair.flat.lacks_opaque()) return SpreadReason::spreader_is_opaque;
  if (one_overprints(pair)) return SpreadReason::overprints;
  return with_trap_colour(pair, pair.is_gradient ? SpreadReason::colour_into_gradient
                                                 : SpreadReason::colour_into_image);
}

// An image has nothing beyond its edge, so it can only show where it lies below.
SpreadReason SpreadImageIntoColor(const ImagePair& pair) {
  if (pair.image_on_top) return SpreadReason::no_rule_applies;
  if (covers_alone(pair)) return SpreadReason::spreader_is_opaque;
  if (one_overprints(pair)) return SpreadReason::overprints;
  return with_trap_colour(pair, pair.is_gradient ? SpreadReason::gradient_into_colour
                                                 : SpreadReason::image_into_colour);
}

SpreadReason TrySpreadIntoImage(const ImagePair& pair) {
  SpreadReason reason = SpreadColorIntoImage(pair, false);
  // Between the dots of a tint one would see the image.
  if (reason == SpreadReason::spreader_is_opaque && !pair.flat.has_opaque()) return reason;
  if (reason == SpreadReason::black_against_image || reason == SpreadReason::spreader_is_opaque) {
    reason = SpreadImageIntoColor(pair);
  }
  if (makes_trap(reason) || !ve().params.special_case_spread_into_image) return reason;
  return SpreadColorIntoImage(pair, true);
}

SpreadReason TrySpreadFromImage(const ImagePair& pair) {
  if (pair.image_on_top) return TrySpreadIntoImage(pair);
  const SpreadReason reason = SpreadImageIntoColor(pair);
  return reason == SpreadReason::spreader_is_opaque ? SpreadColorIntoImage(pair, false) : reason;
}

SpreadReason apply_rule(TrapImageRule rule, const ImagePair& pair) {
  switch (rule) {
    case TrapImageRule::spread:
    case TrapImageRule::center:
      return TrySpreadIntoImage(pair);
    case TrapImageRule::choke:
      return TrySpreadFromImage(pair);
    case TrapImageRule::normal:
      return pair.flat.density() < image_density(pair) || is_shared(rule, pair)
                 ? TrySpreadIntoImage(pair)
                 : TrySpreadFromImage(pair);
    case TrapImageRule::none:
      break;
  }
  return SpreadReason::rule_is_none;
}

// From left to right.
VeWidths widths_of(const VeOutline& shape) {
  GPS_shape pixels;
  GPS_span_target target(pixels, GPS_bounds::of(shape.path->box().grown(1)));
  GPS_fill_path_shape(target, shape.path, shape.rule, gstate().flatness);
  Map<int32_t, double> by_width;
  double all = 0, narrower = 0;
  for (const GPS_span& span : pixels.spans) {
    const int32_t width = span.last - span.first + 1;
    by_width[width] += width;
    all += width;
  }
  VeWidths widths;
  for (const auto& [width, count] : by_width) {
    narrower += count;
    if (widths.finest == 0 && 50 * narrower > all) widths.finest = width;
    if (4 * narrower > all) return widths.narrow = width, widths;
  }
  return widths;
}

// Of a strip, about its height.
double thickness_of(VePrim& image, VeVp& viewport) {
  if (image.thickness) return *image.thickness;
  const PathRef outline = veGetClippedPrimPath({&image}, viewport).path;
  const GPS_box box = veClipCPrim(image);
  const double longest = std::hypot(box.width(), box.height());
  return image.thickness.emplace(veAreaAround(outline) / std::max(longest, 1e-9));
}

Vec<double> sides_of(VePrim& image, VeVp& viewport) {
  Vec<double> sides;
  const PathRef outline = veGetClippedPrimPath({&image}, viewport).path;
  for (GPS_path_walk walk(*outline); const GPS_pathelement* element = walk.next();) {
    if (element->kind != SegmentKind::moveto) sides.push_back(length(element->to - element->from));
  }
  return sides;
}

// The pieces of a photograph are about as thick, but for its last rows, which are as wide as the
// others. A rule or frame that is filled with a picture may lie beside one, too.
bool are_alike(VePrim& image, VePrim& other, VeVp& viewport) {
  constexpr double kThicker = 8, kThickerThanLast = 32;
  const bool is_thinner = thickness_of(image, viewport) < thickness_of(other, viewport);
  VePrim &thin = is_thinner ? image : other, &thick = is_thinner ? other : image;
  const double times = thickness_of(thick, viewport) / thickness_of(thin, viewport);
  if (times < kThicker) return true;
  if (!(times < kThickerThanLast)) return false;
  const Vec<double> sides = sides_of(thin, viewport);
  const double width = *std::ranges::max_element(sides);
  return std::ranges::any_of(sides_of(thick, viewport),
                             [&](double side) { return std::abs(side - width) < rip_pixel(); });
}

// As strips and tiles do, in which programs write a photograph: it has the other on one side of a
// good part of its edge. What lies on or below another has it on both.
bool goes_on_in(VePrim& image, VePrim& other, VeVp& viewport) {
  const PathRef outline = veGetClippedPrimPath({&image}, viewport).path;
  const VeEdge edge(outline);
  const VeArea& area = veGrid(viewport).area_of(other);
  const auto is_good_part = [&](double reach) {
    const auto length_under = [&](VeEdge::Sides sides) {
      VeEdge part = edge;
      part.hide_under(area, sides, reach);
      return veLength(part.hidden());
    };
    const double on_one_side = 2 * length_under(VeEdge::Sides::both) -
                               length_under(VeEdge::Sides::left) -
                               length_under(VeEdge::Sides::right);
    return 8 * on_one_side > veLength(outline);
  };
  // They may overlap by a row of samples.
  return is_good_part(rip_pixel() / 2) || is_good_part(VeGetCurDefaultSpreadWidth(kImageWidth) / 2);
}

// The image and those that go on where it ends. `widths` has a value then, so none comes twice.
Vec<VePrim*> pieces_of_picture(VePrim& image, VeVp& viewport) {
  image.widths = VeWidths();
  Vec<VePrim*> pieces = {&image};
  for (size_t i = 0; i < pieces.size() && vePrimIsRaster(image); i++) {
    VePrim& piece = *pieces[i];
    for (RipObjectsNear near(veClipCPrim(piece)); VePrim* prim = near.next();) {
      if (prim->widths || !vePrimIsRaster(*prim) || !are_alike(piece, *prim, viewport)) continue;
      if (!goes_on_in(piece, *prim, viewport) && !goes_on_in(*prim, piece, viewport)) continue;
      prim->widths = VeWidths();
      pieces.push_back(prim);
    }
  }
  return pieces;
}

// Copies on a sheet lie on other parts of a pixel, and each might have traps of its own.
VeKnownWidths* find_copy(VePrim& image, VeVp& viewport) {
  constexpr double kRounding = 0.02;
  const GPS_box box = veClipCPrim(image);
  const double thickness = thickness_of(image, viewport);
  const auto is_near = [](double a, double b) { return std::abs(a - b) < 1.5 * rip_pixel(); };
  const auto found = std::ranges::find_if(viewport.known_widths, [&](const VeKnownWidths& known) {
    const bool is_turned = is_near(known.width, box.height()) && is_near(known.height, box.width());
    return (is_turned ||
            (is_near(known.width, box.width()) && is_near(known.height, box.height()))) &&
           std::abs(known.thickness - thickness) < kRounding * thickness;
  });
  if (found != viewport.known_widths.end()) return &*found;
  viewport.known_widths.push_back({box.width(), box.height(), thickness, {}});
  return nullptr;
}

// Of an image that is only the colour of lettering, rules or a frame they are small.
VeWidths widths_of(VePrim& image, VeVp& viewport) {
  if (image.widths) return *image.widths;
  const Vec<VePrim*> pieces = pieces_of_picture(image, viewport);
  const bool is_whole = pieces.size() == 1;
  if (is_whole) {
    if (const VeKnownWidths* copy = find_copy(image, viewport))
      return image.widths.emplace(copy->widths);
  }
  VeOutline shape = veGetClippedPrimPath({&image}, viewport);
  for (VePrim* piece : std::span(pieces).subspan(1)) {
    shape.path.make_private().append(*veGetClippedPrimPath({piece}, viewport).path);
  }
  const VeWidths across = widths_of(shape);
  shape.path.make_private().transform({0, 1, 1, 0, 0, 0});
  const VeWidths down = widths_of(shape);
  const VeWidths widths = {std::min(across.narrow, down.narrow),
                           std::min(across.finest, down.finest), is_whole};
  for (VePrim* piece : pieces) piece->widths = widths;
  if (is_whole) viewport.known_widths.back().widths = widths;
  return widths;
}

// The panel and the strips or halves in which it goes on: its outline would have steps if each were
// trapped in its own way. `density_below` has a value then, so none comes twice.
Vec<VePrim*> pieces_of_panel(VePrim& panel) {
  panel.density_below = 0;
  Vec<VePrim*> pieces = {&panel};
  const auto may_be_piece = [](const VePrim& prim) {
    return !vePrimIsIndeterminate(prim) && !vePrimText(prim) && !prim.has_object_width();
  };
  const auto is_same = [](double a, double b) { return std::abs(a - b) < 1.5 * rip_pixel(); };
  const RipColour colour = RipColour::of(panel);
  for (size_t i = 0; i < pieces.size() && may_be_piece(panel); i++) {
    const GPS_box box = veClipCPrim(*pieces[i]);
    for (RipObjectsNear near(box); VePrim* prim = near.next();) {
      if (prim->density_below || !may_be_piece(*prim)) continue;
      const GPS_box other = veClipCPrim(*prim);
      const bool goes_on = (is_same(box.x0, other.x0) && is_same(box.x1, other.x1)) ||
                           (is_same(box.y0, other.y0) && is_same(box.y1, other.y1));
      if (!goes_on || !RipColour::of(*prim).has_same_tints(colour)) continue;
      prim->density_below = 0;
      pieces.push_back(prim);
    }
  }
  return pieces;
}

// The others of a rich black would take the picture's away.
void leave_only_black(SpreadColor& trap) {
  for (int32_t i = 0; i < separation_count(); i++) {
    float& value = trap.values()[i];
    if (!ask_rip<int32_t>(callbacks().trapcb_tint_is_black, i, value)) value = SpreadColor::kAbsent;
  }
}

// As chrome lettering does, from white to a colour. Black ink is on the plate of the black around
// it, where nothing can open.
bool ends_dark(RipColour common) {
  constexpr float kPale = 0.1f, kDark = 0.3f;
  const RipColour strongest = strongest_colour(common);
  float lightest = 0, darkest = 0;
  for (int32_t i = 0; i < separation_count(); i++) {
    if (ask_rip<int32_t>(callbacks().trapcb_tint_is_black, i, 1)) continue;
    lightest += tint_density(i, common.value(i).value_or(0));
    darkest += tint_density(i, strongest.value(i).value_or(0));
  }
  return lightest < kPale && darkest > kDark;
}

// As smooth blends begin that come from white.
bool is_nearly_white(RipColour colour) {
  constexpr float kNearly = 0.1f;
  for (int32_t i = 0; i < separation_count(); i++)
    if (colour.value(i).value_or(0) > kNearly) return false;
  return true;
}

// Whether a picture has a colour there, but for what rounding makes of it.
bool has_colour_at(const VePrim& image, GPS_point p, RipColour colour) {
  constexpr float kSame = 0.04f;
  const auto is_near = [&](float density, int32_t ink) {
    const float own = veDensityAt(image, p, ink).value_or(kNoPicture);
    return std::abs(own - density) < kSame;
  };
  if (!is_near(colour.density(), -1)) return false;
  for (int32_t i = 0; i < separation_count(); i++)
    if (!is_near(tint_density(i, colour.value(i).value_or(0)), i)) return false;
  return true;
}

}  // namespace

TrapImageRule veImageRuleOf(const VePrim& flat) {
  return vePrimText(flat) ? ve().params.text_to_image_rule : ve().params.object_to_image_rule;
}

bool veGoesOnAround(VePrim& image, VeVp& viewport) {
  constexpr int kLooks = 64, kFew = 3;
  if (!vePrimIsRaster(image) || !callbacks().trapcb_density_below) return false;
  if (image.goes_on_around) return *image.goes_on_around;
  VePageGrid& grid = veGrid(viewport);
  const VeArea& area = grid.area_of(image);
  const std::span lines = area.outline().lines;
  double all = 0, past = 0;
  for (const VeLine& line : lines) all += length(line.to - line.from);
  const double stride = all / kLooks;
  double next = stride / 2;
  struct Looks {
    int same = 0, others = 0;
  };
  Map<TrapColour, Looks> beside;
  for (const VeLine& line : lines) {
    const double size = length(line.to - line.from);
    for (; next < past + size; next += stride) {
      const GPS_point p = between(line.from, line.to, (next - past) / size),
                      side = turned_left(line.to - line.from) * (1.5 * rip_pixel() / size);
      const bool on_left = area.contains(p + side);
      if (on_left == area.contains(p - side)) continue;  // a clip is larger there
      const GPS_point in = on_left ? p + side : p - side, out = on_left ? p - side : p + side;
      const VePrim* other = grid.shown_at(out);
      if (!other || vePrimIsIndeterminate(*other)) continue;
      const RipColour colour = RipColour::of(*other);
      Looks& looks = beside[colour.handle()];
      // Most photographs never have the colour beside them.
      if (looks.others > (looks.same > 0 ? 2 * kLooks / 5 : kLooks / 8)) continue;
      // Of a pattern with gaps one doesn't see the marks, and the ground would run through them.
      const bool goes_on = has_colour_at(image, in, colour) || veHasPatternBelow(image, out);
      (goes_on ? looks.same : looks.others)++;
    }
    past += size;
  }
  Looks most;
  for (const auto& [colour, looks] : beside) {
    if (looks.same + looks.others > most.same + most.others) most = looks;
  }
  return image.goes_on_around.emplace(2 * most.same > std::max(3 * most.others, 2 * kFew));
}

float veDensityBelow(VePrim& prim) {
  if (!callbacks().trapcb_density_below) return 0;
  if (prim.density_below) return *prim.density_below;
  const Vec<VePrim*> pieces = pieces_of_panel(prim);
  double sum = 0, area = 0;
  float density = 0;
  for (VePrim* piece : pieces) {
    density = ask_rip<float>(callbacks().trapcb_density_below, piece->object);
    if (density >= kNoPicture) continue;
    const GPS_box box = veClipCPrim(*piece);
    sum += density * box.width() * box.height();
    area += box.width() * box.height();
  }
  if (area > 0) density = float(sum / area);
  for (VePrim* piece : pieces) piece->density_below = density;
  return density;
}

bool veSpreadsLikeFlat(VeSpreadInfo& info, VeVp& viewport) {
  const bool is_above = vePrimIsIndeterminate(info.upper());
  const TrapImageRule rule = veImageRuleOf(info.lower());
  if (!is_above || (rule != TrapImageRule::normal && rule != TrapImageRule::choke) ||
      !callbacks().trapcb_common_color) {
    return false;
  }
  const bool asks_image = info.spreader_is_above;
  RipColour& image = asks_image ? info.spreader_colour : info.receiver_colour;
  const RipColour flat = asks_image ? info.receiver_colour : info.spreader_colour;
  if (flat.is_white()) return false;
  // Nobody sees what a larger one loses along its edge. One with highlights has no ink all over,
  // and so no trap of a flat colour: it keeps its form only where some of it would suffer.
  constexpr double kManyTraps = 32, kSomeTraps = 16;
  const VeWidths widths = widths_of(info.upper(), viewport);
  const double trap = VeGetCurDefaultSpreadWidth(kImageWidth);
  const RipColour common = common_colour(info.upper());
  const std::optional<RipColour> rim = widths.is_whole ? common.rim() : std::nullopt;
  if (!rim) {
    if (widths.narrow > kManyTraps * trap || common.merges()) return false;
    if (is_nearly_white(common) && widths.finest > kSomeTraps * trap) return false;
  }
  info.ends_dark = vePrimIsGradient(info.upper()) && ends_dark(common);
  const RipColour edge = rim.value_or(common);
  const float density = veDensityOnGround(info.lower(), info.upper(), edge, viewport);
  if (edge.density() >= density && !flat.has_opaque()) return false;
  // Round a dark one with a few light parts a rim of these would show.
  constexpr float kMuchDarker = 2.5f;
  if (!rim && vePrimIsRaster(info.upper()) &&
      veDensityBelow(info.upper()) > kMuchDarker * density && !flat.has_opaque()) {
    return false;
  }
  image = edge;
  return true;
}

SpreadReason veCheckSpreadObjectWithImage(VeSpreadInfo& info, VeVp& viewport) {
  if (info.receiver_colour.is_white()) return SpreadReason::receiver_is_white;
  if (info.spreader_colour.is_white()) return SpreadReason::spreader_is_white;
  const bool asks_image = vePrimIsIndeterminate(info.spreader);
  VePrim& image = asks_image ? info.spreader : info.receiver;
  VePrim& flat = asks_image ? info.receiver : info.spreader;
  const bool image_on_top = &image == &info.upper();
  const ImagePair pair = {asks_image ? info.receiver_colour : info.spreader_colour,
                          asks_image ? info.spreader_colour : info.receiver_colour,
                          image_on_top,
                          vePrimIsGradient(image),
                          info.lies_on_layer,
                          !image_on_top && lies_only_beside(image, flat, viewport),
                          flat,
                          image};
  if (have_one_ink(pair) || is_tint_of_flat(pair) ||
      (image_on_top && veGoesOnAround(image, viewport))) {
    return SpreadReason::colours_need_no_trap;
  }
  if (is_gold_on_black(pair)) return SpreadReason::spreader_is_black;
  const TrapImageRule rule = veImageRuleOf(flat);

  const SpreadReason reason = apply_rule(rule, pair);
  if (!makes_trap(reason)) return reason;
  if (image_spreads(reason) != asks_image) return SpreadReason::no_rule_applies;
  info.colour = ve().spread_colour;
  info.from_image_side = asks_image;
  info.centre_line = !(asks_image && pair.only_beside) && is_shared(rule, pair);
  if (!asks_image) {
    // The main inks of a ground alone would be another colour beside it.
    if (image_on_top) veLeaveOtherInks(veFillSpreadColor(pair.flat), false);
    // Where the image has more of an ink, or what lies between the two does, that stays.
    ve().spread_colour->overprint = SpreadColor::kAddsToPicture;
  } else if (pair.only_beside) {
    // What the object hides there isn't the image.
    SpreadColor& colour = veFillSpreadColor(pair.flat);
    const RipColour common = common_colour(image);
    for (int32_t i = 0; i < separation_count(); i++) {
      colour.values()[i] = std::max(colour.values()[i], common.value(i).value_or(0));
    }
    colour.overprint = SpreadColor::kReplaces;
  } else if (ve().params.auto_choke_super_black && pair.flat.super_black_separation()) {
    leave_only_black(*ve().spread_colour);
  } else if (rule == TrapImageRule::normal && !pair.flat.is_black()) {
    // The object is as it was where the image shows paper.
    veLeaveOtherInks(veFillSpreadColor(pair.flat), false);
  }
  return reason;
}

}  // namespace rip::plugin::trapper
