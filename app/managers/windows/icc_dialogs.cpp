// Installing ICC profiles, and uninstalling them.
#include "app/managers/icc_installation.h"
#include "app/managers/icc_removal.h"
#include "app/managers/output_devices.h"
#include "app/managers/windows/commands.h"
#include "app/managers/windows/form.h"
#include "app/shell/alerts.h"
#include "app/shell/monitor.h"
#include "calibration/services.h"
#include "framework/gui/file_selection.h"
#include "framework/gui/lists.h"

namespace rip {
namespace {

void bind_uses(Form& form, IccInstallRequest& request) {
  auto bind = [&](const char* item, int32_t& use, IccCapability needed) {
    form[item].field = FxFieldOf(use);
    FxControlEnable(form[item], request.capabilities & needed);
  };
  bind("/InterpretAs", request.interpret, kIccColorSpace);
  bind("/NamedColors", request.named_colors, kIccNamedColors);
  bind("/DeviceLink", request.device_link, kIccDeviceLink);
  bind("/EmulationCheck", request.emulation, kIccCalibration);
  bind("/ProfileBox", request.calibration, kIccCalibration);
  form["/Resampled"].field = FxFieldOf(request.resample);
  form.enable_when("/Resampled",
                   [&] { return request.calibration && (request.capabilities & kIccResample); });
}

void RunInstallIccDialog(const std::string& file) {
  std::optional<IccInstallation> installation = ReadIccProfile(file);
  if (!installation) return;
  IccInstallRequest& request = installation->request;
  const Names devices = IccInstallationDevices(*installation);
  Names bases = ChooseLinearCalibration(*installation);

  Form form("install_icc");
  form["/Name"].field = FxFieldOf(request.name);
  FxControlSetReadOnly(form["/Name"], request.capabilities == 0);
  form.show_text("/ProfileBlurb", [&] { return installation->blurb(); });
  bind_uses(form, request);
  form.pick_name(
      "/ProfileForDevice", [&] { return devices; }, [&] { return request.device.text(); },
      [&](const std::string& device) {
        request.device = device;
        bases = ChooseLinearCalibration(*installation);
      },
      shown_device);
  form.enable_when("/ProfileForDevice", [&] { return request.calibration || request.device_link; });
  form["base"].field = FxFieldOf(request.base_profile);
  form.offer("base", [&] { return bases; });
  form.enable_when("base", [&] { return request.calibration; });
  form.on_ok = [&] {
    const char* fault = CheckIccInstallation(request);
    const bool lacks_device =
        request.device.empty() && (request.calibration || request.device_link);
    if (fault) {
      return form.refuse(!request.name.empty() && lacks_device ? "/ProfileForDevice" : "/Name",
                         fault);
    }
    // The names of two files may differ only behind what a name has room for.
    if (!ReplacesIccProfile(request) ||
        confirmf_default_no("Do you wish to overwrite profile \"%s\"?", request.name)) {
      return true;
    }
    FxControlFocus(form["/Name"]);
    return false;
  };
  if (run_dialog(form)) QueueIccInstall(std::move(*installation));
}

class UninstallDialog {
 public:
  UninstallDialog();
  void run() { run_dialog(form_); }

 private:
  struct Use {
    const char* item;
    unsigned bit;
    bool chosen = false;
  };

  void bind_filter();
  void list_profiles();
  unsigned uses_of_selection() const;
  void uninstall();

  IccProfileFilter filter_;
  Names spaces_;
  std::vector<InstalledIccProfile> profiles_;
  bool all_ = true;
  Use uses_[5] = {{"input", kInputUse},
                  {"named", 0},  // they are not listed
                  {"link", kDeviceLinkUse},
                  {"emulation", kEmulationUse},
                  {"device_profile", kDeviceProfileUse}};
  Form form_{"uninstall_icc"};
  FxControlItem& list_ = form_["profiles"];
};

UninstallDialog::UninstallDialog() {
  bind_filter();
  list_.rows = {.count = [this] { return int(profiles_.size()); },
                .cell = [this](int row, int) { return profiles_[size_t(row)].name; }};
  form_["all"].field = FxFieldOf(all_);
  for (Use& use : uses_) {
    form_[use.item].field = FxFieldOf(use.chosen);
    form_.enable_when(use.item, [this, &use] { return !all_ && (uses_of_selection() & use.bit); });
  }
  for (const char* item : {"all", "uninstall"}) {
    form_.enable_when(item, [this] { return uses_of_selection() != 0; });
  }
  form_.on_press("uninstall", [this] { uninstall(); });
  list_profiles();
}

void UninstallDialog::bind_filter() {
  auto devices = [] {
    Names names = DeviceNames();
    names.insert(names.begin(),
                 {kAnyChoice, std::string(CalibrationDeviceDisplayName(kPressDevice))});
    return names;
  };
  auto choose = [this](std::string& choice) {
    return [this, &choice](const std::string& name) {
      choice = name;
      list_profiles();
    };
  };
  form_.pick_name(
      "device", devices, [this] { return filter_.device; }, choose(filter_.device), shown_device);
  form_.pick_name(
      "space", [this] { return spaces_; }, [this] { return filter_.space; }, choose(filter_.space),
      shown_color_space);
}

void UninstallDialog::list_profiles() {
  spaces_ = IccFilterSpaces(filter_);
  spaces_.insert(spaces_.begin(), kAnyChoice);
  if (row_of(spaces_, filter_.space) < 0) filter_.space = kAnyChoice;
  profiles_ = ListInstalledIccProfiles(filter_);
  FxControlListChanged(list_);
  FxListSelect(list_, {});
}

unsigned UninstallDialog::uses_of_selection() const {
  unsigned uses = 0;
  for (const int row : FxListSelection(list_)) uses |= profiles_[size_t(row)].uses;
  return uses;
}

void UninstallDialog::uninstall() {
  Names names;
  for (const int row : FxListSelection(list_)) names.push_back(profiles_[size_t(row)].name);
  unsigned chosen = all_ ? unsigned{kAllUses} : 0;
  for (const Use& use : uses_) chosen |= use.chosen ? use.bit : 0;
  UninstallIccProfiles(names, chosen, filter_);
  list_profiles();
}

}  // namespace

void DoInstallIccProfile() {
  static std::string last_file;
  FxSelectListDescriptor chooser;
  chooser.title = "Install ICC Profile";
  chooser.path = last_file;
  const Names files = FxSelectListRun(chooser);
  if (files.empty()) return;
  last_file = files[0];
  RunInstallIccDialog(files[0]);
}

void DoUninstallIccProfiles() {
  UninstallDialog().run();
}

}  // namespace rip
