// From primitives to paths.
#include "plugins/trapper/primitives/prim_path.h"

#include "plugins/trapper/graphics/path_operators.h"
#include "plugins/trapper/primitives/ve_error.h"

namespace rip::plugin::trapper {
namespace {

// Builds the outlines of primitives as paths of the graphics library. VeGetPrimPath collects a
// zone's path in a page space of its own and keeps it with the primitive while the path cache is
// on; VePutPrimPath and veGetPrimShape take their outlines from it. Groups are taken apart into
// atomic primitives, whose contours and paths are appended in turn.
void PutDownPrimPath(VePrim& prim, VeZoneId zone, int32_t glyph) {
  if (zone == kPlainPath) return vePrimToGPSPath(prim);
  if (VeZone* content = veFindZone(prim, zone)) content->put_path(prim, glyph);
}

}  // namespace

void VeZone::put_path(VePrim& prim, int32_t) {
  vePrimToGPSPath(prim);
}

void vePrimToGPSPath(VePrim& prim) {
  EnumAtomicPrimsInGroup(prim, [](const VePrim& each) {
    for (const VeContour& contour : each.contours) veDrawContour(contour);
    if (!each.path) return;
    ve_check(GPS_upath_append({each.path}));
    // A path that already ends closed must not get a second closepath.
    if (each.closed && !gstate().path->is_closed()) GPSclosepath();
  });
}

VeOutline VeGetPrimPath(VePrim& prim, VeZoneId zone, int32_t glyph) {
  if (zone == kPrimaryZone) zone = VePrimZoneId(prim);
  // A closed plain path is its own outline and is shared without the cache. An open one goes the
  // long way, because vePrimToGPSPath may have to close it.
  if (zone == kPlainPath && prim.path && prim.path->is_closed()) return {prim.path, prim.rule};
  // Outside the path text zone the glyph makes no difference, so one key serves all glyphs.
  if (zone != kPathTextZone) glyph = kAllGlyphs;
  const VeOutline outline = veCachedPath(prim, {CachedPathKind::primitive, zone, glyph}, [&] {
    const VePageSpace page_space;
    PutDownPrimPath(prim, zone, glyph);
    return VeOutline{gstate().path};
  });
  // The cached outline holds the default rule; the primitive's own is read afresh on each call.
  return {outline.path, prim.rule};
}

void VePutPrimPath(VePrim& prim, VeZoneId zone, int32_t glyph) {
  ve_check(GPS_upath_append({VeGetPrimPath(prim, zone, glyph).path}));
}

void veSetPagePath(const PathRef& path) {
  ve_check(GPS_upath_set_current({path}));
}

void veGetPrimShape(VePrim& prim, VeZoneId zone, int32_t glyph, GPS_shape& shape) {
  EnumAtomicPrimsInGroup(prim, [&](VePrim& each) {
    GPS_upath outline = {VeGetPrimPath(each, zone, glyph).path};
    GPS_shape_append(*ve_checked(GPS_prim_shape(outline, filling(each.rule))), shape);
  });
  GPS_shape_normalise(shape);
}

}  // namespace rip::plugin::trapper
