// The render styles at work.
#include "plugins/crdmaker/transform.h"

#include <algorithm>

#include "plugins/crdmaker/refusal.h"

namespace rip::plugin::crdmaker {
namespace {

// Turns a wanted colour into the inks that print it, in two stages. First `rendered` picks a
// colour of the device, in a way that depends on the style's kind; then a search of the lattice,
// or the black generation if there is one, finds inks for it. `crd_convert` joins the two.
// Searching changes the model, which keeps the place where it ended, so a transform can serve only
// one conversion at a time. `crd_style_lightness_inverse` goes back from a device's colour to the
// input.
std::optional<crd_black_generation> black_generation_of(const crd_profile_view& view,
                                                        const Settings& settings,
                                                        std::string_view name) {
  if (!view.four_colour()) return {};
  return crd_black_generation_new(name == "From Profile" ? view.profile->black_generation : name,
                                  size_t(settings.k_table_size), settings.black_threshold,
                                  paper_white(view).l);
}

// The colour that counts as neutral.
Lab prepare_white(const crd_profile_view& view, TransformKind kind) {
  return kind == TransformKind::plain ? Lab() : paper_white(view);
}

Lab into_gamut(crd_transform& transform, const Lab& colour) {
  return crd_hull_inside(transform.hull, colour) ? colour
                                                 : crd_gamut_map(transform.mapping, colour);
}

// How much of the chroma at the surface a colour gets that has `ratio` times as much. The curve
// leaves the straight line at 1 less the threshold, without a kink, and never reaches the surface.
double knee(const Settings& settings, double ratio) {
  const double threshold = settings.saturation_threshold, power = settings.saturation_compression;
  // At a ratio of 1 - threshold this is power * threshold, and the result is the ratio itself.
  // With 0.3 and 3, a ratio of 0.7 gives 0.7, 1 gives 0.87 and 2 gives 0.98. The lower bound keeps
  // `pow` from a negative base and the division from 0.
  const double shifted = std::max(ratio + (threshold * (power + 1) - 1), 1e-100);
  return std::clamp(1 - threshold * std::pow(power * threshold / shifted, power), 0.0, 1.0);
}

// For a colour that has the device's lightness already.
Lab compress_chroma(crd_transform& transform, const Lab& colour) {
  crd_mapping& mapping = transform.mapping;
  const Lab shifted = crd_axis_shift(mapping, colour), anchor = crd_axis_anchor(mapping, colour.l);
  // With a threshold of 0.3 the chroma is stretched by 1 / 0.7 = 1.43. A colour that is still
  // inside after that is below the knee, and is shifted but not compressed.
  const double expansion = 1 / (1 - double(transform.settings.saturation_threshold));
  const Lab expanded = {colour.l, colour.a * expansion + anchor.a, colour.b * expansion + anchor.b};
  if (crd_hull_inside(transform.hull, expanded)) return shifted;

  const Lab mapped = crd_gamut_map(mapping, expanded);
  const Lab surface = crd_surface_towards_anchor(mapping, expanded);
  const double room = distance_in_ab(surface, crd_axis_anchor(mapping, surface.l));
  // Where the surface has no chroma there is nothing to measure against, and the ratio below would
  // divide by 0.
  if (room <= kTiny) return mapped;
  const Lab neutral = crd_axis_anchor(mapping, mapped.l);
  // Goes from the neutral towards the mapped colour, at the mapped lightness: a share of 0 would
  // be gray, and 1 the mapped colour itself.
  return between({mapped.l, neutral.a, neutral.b}, mapped,
                 knee(transform.settings, distance_in_ab(shifted, anchor) / room));
}

SearchResult search_three_inks(crd_device_model& model, const Lab& wanted) {
  // Each search begins at the gray of its own lightness, so it doesn't start from where the last
  // colour ended.
  crd_model_guess(model, wanted);
  SearchResult result = crd_model_search(model, wanted);
  // The search stops within 1 of the wanted colour. Answering the wanted one keeps that remainder
  // out of a proof, where the proofer starts from `reached`.
  if (result.converged) result.reached = wanted;
  return result;
}

// The colour of the device that is to stand for the wanted one.
Lab rendered(crd_transform& transform, const Lab& wanted) {
  if (transform.kind == TransformKind::plain) {
    if (transform.black) return into_gamut(transform, wanted);
    // For three inks the search itself tells whether a colour can be printed, so one that is less
    // than 1 outside the gamut passes unmapped.
    const bool printable = search_three_inks(transform.model, wanted).converged;
    return printable ? wanted : crd_gamut_map(transform.mapping, wanted);
  }
  // Lightness comes before chroma, since `compress_chroma` and the shift look up the axis at the
  // device's lightness.
  const Lab colour = {crd_style_lightness(transform, wanted.l), wanted.a, wanted.b};
  if (transform.kind == TransformKind::compressing) return compress_chroma(transform, colour);
  return into_gamut(transform, crd_axis_shift(transform.mapping, colour));
}

}  // namespace

// The order matters: the hull is built from the member `model`, as `device` has been moved from by
// then, and the mapping from the finished hull. Members are initialised in the order in which the
// class declares them, not in the order of this list.
crd_transform::crd_transform(const crd_profile_view& view, crd_device_model device,
                             TransformKind kind, const Settings& settings,
                             std::string_view black_generation)
    : kind(kind),
      settings(settings),
      model(std::move(device)),
      black(black_generation_of(view, settings, black_generation)),
      hull(crd_hull_build(model, settings.hull)),
      mapping(crd_mapping_new(hull, paper_white(view), prepare_white(view, kind), settings,
                              size_t(view.profile->table_size[1] * view.profile->table_size[2]))) {
  if (kind != TransformKind::compressing) return;
  // `compress_chroma` divides by 1 less this threshold, so the limit, tighter than the key's own
  // range, keeps its stretch to 20 at most.
  require(settings.saturation_threshold <= 0.95, "/SaturationThreshold is above 0.95");
  // The darkest ink is purple, say, and would colour whatever is compressed towards it.
  mapping.black = {mapping.axis_bottom, mapping.axis.a, mapping.axis.b};
}

Separation crd_convert(crd_transform& transform, const Lab& wanted) {
  const Lab colour = rendered(transform, wanted);
  const SearchResult result = transform.black
                                  ? crd_black_convert(*transform.black, transform.model, colour)
                                  : search_three_inks(transform.model, colour);
  // A search for three inks that fell short still ends at a place in the lattice, and its inks are
  // used.
  return {result.reached, crd_model_inks(transform.model, result.place)};
}

double crd_style_lightness(const crd_transform& transform, double lightness) {
  const double black = transform.mapping.black.l / 100;
  const double range = crd_white_range(transform.mapping) / 100;
  const double x = std::clamp(lightness / 100, 0.0, 1.0);
  // The toe darkens shadows by more the lighter the device's black is. For a black of 20, a
  // threshold of 0.3 and a power of 3 it is 0.06, which takes a share of 0.5 to 0.43 and 0.1 to
  // 0.015, while 0 and 1 stay. With a toe of 0 the line is straight.
  const double toe = transform.settings.luminance_threshold * black;
  double share = x;
  if (x > 0 && toe > 0) {
    const double power = transform.settings.luminance_compression;
    share = std::pow(x, power) * (1 + toe) / (std::pow(x, power - 1) + toe);
  }
  return 100 * std::min(black + range * share, black + range);
}

// Undoes the curve of lightness and the shift of the axis, but not the compression of chroma. The
// result is empty for a colour lighter than the mapping's white.
std::optional<Lab> crd_style_lightness_inverse(const crd_transform& transform, const Lab& colour) {
  if (transform.kind == TransformKind::plain) return colour;
  const double above_black = (colour.l - transform.mapping.black.l) / 100;
  const double below_white = (transform.mapping.white.l - colour.l) / 100;
  if (below_white < -kTiny) return {};
  Lab input = crd_axis_unshift(transform.mapping, colour);
  // At the ends the input is known. Below black the curve has no solution to look for.
  if (above_black <= kTiny || below_white <= kTiny) {
    input.l = above_black <= kTiny ? 0 : 100;
    return input;
  }
  double low = 0, high = 100;
  // The curve rises with its input, so halving the interval closes in on the one solution; 30
  // halvings bring 100 down to about 1e-7.
  for (int halvings = 0; halvings <= 90; ++halvings) {
    input.l = (low + high) / 2;
    const double miss = crd_style_lightness(transform, input.l) - colour.l;
    if (std::abs(miss) <= kTiny) return input;
    (miss < 0 ? low : high) = input.l;
  }
  return {};
}

}  // namespace rip::plugin::crdmaker
