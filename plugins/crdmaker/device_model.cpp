// From the patches of a profile to a lattice.
#include "plugins/crdmaker/device_model.h"

#include <algorithm>

#include "plugins/crdmaker/ink_limit.h"
#include "plugins/crdmaker/refusal.h"

namespace rip::plugin::crdmaker {
namespace {

// Turns the measured patches of a profile into a lattice of L*a*b* colours over four inks, and
// places in that lattice back into ink amounts. Building sorts the patches, reads the steps and
// strides of the inks from that order, applies the ink limit and then adapts the colours, and each
// stage relies on the one before. Afterwards crd_model_locate() fits a place to one ink at a time,
// and crd_model_inks() tells what to print there.
constexpr const char* kNoGrid = "the profile's patches are no full grid";

struct Patch {
  Inks inks;
  Lab colour;
};

// The patches start out zeroed, so an ink that the profile does not give stays 0 and the lattice
// always has four axes.
std::vector<Patch> sorted_patches(const crd_profile_view& view) {
  const CrdProfile& profile = *view.profile;
  std::vector<Patch> patches(size_t(profile.patch_count));
  for (size_t index = 0; index < patches.size(); ++index) {
    Patch& patch = patches[index];
    std::copy_n(profile.patch_inks + index * view.ink_count(), view.ink_count(), patch.inks.data());
    // A NaN would break the ordering that the sort below needs.
    for (double ink : patch.inks) require(std::isfinite(ink), kNoGrid);
    patch.colour = xyz_to_lab(measured_colour(profile.patch_xyz + 3 * index), view.lighting);
  }
  std::stable_sort(patches.begin(), patches.end(),
                   [](const Patch& p, const Patch& q) { return p.inks < q.inks; });
  return patches;
}

// In sorted order the last ink changes fastest, so the inks are taken from the last to the first.
// Each one's amounts rise at its stride and then start again, which ends its steps. Two steps for
// each of four inks give the strides 8, 4, 2 and 1 and need 16 patches.
void find_steps(crd_device_model& model, const std::vector<Patch>& patches) {
  size_t stride = 1;
  for (size_t ink = model.steps.size(); ink-- > 0;) {
    std::vector<double>& steps = model.steps[ink];
    for (size_t index = 0; index < patches.size(); index += stride) {
      if (!steps.empty() && patches[index].inks[ink] <= steps.back()) break;
      steps.push_back(patches[index].inks[ink]);
    }
    model.strides[ink] = stride;
    stride *= steps.size();
  }
  require(stride == patches.size(), kNoGrid);
  // The right count alone could hide a patch given twice in place of a missing one, so each patch
  // is held against its own steps. With the strides 8, 4, 2 and 1 and two steps each, patch 5 must
  // have the second step of inks 1 and 3 and the first of the others.
  for (size_t ink = 0; ink < (model.four_colour ? 4 : 3); ++ink) {
    const std::vector<double>& steps = model.steps[ink];
    for (size_t index = 0; index < patches.size(); ++index) {
      const size_t step = index / model.strides[ink] % steps.size();
      require(patches[index].inks[ink] == steps[step], kNoGrid);
    }
    require(steps.front() == 0 && steps.back() == 1,
            "the profile's patches do not reach from no ink to full ink");
  }
}

// Calls `add` with the index and the weight of each of the 16 corners around a place.
template <typename Add>
void weigh_corners(const crd_device_model& model, const LatticePlace& place, const Add& add) {
  const size_t first = model.index_of(place.cell);
  for (unsigned corner = 0; corner < 16; ++corner) {
    size_t index = first;
    double weight = 1;
    for (size_t ink = 0; ink < 4; ++ink) {
      // Bit `ink` of the corner's number chooses the upper end of that ink: corner 5 is the upper
      // one in inks 0 and 2. The weights add up to 1.
      const bool high = corner >> ink & 1;
      index += high ? model.strides[ink] : 0;
      weight *= high ? place.share[ink] : 1 - place.share[ink];
    }
    add(index, weight);
  }
}

Lab interpolated_colour(const crd_device_model& model, const Inks& inks) {
  LatticePlace place;
  for (size_t ink = 0; ink < inks.size(); ++ink) {
    const size_t cells = model.last_step(ink);
    // A first guess as if the steps were evenly spaced, which crd_model_locate() then corrects.
    // Full ink would fall into a cell past the last, so with 4 cells it is put into cell 3.
    place.cell[ink] = std::min(size_t(double(cells) * inks[ink]), cells - 1);
    crd_model_locate(model, ink, inks[ink], place);
  }
  Lab colour;
  weigh_corners(model, place, [&](size_t index, double weight) {
    colour = colour + weight * model.colours[index];
  });
  return colour;
}

void limit_ink(crd_device_model& model, const std::vector<Patch>& patches, double limit,
               double k_factor) {
  // The results go into a copy, because interpolated_colour() must keep reading the measured
  // colours until the last patch is done.
  std::vector<Lab> printed = model.colours;
  model.limited.reserve(patches.size());
  for (size_t index = 0; index < patches.size(); ++index) {
    const Inks inks = crd_ink_limit(patches[index].inks, limit, k_factor);
    model.limited.push_back(inks);
    if (inks != patches[index].inks) printed[index] = interpolated_colour(model, inks);
  }
  model.colours = std::move(printed);
}

void adapt(crd_device_model& model, const crd_profile_view& view) {
  for (Lab& colour : model.colours) {
    colour = xyz_to_lab(view.adapted(lab_to_xyz(colour, view.lighting)), view.lighting);
    colour.l = std::clamp(colour.l, 0.0, 100.0);
  }
}

}  // namespace

crd_device_model crd_model_build(const crd_profile_view& view, double maximum_ink,
                                 double k_factor) {
  const std::vector<Patch> patches = sorted_patches(view);
  crd_device_model model;
  model.four_colour = view.four_colour();
  find_steps(model, patches);
  model.colours.reserve(patches.size());
  for (const Patch& patch : patches) model.colours.push_back(patch.colour);
  if (model.four_colour && maximum_ink < kNoInkLimit) {
    limit_ink(model, patches, maximum_ink, k_factor);
  }
  if (view.needs_adapting()) adapt(model, view);
  const auto [darkest, lightest] = std::ranges::minmax(model.colours, {}, &Lab::l);
  model.darkest = darkest.l;
  model.lightest = lightest.l;
  return model;
}

// The search walks on from the cell it is given, so a small change costs few steps. It needs at
// least two steps of the ink, and stops at the last cell that still has an upper end. With the
// steps 0, 0.5 and 1, an amount of 0.6 ends in cell 1 with a share of 0.2.
void crd_model_locate(const crd_device_model& model, size_t ink, double amount,
                      LatticePlace& place) {
  const std::vector<double>& steps = model.steps[ink];
  size_t& cell = place.cell[ink];
  while (cell > 0 && amount < steps[cell]) --cell;
  while (cell + 2 < steps.size() && amount > steps[cell + 1]) ++cell;
  place.share[ink] = (amount - steps[cell]) / (steps[cell + 1] - steps[cell]);
}

Inks crd_model_inks(const crd_device_model& model, const LatticePlace& place) {
  Inks inks = {};
  // Without a limit the inks are independent and each is read between its own two steps. With one,
  // the amounts depend on each other, so the limited inks of the corners are averaged instead.
  if (model.limited.empty()) {
    for (size_t ink = 0; ink < (model.four_colour ? 4 : 3); ++ink) {
      const double* step = &model.steps[ink][place.cell[ink]];
      inks[ink] = step[0] + place.share[ink] * (step[1] - step[0]);
    }
    return inks;
  }
  weigh_corners(model, place, [&](size_t index, double weight) {
    for (size_t ink = 0; ink < inks.size(); ++ink) inks[ink] += weight * model.limited[index][ink];
  });
  return inks;
}

}  // namespace rip::plugin::crdmaker
