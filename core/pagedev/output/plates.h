// What a page is rendered into: one plate for each separation, or one for all colorants together.
#pragma once

#include <vector>

#include "core/separation/colorant_set.h"

namespace rip {

struct Plate {
  int32_t number;  // of the separation, from 0
  std::vector<produced_colorant> colorants;
};

struct PagePlates {
  Interleaving interleaving;
  bool one_bit;
  bool rgb;  // the process colour model adds light
  std::vector<Plate> plates;

  size_t colorants_at_once() const { return plates.empty() ? 1 : plates[0].colorants.size(); }
};

PagePlates plates_of(const colorant_set& colorants);

}  // namespace rip
