// Transfer functions in the middle of a chain: they belong to the colours as the job has set them,
// so they come before colours are managed or spread over other inks.
#pragma once

#include "core/colour/color_link.h"

namespace rip {

struct gstate_record;

struct TransferRequest {
  SpaceKind device;  // the device space that the values are taken for
  bool from_gray;    // the colour was set as gray
  bool notes_black;  // device black is marked as such
};

// `link` stays null where there would be nothing to do. Functions that make the page a negative are
// undone at once, since negatives can't be managed; `inverted` then says that the end must redo
// that. Those of a single picture give the colours that are meant.
[[nodiscard]] bool transfer_link_create(const gstate_record& gstate, const TransferRequest& request,
                                        color_link_ptr& link, bool& inverted);

}  // namespace rip
