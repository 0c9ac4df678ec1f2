// What a calibration was measured under, and the warnings for pages that are made otherwise.
#pragma once

#include "core/interp/object.h"

namespace rip {

struct gstate_record;

// One condition, as all the curves of a calibration together give it.
template <typename Value>
struct criterion {
  bool present = false;
  bool conflict = false;  // two curves disagree
  Value value = {};

  bool holds() const { return present && !conflict; }
};

struct number_pair {
  float first, second;
  bool operator==(const number_pair&) const = default;
};

struct warnings_criteria {
  criterion<number_pair> resolution;
  criterion<int32_t> exposure;
  criterion<bool> negative_print;
  criterion<name_record*> dot_shape;
  criterion<number_pair> frequency;  // the lowest and the highest
  bool missing_calibration_abort = false;
  bool curve_present[4] = {};  // DeviceCurve, ToneCurve, IntendedPressCurve, ActualPressCurve
};

// Reads a WarningsCriteria dictionary, and reports on the monitor where its curves contradict each
// other. False after an error; with MissingCalibrationAbort a contradiction is a rangecheck.
[[nodiscard]] bool warnings_criteria_read(const ps_object& dictionary, warnings_criteria& criteria);

// Marks the entries of the state's screen that do not meet the criteria of its colour settings.
// For whoever changes either.
void screen_check_calibration(const gstate_record& gstate);
// Before a page is output: tells which marked screens it uses. With MissingCalibrationAbort that is
// a rangecheck.
[[nodiscard]] bool report_uncalibrated_screens();

}  // namespace rip
