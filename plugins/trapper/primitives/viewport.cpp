// Viewports and their display lists.
#include "plugins/trapper/primitives/viewport.h"

#include "plugins/trapper/primitives/contents.h"
#include "plugins/trapper/primitives/ve_error.h"

namespace rip::plugin::trapper {
namespace {

// Maintains viewports and the stacking order of what they show. A change to a window, to a list's
// visibility or to the lists a viewport shows clears `numbered_vp`; the next question about order
// or the grid finds the mismatch and renumbers through VeBuildAtomicPrimList. A primitive has room
// for one number only, so one viewport is numbered at a time, and questions put to two in turn
// renumber at each change. A new placement leaves the order alone.
void number(VePrim& prim, int32_t z_order) {
  prim.z_order = z_order;
  for (const Owned<VeZone>& zone : prim.zones) {
    // The steps of a gradient take the number of their primitive, so that comparing a step with a
    // neighbour answers as the whole would.
    if (zone->zone_class.id != kGradientZone) continue;
    for (VePrim* step : static_cast<VeGradientZone&>(*zone).steps) step->z_order = z_order;
  }
}

template <typename Each>
void for_each_shown_prim(const VeVp& vp, Each each) {
  for (const VeDl* dl : vp.display_lists) {
    if (!dl->visible) continue;
    veWalkPrims(dl->members, [&](VePrim& prim) {
      each(prim);
      return true;
    });
  }
}

}  // namespace

// The window's centre goes to the origin first, so that scaling, turning and mirroring happen
// about it. With the defaults both centres are (107.95, 139.7) and nothing moves; at scale 2 a
// point 10 right of the centre lands 5 right of it.
GPS_matrix VeVp::to_layout() const {
  const double x = placement.mirror_x ? -1 : 1, y = placement.mirror_y ? -1 : 1;
  return GPStranslatematrix(-box.centre()) *
         GPSscalematrix(1 / placement.scale, 1 / placement.scale) *
         GPSrotatematrix(placement.rotation) * GPSscalematrix(x, y) *
         GPStranslatematrix(placement.centre);
}

VeVp& VeCreateVp() {
  return *ve().viewports.emplace_back(create<VeVp>());
}

VeVp& veExistingVp(VeVp* vp) {
  if (std::ranges::count(ve().viewports, vp) > 0) return *vp;
  ve_report_unknown("viewport", vp);
  ve_fail(VE_INVALID_VP);
}

void VeSetVpBox(VeVp* vp, const GPS_box& box) {
  veExistingVp(vp).box = box;
  ve().numbered_vp = nullptr;
}

void VeSetVpTransform(VeVp* vp, const VePlacement& placement) {
  // Put as a negation so that a NaN fails too.
  if (!(placement.scale >= 0.01 && placement.scale <= 100)) {
    ve_internal_error(VE_FAILED, "Invalid scale factor\n");
    ve_fail(VE_INVALID_SCALE_FACTOR);
  }
  veExistingVp(vp).placement = placement;
  // Cut towards zero: 45.9 becomes 45 and -45.9 becomes -45.
  vp->placement.rotation = std::trunc(placement.rotation);
}

void VeAssignDlToVp(VeDl* dl, VeVp* vp) {
  veExistingDl(dl);
  Vec<VeDl*>& shown = veExistingVp(vp).display_lists;
  // With A and B shown, assigning C leaves C alone, but assigning B keeps both.
  if (std::ranges::count(shown, dl) == 0) shown.clear();
  VeAppendDlToVp(dl, vp);
}

void VeAppendDlToVp(VeDl* dl, VeVp* vp) {
  veExistingDl(dl);
  Vec<VeDl*>& shown = veExistingVp(vp).display_lists;
  if (std::ranges::count(shown, dl) == 0) shown.push_back(dl);
  ve().numbered_vp = nullptr;
}

void VeSetDlVisible(VeDl* dl, bool visible) {
  veExistingDl(dl).visible = visible;
  ve().numbered_vp = nullptr;
}

void VeBuildAtomicPrimList(VeVp& vp) {
  // All viewports are emptied before the numbering starts: what this one does not show must end at
  // -1, and resetting later would wipe the number of a primitive that two of them share.
  for (VeVp* any : ve().viewports) {
    for (VePrim* prim : any->atoms) number(*prim, -1);
    any->atoms.clear();
    any->grid.reset();
    any->borders.reset();
  }
  for_each_shown_prim(vp, [&](VePrim& prim) {
    if (prim.is_group()) return;
    // The number is the index in `atoms`, from 0, so `atoms[z_order]` is the primitive itself.
    number(prim, int32_t(vp.atoms.size()));
    vp.atoms.push_back(&prim);
    // Its traps depend on its neighbours and on the window, which may be others now.
    prim.real_choked.reset();
    prim.top_twin.reset();
    prim.crossed_edge.reset();
    if (VeZone* cache = veFindZone(prim, kCachePathZone)) cache->bounds_changed();
  });
  ve().numbered_vp = &vp;
}

// The grid lasts until the next renumbering, which drops it. As a new window clears `numbered_vp`,
// a grid of the old window is not handed out.
VePageGrid& veGrid(VeVp& vp) {
  if (ve().numbered_vp != &vp) VeBuildAtomicPrimList(vp);
  if (!vp.grid) vp.grid = make_owned<VePageGrid>(vp.atoms, vp.box);
  return *vp.grid;
}

void VeSetVpInDamageArea(VeVp* vp, bool renderable) {
  for_each_shown_prim(veExistingVp(vp), [&](VePrim& prim) { prim.renderable = renderable; });
}

}  // namespace rip::plugin::trapper
