// The import of an ICC profile: what it can be used for, and its conversions into resources. Each
// caller has a state of its own, so a job's profile leaves alone the one that a dialog holds.
#pragma once

#include <array>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "calibration/icc/icc_profile.h"

namespace rip {

enum IccCapability : uint32_t {
  kIccTechnology = 0x7,  // with kIccCalibration: 1 scanner, 2 monitor, 3 printer, 4 press
  kIccCalibration = 0x8,
  kIccEmulation = 0x10,  // only ever asked for: a calibration profile without a base
  kIccColorSpace = 0x20,
  kIccNamedColors = 0x40,
  kIccDeviceLink = 0x100,
  kIccResample = 0x200,
  kIccPerceptual = 0x1000,
  kIccRelative = 0x2000,
  kIccSaturation = 0x4000,
  kIccColorimetric = 0x8000,
};
constexpr size_t kIccIntents = 4;
constexpr IccCapability icc_intent_flag(size_t intent) {
  return IccCapability(kIccPerceptual << intent);
}

// What a conversion works from: a table's tag, or one of the first two.
constexpr IccSignature kIccRgbCurves = 1, kIccGrayCurve = 2, kIccNoMethod = 0;

struct icc_import_state {
  static constexpr int64_t kFromCurves = -1;

  IccProfile profile;
  uint32_t capabilities = 0;
  int input_channels = 0;
  int output_channels = 0;  // other than the inputs only for a link
  std::string summary;      // for the operator, in lines
  std::string name;         // the description, as far as the name of a record holds it

  IccSignature calibration_method = kIccNoMethod, space_method = kIccNoMethod;
  std::array<IccSignature, kIccIntents> rendering_methods = {};
  // Where each intent's table lies in the file, which names its dictionary. 0: none is to be
  // written.
  std::array<int64_t, kIccIntents> positions = {};
};
using IccImport = std::unique_ptr<icc_import_state>;

// After a failure nothing is open.
IccResult icc_import_open(IccImport& import, std::string bytes, size_t summary_size = 3000);
IccResult icc_import_open_file(IccImport& import, const std::string& native_path);
inline void icc_import_close(IccImport& import) {
  import.reset();
}

// The conversions. Paths are those of resources; a failure leaves the file that was there.

// Without a path the resource goes to the folder of its kind.
IccResult icc_import_colorspace(const IccImport& import, IccCapability kind, std::string path,
                                std::string_view name);
// Without `keep`, intents that share this one's table write nothing afterwards.
IccResult icc_import_crd(const IccImport& import, IccCapability intent, std::string_view path,
                         bool keep);
// The file that it writes, or nothing.
std::optional<std::string> icc_crd_name(const icc_import_state& state, size_t intent,
                                        std::string_view path);

struct IccCalprofileOptions {
  std::string path;
  std::string crd_base_name;
  std::string base_profile_path = {};  // for kIccCalibration
  bool reduce = false;                 // fewer patches
};
IccResult icc_import_calprofile(const IccImport& import, IccCapability kind,
                                const IccCalprofileOptions& options);

}  // namespace rip
