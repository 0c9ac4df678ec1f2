// Each plate keeps the pixels that it has alone.
#include "core/separation/recombination/joined_inks.h"

#include <algorithm>

#include "core/separation/colorant_set.h"

namespace rip {

PlateSet plates_of_color(const dl_color_entry& captured) {
  PlateSet plates = 0;
  for (int i = 0; i < captured.listed; ++i)
    plates |= PlateSet{1} << (captured.colorants()[i] - kFirstPlateColorant);
  return plates;
}

void tints_of_color(const dl_color_entry& captured, std::span<float> tints) {
  std::ranges::fill(tints, 0.0f);
  for (int i = 0; i < captured.listed; ++i) {
    const auto plate = size_t(captured.colorants()[i] - kFirstPlateColorant);
    if (plate < tints.size()) tints[plate] = float(captured.levels()[i]) / kFullPlateInk;
  }
}

JoinedInks::JoinedInks(const colorant_set& page, std::span<const std::string> names,
                       std::span<const plate_ink> inks, bool composite)
    : count_(int(inks.size())),
      all_(~PlateSet{0} >> (kMostPlates - count_)),
      separable_(page.model == ProcessModel::cmyk),
      composite_(composite) {
  for (size_t ink = 0; separable_ && ink < 4; ++ink) {
    Colorant colorant = {colorant_painted_as(page, page.process[ink]), 0, 0, true};
    for (size_t plate = 0; plate < inks.size(); ++plate) {
      if (inks[plate].cmyk[ink] == 0) continue;
      const bool own =
          names[plate] == colorant_name(page, page.process[ink]) || names[plate] == "Gray";
      (own ? colorant.own : colorant.shared) |= PlateSet{1} << plate;
    }
    colorants_.push_back(colorant);
  }
  for (size_t plate = 0; plate < inks.size(); ++plate) {
    if (inks[plate].spot == kNoColorant) continue;
    colorants_.push_back({inks[plate].spot, PlateSet{1} << plate, 0, false});
    spots_ |= PlateSet{1} << plate;
  }
  std::ranges::sort(colorants_, {}, &Colorant::index);
}

bool JoinedInks::mark_overprint(dl_color_cursor& color, PlateSet plates, bool managed,
                                uint8_t flags) const {
  // The gray of a composite page overprints as it would have without all this.
  const bool covers = !separable_ || (composite_ && (flags & kColorKnockout));
  color.color_flags = covers ? kColorKnockout : 0;
  if (covers) return true;
  const bool has_all_process = !composite_ && (plates | spots_) == all_ && (plates & ~spots_);
  std::vector<int32_t> dropped, added_to;
  for (const Colorant& colorant : colorants_) {
    const bool mixed =
        colorant.process && ((managed && (plates & ~spots_)) || (plates & colorant.shared));
    if ((plates & colorant.own) || (mixed && has_all_process)) continue;
    (mixed ? added_to : dropped).push_back(colorant.index);
  }
  auto list = [&](OverprintList kind, const std::vector<int32_t>& colorants) {
    return colorants.empty() ||
           dl_color_set_overprint(kind, OverprintMerge::replace, int(colorants.size()),
                                  colorants.data(), color);
  };
  // A colour has one list. Those that it would drop have no ink, so adding that changes nothing.
  if (added_to.empty()) return list(OverprintList::drop, dropped);
  added_to.insert(added_to.end(), dropped.begin(), dropped.end());
  std::ranges::sort(added_to);
  return list(OverprintList::keep, added_to);
}

}  // namespace rip
