// Where painted paths go while charpath runs glyph procedures for their outlines.
#pragma once

#include "core/graphics/paths/path.h"

namespace rip {

struct charpath_collector {
  path_record* target;
  bool strokes;  // `true charpath`: what is stroked contributes its outline
  charpath_collector* outer;
};

// Null while painting paints.
extern charpath_collector* charpath_collecting;

// Adds the path to the target: a copy of it, or its own segments, which leaves it empty.
[[nodiscard]] bool charpath_append_path(path_record& path, bool keep_path);

}  // namespace rip
