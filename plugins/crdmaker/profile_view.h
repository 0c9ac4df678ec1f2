// A device's profile as it looks under the lighting of a generation.
#pragma once

#include <cstddef>

#include "host/plugins/plugin.h"
#include "plugins/crdmaker/colour.h"

namespace rip::plugin::crdmaker {

struct crd_profile_view {
  const CrdProfile* profile;
  Xyz media_white;  // under which it was measured
  Xyz lighting;     // the white of all L*a*b* values

  bool four_colour() const { return profile->colour_space == CrdProfile::kCmyk; }
  size_t ink_count() const { return four_colour() ? 4 : 3; }
  bool needs_adapting() const;
  Xyz adapted(const Xyz& measured) const;
};

// Refuses a profile that is not one of three or four inks.
crd_profile_view crd_profile_view_new(const CrdProfile& profile, const double (&lighting)[3]);

// Three numbers of the profile. Refuses what no print can look like.
Xyz measured_colour(const double* xyz);
Lab paper_white(const crd_profile_view& view);

}  // namespace rip::plugin::crdmaker
