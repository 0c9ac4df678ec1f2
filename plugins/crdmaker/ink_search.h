// The inks that print a colour: the way back through a device's lattice.
#pragma once

#include "plugins/crdmaker/device_model.h"

namespace rip::plugin::crdmaker {

struct SearchResult {
  bool converged;  // to within 1 of the wanted colour; else this is as near as it came
  Lab reached;
  LatticePlace place;
};

// Has the next search begin at the gray of the colour's lightness.
void crd_model_guess(crd_device_model& model, const Lab& wanted);
SearchResult crd_model_search(crd_device_model& model, const Lab& wanted);  // for three inks
SearchResult crd_model_search_k(crd_device_model& model, const Lab& wanted, double black);

}  // namespace rip::plugin::crdmaker
