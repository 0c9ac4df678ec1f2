// Finding the transfer functions of an ink.
#include "core/colour/tones/ink_transfer.h"

#include "core/colour/color_settings.h"
#include "core/colour/color_space.h"
#include "core/graphics/gstate.h"
#include "core/graphics/page_frame.h"
#include "core/interp/vm.h"
#include "core/separation/colorant_set.h"

namespace rip {
namespace {

// Those of complementary inks are the same, and everything that isn't a process ink has that of
// gray: on a page of inks a red one, too.
const ps_object& transfer_for_ink(const gstate_record& gstate, std::string_view ink) {
  const ProcessModel model = page_colorants(gstate).model;
  const bool light = model == ProcessModel::rgb || model == ProcessModel::rgbk;
  int transfer = color_settings::kRed;
  while (transfer < color_settings::kGray &&
         !(light && ink == device_component_name(SpaceKind::device_rgb, transfer)) &&
         ink != device_component_name(SpaceKind::device_cmyk, transfer)) {
    ++transfer;
  }
  return gstate.colour.settings->transfer[transfer].function;
}

}  // namespace

bool ink_transfer::set(const gstate_record& gstate, std::string_view ink, bool gray_as_cmyk) {
  const ps_object transfer = halftone_transfer_for_colorant(halftone_of(gstate), ink);
  if (!halftone_.set(transfer)) return false;
  // An empty one replaces the other, too.
  const bool replaced = !transfer.is(PsType::null) && !vm->user.UseAllSetTransfer;
  only_negative_ = gray_as_cmyk && ink != "Black";
  return replaced || (only_negative_ && !page_frame.negative) ||
         own_.set(transfer_for_ink(gstate, ink));
}

bool ink_transfer::evaluate(double x, double& y) const {
  bool holds = true;
  if (only_negative_ && !makes_negative(own_, holds)) return false;
  y = x;
  if ((holds && !own_.evaluate(x, y)) || !halftone_.evaluate(clip(y, {0, 1}), y)) return false;
  y = clip(y, {0, 1});
  return true;
}

}  // namespace rip
