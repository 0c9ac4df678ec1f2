// Settings that need others, which lie in files of their own: a page setup its colour setup, that
// its profiles, and so on. Page setups have rules about it beside this; see page_setup_rules.h.
#pragma once

#include <span>
#include <string>

namespace rip {

// For whom a profile is installed: a device or "Press".
struct ProfilePlace {
  std::string owner, space;
};
// Refuses, and says who uses it. The places are those where it would go as a device's profile.
bool CanUninstallProfile(const std::string& name, std::span<const ProfilePlace> places);

// At the start: the monitor gets a line for each that has lost something all the same, to a
// restored backup or by hand.
void ReportLostSettings();

}  // namespace rip
