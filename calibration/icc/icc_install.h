// Installing an open profile: which resources are made of it, where they go, and in which order.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "calibration/icc/icc_import.h"
#include "framework/config/config_fields.h"

namespace rip {

// Each use is 0 or 1, and -1 after its conversion has failed.
struct IccInstallRequest {
  int32_t data_channels = 0;
  int32_t device_channels = 0;  // of a link: those that it leads to
  uint32_t capabilities = 0;
  int32_t temporary = 0;  // for the running job only
  int32_t resample = 0;
  int32_t emulation = 0, interpret = 0, device_link = 0, named_colors = 0, calibration = 0;
  int32_t renderings[kIccIntents] = {};
  ConfigName name;
  ConfigName device;
  ConfigName base_profile;

  void describe(const icc_import_state& state) {
    data_channels = state.input_channels;
    device_channels = state.output_channels;
    capabilities = state.capabilities;
  }
};

enum class IccResource {
  emulation = 1,
  input_space = 2,
  device_link = 3,
  calibration_profile = 4,
  base_profile = 5,
  named_colors = 6,
  renderings = 7,  // each adds something to this path
};
std::string icc_install_path(const IccInstallRequest& request, IccResource resource);

// What a temporary installation leaves to its job.
struct IccJobResources {
  std::string postscript;          // loads them
  std::vector<std::string> files;  // paths of resources, to be deleted after the job
};

// The first conversion that fails is reported and ends it; what was made before stays.
IccResult install_icc_profile(const IccImport& import, IccInstallRequest& request,
                              IccJobResources* job = nullptr);

// Still to be translated; empty for a result that has no words.
std::string icc_install_message(IccResult result, std::string_view file);
void icc_install_report(IccResult result, std::string_view file);

bool device_takes_color_space(std::string_view device, int channels);

}  // namespace rip
