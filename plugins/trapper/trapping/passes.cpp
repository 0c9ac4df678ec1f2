// The two passes over a primitive's neighbours.
#include "plugins/trapper/trapping/passes.h"

#include "plugins/trapper/primitives/bounds.h"
#include "plugins/trapper/primitives/crop.h"
#include "plugins/trapper/primitives/viewport.h"
#include "plugins/trapper/trapping/spread_path.h"
#include "plugins/trapper/trapping/spread_stroke.h"

namespace rip::plugin::trapper {
namespace {

// The primitives below, by z-order, that have left their centre-line traps to this one.
struct VeRefZone : VeZone {
  static constexpr VeZoneId kId = kRefZone;
  VeRefZone() : VeZone(kId) {}

  Map<int32_t, VePrim*> receivers;
};

void veAddPrimRef(VePrim& spreader, VePrim& receiver) {
  veFindOrAddZone<VeRefZone>(spreader).receivers[receiver.z_order] = &receiver;
}

bool clip_to_receiver(VePrim& receiver, const GPS_box& box) {
  return veClipToPath(VeGetPrimPath({&receiver}), box) && veSetCropClipping(receiver, box);
}

void veDoFullSimulSpread(const VeSpreadInfo& info, const VeView& view) {
  const double line_width = veSpreadLineWidth(info);
  if (!(line_width > 0)) return;
  const Setting on_page(gstate().ctm, view.matrix * gstate().ctm);
  PathRef edge;
  {
    const VeFineFlatness fine;
    edge = FullGetStrokeSpreadPath(info, line_width, view.viewport);
  }
  if (edge->empty()) return;
  const GPS_saved_state saved;
  const bool stays_inside = !info.centre_line || info.from_image_side;
  if (stays_inside && !clip_to_receiver(info.receiver, edge->box().grown(line_width / 2 + 2)))
    return;
  // A little more than a choke has cut, so that no thread opens between the two; over the object
  // itself its own inks do not show.
  const double overlap = info.from_image_side ? rip_pixel() : 0;
  veStrokeClippedSpreadPath(edge, *info.colour, line_width + overlap);
}

void TrySpreading(VePrim& spreader, VePrim& receiver, const VeView& view) {
  const VeSpreadInfo info = VePrimsShouldSpreadAgainst(spreader, receiver, view.viewport);
  if (!info) return;
  if (info.centre_line && info.spreader_is_above) return veAddPrimRef(spreader, receiver);
  veDoFullSimulSpread(info, view);
}

void RenderSecondPass(VePrim& spreader, const VeView& view) {
  VeRefZone* references = veFindZone<VeRefZone>(spreader);
  if (!references) return;
  for (const auto& [z_order, receiver] : std::exchange(references->receivers, {})) {
    poll_host();
    const VeSpreadInfo info = VePrimsShouldSpreadAgainst(spreader, *receiver, view.viewport);
    if (info && info.centre_line) veDoFullSimulSpread(info, view);
  }
}

}  // namespace

void veRenderSpreadsAgainst(VePrim& prim, const VeView& view) {
  if (&view.viewport != ve().current_vp) return;
  if (!prim.takes_no_spread) {
    for (RipObjectsNear near(veClipCPrim(prim)); VePrim* neighbour = near.next();) {
      if (!neighbour->renderable || VeGetPrimZorder(*neighbour, view.viewport) < 0) continue;
      TrySpreading(*neighbour, prim, view);
    }
  }
  RenderSecondPass(prim, view);
}

}  // namespace rip::plugin::trapper
