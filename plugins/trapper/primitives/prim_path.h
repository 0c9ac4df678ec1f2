// The outlines of primitives, and the cache of paths that are made from them.
#pragma once

#include <compare>

#include "plugins/trapper/primitives/prim.h"
#include "plugins/trapper/primitives/ve_state.h"

namespace rip::plugin::trapper {

// A path on the page, and how it is filled.
struct VeOutline {
  PathRef path;
  FillRule rule = FillRule::nonzero;
};

enum class CachedPathKind {
  clipped = 1,
  real_choke,
  later_chokes,
  spread,
  primitive,
  crop_region,
  choke_edge,
  united
};

struct VePathKey {
  CachedPathKind kind;
  int32_t variant = 0;  // the zone or the mode
  int32_t glyph = kAllGlyphs;
  const VePrim* other = nullptr;

  auto operator<=>(const VePathKey&) const = default;
};

struct VeCachePathZone : VeZone {
  static constexpr VeZoneId kId = kCachePathZone;
  VeCachePathZone() : VeZone(kId) {}
  void bounds_changed() override { paths.clear(); }

  Map<VePathKey, VeOutline> paths;
};

// What `make` answers, kept with the primitive while the cache is on.
template <typename Make>
VeOutline veCachedPath(VePrim& prim, const VePathKey& key, Make make) {
  if (!ve().path_cache) return make();
  Map<VePathKey, VeOutline>& paths = veFindOrAddZone<VeCachePathZone>(prim).paths;
  const auto found = paths.find(key);
  return found != paths.end() ? found->second : paths.emplace(key, make()).first->second;
}

// As the zone shows it; empty when the primitive has no such zone.
VeOutline VeGetPrimPath(VePrim& prim, VeZoneId zone, int32_t glyph = kAllGlyphs);
inline VeOutline VeGetPrimPath(VePart part) {
  return VeGetPrimPath(*part.prim, kPrimaryZone, part.glyph);
}

// These append to the current path, taking user space for the page.
void VePutPrimPath(VePrim& prim, VeZoneId zone, int32_t glyph = kAllGlyphs);
void vePrimToGPSPath(VePrim& prim);
// This one replaces it.
void veSetPagePath(const PathRef& path);

// Adds the pixels of the zone's path, and for a group those of its members.
void veGetPrimShape(VePrim& prim, VeZoneId zone, int32_t glyph, GPS_shape& shape);

}  // namespace rip::plugin::trapper
