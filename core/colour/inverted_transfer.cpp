// Finding out whether the transfer functions turn light into ink.
#include "core/colour/inverted_transfer.h"

#include <span>

#include "core/colour/color_settings.h"
#include "core/colour/color_setup.h"
#include "core/colour/tone_function.h"
#include "core/graphics/gstate.h"
#include "core/separation/colorant_set.h"

namespace rip {

// Evaluates the transfer functions in force at 0 and 1, and calls them inverted only when each
// gives at least 1 for 0 and at most 0 for 1. A gray page counts only those from kGray on. A
// changed verdict sets color_setup_changed, while an error leaves the old verdict standing.
bool detect_inverted_transfer() {
  const gstate_record& gstate = *current_gstate;
  std::span<const ps_object> functions = gstate.colour.settings->transfer;
  if (page_colorants(gstate).model == ProcessModel::gray) {
    functions = functions.subspan(color_settings::kGray);
  }
  bool inverted = true;
  for (const ps_object& object : functions) {
    tone_function function;
    double dark, light;
    if (!function.set(object) || !function.evaluate(0, dark) || !function.evaluate(1, light)) {
      return false;
    }
    inverted = inverted && dark >= 1 && light <= 0;
  }
  if (inverted != transfer_is_inverted) color_setup_changed = true;
  transfer_is_inverted = inverted;
  return true;
}

}  // namespace rip
