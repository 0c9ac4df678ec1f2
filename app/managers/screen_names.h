// The screens that the operator can choose by name.
#pragma once

#include <string_view>
#include <vector>

#include "framework/config/config_fields.h"

namespace rip {

struct ScreenName {
  ConfigName internal;  // what PostScript knows it by
  ConfigName external;  // what the operator reads
  ConfigName type;
  ConfigFlag enabled = false;
};
using ScreenNameList = std::vector<ScreenName>;

// At start-up: there is a file with the list.
void ScreenNameListEnsure();
// That of a set, which is a device's name.
ScreenNameList ScreenNameListLoad(std::string_view set);

// These are empty for what is not in the list.
std::string_view ScreenNameExternal(const ScreenNameList& list, std::string_view internal);
std::string_view ScreenNameInternal(const ScreenNameList& list, std::string_view external);
std::string_view ScreenNameEnabledExternal(const ScreenNameList& list, size_t n);
std::string_view ScreenNameEnabledInternal(const ScreenNameList& list, size_t n);

// Its type, "Disabled" or "Unknown".
std::string_view ScreenNameDisplayText(const ScreenNameList& list, std::string_view internal);
// The name itself if it is enabled, or else the first that is.
std::string_view ScreenNameUsable(const ScreenNameList& list, std::string_view internal);

// A screen that a screening plug-in offers.
void ScreenNameRegisterPlugin(std::string_view external, std::string_view internal);

}  // namespace rip
