// The installation of a profile.
#include "calibration/icc/icc_install.h"

#include "calibration/icc/icc_conversions.h"
#include "calibration/services.h"
#include "framework/ps_path.h"
#include "framework/ps_strings.h"
#include "framework/resource_paths.h"

namespace rip {
namespace {

using enum IccResource;

// Raised once for each temporary installation, before any path is asked for, so that all paths of
// one installation agree and differ from those of the one before.
uint32_t temporary_installs = 0;

std::string_view device_of(const IccInstallRequest& request) {
  return CalibrationDeviceOfDisplayName(request.device);
}

// One run over a request. The steps share `result`: after a failed conversion wants() refuses
// every later step, so the caller can call them all in turn without checking between them. The job
// is dropped unless the request is temporary, and that alone turns load() into nothing for a
// permanent installation.
class Installation {
 public:
  Installation(const IccImport& import, IccInstallRequest& request, IccJobResources* job)
      : import_(import), request_(request), job_(request.temporary ? job : nullptr) {}

  void make_emulation() {
    if (!wants(request_.emulation)) return;
    const IccCalprofileOptions options = {.path = path(emulation),
                                          .crd_base_name = request_.name.text(),
                                          .reduce = request_.resample != 0};
    note(request_.emulation, options.path, icc_import_calprofile(import_, kIccEmulation, options));
  }

  // Serves three uses: `kind` picks the conversion and `resource` the path. A failed conversion
  // returns before load(), so the job never gets a line for a file that was not made.
  void make_space(int32_t& use, IccCapability kind, IccResource resource) {
    if (!wants(use)) return;
    const std::string file = path(resource);
    if (!note(use, file, icc_import_colorspace(import_, kind, file, request_.name))) return;
    load(file,
         PutPsString(request_.name) + " " + on_device(file) + " " +
             std::to_string(request_.data_channels),
         "LoadCSA");
  }

  void make_calibration() {
    if (!wants(request_.calibration)) return;
    // The second member is the very path that make_rendering() uses as its base, so the profile
    // and the rendering files written after it go by the same name.
    const IccCalprofileOptions options = {path(calibration_profile), path(renderings),
                                          path(base_profile), request_.resample != 0};
    const IccResult made = icc_import_calprofile(import_, kIccCalibration, options);
    // The callback may be unset, and hears only of a profile that was really written.
    if (note(request_.calibration, options.path, made) && calibration_services.profile_installed) {
      calibration_services.profile_installed(device_of(request_),
                                             device_space_name(request_.device_channels));
    }
  }

  void make_rendering(size_t intent) {
    int32_t& use = request_.renderings[intent];
    // A permanent rendering needs a calibration that was asked for and has not failed, as -1 does
    // not pass. A temporary one has its calibration cleared beforehand and so is let through by
    // the first half.
    if (!wants(use) || !(request_.temporary || request_.calibration > 0)) return;
    const std::string base = path(renderings);
    const std::optional<std::string> file = icc_crd_name(*import_, intent, base);
    // `keep` is set for a temporary installation, so that writing one intent does not stop a later
    // one that shares its table from being written and loaded too.
    const IccResult made =
        icc_import_crd(import_, icc_intent_flag(intent), base, request_.temporary);
    if (note(use, base, made) && file) load(*file, on_device(*file), "LoadCRD");
  }

  IccResult result = IccResult::ok;

 private:
  static std::string on_device(const std::string& file) { return PutPsString("%fs%" + file); }

  bool wants(int32_t use) const { return use != 0 && result == IccResult::ok; }
  std::string path(IccResource resource) const { return icc_install_path(request_, resource); }

  // Keeps the outcome, and on failure reports it and writes -1 through the reference into the
  // caller's request. The return value tells a step whether its follow-up work may run.
  bool note(int32_t& use, const std::string& file, IccResult made) {
    result = made;
    if (made == IccResult::ok) return true;
    icc_install_report(made, file);
    use = -1;
    return false;
  }

  // Lists the file for deletion and adds one line of PostScript. The operands come first because
  // `exec` runs the fetched procedure with whatever then lies on the stack: name, file and channel
  // count for LoadCSA, the file alone for LoadCRD.
  void load(const std::string& file, const std::string& operands, const char* procedure) {
    if (!job_) return;
    job_->files.push_back(file);
    job_->postscript +=
        operands + " /TsnImportICC /ProcSet findresource /" + procedure + " get exec\n";
  }

