// Writing a Type 1 font out again as a font program, for documents that embed it.
#pragma once

#include <functional>

#include "core/interp/object.h"

namespace rip {

// Is told how many bytes there are after the clear text, after the encrypted part and after the
// trailer. False ends the writing.
using Type1Progress = std::function<bool(int64_t bytes)>;

// To an open output file. After a failure what has been written stays in it.
[[nodiscard]] bool write_type1_font(const ps_object& font, file_record* file,
                                    const Type1Progress& progress = {});

bool is_standard_encoding(const ps_object& encoding);

}  // namespace rip
