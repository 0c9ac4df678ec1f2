// A device as a lattice of measured patches, between which colours are interpolated linearly.
#pragma once

#include <array>
#include <cstddef>
#include <vector>

#include "plugins/crdmaker/profile_view.h"

namespace rip::plugin::crdmaker {

// A patch by the step of each ink. A cell goes by its corner with the least ink.
using LatticePoint = std::array<size_t, 4>;

struct LatticePlace {
  LatticePoint cell = {};
  std::array<double, 4> share = {};  // of the way through it
};

struct crd_device_model {
  bool four_colour = false;
  // The measured amounts of each ink, rising from 0 to 1. Without black there is its 0 alone.
  std::array<std::vector<double>, 4> steps;
  LatticePoint strides = {};
  std::vector<Lab> colours;   // of the patches, as they print under the ink limit
  std::vector<Inks> limited;  // what is printed in their place; empty without a limit
  double lightest = 0, darkest = 0;

  // Where the last search has ended, and the next begins.
  LatticePlace place;

  size_t last_step(size_t ink) const { return steps[ink].size() - 1; }
  size_t index_of(const LatticePoint& p) const {
    return p[0] * strides[0] + p[1] * strides[1] + p[2] * strides[2] + p[3];
  }
  const Lab& colour_at(const LatticePoint& point) const { return colours[index_of(point)]; }
};

// Refuses patches that are no full grid from no ink to full ink.
crd_device_model crd_model_build(const crd_profile_view& view, double maximum_ink, double k_factor);

// Moves a place from the cell that it is in to this amount of an ink.
void crd_model_locate(const crd_device_model& model, size_t ink, double amount,
                      LatticePlace& place);
// What is printed for a place; never more than the limit.
Inks crd_model_inks(const crd_device_model& model, const LatticePlace& place);

}  // namespace rip::plugin::crdmaker
