// Checks and repairs the readings of a channel.
#include "app/managers/editing/patch_readings.h"

#include <algorithm>
#include <cmath>

#include "app/shell/alerts.h"

namespace rip {
namespace {

// Readings that were computed from a curve are off by its rounding.
constexpr double kNoise = 0.0005;

// Relative values are distances from a line that falls from 100 at level 0 to 0 at level 1. A
// value of 2 at level 0.25 becomes 2 + 75 = 77, which can be compared with its neighbours.
double comparable(float level, float value, bool relative) {
  return relative ? value + 100 * (1 - double{level}) : value;
}

// Gives indices into the target's patch names, in the order in which callers match them to the
// channel's readings.
std::vector<size_t> patches_of(const calset_open_set& open, std::string_view channel) {
  return caltarget_patches_of(open.target, calset_target_channel_for(open, channel));
}

// Compares each reading with the last one present, so gaps are skipped, and steps within kNoise
// count as level. For 10, 20, 15 the first step rises and the second falls, so the fault names
// both last patches and points at index 2.
std::optional<ReadingFault> check_monotonic(std::span<const PatchReading> readings, bool relative) {
  const PatchReading* before = nullptr;
  bool rises = false, falls = false;
  for (const PatchReading& patch : readings) {
    if (!patch.value) continue;
    if (before) {
      const double step = comparable(patch.level, *patch.value, relative) -
                          comparable(before->level, *before->value, relative);
      rises |= step > kNoise;
      falls |= step < -kNoise;
    }
    if (rises && falls) {
      return {{message_text("The calibration data is not monotonic; please adjust the reading for "
                            "patch '%s' or '%s'.",
                            before->name, patch.name),
               size_t(&patch - readings.data())}};
    }
    before = &patch;
  }
  return {};
}

// What the channel would read with the gaps filled.
std::optional<CurvePoints> extrapolated(calset_open_set open, size_t channel,
                                        const ImportedChannel& imported,
                                        std::span<const size_t> gaps) {
  // The set is copied and the local `open` turned to the copy, so trying out readings leaves the
  // real set as it was.
  calset scratch = *open.set;
  open.set = &scratch;
  scratch.channels[channel].measurement_system = imported.measurement_system;
  CurvePoints readings = imported.readings;
  // Strays are marked as missing so that the extrapolating mode fills them from the rest.
  for (const size_t gap : gaps) readings[gap].y = kNoReading;
  if (!calset_set_readings(open, channel, ReadingMode::extrapolated, readings)) return {};
  return calset_channel_curve(open, channel);
}

// True lets the import go on, false stops it for all channels.
bool repair(const calset_open_set& open, ImportedChannel& imported) {
  const int channel = calset_channel_index(*open.set, imported.channel);
  ConfigName system = imported.measurement_system;
  // The import itself says what is wrong with these.
  const auto* table =
      channel < 0 ? nullptr : calset_find_linearization(open, imported.channel, system);
  // An unknown channel passes, but a known one without a linearization stops the import.
  if (!table) return channel < 0;
  const std::vector<size_t> strays = StrayReadings(imported.readings, table->relative);
  if (strays.empty()) return true;
  const std::optional<CurvePoints> proposed = extrapolated(open, size_t(channel), imported, strays);
  // The strays index both lists, so their lengths must agree.
  if (!proposed || proposed->size() != imported.readings.size()) return false;

  const std::vector<size_t> patches = patches_of(open, imported.channel);
  std::string question = translated(message_text(
      "The calibration curve for channel %t is not monotonic; the following patch value "
      "adjustments are proposed:\n",
      imported.channel));
  for (const size_t stray : strays) {
    question +=
        FwFormat(FormatMode::local, "\t%s: %g -> %g\n", open.target.patch_names[patches[stray]],
                 imported.readings[stray].y, (*proposed)[stray].y);
    // Written before the operator answers. A refusal does no harm to the set, because the caller
    // then returns before importing and its list is a copy.
    imported.readings[stray].y = (*proposed)[stray].y;
  }
  return confirmf("%s\nDo you wish these adjustments to be made?", question);
}

}  // namespace

std::optional<std::vector<PatchReading>> ChannelReadings(calset_open_set& open, size_t channel) {
  const std::optional<CurvePoints> curve = calset_channel_curve(open, channel);
  if (!curve) return {};
  if (curve->size() > kMostPatches) {
    alert("Too many patches in the target for this channel");
    return {};
  }
  const ReadingRange range = calset_density_range(open, channel);
  std::vector<PatchReading> readings;
  for (const size_t patch : patches_of(open, open.set->channels[channel].name)) {
    // The number of readings so far is the index of the next point: the curve's points pair with
    // the patches in order.
    const CurvePoint point = (*curve)[readings.size()];
    const auto inside = float(std::min(std::max<double>(point.y, range.low), range.high));
    // A value just outside the range is moved to its bound: with a low of 0, -0.0003 becomes 0,
    // while -0.2 stays for CheckReadings to report. Adding 0.0f turns a negative zero into a plain
    // one.
    const bool is_noise = std::abs(inside - point.y) <= kNoise;
    readings.push_back(
        {open.target.patch_names[patch], point.x, is_noise ? inside + 0.0f : point.y});
  }
  return readings;
}

CurvePoints ReadingPoints(std::span<const PatchReading> readings) {
  CurvePoints points;
  // Gaps become kNoReading and keep their place, so points and patches still match.
  for (const PatchReading& one : readings)
    points.push_back({one.level, one.value.value_or(kNoReading)});
  return points;
}

int ReadingDecimals(ReadingRange range) {
  constexpr int kDigits = 4, kMostDecimals = 9;
  // An empty range would make `half` zero, and it is divided by below.
  if (range.low == range.high) return kDigits;
  const double middle = std::abs(range.low + range.high) / 2;
  const double half = std::abs(range.high - range.low) / 2;
  // Aims at about four significant digits for a typical value. The range 0 to 100 has middle 50,
  // and 4 - 1.7 = 2.3 gives 2 decimals. From -100 to 100 the middle is 0, so the larger bound is
  // used, again giving 2.
  const bool by_middle = middle != 0 && std::log10(middle / half) >= -0.01;
  const double size = by_middle ? middle : std::max(std::abs(range.low), std::abs(range.high));
  const double decimals = kDigits - std::log10(size);
  return decimals > 0 ? int(std::min<double>(decimals, kMostDecimals)) : 0;
}

std::optional<ReadingFault> CheckReadings(std::span<const PatchReading> readings,
                                          ReadingRange range, bool relative, bool gaps_allowed) {
  for (size_t i = 0; i < readings.size(); ++i) {
    const PatchReading& patch = readings[i];
    if (!patch.value && !gaps_allowed) {
      return {{message_text("Please enter missing value for patch %s%s.", patch.name,
                            translated(", or use Extrapolate")),
               i}};
    }
    // The bounds are narrowed to float like the reading; otherwise 0.1 read at a bound of 0.1
    // would seem too high.
    if (patch.value && (*patch.value < float(range.low) || *patch.value > float(range.high))) {
      return {{message_text(
                   "Measured value for patch '%s' is out of range; the allowable range is %g to %g",
                   patch.name, range.low, range.high),
               i}};
    }
  }
  // Order is checked only when each value is in range by itself.
  return check_monotonic(readings, relative);
}

std::vector<size_t> StrayReadings(std::span<const CurvePoint> readings, bool relative) {
  std::vector<size_t> strays;
  if (readings.empty()) return strays;
  auto value = [&](const CurvePoint& one) { return comparable(one.x, one.y, relative); };
  // The ends decide the direction; equal ends count as falling.
  const double way = value(readings.back()) > value(readings.front()) ? 1 : -1;
  double kept = value(readings.front());
  for (size_t i = 1; i < readings.size(); ++i) {
    // Compares with the last value kept, not with the neighbour. In 0, 30, 20, 50 the 20 is a
    // stray, 30 stays the measure and 50 is kept. Equal values are no strays.
    if (way * (value(readings[i]) - kept) < 0) {
      strays.push_back(i);
    } else {
      kept = value(readings[i]);
    }
  }
  return strays;
}

bool ApplyImportedReadings(calset_open_set& open, std::vector<ImportedChannel> channels) {
  auto is_sound = [&](ImportedChannel& one) { return repair(open, one); };
  // Stops at the first channel refused, before the set has been touched. Each channel with strays
  // asks its own question.
  if (channels.empty() || !std::ranges::all_of(channels, is_sound)) return false;
  if (calset_import_readings(open, channels)) return true;
  alert("Import of measured values has been abandoned.");
  return false;
}

}  // namespace rip
