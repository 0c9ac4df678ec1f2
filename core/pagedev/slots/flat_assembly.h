// Puts a flat together and hands it to the page output controller, as if it had been rendered.
#pragma once

#include <string>

#include "core/pagedev/slots/flat_request.h"

namespace rip {

// Of the buffers for the sheet's bands.
struct FlatBandLimits {
  int32_t max_bands = 30;
  int32_t min_bands = 10;  // fewer are a failure, unless the sheet has no more
};

// False with the error pending, and the reason in `error_string`. There is no page then, and every
// source is still there.
[[nodiscard]] bool flat_assemble(const FlatRequest& request, FlatBandLimits limits,
                                 std::string& error_string);

}  // namespace rip
