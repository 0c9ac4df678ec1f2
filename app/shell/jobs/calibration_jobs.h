// The jobs that print a calibration target or an exposure sweep.
#pragma once

#include <cstdint>
#include <string>

namespace rip {

enum class CalibrationJobKind {
  uncalibrated = 0,
  calibrated = 1,
  uncalibrated_press = 2,
  calibrated_press = 3,
  exposure_sweep = 4,
};

enum class TargetColorants { process = 0, spot = 1, process_and_spot = 2, monochrome = 3 };

struct CalibrationJob {
  CalibrationJobKind kind = CalibrationJobKind::uncalibrated;
  TargetColorants colorants = TargetColorants::process;
  std::string page_setup = {};  // empty: the default
  std::string override_ps = {};
  std::string text = {};  // the caller's own
  int32_t sweep_start = 0, sweep_step = 1, sweep_end = 0;
};

// Answers the job's number, or 0 after an alert.
int32_t queue_calibration_job(const CalibrationJob& job);

}  // namespace rip
