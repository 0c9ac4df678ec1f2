// Errors that say in words what is wrong.
#pragma once

#include <string_view>

#include "core/interp/errors.h"
#include "core/interp/vm.h"

namespace rip {

// The text is the value of the error information. Always false.
inline bool raise_error_with_text(PsError error, std::string_view text) {
  ps_object string;
  return make_string(text.data(), text.size(), string) &&
         raise_error_errorinfo(error, ps_null(), string);
}

}  // namespace rip
