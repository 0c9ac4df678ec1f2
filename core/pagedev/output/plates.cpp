// Sorting the colorants of a page into plates.
#include "core/pagedev/output/plates.h"

#include <algorithm>
#include <map>
#include <utility>

namespace rip {

namespace {

Plate& add_plate(PagePlates& page, std::string name, std::vector<produced_colorant> colorants) {
  auto number = static_cast<int32_t>(page.plates.size());
  return page.plates.emplace_back(Plate{number, std::move(name), std::move(colorants)});
}

// One for each colorant: with that alone, or with those before it as well.
void add_proofs(PagePlates& page, const std::vector<produced_colorant>& all, bool progressive) {
  for (size_t last = 0; last < all.size(); ++last) {
    std::vector<produced_colorant> channels = all;
    for (size_t i = 0; i < all.size(); ++i) {
      if (i > last || (i < last && !progressive)) channels[i].index = kNoColorant;
    }
    const bool one_channel = page.interleaving == Interleaving::none;
    if (one_channel) channels.resize(last + 1);
    std::string name = progressive ? "Progressive-" + std::to_string(last + 1) : all[last].name;
    add_plate(page, std::move(name), std::move(channels)).sheet = one_channel && last > 0;
  }
}

// Plates that the page has added come last, also behind the sheets.
void add_separations(PagePlates& page, const std::vector<produced_colorant>& all) {
  std::map<int32_t, std::vector<produced_colorant>> sheets;
  for (const produced_colorant& colorant : all) {
    if (colorant.place.sheet) {
      sheets[*colorant.place.sheet].push_back(colorant);
    } else if (colorant.type != ColorantType::extra_spot) {
      add_plate(page, colorant.name, {colorant});
    }
  }
  int count = 0;
  for (auto& sheet : sheets) {
    add_plate(page, "Separations-" + std::to_string(++count), std::move(sheet.second)).sheet = true;
  }
  for (const produced_colorant& colorant : all) {
    if (colorant.type == ColorantType::extra_spot) add_plate(page, colorant.name, {colorant});
  }
}

}  // namespace

PagePlates plates_of(const colorant_set& colorants) {
  PagePlates page = {
      colorants.interleaving, !colorants.contone(), colorants.model == ProcessModel::rgb, {}};
  page.process_colorants = colorants.process.size();
  const std::vector<produced_colorant>& all = colorants.produced;
  if (colorants.style == SeparationStyle::progressives && !colorants.device_layout) {
    add_proofs(page, all, true);
  } else if (page.interleaving == Interleaving::none) {
    add_separations(page, all);
  } else if (colorants.style == SeparationStyle::colored_separations) {
    add_proofs(page, all, false);
  } else if (!all.empty()) {
    add_plate(page, all.size() == 1 ? all[0].name : "Composite", all);
  }
  return page;
}

}  // namespace rip
