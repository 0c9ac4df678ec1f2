// Page setups name devices, calibrations, styles, colour setups, cassettes and trapping sets. Their
// managers ask here before they delete one, and say so afterwards. Questions are about the list
// that is given: a window's working copy, or the real one.
#pragma once

#include "app/managers/page_setup_manager.h"

namespace rip {

// From here on page setups follow the devices that come and go.
void ConnectPageSetupRules();

bool ConfirmDeviceDelete(std::string_view device, PageSetupManager& list = page_setup_manager);

bool ConfirmCalibrationGroupDelete(std::string_view device, std::string_view colour_space,
                                   std::string_view group);
void OnCalibrationGroupDeleted(std::string_view device, std::string_view colour_space,
                               std::string_view group);
// An owner is a device, "Press" or "Curves".
void OnCalibrationGroupCreated(std::string_view owner, std::string_view colour_space,
                               std::string_view group);
bool ConfirmCalibrationDelete(std::string_view owner, std::string_view colour_space,
                              std::string_view name, PageSetupManager& list = page_setup_manager);
void OnCalibrationDeleted(std::string_view owner, std::string_view colour_space,
                          std::string_view name);

bool ConfirmColorSetupDelete(std::string_view device, std::string_view colour_space,
                             std::string_view name, PageSetupManager& list = page_setup_manager);
void OnColorSetupDeleted(std::string_view device, std::string_view colour_space,
                         std::string_view name);

// The first that prints through a profile's own curve; an owner is a device or "Press".
std::optional<std::string> PageSetupWithStandardCurve(std::string_view owner,
                                                      std::string_view colour_space,
                                                      std::string_view profile);

// These refuse, and say why.
bool CanDeleteCassette(int32_t number, PageSetupManager& list = page_setup_manager);
bool CanDeleteSeparationsStyle(std::string_view device, int32_t id,
                               PageSetupManager& list = page_setup_manager);
// `in_page_setup`: the set is being edited from within a page setup's dialog.
bool CanChangeTrappingPrefs(std::string_view trap_type, std::string_view set, bool in_page_setup,
                            bool say_why);

}  // namespace rip
