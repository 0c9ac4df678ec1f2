// Exchanging the plates of a colorant set.
#include "core/separation/separation_layout.h"

#include <algorithm>
#include <tuple>

#include "core/graphics/gstate.h"
#include "core/interp/errors.h"
#include "core/interp/vm.h"
#include "core/separation/added_colorants.h"
#include "core/separation/colorant_set.h"

namespace rip {

namespace {

// Null where there are no colorants or where those of a pixel are interleaved. The callers take
// that as success and change nothing.
colorant_set* set_to_lay_out() {
  colorant_set* set = current_gstate->colorants;
  return set && set->interleaving == Interleaving::none ? set : nullptr;
}

bool use_colorant(colorant_set& set, std::string_view name, int32_t& index) {
  // These names stand for no single colorant. Callers that allow an empty name or "None" have to
  // deal with it before they come here.
  if (name.empty() || name == "All" || name == "None") return raise_error(PsError::rangecheck);
  if (!colorant_add(set, name)) return raise_error(PsError::limitcheck);
  index = colorant_set_lookup_index(set, name);
  colorant_set_changed(set);
  return true;
}

// A dictionary has no order: process inks come first and in theirs, the others by their names.
void sort_plates(colorant_set& set) {
  // The sheet counts before anything else, and plates without one come first, as an empty optional
  // is less than any number. A colorant that isn't in `process` gets the place behind its last
  // entry: with four process inks those have 0 to 3 and all others 4, so that names decide. Equal
  // plates stay in the order in which they were placed.
  std::ranges::stable_sort(set.produced, {}, [&](const produced_colorant& colorant) {
    auto place = std::ranges::find(set.process, colorant.index) - set.process.begin();
    return std::tuple(colorant.place.sheet, place, std::string_view(colorant.name));
  });
}

}  // namespace

bool colorant_set_clear_separations() {
  colorant_set* set = set_to_lay_out();
  if (!set) return true;
  if (!plates_may_change()) return false;
  colorant_set_start_page(*set);
  // Only the first call keeps the device's plates. A later one finds them kept and must not put
  // the job's own plates in their stead.
  if (!set->device_layout) {
    set->device_layout = {set->separations, set->produced, set->known, vm->save_level};
  }
  set->separations = true;
  set->produced.clear();
  // Entries keep their position, name and reservation, so an index stays good, while mappings and
  // backgrounds go back to their defaults.
  for (known_colorant& known : set->known) known = {known.name, known.reserved};
  colorant_set_changed(*set);
  return true;
}

bool colorant_set_place(std::string_view colorant, std::span<const colorant_placement> placements,
                        bool background) {
  constexpr size_t kMostPlacements = 4096;
  colorant_set* set = set_to_lay_out();
  int32_t index = kNoColorant;
  if (!set) return true;
  if (!use_colorant(*set, colorant, index)) return false;
  // The limit is for all plates of the set together, not for one colorant.
  if (set->produced.size() + placements.size() > kMostPlacements) {
    return raise_error(PsError::limitcheck);
  }
  set->known[size_t(index)].background = background;
  // Needs the layout that colorant_set_clear_separations has kept. A colorant that the device
  // produced itself gets its plate's properties from there, and only the place is new.
  const std::vector<produced_colorant>& before = set->device_layout->produced;
  auto old = std::ranges::find(before, index, &produced_colorant::index);
  produced_colorant plate = old != before.end() ? *old : standard_colorant(*set, index);
  for (const colorant_placement& placement : placements) {
    plate.place = placement;
    set->produced.push_back(plate);
  }
  sort_plates(*set);
  return true;
}

bool colorant_set_map(std::string_view colorant, std::string_view other) {
  colorant_set* set = set_to_lay_out();
  int32_t index = kNoColorant, target = kNoColorant;
  if (!set) return true;
  if (!use_colorant(*set, colorant, index)) return false;
  // use_colorant would refuse this name. An empty one leaves `target` at kNoColorant, which undoes
  // an earlier mapping.
  if (other == "None") {
    target = kColorantNone;
  } else if (!other.empty() && !use_colorant(*set, other, target)) {
    return false;
  }
  set->known[size_t(index)].painted_as = target;
  return true;
}

void separation_layouts_restore(int level) {
  colorant_sets_each([level](colorant_set& set) {
    // A layout kept at save level 2 survives a restore to level 2 and is undone by one to level 1.
    if (!set.device_layout || set.device_layout->save_level <= level) return;
    set.separations = set.device_layout->separations;
    set.produced = std::move(set.device_layout->produced);
    set.known = std::move(set.device_layout->known);
    set.device_layout.reset();
    colorant_set_changed(set);
  });
}

}  // namespace rip
