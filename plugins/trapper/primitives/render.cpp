// What is sent for each primitive, and in which order.
//
// Croppers are not set as a clip for a whole group but for each thing that is painted: most objects
// paint nothing, and a centre-line trap along a cropper's edge must reach across it.
#include "plugins/trapper/primitives/render.h"

#include "plugins/trapper/graphics/path_cut.h"
#include "plugins/trapper/graphics/path_operators.h"
#include "plugins/trapper/primitives/crop.h"
#include "plugins/trapper/primitives/rip_queries.h"
#include "plugins/trapper/primitives/viewport.h"
#include "plugins/trapper/trapping/passes.h"
#include "plugins/trapper/trapping/real_choke.h"

namespace rip::plugin::trapper {
namespace {

void stop_if_interrupted() {
  if (veInterrupted()) ve_fail(VE_USER_INTERRUPT);
}

void RenderPrimZones(VePrim& prim, const VeView& view) {
  // By index: rendering attaches caches.
  for (size_t i = 0; i < prim.zones.size(); i++) prim.zones[i]->render(prim, view);
}

void render_atom(VePrim& prim, const VeView& view) {
  if (ve().numbered_vp != &view.viewport) VeBuildAtomicPrimList(view.viewport);
  if (prim.object) tell_rip(callbacks().trapcb_select_object, prim.object);
  if (prim.filled) renderInterior(prim, view);
  RenderPrimZones(prim, view);
  if (prim.object && VePrimZoneId(prim) != kNoZone) veRenderSpreadsAgainst(prim, view);
  veCheckDevice(*gstate().device);
}

}  // namespace

void VeRenderPrim(VePrim& prim, const VeView& view) {
  VePrim* const self[] = {&prim};
  veWalkPrims(self, [&](VePrim& each) {
    if (!each.renderable) return false;
    stop_if_interrupted();
    if (!each.is_group()) render_atom(each, view);
    stop_if_interrupted();
    return true;
  });
}

void renderInterior(VePrim& prim, const VeView& view) {
  if (!prim.object) return;
  VeOutline outline;
  if (vePrimIsRealChoked(prim, view.viewport)) {
    outline = veGetPrimPathMinusRealChokeSpreads(prim, view);
  }
  if (!outline.path && ve().params.rtf_test) outline = VeGetPrimPath({&prim});
  if (!outline.path) return;

  const GPS_saved_state saved;
  GPSconcat(view.matrix);
  const PathRef path = GPS_cut_path(outline.path, kReachBox).path;
  const bool shows = !path->empty() && veSetCropClipping(prim, path->box().grown(1));
  veSetPagePath(shows ? path : GPS_new_path());
  tell_rip(callbacks().trapcb_set_trap_color, &veFillSpreadColor(RipColour::of(prim)));
  ve_check(GPS_paint(filling(outline.rule)));
}

void veCheckDevice(GPS_device& device) {
  const int32_t error = std::exchange(device.error, 0);
  if (error == 0) return;
  ve_internal_error(error, "GPS device failed with error " + std::to_string(error));
  ve_fail(error);
}

}  // namespace rip::plugin::trapper
