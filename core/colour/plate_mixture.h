// Colours while the plates of a preseparated job are joined. Gray is captured as the ink of its
// plate; when all plates have come, the inks that an object has on them are one colour.
#pragma once

#include <array>
#include <span>
#include <vector>

#include "core/colour/color_link.h"
#include "core/dl/dl_color.h"

namespace rip {

constexpr int kMostPlates = 64;
// Captured colours have a colorant for each plate, beyond those of any page, and their levels are
// ink: 0 is none.
constexpr int32_t kFirstPlateColorant = 1024;
constexpr uint16_t kFullPlateInk = 8192;
// The same where the pixels of plates are joined. A byte holds one value more.
constexpr uint16_t kFullPlateByte = 254;

// What inks look like depends on the others in their place, so it is the pixels of the plates that
// are joined, and not their objects. Decided with a page's first plate.
inline bool recombine_joins_pixels = false;

struct plate_ink {
  std::vector<int32_t> spots = {};  // the page's colorants, when the plate stays one
  std::array<float, 4> cmyk = {};   // what else it is, in process inks
};

// Several plates may be printed in one.
std::vector<int32_t> spots_of_plates(std::span<const plate_ink> plates);

// From a tint for each plate to what `process` makes of their sum in CMYK, followed by the tints of
// the spot plates. `process` may be null, and gives so many values of this kind, for these
// colorants: spots among them are added there. Null after VMerror.
color_link_ptr plate_mixture_create(std::span<const plate_ink> plates, color_link_ptr process,
                                    SpaceKind kind, int values, std::span<const int32_t> colorants);

}  // namespace rip
