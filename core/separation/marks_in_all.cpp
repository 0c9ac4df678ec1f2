// Marks in all inks, on a page that gets another plate. Their colour has a level for each that the
// page knew, and one for all others. That one went through no ink's own curve. So the tint is found
// that it stands for, and painted again.
#include <algorithm>
#include <cmath>
#include <vector>

#include "core/colour/color_chain.h"
#include "core/dl/clip_states.h"
#include "core/dl/display_list.h"
#include "core/dl/member_list.h"
#include "core/dl/objects.h"
#include "core/dl/vignettes/vignette.h"
#include "core/graphics/gstate.h"
#include "core/graphics/protected_call.h"
#include "core/halftone/halftone_state.h"
#include "core/halftone/halftone_table.h"
#include "core/halftone/tint_levels.h"
#include "core/interp/names.h"
#include "core/interp/vm.h"
#include "core/separation/added_colorants.h"
#include "core/separation/colorant_set.h"
#include "core/separation/separation_detection.h"

namespace rip {

namespace {

// Gives marks in /All a level of their own on each plate that their colour doesn't list yet. The
// display list is searched for such tints first. Then a row of tints, 1023 steps from 0 to 1, is
// painted in a Separation space for /All to learn what level each gives. For every mark found, the
// tint nearest to its level is looked up in that table and painted, and the levels of the new
// plates are read from current_dl_color. So the table has to be filled before the first mark is
// painted again.
constexpr int kTints = 1023;

bool level_in_all(dl_color_entry* color, uint16_t& level) {
  dl_color_cursor cursor = dl_color_open(color);
  return dl_color_colorant_value(cursor, kColorantAll, level);
}

// Those that the colour doesn't list.
std::vector<int32_t> missing_plates(const dl_color_entry& color) {
  // Only the last colorant listed is compared, which takes the list to be in rising order: after
  // 0, 1, 2 and 5, plates 6 and 7 are missing. An empty list gives -1, so that plate 0 counts too.
  std::vector<int32_t> missing;
  const int32_t last = color.listed > 0 ? color.colorants()[color.listed - 1] : -1;
  for (const produced_colorant& plate : page_colorants(*current_gstate).produced) {
    if (plate.index > last) missing.push_back(plate.index);
  }
  // The plates come in their printing order, but paint() appends them to a list that has to stay
  // in rising order.
  std::ranges::sort(missing);
  return missing;
}

// Of a group only the members are collected, at any depth. An object that lies in several bands is
// collected once for each.
void find_tints(dl_object& object, std::vector<dl_object*>& tints) {
  if (object.kind == DlKind::group) {
    static_cast<dl_group&>(object).members.for_members(
        [&](dl_object& member) { return find_tints(member, tints), true; });
    return;
  }
  uint16_t level;
  if (!object.state || !object.color || !level_in_all(object.color, level)) return;
  // Judged by the object's own screen. Marks at a level that isn't classed as a tint keep their
  // colour.
  const TintClass tint = classify_tint_level(object.state->screen, kColorantAll, level);
  if (tint == TintClass::tint && !missing_plates(*object.color).empty()) tints.push_back(&object);
}

class PaintedAgain {
 public:
  bool prepare();
  bool paint(dl_object& object);

 private:
  bool paint(float tint) {
    return set_color_values(*current_gstate, kFillColor, &tint) &&
           color_chain_invoke_single(*current_gstate, kFillColor);
  }
  float tint_of(double share) const;

