// The managers as a page setup's dialog opens them, to have something chosen. Each is true when it
// was confirmed, and has saved its changes then; the request says what was shown and selected last.
#pragma once

#include <functional>
#include <string>

#include "app/managers/needs.h"

namespace rip {

struct ManagerRequest {
  bool may_select = false;
  bool selected = false;  // it was closed with Select
  // Also for a new name.
  std::function<bool(const Thing& thing)> may_remove = [](const Thing& thing) {
    return MayRemove(thing);
  };
};

struct DeviceManagerRequest : ManagerRequest {
  std::string plugin = {};  // empty: that of the device, or the one used last
  std::string device = {};
};
bool RunDeviceManager(DeviceManagerRequest& request);

struct SeparationsManagerRequest : ManagerRequest {
  std::string device = {};
  int32_t style = -1;
};
bool RunSeparationsManager(SeparationsManagerRequest& request);

struct CassetteManagerRequest : ManagerRequest {
  int32_t cassette = 0;
};
bool RunCassetteManager(CassetteManagerRequest& request);

// For what is kept by owner and colour space.
struct OwnedSettingRequest : ManagerRequest {
  std::string owner = {}, space = {}, name = {};
};
bool RunCalibrationManager(OwnedSettingRequest& request);
bool RunColorSetupManager(OwnedSettingRequest& request);

// "Edgeward" or "Seamfold".
bool RunTrappingManager(std::string_view method, bool in_page_setup = false);

}  // namespace rip
