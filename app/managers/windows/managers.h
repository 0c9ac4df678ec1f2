// The managers as a page setup's dialog opens them, to have something chosen. Each is true when it
// was confirmed, and has saved its changes then; the request says what was shown and selected last.
#pragma once

#include <functional>
#include <string>

#include "app/managers/page_setup_rules.h"

namespace rip {

struct ManagerRequest {
  bool may_select = false;
  bool selected = false;  // it was closed with Select
};

struct DeviceManagerRequest : ManagerRequest {
  std::string plugin = {};  // empty: that of the device, or the one used last
  std::string device = {};
  std::function<bool(std::string_view device)> may_delete = [](std::string_view name) {
    return ConfirmDeviceDelete(name);
  };
};
bool RunDeviceManager(DeviceManagerRequest& request);

struct SeparationsManagerRequest : ManagerRequest {
  std::string device = {};
  int32_t style = -1;
  std::function<bool(std::string_view device, int32_t style)> may_delete =
      [](std::string_view name, int32_t id) { return CanDeleteSeparationsStyle(name, id); };
};
bool RunSeparationsManager(SeparationsManagerRequest& request);

struct CassetteManagerRequest : ManagerRequest {
  int32_t cassette = 0;
  std::function<bool(int32_t cassette)> may_delete = [](int32_t number) {
    return CanDeleteCassette(number);
  };
};
bool RunCassetteManager(CassetteManagerRequest& request);

// For what is kept by owner and colour space.
struct OwnedSettingRequest : ManagerRequest {
  std::string owner = {}, space = {}, name = {};
  std::function<bool(std::string_view owner, std::string_view space, std::string_view name)>
      may_delete = {};
};
bool RunCalibrationManager(OwnedSettingRequest& request);
bool RunColorSetupManager(OwnedSettingRequest& request);

// "Edgeward" or "Seamfold".
bool RunTrappingManager(std::string_view method, bool in_page_setup = false);

}  // namespace rip
