// A page setup: all the settings that a job is printed with. The procedures that set up a job read
// its file themselves. Lengths are inches; the units beside them are those that the operator sees.
#pragma once

#include <vector>

#include "app/shell/settings_files.h"

namespace rip {

struct PageLayout {
  float margins[4] = {};  // left, top, right, bottom
  float page_size[2] = {8.267716f, 11.692913f};
  float media_length = 0, media_width = 0;
  ConfigFlag center_on_length = false, center_on_width = false;
  ConfigName paper_type = "A4";
  ConfigName page_size_units = "inches", media_units = "inches";
  float media_offset = 0;
};

struct PdfOptions {
  ConfigText<256> page_range;
  int32_t bounding_box = 0;
  int32_t types_accept = 0, types_error = 0;
  ConfigFlag all_pages = true;
  ConfigText<256> user_pages;
  ConfigFlag use_password = false;
  ConfigText<64> password;  // in the file it is encrypted
  ConfigFlag honor_color_management = false;
};

struct OptionExtras {
  ConfigFlag photoshop_duotones = true;
  ConfigFlag illustrator_col_grads = true, quark_col_grads = true, freehand_col_grads = true;
  ConfigFlag illustrator_missing_fonts = true;
  ConfigFlag photoshop_rgb_calibrated = false;
  ConfigFlag quark_comments_recombine = false, quark_replace_graduated_fills = false;
};

struct PageSetupOptions {
  int32_t language_level = 3;
  ConfigFlag missing_calibration_set = false, missing_fonts = false;  // end the job
  ConfigFlag auto_showpage = true;
  ConfigFlag color_extension = true;
  ConfigFlag enable_num_copies = false;
  int32_t num_copies = 1;
  ConfigFlag imagemask_bug = false;
  ConfigName job_prep_file = "AppleLaserPrep6.0";
  ConfigFlag job_prep = false;
  ConfigFlag poor_pattern = false, vignette_replacement = false, preserve_mono = true;
  OptionExtras extras;
};

struct EdgewardOptions {
  ConfigFlag proofs = false;
  ConfigText<2048> proof_folder = "TrapProof/";
  ConfigFlag highlight_traps = false;
  ConfigName highlight_color = "Red";
  ConfigFlag fatten = false;
  float fatten_width = 1;
  ConfigName fatten_units = "points";
  ConfigText<2048> final_folder = "TrapFinal/";
  ConfigFlag final_paginated = false;
};

struct UcrTrap {
  float max_black = 1, max_ink = 3;
  ConfigFlag overprint_black_only = true, overprint_gray = false;
  ConfigName black_generation = "None";
  ConfigFlag ignore_set_black_generation = false;
  ConfigFlag overprint_black = false;
  ConfigName trap_type = kNoName, trap_set;
  ConfigFlag overprint_process = true, overprint_white = false;
  float angle_cyan = 15, angle_magenta = 75, angle_yellow = 0, angle_black = 45;
  ConfigFlag convert_rgb_black = false;
  EdgewardOptions edgeward;
};

struct Acceleration {
  ConfigFlag enabled = false, screen_on_output = false;
  ConfigName device;
};

struct PageSetup {
  int32_t cassette = -1;
  int32_t extra_orientation = 0;  // quarter turns against the clock
  ConfigFlag film_saving = false;
  float resolution[2] = {100, 100};
  ConfigFlag mirror = false;
  ConfigFlag requires_ucr_trap = false;
  float scaling[2] = {1, 1};
  ConfigFlag time_saving = false;
  ConfigName calibration_group = kNoName;
  ConfigFlag calibration_is_gray = false;
  ConfigName calibration_set = kNoName, tone_curves = kNoName;
  ConfigName intended_group = kNoName, intended_dot_gain = kNoName;
  ConfigName actual_group = kNoName, actual_dot_gain = kNoName;
  ConfigName device = "Preview", plugin = "Preview";
  int32_t exposure = -1;
  ConfigName feature_file;
  ConfigFlag negative = false, trim = false, feature = false;
  ConfigName resolution_units = "dpi";
  int32_t frequency_index = 2;  // which of the style's rulings goes with the resolution
  ConfigName color_setup, color_setup_device;
  int32_t style = 1;
  ConfigFlag override_resolution = true;
  ConfigFlag media_saving = false;
  PageLayout layout;
  PdfOptions pdf;
  PageSetupOptions options;
  UcrTrap ucr_trap;
  Acceleration accelerate;
  std::vector<uint32_t> plugin_values;  // the device's own record
};

// For the tables of keys; files are read and written by the two functions below.
extern const FwCfgRecordDescriptor kPageSetupRecord;
extern const FwCfgRecordDescriptor kPageLayoutRecord, kPdfOptionsRecord, kPageSetupOptionsRecord,
    kOptionExtrasRecord, kUcrTrapRecord, kEdgewardOptionsRecord, kAccelerationRecord;

struct PageSetupReading {
  int32_t state;          // a ConfigState, or what the store says
  bool repaired = false;  // the plug-in has keys that the file lacks, or has wrong
};
PageSetupReading ReadPageSetup(const FwCfgNode& root, PageSetup& setup);
// `kConfigValid`, or why it can't be written.
int32_t WritePageSetup(const PageSetup& setup, FwCfgNode& root);

// Filled by whoever keeps calibrations; until then only "(None)" passes.
struct CalibrationChecks {
  bool (*group_exists)(std::string_view device, std::string_view colour_space,
                       std::string_view group) = nullptr;
  bool (*set_exists)(std::string_view device, std::string_view colour_space, std::string_view group,
                     std::string_view set) = nullptr;
};
extern CalibrationChecks calibration_checks;

// Whether all that it names is there.
ConfigState CheckPageSetup(const PageSetup& setup);
// The one that its calibration is looked up in; empty when its style is not there.
std::string CalibrationColorSpace(const PageSetup& setup);

}  // namespace rip
