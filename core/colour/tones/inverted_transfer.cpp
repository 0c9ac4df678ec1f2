// Finding out whether the transfer functions turn light into ink.
#include "core/colour/tones/inverted_transfer.h"

#include "core/colour/color_settings.h"
#include "core/colour/color_setup.h"
#include "core/colour/tones/tone_function.h"
#include "core/graphics/gstate.h"
#include "core/separation/colorant_set.h"

namespace rip {

bool detect_inverted_transfer() {
  // A copy, since the functions may set others.
  const color_settings settings = *current_gstate->colour.settings;
  bool gray = page_colorants(*current_gstate).model == ProcessModel::gray;
  bool inverted = true;
  for (int i = gray ? color_settings::kGray : 0; i < color_settings::kTransfers; ++i) {
    tone_function function;
    double dark, light;
    if (!function.set(settings.transfer[i].function) || !function.evaluate(0, dark) ||
        !function.evaluate(1, light)) {
      return false;
    }
    inverted = inverted && dark >= 1 && light <= 0;
  }
  if (inverted != transfer_is_inverted) color_setup_changed = true;
  transfer_is_inverted = inverted;
  return true;
}

}  // namespace rip
