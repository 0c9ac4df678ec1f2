// The file in which a font leaves its glyphs. It is opened anew by its name for each read, since
// the file object through which the font was loaded has long been closed.
#pragma once

#include <string>

#include "core/fonts/font_bytes.h"
#include "core/interp/object.h"

namespace rip {

// All of these answer false after raising the error.
struct FontFile {
  std::string device;
  std::string name;
  int64_t start = 0;  // of the font's data: sizes and offsets count from here

  bool operator==(const FontFile&) const = default;

  // From the font's FontFile and FontOffset.
  [[nodiscard]] bool take_from(const ps_object& font);
  [[nodiscard]] bool size(uint64_t& bytes) const;
  // The fragment is empty after a failure.
  [[nodiscard]] bool read(uint64_t offset, size_t count, Fragment& fragment) const;
};

}  // namespace rip
