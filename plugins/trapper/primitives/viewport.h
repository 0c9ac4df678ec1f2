// Viewports: a window of the page placed on a layout, and the stacking order of what it shows.
#pragma once

#include "plugins/trapper/primitives/page_grid.h"
#include "plugins/trapper/primitives/ve_state.h"

namespace rip::plugin::trapper {

class VeBorders;

struct VePlacement {
  GPS_point centre = {107.95, 139.7};  // where the window's centre lands
  double scale = 1;                    // lengths of the page are divided by it; 0.01 to 100
  double rotation = 0;                 // whole degrees
  bool mirror_x = false;
  bool mirror_y = false;
};

// How wide a stroke's colour shows, together with shapes of that colour.
struct VeSeenWidth {
  double width = HUGE_VAL;
  VePrim* text = nullptr;  // that it goes on in
  bool is_casing = false;  // of a road, which leaves two thin lines of it
};

// Of a primitive whose colour shows only around others.
struct VeBand {
  double width = HUGE_VAL;  // along most of its outline; none by default
  double trap = HUGE_VAL;   // into it, at most
  bool has_room = false;    // elsewhere
};

// Of an image that is one piece, by its size.
struct VeKnownWidths {
  double width, height, thickness;
  VeWidths widths;
};

struct VeVp {
  GPS_box box = {0, 0, 215.9, 279.4};  // the window
  VePlacement placement;
  Vec<VeDl*> display_lists;                                      // the bottom one first
  Vec<VePrim*> atoms;                                            // see VeBuildAtomicPrimList
  Owned<VePageGrid> grid;                                        // of these, once it is asked for
  std::optional<VeBorders*> borders = {};                        // see veBorders
  Map<std::pair<const VePrim*, const VePrim*>, bool> rims = {};  // see veHasRim
  Map<const VePrim*, bool> contours = {};                        // see veIsContour
  Map<const VePrim*, VeSeenWidth> seen_widths = {};              // see veSeeWidth
  Map<const VePrim*, VeBand> bands = {};                         // see veBandOf
  Vec<VeKnownWidths> known_widths = {};

  GPS_matrix to_layout() const;
};

VeVp& VeCreateVp();
// Fails unless VeCreateVp made it; the pointer is not followed before.
VeVp& veExistingVp(VeVp* vp);
void VeSetVpBox(VeVp* vp, const GPS_box& box);
void VeSetVpTransform(VeVp* vp, const VePlacement& placement);
// Traps are made only in this one.
inline void VeSetCurrentVp(VeVp* vp) {
  ve().current_vp = vp;
}

// In place of those that it shows, or above them. One that it shows already changes nothing.
void VeAssignDlToVp(VeDl* dl, VeVp* vp);
void VeAppendDlToVp(VeDl* dl, VeVp* vp);
void VeSetDlVisible(VeDl* dl, bool visible);

// Lists and numbers the primitives of the visible display lists, without the groups.
void VeBuildAtomicPrimList(VeVp& vp);

// Rises from the bottom; -1 for what the viewport does not show.
inline int32_t VeGetPrimZorder(const VePrim& prim, VeVp& vp) {
  if (ve().numbered_vp != &vp) VeBuildAtomicPrimList(vp);
  return prim.z_order;
}

inline bool veIsAbove(const VePrim& a, const VePrim& b, VeVp& vp) {
  return VeGetPrimZorder(a, vp) > VeGetPrimZorder(b, vp);
}

VePageGrid& veGrid(VeVp& vp);

// Makes all that it shows renderable, or nothing.
void VeSetVpInDamageArea(VeVp* vp, bool renderable);

}  // namespace rip::plugin::trapper
