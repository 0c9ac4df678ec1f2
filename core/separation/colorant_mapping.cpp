// Colorants that stand for lists of others.
#include <algorithm>

#include "core/separation/colorant_set.h"

namespace rip {

namespace {

// A proof may have no channel for a house ink, and what is printed in that must not be missing on
// it. Which plates there are is for the shop to choose.
bool is_in_force(const colorant_set& set, const colorant_mapping& mapping) {
  // The device's own lists, and any list on separated pages, hold without a look at their inks.
  // Otherwise a single ink that is a light, or that the page has no colorant for, puts the whole
  // list out of force.
  return set.separations || !mapping.by_job || std::ranges::all_of(mapping.inks, [&](int32_t ink) {
           const std::string_view name = colorant_name(set, ink);
           return !colorant_is_light(set, name) && page_colorant(set, name) != kNoColorant;
         });
}

bool prints_in(const colorant_set& set, const colorant_mapping& mapping, int32_t ink) {
  return std::ranges::count(mapping.inks, ink) > 0 && is_in_force(set, mapping);
}

}  // namespace

// An empty list takes the mapping away, so no entry made here is empty; any other list replaces
// the old one whole, together with its by_job mark.
void colorant_mapping_set(colorant_set& set, std::string_view colorant, std::vector<int32_t> inks,
                          bool by_job) {
  if (inks.empty()) {
    if (auto old = set.mappings.find(colorant); old != set.mappings.end()) set.mappings.erase(old);
  } else {
    set.mappings[std::string(colorant)] = {std::move(inks), by_job};
  }
}

// Gives the list whether or not it is in force. The span points into the set and is good until the
// mapping changes.
std::span<const int32_t> colorant_wanted_in(const colorant_set& set, std::string_view colorant) {
  auto found = set.mappings.find(colorant);
  if (found == set.mappings.end()) return {};
  return found->second.inks;
}

// Falls back on the list from before the job's change when the present one isn't in force. A
// colorant without an entry gets nothing at once, so a mapping that the job has cleared doesn't
// come back from there. The recursion ends after one step, since colorant_set_keep copies a set
// that has no earlier state itself.
std::span<const int32_t> colorant_entry_lookup(const colorant_set& set, std::string_view colorant) {
  auto found = set.mappings.find(colorant);
  if (found == set.mappings.end()) return {};
  if (is_in_force(set, found->second)) return found->second.inks;
  // The device may have had a list of its own.
  if (!set.before_change) return {};
  return colorant_entry_lookup(*set.before_change, colorant);
}

// With a mapping of one ink, say to Cyan, this is "Cyan"; with two inks, or under an alternative,
// the name itself comes back.
std::string_view colorant_printed_in(const colorant_set& set, std::string_view name) {
  const auto inks = colorant_entry_lookup(set, name);
  return inks.size() == 1 && !set.alternative ? colorant_name(set, inks[0]) : name;
}

// Two colorants mapped to Cyan make it shared. So does one, if Cyan is a CMYK process ink that
// still prints as itself: 1 + 1 > 1. If Cyan is mapped elsewhere, its own part falls away and the
// count stays at 1.
bool colorant_is_shared(const colorant_set& set, int32_t ink) {
  const auto mapped = std::ranges::count_if(
      set.mappings, [&](const auto& entry) { return prints_in(set, entry.second, ink); });
  const bool has_own = set.model == ProcessModel::cmyk &&
                       std::ranges::count(set.process, ink) > 0 &&
                       colorant_entry_lookup(set, colorant_name(set, ink)).empty();
  return mapped + has_own > 1;
}

const colorant_mapping* colorant_mapping_reverse(const colorant_set& set, int32_t ink) {
  for (const auto& [colorant, mapping] : set.mappings) {
    if (prints_in(set, mapping, ink)) return &mapping;
  }
  return nullptr;
}

// The curves lie in one row, by colorant and then by process ink. With four process inks, colorant
// 1 and ink 2 start at (1 * 4 + 2) * kLevels. The span is empty without an alternative, or when
// either is not part of it.
std::span<const float> colorant_mapping_curve(const colorant_set& set, int32_t colorant,
                                              int32_t ink) {
  if (!set.alternative) return {};
  const process_mapping& mapping = *set.alternative;
  auto component =
      size_t(std::ranges::find(mapping.colorants, colorant) - mapping.colorants.begin());
  auto place = size_t(std::ranges::find(set.process, ink) - set.process.begin());
  if (component == mapping.colorants.size() || place == set.process.size()) return {};
  return std::span(mapping.curves)
      .subspan((component * set.process.size() + place) * process_mapping::kLevels,
               process_mapping::kLevels);
}

}  // namespace rip
