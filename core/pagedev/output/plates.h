// What a page is rendered into: one plate for each separation, or one for all colorants together.
#pragma once

#include <string>
#include <vector>

#include "core/separation/colorant_set.h"

namespace rip {

struct Plate {
  int32_t number;  // of the separation, from 0; the same whichever plates are left out
  std::string name;
  // The channels of a composite raster, of which those with kNoColorant stay blank; or the
  // colorants of a sheet.
  std::vector<produced_colorant> colorants;
  bool sheet = false;     // its colorants are moved to their places, and add their inks
  bool detected = false;  // it is the gray of a page that was separated before it came
  bool omitted = false;
};

struct PagePlates {
  Interleaving interleaving;
  bool one_bit;
  bool rgb;  // the process colour model adds light
  std::vector<Plate> plates;
  size_t process_colorants = 1;

  size_t colorants_at_once() const {
    return plates.empty() || plates[0].sheet ? 1 : plates[0].colorants.size();
  }
};

// All of them, whatever the page has painted.
PagePlates plates_of(const colorant_set& colorants);

}  // namespace rip
