// From the colour space of a mark to the plates of its page.
#include "core/separation/added_colorants.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <utility>
#include <vector>

#include "core/colour/color_chain.h"
#include "core/devices/monitor_output.h"
#include "core/dl/display_list.h"
#include "core/graphics/gstate.h"
#include "core/interp/errors.h"
#include "core/interp/held_objects.h"
#include "core/interp/ink_names.h"
#include "core/interp/string_text.h"
#include "core/interp/vm.h"
#include "core/separation/colorant_set.h"
#include "core/separation/trapping/trapping.h"

namespace rip {

namespace {

// The Separation or DeviceN space that the colours of this one are painted in, and its colorants;
// none when there is no such space.
bool find_inks(ps_object& space, std::vector<std::string>& inks) {
  SpaceKind kind;
  int components;
  if (!color_space_lookup(space, kind, components)) return false;
  for (SpaceKind outer : {SpaceKind::pattern, SpaceKind::indexed}) {
    if (kind != outer || components == 0) continue;
    space = space.array[1];
    if (!color_space_lookup(space, kind, components)) return false;
  }
  if (kind != SpaceKind::separation && kind != SpaceKind::device_n) return true;
  for (int i = 0; i < components; ++i) {
    const ps_object& name = kind == SpaceKind::device_n ? space.array[1].array[i] : space.array[1];
    if (!name.is(PsType::name) && !name.is(PsType::string)) return raise_error(PsError::typecheck);
    inks.push_back(ink_name_text(name));
  }
  return true;
}

int64_t spot_plates(const colorant_set& set) {
  if (set.adds_channels) return std::ssize(set.channels) - std::ssize(set.process);
  return std::ranges::count_if(set.produced, [](const produced_colorant& colorant) {
    return colorant.type != ColorantType::process;
  });
}

bool lacks_look(const produced_colorant& colorant, std::string_view ink) {
  return colorant.name == ink && colorant.type != ColorantType::process && colorant.srgb[0] < 0;
}

// That of the one ink that it is printed in, where there is such a one.
std::string name_of_plate(const colorant_set& set, std::string_view ink) {
  const auto mapped = colorant_entry_lookup(set, ink);
  return std::string(mapped.size() == 1 ? colorant_name(set, mapped[0]) : ink);
}

// An ink that is not printed now still decides how the others are trapped.
void note_ink_without_plate(colorant_set& page, std::string_view plate) {
  const int32_t index = colorant_set_lookup_index(page, plate);
  if (index < 0 || !trapping_is_active() ||
      std::ranges::count(page.produced, index, &produced_colorant::index) ||
      std::ranges::count(page.without_plate, index, &produced_colorant::index)) {
    return;
  }
  page.without_plate.push_back(standard_colorant(page, index));
}

// Whatever black the page setup makes of it: an ink looks the same in all.
std::array<float, 4> inks_of_light(const float* rgb) {
  const float c = 1 - rgb[0], m = 1 - rgb[1], y = 1 - rgb[2], k = std::min({c, m, y});
  return {c - k, m - k, y - k, k};
}

// Of sRGB, which is what colours that say how they look become on the way.
double density_of_light(const float* rgb) {
  const auto linear = [](double part) {
    return part <= 0.04045 ? part / 12.92 : std::pow((part + 0.055) / 1.055, 2.4);
  };
  return -std::log10(0.2126 * linear(rgb[0]) + 0.7152 * linear(rgb[1]) + 0.0722 * linear(rgb[2]));
}

bool learn_look(const ps_object& space, const std::vector<std::string>& inks, size_t ink) {
  if (!current_gstate->colorants) return true;
  colorant_set& page = *current_gstate->colorants;
  const std::string plate = name_of_plate(page, inks[ink]);
  note_ink_without_plate(page, plate);
  const auto lacks = [&](auto& colorant) { return lacks_look(colorant, plate); };
  if (std::ranges::none_of(page.produced, lacks) && std::ranges::none_of(page.without_plate, lacks))
    return true;
  std::vector<float> tints(inks.size());
  tints[ink] = 1;
  SpaceKind device = SpaceKind::none;
  std::array<float, 4> look;
  if (!color_convert(*current_gstate, space, tints, device, look.data())) return false;
  double density = 0;  // of its inks, unless light tells more
  if (device == SpaceKind::device_rgb) {
    density = density_of_light(look.data());
    look = inks_of_light(look.data());
  } else if (device == SpaceKind::device_gray) {
    look = {0, 0, 0, 1 - look[0]};
  }
  // The tint transform may have set another device.
  if (current_gstate->colorants)
    colorants_learn_look(*current_gstate->colorants, inks[ink], look, density);
  return true;
}

// On separated pages an ink has its plate, unless the device knows it and leaves it out.
bool lacks_plate(const colorant_set& set, std::string_view name) {
  const int32_t known = colorant_set_lookup_index(set, name);
  return set.separations &&
         (known < 0 || (set.known[size_t(known)].reserved &&
                        !std::ranges::count(set.produced, known, &produced_colorant::index)));
}

bool name_spot(colorant_set& set, std::string_view name) {
  const bool needs_plate = lacks_plate(set, name);
  if (!colorant_add(set, name)) return raise_error(PsError::limitcheck);
  const int32_t index = colorant_set_lookup_index(set, name);
  set.known[size_t(index)].of_page = false;
  set.known[size_t(index)].by_job = true;
  auto plate = std::ranges::find(set.produced, index, &produced_colorant::index);
  if (plate != set.produced.end() && plate->type == ColorantType::extra_spot) {
    plate->type = ColorantType::spot;
  }
  if (needs_plate) set.produced.push_back(standard_colorant(set, index));
  colorant_set_changed(set);
  return true;
}

// Of the plates that the page has added. Whether there were any.
bool take_back(colorant_set& set, const std::function<bool(const produced_colorant&)>& is_meant) {
  return std::erase_if(set.produced, [&](const produced_colorant& colorant) {
           if (colorant.type != ColorantType::extra_spot || !is_meant(colorant)) return false;
           set.known[size_t(colorant.index)].reserved = true;
           std::erase_if(set.channels, [&](const produced_colorant& channel) {
             return set.adds_channels && channel.name == colorant.name;
           });
           return true;
         }) > 0;
}

// Colours in process inks name none that they are mapped to. So these get their channels with the
// first object, or a page would have one part of a photograph's yellow here and another there.
bool add_channels_of_process_inks(colorant_set& set) {
  if (!set.adds_channels || set.mappings.empty() || dl_page_is_rendered_in_parts()) return true;
  std::vector<std::string> inks;
  for (int32_t ink : set.process) {
    const std::string_view name = colorant_name(set, ink);
    if (painted_colorant(set, name) != kNoColorant) inks.emplace_back(name);  // light is none
  }
  return colorants_add_plates(set, inks);
}

}  // namespace

void colorants_learn_look(colorant_set& set, std::string_view ink, const std::array<float, 4>& cmyk,
                          double least_density) {
  const std::string plate = name_of_plate(set, ink);
  note_ink_without_plate(set, plate);
  for (auto* colorants : {&set.produced, &set.without_plate}) {
    for (produced_colorant& colorant : *colorants) {
      if (!lacks_look(colorant, plate)) continue;
      std::ranges::copy(cmyk, colorant.cmyk);
      for (size_t i = 0; i < 3; ++i) colorant.srgb[i] = 1 - std::min(1.0f, cmyk[i] + cmyk[3]);
      colorant.look_learned = true;
      set_density_of_look(set, colorant, least_density);
    }
  }
}

bool plates_may_change() {
  if (!dl_page_is_rendered_in_parts()) return true;
  monitor_printf("%%%%[ Error: Cannot add a plate after a partial paint ]%%%%\n");
  return raise_error(PsError::VMerror);
}

bool colorants_add_plates(colorant_set& set, std::span<const std::string> inks) {
  const bool adds = set.adds_channels || (set.adds_plates && set.separations);
  if (!adds || set.alternative) return true;
  std::vector<std::string> missing;
  auto look_for = [&](std::string_view ink) {
    if (page_colorant(set, ink) == kNoColorant && !std::ranges::count(missing, ink)) {
      missing.emplace_back(ink);
    }
  };
  for (const std::string& ink : inks) {
    if (ink.empty() || (ink == "All" && inks.size() > 1)) return true;
    const auto mapped = colorant_wanted_in(set, ink);
    for (int32_t other : mapped) look_for(std::string(colorant_name(set, other)));
    if (mapped.empty()) look_for(ink);
  }
  if (missing.empty() || spot_plates(set) + std::ssize(missing) > set.most_spot_plates ||
      set.known.size() + missing.size() > size_t(kMostColorants)) {
    return true;
  }
  if (!plates_may_change()) return false;
  for (const std::string& ink : missing) {
    const size_t numbers = set.known.size();
    if (!colorant_add(set, ink)) return raise_error(PsError::limitcheck);
    const int32_t index = colorant_set_lookup_index(set, ink);
    set.known[size_t(index)].of_page = size_t(index) >= numbers;
    set.produced.push_back(standard_colorant(set, index));
    set.produced.back().type = ColorantType::extra_spot;
    if (set.adds_channels) set.channels.push_back({ink, kNoColorant});
  }
  colorant_set_changed(set);
  return true;
}

void colorants_take_plate_back(colorant_set& set, std::string_view ink) {
  if (take_back(set, [&](const produced_colorant& colorant) { return colorant.name == ink; }))
    colorant_set_changed(set);
}

bool colorant_name_spot(colorant_set& set, std::string_view name) {
  if (set.keeps_plates) return true;
  return (!lacks_plate(set, name) || plates_may_change()) && name_spot(set, name);
}

bool colorants_follow_job(const colorant_set& before, colorant_set& set) {
  // What a job has changed for good, outside of its save, ends with the next page setup.
  if (!before.before_change || before.changed_at_level <= kServerLevel) return true;
  colorant_set_keep(set);
  for (const known_colorant& known : before.known) {
    const bool named = known.by_job && !known.reserved && !set.keeps_plates;
    if (named && !name_spot(set, known.name)) return false;
  }
  auto number_of = [&](int32_t colorant) {
    return colorant_set_index_add(set, colorant_name(before, colorant));
  };
  for (const auto& [colorant, mapping] : before.mappings) {
    if (!mapping.by_job) continue;
    std::vector<int32_t> inks;
    std::ranges::transform(mapping.inks, std::back_inserter(inks), number_of);
    colorant_mapping_set(set, colorant, std::move(inks), true);
  }
  return true;
}

bool colorants_follow_paint(int color_type) {
  colorant_set& set = *current_gstate->colorants;
  if (!add_channels_of_process_inks(set)) return false;
  const color_chain_head* head = current_gstate->colour.heads[color_type];
  if (!head || !head->fingerprint || head->fingerprint == set.followed_space) return true;
  const uint64_t fingerprint = head->fingerprint;
  ps_object space = head->space;
  std::vector<std::string> inks;
  if (!find_inks(space, inks) || !colorants_add_plates(set, inks)) return false;
  set.followed_space = fingerprint;
  HeldObjects held;
  if (!held.hold(space)) return false;
  for (size_t ink = 0; ink < inks.size(); ++ink) {
    if (!learn_look(space, inks, ink)) return false;
  }
  return true;
}

void colorant_set_start_page(colorant_set& set) {
  black_is_computed = spot_is_computed = gray_is_computed = false;
  set.followed_space = 0;
  set.without_plate.clear();
  set.marked_in_parts.clear();
  set.marked_by_device_in_parts.clear();
  for (produced_colorant& colorant : set.produced) {
    if (colorant.type == ColorantType::extra_spot || !colorant.look_learned) continue;
    produced_colorant fresh = standard_colorant(set, colorant.index);
    fresh.place = colorant.place;
    fresh.ordered = colorant.ordered;
    colorant = std::move(fresh);
  }
  if (!take_back(set, [](const produced_colorant&) { return true; })) return;
  // A job with other inks on every page must not run out of numbers.
  while (set.known.back().of_page && set.known.back().reserved) set.known.pop_back();
  colorant_set_changed(set);
}

}  // namespace rip
