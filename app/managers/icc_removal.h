// Listing what has been made of ICC profiles, and taking it away again. Resources that somebody
// else has written are neither listed nor touched.
#pragma once

#include <span>
#include <string>
#include <vector>

namespace rip {

enum IccUse : unsigned {
  kEmulationUse = 1,
  kInputUse = 2,
  kDeviceLinkUse = 4,
  kDeviceProfileUse = 8,
  kAllUses = 15,
};

constexpr const char* kAnyChoice = "Any";
struct IccProfileFilter {
  std::string device = kAnyChoice;  // may be "Printing Press"
  std::string space = kAnyChoice;
};
// The colour spaces that can be chosen with its device, beside "Any".
std::vector<std::string> IccFilterSpaces(const IccProfileFilter& filter);

struct InstalledIccProfile {
  std::string name;
  unsigned uses;
};
std::vector<InstalledIccProfile> ListInstalledIccProfiles(const IccProfileFilter& filter = {});

// Asks first. One that is in use stays, with an alert. True when all are gone.
bool UninstallIccProfiles(std::span<const std::string> names, unsigned uses = kAllUses,
                          const IccProfileFilter& filter = {});

}  // namespace rip
