// The three boxes of a primitive.
#include "plugins/trapper/primitives/bounds.h"

#include "plugins/trapper/primitives/crop.h"
#include "plugins/trapper/primitives/rip_queries.h"

namespace rip::plugin::trapper {
namespace {

// Works out a primitive's box when it is first asked for and keeps it in `boxes`, one for each
// kind. For a primitive with a path each kind starts from the one before: the path's bounds, then
// widened by zones, then narrowed by croppers. A group adds up the boxes of its members instead. A
// flat box of a single primitive gets 0.1 on both sides before it is kept, so the later kinds
// start from the widened one.
GPS_box veExpandDegenerateBox(const GPS_box& box) {
  if (box.width() == 0) return {box.x0 - 0.1, box.y0, box.x1 + 0.1, box.y1};
  if (box.height() == 0) return {box.x0, box.y0 - 0.1, box.x1, box.y1 + 0.1};
  return box;
}

GPS_box veAddZonesToBbox(VePrim& prim, GPS_box box) {
  // By index: a zone may attach a cache.
  for (size_t i = 0; i < prim.zones.size(); i++) {
    if (const std::optional<GPS_box> extent = prim.zones[i]->get_bounds(prim)) box.add(*extent);
  }
  return box;
}

GPS_box veAddCroppersToBbox(VePrim& prim, const GPS_box& box) {
  const VeOutline region = veGetCropPath(prim);
  // A null path means that there are no croppers, which differs from a region that is empty.
  if (!region.path || box.empty()) return box;
  const VeOutline inside = veGPSintersectupaths({GPS_box_path(box)}, region);
  return inside.path->empty() ? box : veGetPathBbox(inside.path);
}

GPS_box box_of_atom(VePrim& prim, VeBoxKind kind) {
  if (prim.object) return rip_object_box(prim.object);
  if (kind == kSimpleBox) return veGetPathBbox(VeGetPrimPath(prim, kPlainPath).path);
  if (kind == kZoneBox) return veAddZonesToBbox(prim, VeGetPrimSimpleClip(prim));
  return veAddCroppersToBbox(prim, veClipIPrim(prim));
}

void ClipGroupPrim(VePrim& top, VeBoxKind kind) {
  Vec<VePrim*> groups = {&top};
  veWalkPrims(top.members, [&](VePrim& member) {
    if (member.is_group() && !member.boxes[kind]) groups.push_back(&member);
    return !member.boxes[kind];
  });
  // The inner ones first, so that asking a member never leads further down.
  for (auto group = groups.rbegin(); group != groups.rend(); ++group) {
    GPS_box box;
    // A box that is known is taken as it stands, so a change to a member has to clear the boxes of
    // the groups above it too.
    for (VePrim* member : (*group)->members) box.add(veGetBox(*member, kind));
    (*group)->boxes[kind] = box;
  }
}

}  // namespace

GPS_box veComputeBox(VePrim& prim, VeBoxKind kind) {
  if (prim.is_group()) {
    ClipGroupPrim(prim, kind);
  } else {
    prim.boxes[kind] = veExpandDegenerateBox(box_of_atom(prim, kind));
  }
  return *prim.boxes[kind];
}

GPS_box veGetPathBbox(const PathRef& path) {
  // The lines stand in for the curves, so the box is right to about the flatness.
  return GPS_flatten_path(path, gstate().flatness)->box();
}

}  // namespace rip::plugin::trapper
