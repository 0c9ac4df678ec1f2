// What a page is rendered into: one plate for each separation, or one for all colorants together.
#pragma once

#include <string>
#include <vector>

#include "core/separation/colorant_set.h"

namespace rip {

struct Plate {
  int32_t number;  // of the separation, from 0; the same whichever plates are left out
  std::string name;
  // The channels of its raster, of which those with kNoColorant stay blank; or the colorants of a
  // sheet.
  std::vector<produced_colorant> colorants;
  // Inks for which its raster has no channel: the others show what they look like.
  std::vector<produced_colorant> shown = {};
  int32_t own = kNoColorant;  // of a proof: the ink that it has come for
  bool sheet = false;         // its colorants are moved to their places, and add their inks
  bool detected = false;      // it is the gray of a page that was separated before it came
  bool omitted = false;
};

struct PagePlates {
  Interleaving interleaving;
  bool one_bit;
  bool rgb;  // the rasters' colours add light
  std::vector<Plate> plates = {};
  size_t process_colorants = 1;
  size_t channels = 1;  // of a raster

  // The renderer knows pixels of one, three and four bytes; others are put together of planes.
  bool is_woven() const {
    return interleaving == Interleaving::pixel && !one_bit && channels != 1 && channels != 3 &&
           channels != 4;
  }
  // Planes that leave together.
  size_t planes() const { return interleaving == Interleaving::band || is_woven() ? channels : 1; }
};

// All of them, whatever the page has painted. A plate for a single ink has that alone.
PagePlates plates_of(const colorant_set& colorants);
// Gives those plates the channels that the device's rasters have.
void lay_into_rasters(const colorant_set& colorants, PagePlates& page);
// Both.
PagePlates rasters_of(const colorant_set& colorants);

}  // namespace rip
