// Opening and closing a set, and finding what serves its channels.
#include "calibration/calset_editor.h"

#include <algorithm>

#include "calibration/services.h"
#include "core/halftone/halftone_table.h"
#include "framework/ps_path.h"
#include "framework/resource_paths.h"

namespace rip {
namespace {

// Runs an editing session on a calibration set. calset_open finds and checks the target, and in
// calibrated mode keeps what the target was printed through; calset_load_profile then adds the
// profile on which the conversions and ranges depend, and calset_close derives what is left and
// ends the session. The session points to the caller's set, so each change takes effect there at
// once and the set must outlive the session. Most refusals leave a message through
// calibration_refuse.
constexpr std::string_view kSpotStrip = "Spot1", kDefault = "Default", kBlack = "Black";
const CurvePoints kIdentity = {{0, 0}, {1, 1}};

// Checks both ways: the target's strips must have enough patches to make a curve, and each channel
// of the set must find a strip.
bool check_target(const calset_open_set& open) {
  const caltarget& target = open.target;
  for (const std::string& channel : target.channels) {
    // An RGB device has no black channel, so a short black strip does no harm there.
    const bool unused = channel == "Black" && open.color_model == "DeviceRGB";
    if (!unused && calset_target_patch_count(target, channel) < 2) {
      return calibration_refuse(
          "Invalid target %t, channel %t does not contain at least two patches", target.name,
          channel);
    }
  }
  for (const CalsetChannel& channel : open.set->channels) {
    if (calset_target_channel_for(open, channel.name).empty()) {
      return calibration_refuse(
          "Invalid target %t, cannot select a target channel for channel '%t'", target.name,
          channel.name.text());
    }
  }
  return true;
}

bool suits(calprofile_color_kind kind, std::string_view color_model) {
  using enum calprofile_color_kind;
  if (color_model == "DeviceGray") return kind == gray;
  // An RGB device may also be described by the inks that are the complements of its lights, hence
  // cmy.
  if (color_model == "DeviceRGB") return kind == rgb || kind == cmy;
  // Beyond gray, RGB and CMYK, a colour model needs a profile with named channels.
  return kind == (color_model == "DeviceCMYK" ? cmyk : named);
}

// The readings as dot areas, with the bends of the table between them.
CurvePoints calset_press_curve(const calprofile_linearization& linearization,
                               const CalsetChannel& channel) {
  // In levels from 0 to 1, so half a percent.
  constexpr float kClosest = 0.005f;
  auto table = std::ranges::find_if(linearization.tables, [](const auto& one) {
    return !one.relative && one.is_murray_davies();
  });
  // Without an absolute Murray-Davies table there are no dot areas. The empty curve makes
  // curve_in_use fall back to the readings.
  if (table == linearization.tables.end()) return {};
  const ReadingConversion conversion(*table, channel.solid);
  CurvePoints all, kept;
  for (const CurvePoint& reading : channel.readings) {
    all.push_back({float(conversion.reading_of(reading.x)), reading.y});
  }
  // Readings may be few, and between them the table need not be straight. Each table entry within
  // their span therefore adds a point, whose level is looked up in the readings. The readings must
  // not be empty, as their ends are used; calset_close checks that.
  for (const CurvePoint& entry : conversion.points()) {
    // Beyond the readings each would get the level of their end, and might take its place.
    const auto [darkest, lightest] =
        std::minmax(channel.readings.front().x, channel.readings.back().x);
    const auto level = float(forward_lookup(channel.readings, entry.y));
    if (entry.y >= darkest && entry.y <= lightest && level >= 0 && level <= 1) {
      all.push_back({float(conversion.reading_of(entry.y)), level});
    }
  }
  // Equal levels are put in order of dot area, so the smaller area is the one that is kept below.
  std::ranges::sort(all, {}, [](const CurvePoint& one) { return std::pair(one.y, one.x); });
  for (const CurvePoint& point : all) {
    // Measures from the last point kept, not the last one seen: of the levels 0.100, 0.103 and
    // 0.107 the second is dropped and the third stays, 0.007 above the first.
    if (kept.empty() || point.y - kept.back().y > kClosest) kept.push_back(point);
  }
  return kept;
}

// A press's curve goes by dot areas, which a solid weaker than the profile's sets apart from light.
CurvePoints curve_in_use(const CalsetChannel& channel) {
  if (channel.dot_gain.empty()) return channel.readings;
  CurvePoints curve = channel.dot_gain;
  // Turns a dot area in percent back into light: 30 percent becomes 0.7.
  for (CurvePoint& point : curve) point.x = 1 - point.x / 100;
  return curve;
}

// Each press set has that channel, but few targets have a strip for it.
void let_unmeasured_spots_follow_black(calset& set) {
  const int black = calset_channel_index(set, "Black");
  const int others = calset_channel_index(set, kOtherColorsChannel);
  // A measurement system on the channel shows that it has been measured itself, and then its
  // readings are left alone.
  if (black < 0 || others < 0 || !set.channels[size_t(others)].measurement_system.empty()) return;
  calset_copy_channel(set, size_t(black), size_t(others));
  // calset_copy_channel leaves the solid behind, but the dot areas made from the copied readings
  // depend on it.
  set.channels[size_t(others)].solid = set.channels[size_t(black)].solid;
}

// As jobs find a curve for an ink.
const CalsetChannel* channel_that_served(const calset& set, std::string_view ink) {
  // Tries the ink's own channel, then the one for other colours, then black. The pointer goes into
  // the set's vector and does not survive a change to its channels.
  for (const std::string_view name : {ink, std::string_view(kOtherColorsChannel), kBlack}) {
    const int index = calset_channel_index(set, name);
    if (index >= 0) return &set.channels[size_t(index)];
  }
  return nullptr;
}

}  // namespace

std::optional<calset_open_set> calset_open(calset& set, std::string_view owner,
                                           std::string_view color_model, CalsetEditMode mode) {
  calset_open_set open = {&set, std::string(owner), std::string(color_model), mode};
  std::optional<caltarget> target =
      caltarget_read(open.color_model + "/Target/" + FwPsPathEscaped(owner));
  if (!target) {
    calibration_refuse("Error: '%t' target file for device '%t' not found or invalid.", color_model,
                       owner);
    return {};
  }
  open.target = std::move(*target);
  // Up to here the set has not been touched, so a refused opening leaves it as it was.
  if (!check_target(open)) return {};
  for (CalsetChannel& channel : set.channels) {
    // Must be taken before any editing: it is the curve the target went through. A reference that
    // is already there is kept.
    if (open.is_calibrated() && channel.reference.empty())
      channel.reference = curve_in_use(channel);
    channel.mode = ReadingMode::entered;
  }
  // Copied after the loop so that it includes the references. calset_add_channel looks here, even
  // for channels that have since been removed from the set.
  if (open.is_calibrated()) open.printed = set;
  return open;
}

void calset_close(std::optional<calset_open_set>& open, bool keep) {
  // Without keep only the session ends. Nothing is undone in the set, and the steps below are
  // skipped.
  if (!open || !keep) return open.reset();
  // Comes before the loop, so that the channel for other colours gets its dot areas from the
  // readings just copied.
  let_unmeasured_spots_follow_black(*open->set);
  for (CalsetChannel& channel : open->set->channels) {
    // The next calibrated target is printed through what has just been made.
    if (!open->is_calibrated()) channel.reference.clear();
    if (open->owner != kPressDevice || !open->profile) continue;
    const calprofile_linearization* served =
        calset_find_profile_channel(*open->profile, channel.name);
    const bool has_curve = served && !channel.readings.empty();
    // A channel without readings or without a linearization has its old dot areas emptied, or
    // curve_in_use would go on using them.
    channel.dot_gain = has_curve ? calset_press_curve(*served, channel) : CurvePoints();
  }
  open.reset();
}

bool calset_load_profile(calset_open_set& open, std::string_view name, bool need_default,
                         bool* has_default) {
  // Dropped first, so after any refusal there is no profile, and the lookups give nothing instead
  // of using the previous one.
  open.profile.reset();
  const std::string path =
      FormatProfilePath(open.color_model, open.owner, FwPsPathEscaped(name), false);
  std::optional<calprofile> profile = calprofile_read(path, false);
  if (!profile) {
    return calibration_refuse("Error reading profile '%t':\n  %t", path, calprofile_error_text());
  }
  if (profile->linearizations.empty()) {
    return name == "Linear" ? calibration_refuse("Device does not support calibration")
                            : calibration_refuse("Profile '%t' does not support calibration", name);
  }
  if (!suits(profile->color_kind, open.color_model)) {
    return calibration_refuse("Can't use profile '%t' because it is not for this color space '%t'",
                              name, open.color_model);
  }
  const bool serves_others = profile->linearization_of(kDefault);
  // Set before the refusal below, so the caller learns it even then. The earlier refusals leave it
  // unwritten.
  if (has_default) *has_default = serves_others;
  if (need_default && !serves_others) {
    return calibration_refuse(
        "Can't use profile '%t' with device '%t' because it does not include a Default "
        "Linearization entry",
        name, open.owner);
  }
  open.profile = std::move(profile);
  return true;
}

void calset_reset_linear(calset_open_set& open) {
  calset& set = *open.set;
  for (size_t i = 0; i < set.channels.size(); ++i) {
    // Clears the reference too, so the straight line set next is the only curve left. The solid
    // and the measurement system stay.
    calset_clear_channel(set, i);
    set.channels[i].readings = kIdentity;
    set.channels[i].paper = 1;
  }
  // The curve of a real device is followed by the profile's default curve; a pseudo device's
  // levels are used as they are.
  set.state = is_pseudo_device(open.owner) ? calset::kPlainLevels : calset::kBeforeDefault;
}

bool calset_add_channel(calset_open_set& open, std::string_view name) {
  if (open.set->channels.size() >= calset::kMostChannels) return false;
  const int32_t kind = name == kOtherColorsChannel ? CalsetChannel::kOthers : CalsetChannel::kSpot;
  // A new channel starts as a straight line, which changes no level.
  CalsetChannel channel = {
      .name = name, .kind = kind, .readings = kIdentity, .reference = kIdentity};
  // On a calibrated target the ink was printed through whichever channel served it then, so that
  // channel's curves and solid are the true start. It is sought in the copy, where adding to the
  // set cannot invalidate the pointer.
  const CalsetChannel* served =
      open.is_calibrated() ? channel_that_served(open.printed, name) : nullptr;
  if (served) {
    channel.readings = served->readings;
    channel.reference = served->reference;
    channel.solid = served->solid;
  }
  open.set->channels.push_back(std::move(channel));
  return true;
}

// A strip of the same name wins wherever it stands, and for a light also the strip of its
// complement. The general spot strip is only remembered, and the search goes on in case a better
// one follows. An empty result means no strip, which check_target refuses.
std::string calset_target_channel_for(const calset_open_set& open, std::string_view channel) {
  const bool is_light = open.color_model == "DeviceRGB" &&
                        (channel == "Red" || channel == "Green" || channel == "Blue");
  std::string found;
  for (const std::string& name : open.target.channels) {
    if (name == kSpotStrip) {
      found = name;
    } else if (name == channel || (is_light && name == complementary_colorant(channel))) {
      return name;
    }
  }
  return found;
}

const calprofile_linearization* calset_find_profile_channel(const calprofile& profile,
                                                            std::string_view channel) {
  for (std::string_view name : {channel, complementary_colorant(channel), kDefault}) {
    // A channel without a complement gives an empty name, which is passed over. The order matters:
    // own name, complement, then Default. The result points into the profile and ends with it.
    if (const auto* found = name.empty() ? nullptr : profile.linearization_of(name)) return found;
  }
  return nullptr;
}

const calprofile_conversion_table* calset_find_conversion_table(
    const calprofile_linearization& linearization, std::string_view system,
    std::string_view filter) {
  // The system must match. The filter counts only if both sides name one and the table's is not
  // Default. The first match wins, so the order of the tables matters.
  auto found = std::ranges::find_if(linearization.tables, [&](const auto& table) {
    return table.name == system &&
           (!table.filter || filter.empty() || table.filter == kDefault || table.filter == filter);
  });
  return found == linearization.tables.end() ? nullptr : &*found;
}

// The system is both input and output: it is emptied if it is not found, and a substitute table is
// returned in its place. A message may thus be left although the result is usable, so callers must
// go by the pointer.
const calprofile_conversion_table* calset_find_linearization(const calset_open_set& open,
                                                             std::string_view channel,
                                                             ConfigName& system) {
  if (!open.profile) return nullptr;
  const calprofile_linearization* served = calset_find_profile_channel(*open.profile, channel);
  if (!served) {
    calibration_refuse("Linearization data for '%s' could not be found", channel);
    return nullptr;
  }
  const auto* table = system.empty() ? nullptr : calset_find_conversion_table(*served, system, "");
  if (!table) {
    if (!system.empty()) {
      calibration_refuse("Measurement system '%s' could not be found", system.text());
    }
    system = "";
    // A calibrated set cannot use relative tables, so the first absolute one is preferred there;
    // otherwise the first table serves. The linearization must have at least one.
    auto absolute =
        std::ranges::find(served->tables, false, &calprofile_conversion_table::relative);
    table = open.is_calibrated() && absolute != served->tables.end() ? &*absolute
                                                                     : &served->tables.front();
  }
  // Reached with a relative table in calibrated mode if the system asked for is relative, or if no
  // absolute table exists.
  if (!table->relative || !open.is_calibrated()) return table;
  calibration_refuse("Measurement system '%s' cannot be used in calibrated mode", table->name);
  return nullptr;
}

std::optional<ReadingConversion> calset_conversion(calset_open_set& open, size_t channel) {
  CalsetChannel& one = open.set->channels[channel];
  // Hands over the channel's own measurement system, so a system unknown to the profile is emptied
  // in the set itself.
  const auto* table = calset_find_linearization(open, one.name, one.measurement_system);
  if (!table) return {};
  return ReadingConversion(*table, one.solid);
}

ReadingRange calset_density_range(calset_open_set& open, size_t channel) {
  const std::optional<ReadingConversion> conversion = calset_conversion(open, channel);
  // A percentage scale, used if there is no conversion and kept for dot areas.
  double paper = 0, solid = 100;
  if (!conversion) return {paper, solid};
  if (!conversion->murray_davies) {
    // A light of 1 and one of 0 are the two ends; systems may rise or fall between them, hence the
    // smaller and the larger.
    paper = std::min(conversion->reading_of(1), conversion->reading_of(0));
    solid = std::max(conversion->reading_of(1), conversion->reading_of(0));
  }
  // Any scale other than exactly 0 to 100 gets half as much again as headroom: a solid of 2.0
  // gives 3.0, and a relative system halves that to 1.5. The paper's value serves only this test,
  // as the range starts at 0.
  if (paper != 0 || solid != 100) solid *= 1.5;
  return {0, conversion->relative ? solid / 2 : solid};
}

std::optional<SolidRange> calset_solid_range(calset_open_set& open, size_t channel) {
  const std::optional<ReadingConversion> conversion = calset_conversion(open, channel);
  // Only Murray-Davies conversions work from a solid density, so other systems have no range, and
  // calset_set_solid refuses them.
  if (!conversion || !conversion->murray_davies) return {};
  return SolidRange{conversion->paper_density() + ReadingConversion::kLeastContrast,
                    2 * conversion->solid_density(), conversion->solid_density()};
}

bool calset_set_solid(calset_open_set& open, size_t channel, float density) {
  const std::optional<SolidRange> range = calset_solid_range(open, channel);
  // Written as a negated test so that a NaN, which fails both comparisons, is refused too.
  if (!range || !(density >= range->low && density <= range->high)) return false;
  open.set->channels[channel].solid = density;
  return true;
}

void calset_convert(calset_open_set& open) {
  // The state is changed at the end, so a second call does nothing; converting twice would bend
  // the curves twice.
  if (open.set->state != calset::kPlainLevels || is_pseudo_device(open.owner) || !open.profile)
    return;
  // The copy of what was printed is converted as well, since calset_add_channel takes curves from
  // it. In an uncalibrated session it has no channels.
  for (calset* set : {open.set, &open.printed}) {
    for (CalsetChannel& channel : set->channels) {
      const calprofile_linearization* served =
          calset_find_profile_channel(*open.profile, channel.name);
      if (!served) continue;
      const CurvePoints default_curve = curve_points(served->default_curve);
      for (CurvePoints* curve : {&channel.readings, &channel.reference}) {
        // From now on the default curve is applied after this one, so each level is replaced by
        // the one that the default curve turns into it. If that curve takes 0.4 to 0.5, a point at
        // 0.5 moves to 0.4 and the device still gets 0.5.
        for (CurvePoint& point : *curve) point.y = float(inverse_lookup(default_curve, point.y));
      }
    }
  }
  open.set->state = calset::kBeforeDefault;
}

}  // namespace rip
