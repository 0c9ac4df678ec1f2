// Making primitives, and moving them between lists and groups.
#include "plugins/trapper/primitives/prim.h"

#include "plugins/trapper/graphics/path_operators.h"
#include "plugins/trapper/primitives/prim_path.h"
#include "plugins/trapper/primitives/ve_error.h"
#include "plugins/trapper/primitives/ve_state.h"

namespace rip::plugin::trapper {
namespace {

// veAddZone follows the result of a search here without a test for null, so a class needs its row
// before its zones can be added.
constexpr VeZoneClass kZoneClasses[] = {
    {kCachePathZone, "cache_path", "VE_CPZ", true, false},
    {kPathTextZone, "pathtext", "VE_TZ", false, true},
    {kGradientZone, "gradient", "VE_GZ", true, true},
    {kVignetteZone, "freehand40vignette", "VE_FH40V", false, true},
    {kCropZone, "crop", "VE_CROPZ", false, false},
    {kViewMatrixZone, "view_matrix", "VE_VMTZ", false, false},
    {kContentViewMatrixZone, "content_view_matrix", "VE_CVMZ", false, false},
    {kRasterZone, "raster", "VE_RZ", false, true},
    {kRefZone, "ref", "VE_REFZ", false, false},
    {kPostScriptZone, "postscript", "VE_POSTZ", true, true},
};

// A group has a box only while all in it have, so the walk can end at the first without.
void forget_boxes_upwards(VePrim* group) {
  const auto known = [](const std::optional<GPS_box>& box) { return box.has_value(); };
  for (; group && std::ranges::any_of(group->boxes, known); group = group->parent)
    group->boxes = {};
}

}  // namespace

const VeZoneClass* veFindZoneClass(VeZoneId id) {
  const auto found = std::ranges::find(kZoneClasses, id, &VeZoneClass::id);
  return found != std::end(kZoneClasses) ? found : nullptr;
}

VeDl& VeCreateDl() {
  // The list of all of them is what veExistingDl checks a pointer against.
  return *ve().display_lists.emplace_back(create<VeDl>());
}

VeDl& veExistingDl(VeDl* dl) {
  if (std::ranges::count(ve().display_lists, dl) > 0) return *dl;
  ve_report_unknown("dl", dl);
  ve_fail(VE_INVALID_DL);
}

void VeSetActiveDl(VeDl* dl) {
  ve().active_dl = dl ? &veExistingDl(dl) : nullptr;
}

VePrim& veAllocPrim(VePrimKind kind) {
  if (kind != VePrimKind::edit_path && kind != VePrimKind::group && kind != VePrimKind::gps_path) {
    ve_internal_error(VE_FAILED, "failure in veAllocData, illegal prim type");
    ve_fail(VE_ILLEGAL_PRIM_TYPE);
  }
  VePrim& prim = *create<VePrim>();
  prim.kind = kind;
  return prim;
}

VePrim* VeMakePrimFromGPSPath() {
  if (GPSpathsize() < 2) return nullptr;
  VePrim* prim = nullptr;
  if (ve().gps_path_primitives) {
    prim = &veAllocPrim(VePrimKind::gps_path);
    prim->path = ve_checked(GPS_user_space_path());
  } else {
    // The contours are made first, so that a path of nothing but points allocates no primitive.
    VeEditPath contours = veMakeEditPathDataFromGPSPath();
    if (contours.empty()) return nullptr;
    prim = &veAllocPrim(VePrimKind::edit_path);
    prim->contours = std::move(contours);
  }
  prim->closed = true;
  prim->stroke_width = ve().stroke_width;
  return prim;
}

void veConvertPrimToEditPath(VePrim& prim) {
  if (prim.kind == VePrimKind::edit_path) return;
  // The outline is written and read back through the current path, which must be in page space,
  // like a primitive's coordinates.
  const VePageSpace page_space;
  VePutPrimPath(prim, kPlainPath);
  prim.contours = veMakeEditPathDataFromGPSPath();
  // Tested while a group still has its members, so a failure doesn't take them from it.
  if (prim.contours.empty()) ve_fail(VE_INVALID_PRIM);
  while (!prim.members.empty()) veUnlinkPrim(*prim.members.back());
  prim.path = nullptr;
  prim.kind = VePrimKind::edit_path;
  ve_reset_bbox(prim);
}

void VeSetPrimWindingRule(VePrim& prim, FillRule rule) {
  EnumAtomicPrimsInGroup(prim, [&](VePrim& member) { member.rule = rule; });
}

void veUnlinkPrim(VePrim& prim) {
  ve().numbered_vp = nullptr;
  if (!prim.parent && !prim.dl) return;
  // The primitive must be in this list: the search runs from the end, and the base of its result
  // lies one past what it found, hence the 1 that is taken off.
  Vec<VePrim*>& members = prim.parent ? prim.parent->members : prim.dl->members;
  // It is the newest as a rule.
  members.erase(std::find(members.rbegin(), members.rend(), &prim).base() - 1);
  // This needs the parent, so it comes before the link is cut.
  forget_boxes_upwards(prim.parent);
  prim.parent = nullptr;
  prim.dl = nullptr;
}

void VeAddPrimToDl(VePrim& prim, VeDl* dl) {
  // Checked before the primitive is taken out, so that an unknown list leaves it where it was.
  VeDl& list = veExistingDl(dl);
  veUnlinkPrim(prim);
  list.members.push_back(&prim);
  prim.dl = dl;
  ve_reset_bbox(prim);
}

// Does nothing when `group` is not a group. The group must not be the primitive or lie in it, or
// walks up through the parents would not end.
void VeAddPrimToGroup(VePrim& prim, VePrim& group, bool at_end) {
  if (!group.is_group()) return;
  veUnlinkPrim(prim);
  // The place is chosen after the removal, so a primitive can be moved to the front or back of the
  // group that it is already in.
  group.members.insert(at_end ? group.members.end() : group.members.begin(), &prim);
  prim.parent = &group;
  ve_reset_bbox(prim);
}

VePrim& VeCreateGroupPrim(VeDl* dl) {
  VePrim& group = veAllocPrim(VePrimKind::group);
  VeAddPrimToDl(group, dl);
  return group;
}

VeDl* VeGetPrimDl(const VePrim& prim) {
  const VePrim* top = &prim;
  while (top->parent) top = top->parent;
  // Only the outermost can have a list; inside a group `dl` is null.
  return top->dl;
}

void ve_reset_bbox(VePrim& prim) {
  // The croppers above a group's members may be others now.
  VePrim* const self[] = {&prim};
  veWalkPrims(self, [](VePrim& each) {
    each.boxes = {};
    each.real_choked.reset();
    each.strip.reset();
    each.top_twin.reset();
    each.crossed_edge.reset();
    for (const Owned<VeZone>& zone : each.zones) zone->bounds_changed();
    return !each.members.empty();
  });
  // The walk went only downwards; the groups above have boxes that include this primitive.
  forget_boxes_upwards(prim.parent);
}

void veRemoveZones(VePrim& prim, VeZoneId id) {
  std::erase_if(prim.zones, [&](const Owned<VeZone>& zone) { return zone->zone_class.id == id; });
}

VeZoneId VePrimZoneId(const VePrim& prim) {
  // A fill wins over its zones; otherwise the first zone that renders, in the order in which they
  // were added, decides.
  if (prim.filled) return kPlainPath;
  for (const Owned<VeZone>& zone : prim.zones) {
    if (zone->zone_class.renders) return zone->zone_class.id;
  }
  return kNoZone;
}

}  // namespace rip::plugin::trapper
