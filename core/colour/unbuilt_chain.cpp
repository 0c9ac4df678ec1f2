// Colour chains are not built: painting goes on in the display-list colour that is current.
#include "core/colour/color_chain.h"

namespace rip {

bool color_chain_invoke_single(gstate_record& /*gstate*/, int /*color_type*/) {
  return true;
}

}  // namespace rip