  std::vector<double> shares_;  // of the top level, for each tint
};

// Changes the colour space, colour and overprint of the current graphics state, so the caller sets
// up a ProtectedState first.
bool PaintedAgain::prepare() {
  ps_object space, same;
  if (!make_array(4, space) || !make_array(0, same)) return false;
  // Empty and executable, it is a tint transform that hands the tint on unchanged as the gray
  // value.
  same.set_executable(true);
  space.array[0] = sys_name(sys::Separation);
  space.array[1] = sys_name(sys::All);
  space.array[2] = sys_name(sys::DeviceGray);
  space.array[3] = same;
  current_gstate->colour.overprint[0] = false;
  if (!set_color_space(*current_gstate, kFillColor, space)) return false;
  const double top = max_tint_level(screen_of(*current_gstate), kColorantAll);
  for (int i = 0; i <= kTints; ++i) {
    uint16_t level = 0;
    if (!paint(float(i) / kTints)) return false;
    (void)level_in_all(current_dl_color.entry, level);
    // A share, since the object's screen may have another top level than the current one.
    shares_.push_back(level / top);
  }
  return true;
}

// The middle of all that come out like it.
float PaintedAgain::tint_of(double share) const {
  auto distance = [share](double other) { return std::fabs(other - share); };
  const auto first = std::ranges::min_element(shares_, {}, distance);
  // Neighbouring tints can come out at the same level. If entries 10 to 14 do, first is 10 and end
  // is 15, which gives (10 + 4 / 2) / 1023, the tint of entry 12.
  const auto end =
      std::find_if(first, shares_.end(), [&](double other) { return other != *first; });
  return float(first - shares_.begin() + (end - first - 1) / 2.0) / kTints;
}

bool PaintedAgain::paint(dl_object& object) {
  const dl_color_entry& old = *object.color;
  const std::vector<int32_t> missing = missing_plates(old);
  if (missing.empty()) return true;  // it lies in several bands
  uint16_t further = 0;
  (void)level_in_all(object.color, further);
  const int32_t screen = object.state->screen;
  if (!paint(tint_of(tint_fraction(screen, kColorantAll, further)))) return false;
  // The level for all others and the levels already listed are taken over as they are; only the
  // missing plates get new ones.
  std::vector<int32_t> colorants = {kColorantAll};
  std::vector<uint16_t> levels = {further};
  colorants.insert(colorants.end(), old.colorants(), old.colorants() + old.listed);
  levels.insert(levels.end(), old.levels(), old.levels() + old.listed);
  const dl_state* state = object.state;
  for (int32_t plate : missing) {
    // Stays at the old common level if the new colour has none for this plate.
    uint16_t level = further;
    (void)dl_color_colorant_value(current_dl_color, plate, level);
    colorants.push_back(plate);
    levels.push_back(level);
    // The merges add up in state, plate by plate; 0 leaves it as it is.
    const int32_t merged = screen_merge(state->screen, screen_of(*current_gstate), plate);
    if (merged) state = dl_state_for(state->clip, merged, state->pattern, state->tags);
    if (!state) return false;
  }
  dl_color_cursor color;
  if (!dl_color_make(int(colorants.size()), colorants.data(), levels.data(), color, 0))
    return false;
  // The object is unchanged up to here, so a failure above leaves its colour and state matching.
  // The reference old is not to be read from here on, as its colour is being replaced.
  dl_color_cursor_set(object.color, color);
  dl_color_release(color);
  object.state = state;
  dl_announce_levels(object);
  return true;
}

}  // namespace

bool marks_in_all_follow_plates() {
  static uint32_t followed;  // the serial of the colorants
  const colorant_set* colorants = current_gstate->colorants;
  if (!colorants || colorants->serial == followed) return true;
  followed = colorants->serial;
  if (!end_vignette_run()) return false;
  // Collected first, so that a page without such tints is spared the painting of the table.
  std::vector<dl_object*> tints;
  for (int32_t i = 0; i < dl_page.band_count; ++i) {
    for (const dl_node* node = dl_page.bands[i].head->next; node; node = node->next)
      find_tints(*node->object, tints);
  }
  if (tints.empty()) return true;
  DetectionSuspended no_marks_of_the_job;
  DisplayListUse page_stays;
  ProtectedState state(0, 0);
  PaintedAgain again;
  return state.leave(
      state.ready() && again.prepare() &&
      std::ranges::all_of(tints, [&](dl_object* tint) { return again.paint(*tint); }));
}

}  // namespace rip
