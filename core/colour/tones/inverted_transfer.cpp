// Finding out whether the transfer functions turn light into ink.
#include "core/colour/tones/inverted_transfer.h"

#include "core/colour/color_space.h"
#include "core/colour/tones/ink_transfer.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/vm.h"
#include "core/separation/colorant_set.h"

namespace rip {

// Evaluates the combined transfer of each ink at 0 and 1; the page counts as inverted only if
// every ink tested turns 0 into 1 and 1 into 0, and page_is_negative then weighs that against the
// job's NegativeJob.
bool transfer_is_inverted(const gstate_record& gstate, bool& inverted) {
  constexpr int kInks = 4, kBlack = 3;
  inverted = true;
  const bool gray = page_colorants(gstate).model == ProcessModel::gray;
  // A gray page is judged by black alone.
  for (int ink = gray ? kBlack : 0; inverted && ink < kInks; ++ink) {
    ink_transfer transfer;
    if (!transfer.set(gstate, device_component_name(SpaceKind::device_cmyk, ink), false) ||
        !makes_negative(transfer, inverted)) {
      return false;
    }
  }
  return true;
}

bool page_is_negative(const gstate_record& gstate, bool& negative) {
  bool inverted = false;
  if (!system_params.ForcePositive && !transfer_is_inverted(gstate, inverted)) return false;
  // Two reversals cancel out: inverted functions in a NegativeJob give a positive page.
  negative = inverted != vm->user.NegativeJob;
  return true;
}

}  // namespace rip
