// Rendering dictionaries take many seconds to make, so they are kept in the data folder.
#pragma once

#include <string>

#include "calibration/renderings/crd_criteria.h"

namespace rip {

// What follows the criteria in their file: a dictionary that does not match it is made anew.
std::string rendering_seal(const std::string& rendering);
// The name there of the dictionary for these criteria, which is made first if need be.
DeviceError find_or_make_rendering(const CrdCriteria& criteria, std::string& file);

}  // namespace rip
