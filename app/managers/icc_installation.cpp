// From the file of a profile to its deferred installation.
#include "app/managers/icc_installation.h"

#include <algorithm>
#include <deque>

#include "app/managers/color_setups.h"
#include "app/managers/file_names.h"
#include "app/managers/output_devices.h"
#include "app/shell/alerts.h"
#include "app/shell/operator_side.h"
#include "app/shell/output/current_device.h"
#include "calibration/services.h"
#include "framework/resource_paths.h"

namespace rip {
namespace {

// The dialog can be run again while a long job keeps the first waiting.
std::deque<IccInstallation> pending;

void alert_result(IccResult result, std::string_view name) {
  const std::string message = icc_install_message(result, name);
  if (!message.empty()) alert_text(message);
}

// "/in/Coated.v2.icc" gives "Coated.v2". Without a slash, npos + 1 wraps to 0 and the whole path
// is the leaf; a name such as ".icc" leaves nothing, which CheckIccInstallation turns down.
std::string name_of_file(std::string_view path) {
  const std::string_view leaf = path.substr(path.rfind('/') + 1);
  return std::string(leaf.substr(0, leaf.rfind('.')));
}

std::vector<std::string> paths_made_by(const IccInstallRequest& request) {
  std::vector<std::string> paths;
  auto add = [&](int32_t use, IccResource resource) {
    if (use) paths.push_back(icc_install_path(request, resource));
  };
  add(request.emulation, IccResource::emulation);
  add(request.interpret, IccResource::input_space);
  add(request.device_link, IccResource::device_link);
  add(request.calibration, IccResource::calibration_profile);
  return paths;
}

}  // namespace

std::function<void(bool running)> on_icc_install;

const char* IccInstallation::color_space() const {
  return device_space_name(request.device_channels);
}

std::optional<IccInstallation> ReadIccProfile(const std::string& native_path) {
  IccInstallation installation;
  if (IccResult result = icc_import_open_file(installation.import, native_path);
      result != IccResult::ok) {
    alert_result(result, native_path);
    return {};
  }
  IccInstallRequest& request = installation.request;
  request.describe(*installation.import);
  // A profile that can do nothing brings an alert but is still returned, with all its renderings
  // off.
  if (request.capabilities == 0) alert_result(IccResult::incomplete, native_path);
  for (size_t intent = 0; intent < kIccIntents; ++intent) {
    request.renderings[intent] = (request.capabilities & icc_intent_flag(intent)) != 0;
  }
  request.name = name_of_file(native_path);
  // The device of the menus is preselected only if it takes profiles in this colour space;
  // otherwise the request's device is left as it was.
  if (DeviceTakesProfiles(GetMenuDeviceName(), installation.color_space())) {
    request.device = GetMenuDeviceName();
  }
  // Has to follow the choice of the device, whose profiles it lists.
  ChooseLinearCalibration(installation);
  return installation;
}

std::vector<std::string> IccInstallationDevices(const IccInstallation& installation) {
  std::vector<std::string> devices = DeviceNames();
  // Heads the list, but goes through the same test as the others before it is shown.
  devices.insert(devices.begin(), kPressDevice);
  std::vector<std::string> shown;
  for (const std::string& device : devices) {
    if (DeviceTakesProfiles(device, installation.color_space())) {
      shown.emplace_back(CalibrationDeviceDisplayName(device));
    }
  }
  return shown;
}

std::vector<std::string> ChooseLinearCalibration(IccInstallation& installation) {
  IccInstallRequest& request = installation.request;
  std::vector<std::string> names;
  if (!request.device.empty()) {
    names = ListProfileNames(installation.color_space(),
                             CalibrationDeviceOfDisplayName(request.device), false);
  }
  // "Linear" is taken when it is listed or when there are no names at all, as with no device
  // chosen; else the first name. "Coated" and "Matte" give "Coated". The base belongs to the
  // device, so this must run again when the device changes.
  request.base_profile = names.empty() || std::ranges::count(names, "Linear") ? "Linear" : names[0];
  return names;
}

const char* CheckIccInstallation(const IccInstallRequest& request) {
  if (request.name.empty()) return "Enter name.";
  if (!can_name_a_file(request.name)) return "Invalid Profile Name: No file can have it";
  if (!request.emulation && !request.interpret && !request.device_link && !request.named_colors &&
      !request.calibration) {
    return "Select the type(s) of profile to install.";
  }
  // Colour setups name a link behind a mark.
  constexpr size_t kLongestLink = sizeof(ConfigName) - 1 - std::string_view(kDeviceLinkMark).size();
  // The message below spells out this number, so a change to the size of ConfigName or to the mark
  // stops the build here until both agree.
  static_assert(kLongestLink == 26);
  // The size counts bytes, so a letter that is stored in several uses up more of the limit.
  if (request.device_link && request.name.text().size() > kLongestLink) {
    return "Invalid Profile Name: That of a device link may have 26 letters at most, and fewer "
           "with accents";
  }
  // Emulations and input spaces do without a device.
  const bool lacks_device = request.device.empty() && (request.calibration || request.device_link);
  return lacks_device ? "Select a device or deselect Device Profile box." : nullptr;
}

// Compares the paths that the chosen uses would write with the files present and with the paths of
// requests in the queue, which may have no file yet. Uses that are not chosen are not compared.
bool ReplacesIccProfile(const IccInstallRequest& request) {
  return std::ranges::any_of(paths_made_by(request), [](const std::string& path) {
    return BootFsFileStatus(path) || std::ranges::any_of(pending, [&](const IccInstallation& one) {
             return std::ranges::count(paths_made_by(one.request), path) > 0;
           });
  });
}

bool QueueIccInstall(IccInstallation installation) {
  const char* fault = CheckIccInstallation(installation.request);
  // The check comes before the move, and its answer is a literal, so it can still be tested after
  // the request has gone into the queue.
  fault ? alert_text(fault) : pending.push_back(std::move(installation));
  return !fault;
}

void RunPendingIccInstall() {
  while (!pending.empty()) {
    // Taken off the queue before the work starts, so that ReplacesIccProfile no longer finds it
    // waiting. The loop asks for emptiness anew each time, so an installation queued meanwhile is
    // done in the same run.
    IccInstallation installation = std::move(pending.front());
    pending.pop_front();
    tell_operator(on_icc_install, true);
    SetBusyIndicator(BusyIndicator::interpreter, true);
    // Success and failure take the same way out: the result is told first, then the indicator and
    // the operator's side are released.
    alert_result(install_icc_profile(installation.import, installation.request),
                 installation.request.name);
    SetBusyIndicator(BusyIndicator::interpreter, false);
    tell_operator(on_icc_install, false);
  }
}

}  // namespace rip
