// Response curves: what a densitometer reads on the tints of each of a device's channels.
#pragma once

#include <string>
#include <vector>

#include "calibration/calprofile.h"
#include "calibration/icc/icc_profile.h"

namespace rip {

struct IccResponse {
  std::string unit;
  std::vector<ProfilePairs> channels;  // a measurement and its device value
};

// A profile that has none gives none, and is sound.
IccResult icc_load_responses(const IccProfile& profile, std::vector<IccResponse>& responses);

}  // namespace rip
