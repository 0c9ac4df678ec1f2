// A separation style: how the jobs of a device are separated and screened.
#pragma once

#include <string_view>
#include <vector>

#include "framework/config/config_resources.h"

namespace rip {

// What the manager knows of a style without reading its device's file.
struct StyleSummary {
  int32_t id = 0;
  ConfigName name;
  ConfigText<64> family;
  ConfigText<64> calibration_family;
  ConfigText<64> format_name;
  ConfigText<64> device_family;  // in which the rasters leave
  int32_t kind = 0;              // a SeparationStyleKind
  ConfigFlag screened = true;
  int32_t format = 0;
  int32_t output_style = 0;  // its number among the device's; -1 while that is not known
};

struct StyleColorant {
  enum Print : int32_t { kNo = 0, kYes = 1, kNotBlank = 2 };
  enum Flags : int32_t {
    kProcess = 1,
    kSpot = 2,
    kOthers = 4,  // stands for the job's own colours
    kDeletable = 0x100,
    kRenamable = 0x200,
  };

  ConfigText<128> name;  // jobs give their inks names of up to 127 bytes
  int32_t print = kYes;
  float angle = 45;
  ConfigName ink_type = "Normal";
  int32_t flags = 0;
  int32_t presence = 0;
};
// At the angle that a colorant of this name usually has.
StyleColorant MakeStyleColorant(std::string_view name, int32_t flags);
StyleColorant MakeOthersColorant();

struct PrecisionScreening {
  float angles[4] = {15, 75, 0, 45};
  ConfigFlag angle_snap = true;
  float angle_accuracy = 0.004f;
  float frequency_accuracy = 0.02f;
  float zero_adjust = 0.07f;
  float frequency_deviation = 0.07f;
  ConfigFlag within_tolerance = false;
  int32_t limit_screen_level = 65536;
  ConfigFlag dot_centered = false;
  ConfigFlag plus = true;
};

struct SeparationStyle {
  StyleSummary summary;
  int32_t values_per_component = 0;
  int32_t interleaving_style = 0;
  ConfigFlag run_length = false;
  int32_t most_spots = 0;
  int32_t fewest_spots = 0;
  int32_t ordering = 0;  // with 8 the spot colorants come first
  int32_t spot_colors = 0;
  ConfigFlag override_separations = true;
  ConfigFlag level1_spot_colors = true;
  ConfigFlag recombine = false;
  ConfigFlag reject_preseparated = false;
  ConfigFlag override_angles = false;
  ConfigName dot_shape = "Euclidean";
  ConfigFlag override_dot_shape = true;
  float frequencies[32] = {};  // for each of the device's resolutions
  ConfigFlag override_frequency = true;
  ConfigName resolution_units = "dpi";
  ConfigName frequency_units = "lpi";
  ConfigFlag extra_grays = false;
  int32_t limit_gray_level = 256;
  ConfigFlag accurate_screens = false;
  ConfigFlag screen_rotate = true;
  std::vector<StyleColorant> colorants;  // in the order of their output
  PrecisionScreening precision;
};

extern const FwCfgRecordDescriptor kStyleSummaryRecord, kSeparationStyleRecord,
    kPrecisionScreeningRecord;
extern const FwCfgRecordDescriptor kSeparationStylesRecord;  // of a std::vector of them

}  // namespace rip
