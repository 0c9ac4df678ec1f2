// A set while it is being edited, bound to its profile and to the target that is measured for it.
// Whatever refuses has said why in an alert, and has left the set as it was.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "calibration/calset.h"
#include "calibration/caltarget.h"

namespace rip {

enum class CalsetEditMode { pseudo_device = 0, uncalibrated = 1, calibrated = 2 };

struct calset_open_set {
  bool is_calibrated() const { return mode == CalsetEditMode::calibrated; }

  calset* set;
  std::string owner;  // a device, "Press" or "Curves"
  std::string color_model;
  CalsetEditMode mode;
  calset printed = {};  // as it was when a calibrated target went through it
  caltarget target = {};
  std::optional<calprofile> profile = {};
};

std::optional<calset_open_set> calset_open(calset& set, std::string_view owner,
                                           std::string_view color_model, CalsetEditMode mode);
// With `keep` a press gets its curves of dot gain.
void calset_close(std::optional<calset_open_set>& open, bool keep);

bool calset_load_profile(calset_open_set& open, std::string_view name, bool need_default = false,
                         bool* has_default = nullptr);
void calset_reset_linear(calset_open_set& open);
// On a calibrated target it starts with the curve that has served it. False when the set is full.
bool calset_add_channel(calset_open_set& open, std::string_view name);

// ---------------------------------------------------------------- what serves a channel

// Empty when the target has nothing to measure it on.
std::string calset_target_channel_for(const calset_open_set& open, std::string_view channel);
inline size_t calset_target_patch_count(const caltarget& target, std::string_view target_channel) {
  return caltarget_patches_of(target, target_channel).size();
}
// Each is null when there is none. An empty filter stands for any.
const calprofile_linearization* calset_find_profile_channel(const calprofile& profile,
                                                            std::string_view channel);
const calprofile_conversion_table* calset_find_conversion_table(
    const calprofile_linearization& linearization, std::string_view system,
    std::string_view filter);
// For a system that is empty or unknown, the first that will do; an unknown one is emptied.
const calprofile_conversion_table* calset_find_linearization(const calset_open_set& open,
                                                             std::string_view channel,
                                                             ConfigName& system);
// By the channel's own measurement system.
std::optional<ReadingConversion> calset_conversion(calset_open_set& open, size_t channel);

// ---------------------------------------------------------------- readings

constexpr float kNoReading = -1;

// Each is the level of a patch and what was read on it.
bool calset_set_readings(calset_open_set& open, size_t channel, ReadingMode mode,
                         std::span<const CurvePoint> readings);
// The readings that give the channel's curve, for each of its patches.
std::optional<CurvePoints> calset_channel_curve(calset_open_set& open, size_t channel);

struct ImportedChannel {
  std::string channel;
  std::string colorant;  // that was measured for it
  std::string measurement_system, filter;
  CurvePoints readings;
};
// All of them or none.
bool calset_import_readings(calset_open_set& open, std::span<const ImportedChannel> channels);

struct ReadingRange {
  double low, high;
};
ReadingRange calset_density_range(calset_open_set& open, size_t channel);
// Of the density of a solid; nothing where the channel's readings do not depend on that.
struct SolidRange {
  double low, high, usual;
};
std::optional<SolidRange> calset_solid_range(calset_open_set& open, size_t channel);
bool calset_set_solid(calset_open_set& open, size_t channel, float density);

// Brings the levels of a device's set before its profile's default curves, if they are not yet.
void calset_convert(calset_open_set& open);

}  // namespace rip
