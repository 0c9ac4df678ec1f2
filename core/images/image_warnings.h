// The procedures of `setmischooks` that warn of images which may not print well: in RGB, too
// coarse, or as the characters of a font.
#pragma once

namespace rip {

struct image_args;

// False when one of them fails.
[[nodiscard]] bool image_run_hooks(const image_args& args);

}  // namespace rip
