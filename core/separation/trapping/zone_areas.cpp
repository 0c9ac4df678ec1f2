// Zones as clips.
#include "core/separation/trapping/zone_areas.h"

#include "core/graphics/clip.h"
#include "core/graphics/paths/edge_builder.h"
#include "core/graphics/paths/path_flatten.h"

namespace rip {

// The number goes up even for a zone that the loop then skips for having no pixels, so the numbers
// kept in the array can have gaps.
bool ZoneAreas::make(const pixel_box& page) {
  int32_t number = 0;
  for (const trap_zone& zone : trap_zones()) {
    ++number;
    edge_list* shape;
    pixel_box box;
    set_flatness_tolerance(zone.flatness);
    if (!path_to_edge_list(zone.path.first_subpath, page, shape) || !store_.keep(shape))
      return false;
    if (!shape || !edge_list_bounds(*shape, page, box)) continue;
    const bool is_box = !zone.path.has_curves && path_device_rectangle(zone.path);
    if (!areas_.push({&zone, number, shape, box, is_box})) return false;
  }
  return true;
}

// The area must be an element of the array itself, not a copy: its address marks where the newer
// ones end.
bool ZoneAreas::cut_to(const zone_area& area, trap_clip& clip) {
  clip.cut_to(area.box);
  if (clip.empty()) return true;
  return (area.is_box || clip.add(store_, *area.shape, kFillNonzero, false)) &&
         take_away(newer_than(area), clip);
}

bool ZoneAreas::take_away(std::span<const zone_area> areas, trap_clip& clip) {
  for (const zone_area& area : areas) {
    pixel_box both;
    if (!intersect(area.box, clip.box, both)) continue;
    // A box that covers the whole clip leaves nothing of it: 0 to 50 takes all of 10 to 20. The
    // result is still true, as an empty clip is no error.
    if (area.is_box && both == clip.box) return clip.box = kNoPixels, true;
    if (!clip.add(store_, *area.shape, kFillNonzero, true)) return false;
  }
  return true;
}

}  // namespace rip
