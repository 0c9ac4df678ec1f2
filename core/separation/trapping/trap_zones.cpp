// settrapzone, and the default zone.
#include "core/separation/trapping/trap_zones.h"

#include <algorithm>
#include <utility>

#include "core/graphics/gstate.h"
#include "core/graphics/paths/path_shape.h"
#include "core/interp/operators.h"
#include "core/separation/trapping/trapping.h"

namespace rip {

namespace {

// The job's zones come first, the newest in front; the default zone, if there is one, is the last.
std::deque<trap_zone> zones;
bool has_default_zone;

// A zone does not free its path by itself, so erasing it alone would leak the path.
void remove_zone(std::deque<trap_zone>::iterator zone) {
  path_free(zone->path.first_subpath);
  zones.erase(zone);
}

bool trap_page_path(path_record& path) {
  const double width = current_gstate->device.width, height = current_gstate->device.height;
  const ps_point corners[] = {{0, 0}, {width, 0}, {width, height}, {0, height}};
  return path_append_polygon(path, corners, 4);
}

bool paints_on_page() {
  return current_gstate->device_kind != DeviceKind::null_device &&
         !paints_into_cell(*current_gstate);
}

}  // namespace

const std::deque<trap_zone>& trap_zones() {
  return zones;
}

float widest_trap() {
  float widest = 0;
  for (const trap_zone& zone : zones) widest = std::max(widest, zone.settings.widest_trap());
  return widest;
}

// Forgets the zones without freeing their paths; `trapzone_list_free` does that first.
void trap_zones_init() {
  zones.clear();
  has_default_zone = false;
}

void trapzone_list_free() {
  for (const trap_zone& zone : zones) path_free(zone.path.first_subpath);
  trap_zones_init();
}

bool trap_default_zone_renew() {
  // The flag falls together with the zone, so an error further down leaves the two in agreement.
  if (std::exchange(has_default_zone, false)) remove_zone(zones.end() - 1);
  if (!trapping_is_active() || !paints_on_page()) return true;
  trap_settings settings;
  if (!current_trap_settings(settings)) return false;
  if (!settings.default_zone) return true;
  OwnedPath path;
  if (!trap_page_path(path)) return false;
  zones.push_back({path.release(), 1, std::move(settings)});
  return has_default_zone = true;
}

bool op::settrapzone() {
  path_record& path = current_gstate->path;
  if (!path.first_subpath || !paints_on_page()) return gstate_newpath(), true;
  trap_settings settings;
  OwnedPath closed;
  // All that can fail comes before the list is touched, so an error leaves the zones as they were.
  if (!current_trap_settings(settings) || !path_copy(closed, path) ||
      !path_close_subpath(seg_closepath, closed)) {
    return false;
  }
  // The flag counts as 1 and leaves out the default zone: of three zones with a default, two are
  // searched. A job's zone with the page's outline thus does not remove it.
  const auto of_job = zones.end() - has_default_zone;
  const auto same = std::find_if(zones.begin(), of_job, [&](const trap_zone& zone) {
    return path_same_points(zone.path.first_subpath, closed.first_subpath);
  });
  if (same != of_job) remove_zone(same);
  // An earlier zone with the same points is gone by now, so the new settings replace the old ones.
  zones.push_front({closed.release(), current_gstate->line.flatness, std::move(settings)});
  gstate_newpath();
  return true;
}

}  // namespace rip
