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

// Between these two, what is filled or stroked goes into the current path, behind its current
// point. The marker is the caller's; the second is called when the first has succeeded, and hands
// the result on.
[[nodiscard]] bool char_path_begin(charpath_collector& marker, bool strokes);
[[nodiscard]] bool char_path_end(const charpath_collector& marker, bool result);

// Adds the path to the target: a copy of it, or its own segments, which leaves it empty.
[[nodiscard]] bool charpath_append_path(path_record& path, bool keep_path);

}  // namespace rip
