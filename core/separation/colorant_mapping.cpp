// Colorants that stand for lists of others.
#include <algorithm>

#include "core/separation/colorant_set.h"

namespace rip {

void colorant_mapping_set(colorant_set& set, int32_t colorant, std::vector<int32_t> inks,
                          bool by_job) {
  std::erase_if(set.mappings,
                [&](const colorant_mapping& old) { return old.colorant == colorant; });
  if (!inks.empty()) set.mappings.push_back({colorant, std::move(inks), by_job});
}

std::span<const int32_t> colorant_entry_lookup(const colorant_set& set, int32_t colorant) {
  auto found = std::ranges::find(set.mappings, colorant, &colorant_mapping::colorant);
  if (found == set.mappings.end()) return {};
  return found->inks;
}

std::string_view colorant_printed_in(const colorant_set& set, std::string_view name) {
  const auto inks = colorant_entry_lookup(set, colorant_set_lookup_index(set, name));
  return inks.size() == 1 && !set.alternative ? colorant_name(set, inks[0]) : name;
}

int32_t colorant_mapping_reverse(const colorant_set& set, int32_t ink) {
  for (const colorant_mapping& mapping : set.mappings) {
    if (std::ranges::count(mapping.inks, ink)) return mapping.colorant;
  }
  return kNoColorant;
}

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