  const IccImport& import_;
  IccInstallRequest& request_;
  // Null unless the request is temporary and the caller passed a job.
  IccJobResources* job_;
};

}  // namespace

// A temporary path ignores `resource` and stays the same until the next temporary installation:
// the 26th one gets tmp/icc001a, as the number is hexadecimal with at least four digits.
std::string icc_install_path(const IccInstallRequest& request, IccResource resource) {
  if (request.temporary) return FwFormat(FormatMode::plain, "tmp/icc%04x", temporary_installs);
  const std::string name = FwPsPathEscaped(request.name);
  const std::string of_device = FwPsPathEscaped(device_of(request)) + "/" + name;
  const char* space = device_space_name(request.device_channels);
  switch (resource) {
    case emulation:
      return "Emulation/" + name;
    case input_space:
      return "Interpret" + icc_space_word(request.data_channels) + "/" + name;
    case device_link:
      // A link from one or two channels goes straight into the device's folder; from three on, the
      // folder is named after the data space as well.
      if (request.data_channels < 3) return of_device;
      return "DeviceLink" + icc_space_word(request.data_channels) + "/" + of_device;
    case calibration_profile:
      return FormatProfilePath(space, device_of(request), name, false);
    case base_profile:
      return FormatProfilePath(space, device_of(request), FwPsPathEscaped(request.base_profile),
                               false);
    case named_colors:
      return "Unsupported!/" + name;
    case renderings:
      break;
  }
  return "ICCcrd/" + of_device;
}

IccResult install_icc_profile(const IccImport& import, IccInstallRequest& request,
                              IccJobResources* job) {
  if (!import) return IccResult::not_open;
  if (request.temporary) {
    // Cleared in the caller's own request, so these three are neither made now nor still set when
    // the call returns.
    request.emulation = request.named_colors = request.calibration = 0;
    ++temporary_installs;
  }
  Installation installation(import, request, job);
  installation.make_emulation();
  installation.make_space(request.interpret, kIccColorSpace, input_space);
  installation.make_space(request.device_link, kIccDeviceLink, device_link);
  // Has to come before the renderings, which look at what became of the calibration.
  installation.make_calibration();
  for (size_t intent = 0; intent < kIccIntents; ++intent) installation.make_rendering(intent);
  installation.make_space(request.named_colors, kIccNamedColors, named_colors);
  return installation.result;
}

std::string icc_install_message(IccResult result, std::string_view file) {
  // Indexed by the number of the IccResult, so a new result needs its entry at the same place. The
  // empty ones, for ok and not_open, keep icc_install_report() silent.
  constexpr const char* kMessages[] = {
      "",
      "File IO error for \"%s\" \n\n",
      "File \"%s\" not found\n\n",
      "File \"%s\" not an ICC profile\n\n",
      "File \"%s\" not an Input Profile\n\n",
      "ICC profile format version not supported\n\n",
      "Ran out of memory during ICC profile installation.\n",
      "",
      "This profile does not contain a complete set of suitable tags. Only profile information "
      "will be shown.\n",
      "Data from file \"%s\" was not suitable for installation\n",
      "File \"%s\" contained an unsuitable type of profile\n\n",
      "Inconsistency detected in processing file \"%s\"\n\n",
      "Failed to load a necessary item from file \"%s\"\n\n",
  };
  const std::string_view message = kMessages[int(result)];
  if (message.find('%') == message.npos) return std::string(message);
  return FwFormat(FormatMode::translate, message, file);
}

void icc_install_report(IccResult result, std::string_view file) {
  const std::string message = icc_install_message(result, file);
  if (!message.empty() && calibration_services.monitor) calibration_services.monitor(message);
}

bool device_takes_color_space(std::string_view device, int channels) {
  // The press is settled here, with four channels only. For other devices the service decides, and
  // without one the answer is no.
  if (device == kPressDevice) return channels == 4;
  return calibration_services.device_has_space &&
         calibration_services.device_has_space(device, device_space_name(channels));
}

}  // namespace rip
