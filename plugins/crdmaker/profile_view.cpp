// A profile under a lighting.
#include "plugins/crdmaker/profile_view.h"

#include <algorithm>

#include "plugins/crdmaker/refusal.h"

namespace rip::plugin::crdmaker {

// Checks a device's profile and brings its measured colours from the white of the measurement to
// that of the lighting. Both whites go through `normalise_white` when the view is made, and only
// their x and z are compared to tell whether a colour needs adapting. Whatever fails a check ends
// in a `Refusal`.
bool crd_profile_view::needs_adapting() const {
  return std::abs(media_white.x - lighting.x) >= kTiny ||
         std::abs(media_white.z - lighting.z) >= kTiny;
}

Xyz crd_profile_view::adapted(const Xyz& measured) const {
  return needs_adapting() ? von_kries_adapt(media_white, measured, lighting) : measured;
}

// The view keeps a pointer to the profile, which must outlive it.
crd_profile_view crd_profile_view_new(const CrdProfile& profile, const double (&lighting)[3]) {
  require(profile.colour_space == CrdProfile::kCmy || profile.colour_space == CrdProfile::kCmyk,
          "the profile is neither for DeviceCMY nor for DeviceCMYK");
  const Xyz media = {profile.media_white[0], profile.media_white[1], profile.media_white[2]};
  const Xyz light = {lighting[0], lighting[1], lighting[2]};
  // Two amounts of each ink make 2^4 = 16 patches, or 2^3 = 8 for three inks.
  require(profile.patch_count >= (profile.colour_space == CrdProfile::kCmyk ? 16 : 8),
          "the profile has too few patches");
  require(is_usable_white(media), "the profile's illuminant is no white");
  require(is_usable_white(light), "the lighting is no white");
  return {&profile, normalise_white(media), normalise_white(light)};
}

Xyz measured_colour(const double* xyz) {
  // Brighteners give more than 1, and noise in a black a little less than 0.
  const auto checked = [](double value) {
    // A NaN fails both comparisons and is refused too. A value of -0.02 passes and becomes 0.
    require(value > -1 && value < 4, "the profile has a colour whose XYZ is not from 0 to 1");
    return std::max(value, 0.0);
  };
  return {checked(xyz[0]), checked(xyz[1]), checked(xyz[2])};
}

Lab paper_white(const crd_profile_view& view) {
  const CrdProfile& profile = *view.profile;
  require(profile.paper_patch >= 0 && profile.paper_patch < profile.patch_count,
          "the profile has no white patch");
  // Each patch has three numbers, so patch 5 begins at number 15. The index has to be checked
  // before this.
  const Xyz paper = measured_colour(profile.patch_xyz + 3 * profile.paper_patch);
  return xyz_to_lab(view.adapted(paper), view.lighting);
}

}  // namespace rip::plugin::crdmaker
