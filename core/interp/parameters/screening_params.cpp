// The system parameters that tune halftone screens.
#include "core/interp/parameters/screening_params.h"

#include <algorithm>
#include <cmath>

#include "core/interp/access.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/string_text.h"

namespace rip {
namespace {

constexpr sys::Number kScreeningParams[] = {sys::UseAllSetScreen,
                                            sys::AccurateScreens,
                                            sys::ScreenRotate,
                                            sys::ScreenWithinTolerance,
                                            sys::ScreenExtraGrays,
                                            sys::ScreenDotCentered,
                                            sys::ScreenAngleSnap,
                                            sys::OverrideSpotFunction,
                                            sys::OverrideSpotFunctionName,
                                            sys::OverrideFrequency,
                                            sys::OverrideAngle,
                                            sys::ScreenZeroAdjust,
                                            sys::ScreenAngleAccuracy,
                                            sys::ScreenFrequencyAccuracy,
                                            sys::ScreenFrequencyDeviation,
                                            sys::ScreenLevels,
                                            sys::ScreenAngles,
                                            sys::MaxScreenTable,
                                            sys::ScreenZeroFromRequest,
                                            sys::TPS2,
                                            sys::Separation,
                                            sys::DetectSeparation};

// The screens that a job may override to are those that the printer dictionary knows.
bool is_switchable_screen(const ps_object& name) {
  const ps_object* printer = systemdict_lookup(sys_name(sys::dollarprinterdict));
  if (!printer || !printer->is(PsType::dict)) return false;
  const ps_object* screens = dict_lookup(*printer, sys::switchscreens);
  return screens && screens->is(PsType::dict) && dict_lookup(*screens, name);
}

bool two_are_equal(const float (&angles)[4]) {
  for (int i = 0; i < 4; ++i) {
    for (int j = i + 1; j < 4; ++j) {
      if (angles[i] >= 0 && angles[i] == angles[j]) return true;
    }
  }
  return false;
}

}  // namespace

bool is_screening_param(int system_name) {
  return std::find(std::begin(kScreeningParams), std::end(kScreeningParams), system_name) !=
         std::end(kScreeningParams);
}

bool set_screen_levels(const ps_object& value) {
  int32_t levels[2];
  if (value.is(PsType::integer)) {
    levels[0] = levels[1] = value.integer;
  } else {
    if (value.length == 0) return raise_error(PsError::rangecheck);
    for (int i = 0; i < 2; ++i) {
      const ps_object& element = value.array[std::min<int>(i, value.length - 1)];
      if (!element.is(PsType::integer)) return raise_error(PsError::rangecheck);
      levels[i] = value.length > i ? element.integer : 0;
    }
  }
  if (levels[0] < 0 || levels[0] > 32768 || levels[1] < 0) return raise_error(PsError::rangecheck);
  int32_t(&kept)[2] = system_params.ScreenLevels;
  for (int i = 0; i < 2; ++i) {
    if (levels[i]) kept[i] = levels[i];
  }
  kept[1] = std::max(kept[0], kept[1]);
  return true;
}

bool get_screen_levels(ps_object& value) {
  const int32_t(&levels)[2] = system_params.ScreenLevels;
  if (levels[0] != levels[1]) return make_number_array(levels, value);
  value = ps_integer(levels[0]);
  return true;
}

bool set_screen_angles(const ps_object& value) {
  if (value.length != 4) return raise_error(PsError::rangecheck);
  float angles[4];
  for (int i = 0; i < 4; ++i) {
    const ps_object& element = value.array[i];
    if (!element.is_number()) return raise_error(PsError::typecheck);
    double angle = number_value(element);
    if (angle < 0 || angle >= 90) return raise_error(PsError::rangecheck);
    angles[i] = static_cast<float>(angle);
  }
  std::copy(angles, angles + 4, system_params.ScreenAngles);
  return true;
}

bool get_screen_angles(ps_object& value) {
  return make_number_array(system_params.ScreenAngles, value);
}

double screen_angle_normalise(double angle) {
  double snapped = 15 * std::floor((angle - 90 * std::floor(angle / 90)) / 15 + 0.5);
  return snapped > 0 && snapped < 90 ? snapped : 0;
}

bool set_detect_screen_angles(const ps_object& value) {
  float angles[4] = {-1, -1, -1, -1};
  bool detect = false;
  if (!value.is(PsType::null)) {
    if (value.length != 4) return raise_error(PsError::rangecheck);
    for (int i = 0; i < 4; ++i) {
      const ps_object& element = value.array[i];
      if (element.is(PsType::null)) continue;
      if (!element.is_number()) return raise_error(PsError::typecheck);
      angles[i] = static_cast<float>(screen_angle_normalise(number_value(element)));
      detect = true;
    }
  }
  // Equal angles would not tell the separations apart.
  system_params.DetectScreenAngles = detect && !two_are_equal(angles);
  std::copy(angles, angles + 4, system_params.detected_angles);
  return true;
}

bool get_detect_screen_angles(ps_object& value) {
  if (!system_params.DetectScreenAngles) {
    value = ps_null();
    return true;
  }
  if (!make_number_array(system_params.detected_angles, value)) return false;
  for (int i = 0; i < 4; ++i) {
    if (system_params.detected_angles[i] < 0) {
      store_element(value.array[i], ps_null(), value.flags);
    }
  }
  return true;
}

bool set_override_angle(const ps_object& value) {
  double angle = number_value(value);
  if (angle != -1 && (angle < 0 || angle >= 360)) return raise_error(PsError::rangecheck);
  system_params.OverrideAngle = static_cast<float>(angle);
  return true;
}

bool set_override_spot_function(const ps_object& value) {
  system_params.OverrideSpotFunction = static_cast<int8_t>(value.integer);
  return true;
}

bool get_override_spot_function(ps_object& value) {
  value = ps_integer(system_params.OverrideSpotFunction);
  return true;
}

bool set_override_spot_function_name(const ps_object& value) {
  if (value.is(PsType::null) || (value.is(PsType::string) && value.length == 0)) {
    system_params.OverrideSpotFunctionName.clear();
    return true;
  }
  std::string text(value.is(PsType::name) ? value.name->text() : string_text(value));
  if (text.size() > 31) return raise_error(PsError::limitcheck);
  name_record* name = cache_name(text);
  if (!name) return false;
  if (!is_switchable_screen(ps_name(name))) return raise_error(PsError::rangecheck);
  system_params.OverrideSpotFunctionName = text;
  return true;
}

// Kept in units of 4.
bool set_max_screen_table(const ps_object& value) {
  if (value.integer < 0) return raise_error(PsError::rangecheck);
  system_params.MaxScreenTable = value.integer / 4;
  return true;
}

bool get_max_screen_table(ps_object& value) {
  value = ps_integer(system_params.MaxScreenTable * 4);
  return true;
}

}  // namespace rip
