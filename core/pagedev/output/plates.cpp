// Sorting the colorants of a page into plates.
#include "core/pagedev/output/plates.h"

#include <algorithm>
#include <map>
#include <string_view>
#include <utility>

namespace rip {

namespace {

using Colorants = std::vector<produced_colorant>;

// Sorts the colorants of a page into plates, as proofs, separations and sheets, or one composite,
// depending on style and interleaving. plates_of first drops inks that print through others, then
// picks one of these ways. lay_into_rasters may afterwards replace each plate's colorants by the
// device's channels. Plates are numbered in the order in which they are added, so changing that
// order changes their numbers. The reference returned here holds only until the next plate is
// added, as the vector may move.
Plate& add_plate(PagePlates& page, std::string name, Colorants colorants) {
  auto number = static_cast<int32_t>(page.plates.size());
  return page.plates.emplace_back(Plate{number, std::move(name), std::move(colorants)});
}

// An ink that is mapped to others has a plate only if the device orders one.
Colorants printed(const colorant_set& set) {
  Colorants all = set.produced;
  std::erase_if(all, [&](const produced_colorant& colorant) {
    // An ink is dropped only if all five conditions hold; an order from the device, for instance,
    // is enough to keep it.
    return !colorant.ordered && colorant.type != ColorantType::process && !set.alternative &&
           !colorant_entry_lookup(set, colorant.name).empty() &&
           !colorant_mapping_reverse(set, colorant.index);
  });
  return all;
}

// Each ink goes to the channel of its name.
void print_in_channels(const colorant_set& set, std::span<const produced_colorant> inks,
                       Plate& plate) {
  plate.colorants = set.channels;
  for (const produced_colorant& ink : inks) {
    // With channels Cyan, Magenta, Yellow and Black, an ink named Orange finds none and goes to
    // shown. The conditional adds an entry there only in that case.
    auto channel = std::ranges::find(plate.colorants, ink.name, &produced_colorant::name);
    (channel == plate.colorants.end() ? plate.shown.emplace_back() : *channel) = ink;
  }
}

// One for each colorant: with that alone, or with those before it as well.
void add_proofs(const colorant_set& set, PagePlates& page, const Colorants& all) {
  const bool progressive = set.style == SeparationStyle::progressives;
  for (size_t last = 0; last < all.size(); ++last) {
    // For last = 2 a progressive proof takes inks 0 to 2, any other just ink 2.
    const auto inks = std::span(all).subspan(progressive ? 0 : last, progressive ? last + 1 : 1);
    std::string name = progressive ? "Progressive-" + std::to_string(last + 1) : all[last].name;
    Plate& plate = add_plate(page, std::move(name), {});
    // is_omitted judges a proof by this ink alone; otherwise a mark in an earlier ink would keep
    // each later proof.
    plate.own = all[last].index;
    if (page.interleaving == Interleaving::none) {
      plate.colorants.assign(inks.begin(), inks.end());
      // The first progressive proof has a single ink, so there is nothing to add up.
      plate.sheet = last > 0;
    } else {
      print_in_channels(set, inks, plate);
    }
  }
}

// Plates that the page has added come last, also behind the sheets.
void add_separations(PagePlates& page, const Colorants& all) {
  // The map sorts by sheet number, and gaps close up in the names: sheets 2 and 5 become
  // Separations-1 and Separations-2.
  std::map<int32_t, Colorants> sheets;
  for (const produced_colorant& colorant : all) {
    if (colorant.place.sheet) {
      sheets[*colorant.place.sheet].push_back(colorant);
    } else if (colorant.type != ColorantType::extra_spot) {
      add_plate(page, colorant.name, {colorant});
    }
  }
  int count = 0;
  for (auto& sheet : sheets) {
    // A sheet with a single colorant is flagged as well, because PlateBands applies places to
    // sheets only.
    add_plate(page, "Separations-" + std::to_string(++count), std::move(sheet.second)).sheet = true;
  }
  for (const produced_colorant& colorant : all) {
    if (colorant.type == ColorantType::extra_spot) add_plate(page, colorant.name, {colorant});
  }
}

}  // namespace

PagePlates plates_of(const colorant_set& colorants) {
  PagePlates page = {colorants.interleaving, !colorants.contone(),
                     colorants.model == ProcessModel::rgb};
  const bool together = colorants.interleaving != Interleaving::none;
  page.process_colorants = together ? colorants.channels.size() : colorants.process.size();
  page.channels = together ? std::max<size_t>(colorants.channels.size(), 1) : 1;
  const Colorants all = printed(colorants);
  // Progressives are tested before has_plates(), so they win where both hold. A device layout or
  // gray printing sends them on to the other branches.
  if (colorants.style == SeparationStyle::progressives && !colorants.device_layout &&
      !colorants.prints_gray) {
    add_proofs(colorants, page, all);
  } else if (colorants.has_plates()) {
    add_separations(page, all);
  } else if (colorants.style == SeparationStyle::colored_separations) {
    add_proofs(colorants, page, all);
  } else {
    print_in_channels(colorants, all, add_plate(page, "Composite", {}));
    if (page.channels == 1) page.plates[0].name = page.plates[0].colorants[0].name;
  }
  return page;
}

// plates_for_output calls this after its choice, since the colorants by which plates are judged
// are replaced here.
void lay_into_rasters(const colorant_set& colorants, PagePlates& page) {
  if (!colorants.prints_gray) return;
  // Light, and inks without a black, make gray together.
  auto has = [&](std::string_view name) {
    return std::ranges::count(colorants.channels, name, &produced_colorant::name) > 0;
  };
  const std::string_view black = has("Black") ? "Black" : "Gray";
  const bool any_black = has(black);
  page.rgb = colorants.channels.size() == 3 && colorants.channels[0].name == "Red";
  for (Plate& plate : page.plates) {
    // Has to be read before the channels overwrite it.
    const int32_t ink = plate.colorants[0].index;
    plate.colorants = colorants.channels;
    for (produced_colorant& channel : plate.colorants) {
      // With a Black channel only that one takes the ink; with Red, Green and Blue all three do,
      // and give gray.
      if (channel.name == black || !any_black) channel.index = ink;
    }
  }
}

PagePlates rasters_of(const colorant_set& colorants) {
  PagePlates page = plates_of(colorants);
  lay_into_rasters(colorants, page);
  return page;
}

}  // namespace rip
