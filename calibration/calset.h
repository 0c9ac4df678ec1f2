// A calibration set: how each channel of a device or press has been found to print, and under which
// conditions. The procedures that set up a job read its file themselves.
#pragma once

#include <string_view>
#include <vector>

#include "calibration/reading_conversion.h"
#include "framework/config/config_resources.h"

namespace rip {

constexpr const char* kOtherColorsChannel = "(Other colors in job)";

enum class ReadingMode : int32_t {
  entered = 1,
  imported = 2,
  extrapolated = 3,  // gaps are filled
  smoothed = 4,
  converted = 5,  // the same curve in another measurement system
};

struct CalsetChannel {
  enum Kind : int32_t { kProcess = 1, kSpot = 2, kOthers = 4 };

  ConfigText<128> name;
  int32_t kind = kProcess;
  ConfigName measurement_system = {};
  CurvePoints readings = {};   // a light and the level that gives it: the calibration itself
  CurvePoints reference = {};  // what a calibrated target was printed through; not stored
  CurvePoints raw = {};        // a level and its reading, as entered
  CurvePoints dot_gain = {};   // of a press: a dot area in percent and its level
  ReadingMode mode = ReadingMode::entered;
  float solid = 0;  // the density of a solid; 0: as the profile has it
  float paper = 1;  // the light of the paper's patch
};

struct calset {
  static constexpr size_t kMostChannels = 16;
  enum Status : int32_t {
    kUnknown = 0,
    kDefault = 1,
    kCalibrated = 2,  // made from a calibrated target
    kUncalibrated = 3,
    kEditedCalibrated = 4,  // these three only until the edit is committed
    kEditedUncalibrated = 5,
    kDeleted = 6,
  };
  enum State : int32_t {
    kPlainLevels = 1,   // go to the device as they are
    kBeforeDefault = 2  // go through the profile's default curve
  };

  int32_t status = kUnknown;
  ConfigFlag smoothed = false;
  float resolution[2] = {};
  float frequency_range[2] = {};
  ConfigText<64> color_space;
  // Of its contents. Older versions have left the file's time, which is positive, and tells
  // nothing: installations and copies of the data folder change it.
  int32_t profile_fingerprint = 0;
  int32_t state = kPlainLevels;
  ConfigName frequency_units = "lpi";
  ConfigName name;
  ConfigName known_name;  // until an edit is committed: the one that page setups have
  ConfigFlag enabled = true;
  ConfigFlag match_resolution = false, match_screen_name = false, match_frequency = false;
  ConfigFlag match_exposure = false, match_sign = false;
  ConfigName screen_name;
  int32_t exposure = 0;
  ConfigName profile;
  ConfigText<128> viewing_channel;
  ConfigFlag force_solids = false;
  ConfigName resolution_units = "dpi";
  ConfigFlag negative_media = false;  // a patch then has the light of 1 less its level
  std::vector<CalsetChannel> channels;
};

extern const FwCfgRecordDescriptor kCalsetRecord;
extern const FwCfgRecordDescriptor kCalibrationGroupRecord;  // of a std::vector of them

// The colour model's channels, and for a press one for the other colours. An owner is a device,
// "Press" or "Curves".
void calset_init(calset& set, std::string_view owner, std::string_view color_model);
int calset_channel_index(const calset& set, std::string_view name);  // or -1
void calset_clear_channel(calset& set, size_t channel);
void calset_copy_channel(calset& set, size_t from, size_t to);
void calset_remove_channel(calset& set, size_t channel);

}  // namespace rip
