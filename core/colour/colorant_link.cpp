// From values to colorants, and the decision which of them overprint.
#include "core/colour/colorant_link.h"

#include <algorithm>
#include <vector>

#include "core/interp/errors.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/vm.h"
#include "core/separation/colorant_set.h"

namespace rip {

// Works out which colorants of the page the values of a colour go to, and which of those leave
// alone what lies below. Setting up records for each value its group, whether a transformed spot
// colour named it and whether it is unnamed light, and then builds the sorted outputs with the
// value that each one takes. The decision for a colour walks these outputs, so its list comes out
// in ascending order too. It changes nothing in the link, so one link can judge many colours once
// set has succeeded on a fresh object.
bool colorant_link::set(const colorant_set& page, const DeviceLinkRequest& request) {
  kind_ = request.kind;
  source_ = request.source;
  use_ = request.use;
  transformed_spot_ = !request.transformed_spot.empty();
  trace_ = request.computed ? kTraceOfInk : 0;
  inputs_ = static_cast<int>(request.colorants.size());
  input_ = pool_array<Input>(mm_pool_color, std::max<size_t>(request.colorants.size(), 1));
  if (!input_) return false;
  black_ = request.mapped_black;
  shared_black_ = request.shared_black;
  bool shares_plates = false;
  for (int i = 0; i < inputs_; ++i) {
    int32_t colorant = request.colorants[i];
    bool carries_gray = colorant == page.gray_colorant && !page.alternative;
    // Takes precedence over the mapped black of the request; if several values qualify, the last
    // one stays.
    if (carries_gray || colorant_name(page, colorant) == "Black") black_ = i;
    const bool is_shared = !page.alternative && colorant_is_shared(page, colorant);
    shares_plates = shares_plates || is_shared;
    // Colorants on shared plates get no group, so is_blank judges each of them by itself.
    if (kind_ == SpaceKind::device_n && !is_shared)
      input_[i].group = colorant_mapping_reverse(page, colorant);
    input_[i].of_spot = std::ranges::count(request.transformed_spot, colorant) > 0;
    // With named_inks 9, cyan and black, inputs 1 and 2 are unnamed. A gray value is unnamed only
    // when black is the sole ink named.
    input_[i].unnamed = kind_ == SpaceKind::device_gray
                            ? request.named_inks == request.kBlackInk
                            : request.named_inks != 0 && !(request.named_inks >> i & 1);
  }
  // Has to wait for the loop, which may still move black_.
  is_shadow_ = use_ != ColorUse::paint && source_ == SpaceKind::none && inputs_ == 1 && black_ == 0;
  is_on_others_ = shares_plates && (is_shadow_ || request.black_alone);
  return set_outputs(page, request.colorants);
}

// Of values for the same colorant the last one counts, and no ink at all counts only alone.
bool colorant_link::set_outputs(const colorant_set& page, std::span<const int32_t> colorants) {
  struct Output {
    int32_t colorant, input;
  };
  std::vector<Output> all;
  for (int i = 0; i < inputs_; ++i) {
    std::span<const int32_t> inks = colorants.subspan(size_t(i), 1);
    // Here one name can stand for several inks, and each becomes an output that takes the same
    // value.
    if (page.alternative && inks[0] != kColorantNone) {
      inks = colorant_entry_lookup(page, colorant_name(page, inks[0]));
    }
    for (int32_t ink : inks) all.push_back({ink, i});
  }
  // The limit also bounds overprinting::colorants and the stack arrays that make_color fills.
  if (all.size() > kMostComponents) return raise_error(PsError::limitcheck);
  // Stable, so that equal colorants stay in the order of their values and the last can win below:
  // colorants 5, 2, 5 end as outputs 2 and 5, which take values 1 and 2.
  std::ranges::stable_sort(all, {}, &Output::colorant);
  size_t count = std::max<size_t>(all.size(), 1);
  colorants_ = pool_array<int32_t>(mm_pool_color, count);
  order_ = pool_array<int32_t>(mm_pool_color, count);
  if (!colorants_ || !order_) return false;
  for (const Output& output : all) {
    int32_t last = outputs_ > 0 ? colorants_[outputs_ - 1] : kNoColorant;
    if (last == output.colorant || last == kColorantNone) --outputs_;
    colorants_[outputs_] = output.colorant;
    order_[outputs_++] = output.input;
  }
  return true;
}

// One inked member makes its whole group count as inked: of the DeviceN values 0 and 0.3 in one
// group, neither is blank.
bool colorant_link::is_blank(const float* values, int input) const {
  float no_ink = space_is_additive(kind_) ? 1 : 0;
  const void* group = input_[input].group;
  for (int i = 0; group && i < inputs_; ++i) {
    if (input_[i].group == group && !is(values[i], no_ink)) return false;
  }
  return is(values[input], no_ink);
}

void colorant_link::overprint_decide(const float* values, color_marks marks, bool mode,
                                     overprinting& decision) const {
  const user_params& user = vm->user;
  decision.in_force = decision.combined = false;
  decision.count = 0;
  if (!system_params.Overprint) return;
  const bool is_shadow = (is_shadow_ && black_is_computed) || is_on_others_;
  // In gray nobody knows what lies below. Fills replace it, or light lettering on a dark panel
  // would vanish, and so do all on a page without colours.
  const bool replaces =
      kind_ == SpaceKind::device_gray && (use_ == ColorUse::paint || !gray_is_computed);
  if (use_ == ColorUse::image) {  // a sample without ink is still part of the picture
    decision.in_force = marks.overprint;
    // The values aren't read for pictures; the choice rests on the marks and on what was set up.
    for (int i = 0; i < outputs_ && marks.overprint; ++i) {
      const Input& ink = input_[order_[i]];
      if ((ink.unnamed && !replaces) || is_shadow || (transformed_spot_ && !ink.of_spot))
        decision.colorants[decision.count++] = colorants_[i];
    }
    decision.combined = decision.count > 0;
    return;
  }
  float full_ink = space_is_additive(kind_) ? 0 : 1;
  const int black_ink = black_ >= 0 ? black_ : shared_black_;
  // Without a value for black alone there is nothing to compare, and marks.only_black has to
  // answer.
  const bool is_solid = black_ >= 0 ? is(values[black_], full_ink) : marks.only_black;
  bool black = user.OverprintBlack && black_ink >= 0 && is_solid;
  if (!marks.overprint && !black) return;
  bool gray = source_ == SpaceKind::device_gray;
  bool lacking = mode && (gray ? user.OverprintGray : source_ != SpaceKind::none);
  bool all_blank = true, shades = false;
  bool names_all = !is_on_others_ || inputs_ >= 4;  // the inks of these plates
  for (int i = 0; i < outputs_; ++i) {
    int32_t input = order_[i];
    bool blank = is_blank(values, input);
    bool unpainted = inputs_ == 4 && (marks.unpainted >> input & 1);
    // With OverprintBlackOnly off, solid black lists the other colorants even where they have ink.
    bool below_black = black && input != black_ink && (blank || !user.OverprintBlackOnly);
    bool left_out = marks.overprint && blank && (lacking || unpainted);
    bool is_light = input_[input].unnamed || (lacking && marks.shaded >> input & 1);
    bool shaded = marks.overprint && (is_shadow || (is_light && !replaces));
    all_blank = all_blank && blank;
    names_all = names_all && (replaces || !input_[input].unnamed);
    shades = shades || shaded;
    // For a transformed spot colour the other tests don't count: whatever it didn't name is
    // listed.
    if (transformed_spot_ ? !input_[input].of_spot : below_black || left_out || shaded) {
      decision.colorants[decision.count++] = colorants_[i];
    }
  }
  // White covers what lies below, unless it is asked not to or is a part of a blend.
  bool white_covers = !user.OverprintWhite && use_ != ColorUse::shading;
  // An overprinting CMYK colour of 0 0 0 0 with mode on lists all four colorants and would paint
  // nothing. With the count cleared and in_force still false it knocks out instead.
  if (all_blank && white_covers && names_all && (decision.count == outputs_ || (gray && mode))) {
    decision.count = 0;
    return;
  }
  decision.in_force = true;
  decision.combined = transformed_spot_ || shades;
}

}  // namespace rip
