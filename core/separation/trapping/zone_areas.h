// Which pixels of the page each zone rules: its own, but for those of newer zones.
#pragma once

#include <span>

#include "core/separation/trapping/trap_store.h"
#include "core/separation/trapping/trap_zones.h"

namespace rip {

struct zone_area {
  const trap_zone* zone;
  int32_t number;  // from 1, in the order of trapping
  const edge_list* shape;
  pixel_box box;
  bool is_box;
};

class ZoneAreas {
 public:
  explicit ZoneAreas(TrapStore& store) : store_(store) {}
  // False after an error.
  [[nodiscard]] bool make(const pixel_box& page);

  // Those that have pixels, the newest first.
  std::span<const zone_area> all() const { return areas_; }
  std::span<const zone_area> newer_than(const zone_area& area) const {
    return {areas_.begin(), &area};
  }

  // Cuts the clip to what the zone rules, or to what none does. False after VMerror.
  [[nodiscard]] bool cut_to(const zone_area& area, trap_clip& clip);
  [[nodiscard]] bool cut_to_rest(trap_clip& clip) { return take_away(areas_, clip); }

 private:
  bool take_away(std::span<const zone_area> areas, trap_clip& clip);

  TrapStore& store_;
  GrowingArray<zone_area, 4> areas_;
};

}  // namespace rip
