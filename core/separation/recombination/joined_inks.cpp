// Each plate keeps the pixels that it has alone.
#include "core/separation/recombination/joined_inks.h"

#include <algorithm>
#include <bit>

#include "core/dl/dl_object.h"
#include "core/halftone/tint_levels.h"
#include "core/separation/colorant_set.h"
#include "core/separation/recombination/joined_objects.h"

namespace rip {

namespace {

// Works out how the inks of plates become colorants of the page, and from that which colorants an
// object paints, which it adds to and which it leaves alone. The constructors note for each
// colorant the plates that own it and those that share in it, and the questions asked later are
// set operations on these masks. overprinted() sorts the colorants for one object. Its lists go
// into a colour in two ways: mark_overprint() just records them, while apply_overprint() also has
// the dropped ones taken out.
bool set_list(dl_color_cursor& color, OverprintList kind, const std::vector<int32_t>& colorants) {
  return colorants.empty() ||
         dl_color_set_overprint(kind, OverprintMerge::replace, int(colorants.size()),
                                colorants.data(), color);
}

}  // namespace

ObjectInks::ObjectInks(const joined_object& joined)
    : color(joined.color2 ? joined.color2 : joined.object->color),
      own(plates_of_color(*joined.object->color)),
      all(own | plates_of_color(*color)),
      below(joined.below),
      lent(joined.lent) {}

PlateSet plates_of_color(const dl_color_entry& captured) {
  PlateSet plates = 0;
  // Each colorant listed must be that of a plate, as its distance from the first one is the shift.
  for (int i = 0; i < captured.listed; ++i)
    plates |= PlateSet{1} << (captured.colorants()[i] - kFirstPlateColorant);
  return plates;
}

void tints_of_color(const dl_color_entry& captured, std::span<float> tints) {
  std::ranges::fill(tints, 0.0f);
  const uint16_t full = max_tint_level(0, kFirstPlateColorant);
  for (int i = 0; i < captured.listed; ++i) {
    // What is no plate is skipped; a colorant below the first wraps to a huge number and fails the
    // check too.
    const auto plate = size_t(captured.colorants()[i] - kFirstPlateColorant);
    if (plate < tints.size()) tints[plate] = float(captured.levels()[i]) / float(full);
  }
}

// Here each plate owns one colorant and nothing is shared. Four plates set the low four bits of
// `all_`.
JoinedInks::JoinedInks(int plates) : count_(plates), all_(~PlateSet{0} >> (kMostPlates - plates)) {
  for (int i = 0; i < plates; ++i)
    colorants_.push_back({kFirstPlateColorant + i, PlateSet{1} << i, 0, false});
}

JoinedInks::JoinedInks(const colorant_set& page, std::span<const std::string> names,
                       std::span<const plate_ink> inks)
    : count_(int(inks.size())), all_(~PlateSet{0} >> (kMostPlates - count_)) {
  for (size_t ink = 0; ink < page.process.size() && ink < 4; ++ink) {
    Colorant colorant = {colorant_painted_as(page, page.process[ink]), 0, 0, true};
    for (size_t plate = 0; plate < inks.size(); ++plate) {
      if (inks[plate].cmyk[ink] == 0) continue;
      // The plate named after a process ink owns it. Another plate with some of that ink shares in
      // it.
      const bool own = names[plate] == colorant_name(page, page.process[ink]);
      (own ? colorant.own : colorant.shared) |= PlateSet{1} << plate;
    }
    colorants_.push_back(colorant);
  }
  for (int32_t spot : spots_of_plates(inks)) {
    PlateSet plates = 0;
    for (size_t plate = 0; plate < inks.size(); ++plate) {
      if (std::ranges::count(inks[plate].spots, spot)) plates |= PlateSet{1} << plate;
    }
    // A spot on one plate is owned by it. On several it is shared, and none of them owns it.
    const bool own = std::has_single_bit(plates);
    colorants_.push_back({spot, own ? plates : 0, own ? 0 : plates, false});
  }
  for (size_t plate = 0; plate < inks.size(); ++plate) {
    if (names[plate] == "Black") black_ |= PlateSet{1} << plate;
    // A plate with cmyk 0, 0, 0, 0 counts among the spots if it has one, and else as unseen.
    if (std::ranges::count(inks[plate].cmyk, 0.0f) < 4) continue;
    (inks[plate].spots.empty() ? unseen_ : spots_) |= PlateSet{1} << plate;
    const bool light = std::ranges::any_of(inks[plate].spots, [&](int32_t spot) {
      return look_of_colorant(page, spot).neutral_density <= kLightInk;
    });
    light_ |= PlateSet{light} << plate;
  }
  std::ranges::sort(colorants_, {}, &Colorant::index);
}

bool JoinedInks::is_solid_black(const dl_color_entry& captured) const {
  return captured.listed == 1 && captured.levels()[0] == kFullPlateInk &&
         plates_of_color(captured) == black_;
}

bool JoinedInks::shares_inks() const {
  return std::ranges::any_of(colorants_, [](const Colorant& colorant) {
    return std::popcount(colorant.own | colorant.shared) > 1;
  });
}

bool JoinedInks::depends_on_others(PlateSet plates, bool managed) const {
  return std::ranges::any_of(colorants_, [&](const Colorant& colorant) {
    // Looks for a colorant fed from both inside and outside the set. Plate 0 alone, 0001, depends
    // on plate 1 if some colorant is made of 0011.
    const PlateSet into = plates_of_colorant(colorant.index, managed);
    return (into & plates) && (into & ~plates);
  });
}

int32_t JoinedInks::colorant_of_plate(int plate) const {
  const PlateSet only = PlateSet{1} << plate;
  const auto found = std::ranges::find(colorants_, only, &Colorant::own);
  // The colorant may take nothing from a second plate, and the plate may own no second colorant.
  // Otherwise the two don't stand for each other.
  const bool alone = found != colorants_.end() && !found->shared &&
                     std::ranges::count(colorants_, only, &Colorant::own) == 1 &&
                     std::ranges::count(colorants_, found->index, &Colorant::index) == 1;
  return alone ? found->index : kNoColorant;
}

PlateSet JoinedInks::plates_of_colorant(int32_t colorant, bool managed) const {
  const auto found = std::ranges::find(colorants_, colorant, &Colorant::index);
  // A colorant that isn't listed is taken to depend on each plate. With management a process
  // colorant does so on each plate but those of spots.
  if (found == colorants_.end()) return all_;
  return managed && found->process ? all_ & ~spots_ : found->own | found->shared;
}

// What several inks make together can't be left to objects that are cut otherwise.
JoinedInks::Overprinted JoinedInks::overprinted(const ObjectInks& inks, bool managed) const {
  Overprinted lists;
  for (const Colorant& colorant : colorants_) {
    auto is_mixed = [&](PlateSet plates) {
      return (colorant.process && managed && (plates & ~spots_)) || (plates & colorant.shared);
    };
    const bool whole = !(plates_of_colorant(colorant.index, managed) & ~inks.all);
    // Lent inks count as the object's own where they take part in a mixture, which can't be worked
    // out without them. Elsewhere they are left to the partner.
    const PlateSet plates = inks.lent && is_mixed(inks.all) ? inks.all : inks.own;
    const bool of_partner = inks.all & ~plates & colorant.own;
    const bool mixed = of_partner ? plates & colorant.shared : is_mixed(plates);
    // What lies below some inks of an object may have parts of others that it knows nothing of.
    const PlateSet painted = plates & ~inks.below;
    // A colorant that its own plate paints, or a mixture with its plates complete, goes into
    // neither list. Say plate 0 owns cyan and plate 1 shares in it, without management: for an
    // object on plate 1 alone the mixture lacks plate 0, so cyan is added to. A colorant that has
    // nothing from plate 1 is dropped.
    if ((painted & colorant.own) || (mixed && whole && !of_partner)) continue;
    (mixed ? lists.added_to : lists.dropped).push_back(colorant.index);
  }
  return lists;
}

bool JoinedInks::mark_overprint(dl_color_cursor& color, const ObjectInks& inks,
                                bool managed) const {
  auto [dropped, added_to] = overprinted(inks, managed);
  color.color_flags = 0;
  if (added_to.empty()) return set_list(color, OverprintList::drop, dropped);
  // A colour has one list. Those that it would drop have no ink but a partner's, which is there.
  added_to.insert(added_to.end(), dropped.begin(), dropped.end());
  // Each list was in order by itself, but not the two end to end.
  std::ranges::sort(added_to);
  return set_list(color, OverprintList::keep, added_to);
}

bool JoinedInks::apply_overprint(dl_color_cursor& color, const ObjectInks& inks,
                                 bool managed) const {
  const auto [dropped, added_to] = overprinted(inks, managed);
  color.color_flags = 0;
  // The dropped ones must be listed in the colour before they can be taken out, and the second
  // list then replaces the first. An empty list changes nothing and succeeds.
  return set_list(color, OverprintList::drop, dropped) && dl_color_drop_overprinted(color) &&
         set_list(color, OverprintList::keep, added_to);
}

}  // namespace rip
