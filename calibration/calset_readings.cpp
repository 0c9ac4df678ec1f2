// From the readings of a channel's patches to its curve, and back.
#include <algorithm>
#include <cmath>

#include "calibration/calset_editor.h"
#include "calibration/services.h"

namespace rip {
namespace {

// In these curves x is the light that was read and y the level; a gap has no light yet.
constexpr float kGap = -INFINITY;

// An exact compare is enough, because a gap is given kGap itself and not a computed number.
bool is_known(const CurvePoint& point) {
  return point.x != kGap;
}

// This is its own inverse, so the same call serves both ways: on negative media 0.25 becomes 0.75,
// and 0.75 becomes 0.25 again.
float on_medium(const calset& set, float patch_level) {
  return set.negative_media ? 1 - patch_level : patch_level;
}

// What the device was asked for when it printed a patch.
float printed_level(const calset_open_set& open, const CalsetChannel& channel, float patch_level) {
  // The medium is turned first and the reference curve applied after it. patch_level undoes the
  // two in the opposite order, so a change to one needs the same change in the other.
  const float level = on_medium(*open.set, patch_level);
  return open.is_calibrated() ? float(forward_lookup(channel.reference, level)) : level;
}

// The way back, for the operator: he knows a patch by its own level.
float patch_level(const calset_open_set& open, const CalsetChannel& channel, float printed) {
  const auto level =
      open.is_calibrated() ? float(inverse_lookup(channel.reference, printed)) : printed;
  return on_medium(*open.set, level);
}

// Notes the light of the paper in the channel.
CurvePoints lights_of(const calset_open_set& open, const ReadingConversion& conversion,
                      std::span<const CurvePoint> readings, CalsetChannel& channel) {
  // A relative reading only has a meaning at its own patch level, so it is made absolute there
  // before anything is subtracted from it or turned into light.
  auto absolute = [&](const CurvePoint& one) {
    return conversion.relative ? conversion.made_absolute(one.y, one.x) : one.y;
  };
  // Paper is the patch whose level is exactly 1 once the medium is allowed for; on negative media
  // that is the patch at 0. One that was not read does not count.
  auto paper = std::ranges::find_if(readings, [&](const CurvePoint& one) {
    return on_medium(*open.set, one.x) == 1 && one.y != kNoReading;
  });
  // In the extrapolated and converted modes a reading of paper is not used as a reference: the
  // channel's paper stays at full light and no offset is taken.
  const bool has_paper = paper != readings.end() && channel.mode != ReadingMode::extrapolated &&
                         channel.mode != ReadingMode::converted;
  channel.paper = has_paper ? float(conversion.light_of(absolute(*paper))) : 1;
  // How far the real paper reads from full light. If paper reads 0.08 and full light reads 0, the
  // offset is 0.08, and a patch that reads 1.08 is taken as 1.00. calset_channel_curve adds the
  // same amount back.
  const double offset =
      has_paper && conversion.subtracts_paper ? absolute(*paper) - conversion.reading_of(1) : 0;
  CurvePoints lights;
  for (const CurvePoint& one : readings) {
    // The missing reading must be caught before the conversion, which would otherwise take -1 for
    // a real value.
    const float light =
        one.y == kNoReading ? kGap : float(conversion.light_of(absolute(one) - offset));
    lights.push_back({light, printed_level(open, channel, one.x)});
  }
  // The steps that follow need this order: the solid comes first and paper last, and each point's
  // neighbours in level stand beside it.
  std::ranges::sort(lights, {}, [](const CurvePoint& one) { return std::pair(one.y, one.x); });
  return lights;
}

// On the line through the two nearest readings around each gap, or beside it. But paper has no ink,
// however steeply a press gains in light tints: what the line gave it, these would lack. A solid
// with no reading near it is full.
void fill_gaps(CurvePoints& lights) {
  // With a single point the solid and the paper would be the same element.
  if (lights.size() > 1) {
    CurvePoint &solid = lights.front(), &paper = lights.back();
    if (!is_known(paper)) paper.x = paper.y;
    // Paper has its light by now, so in a list of two the solid does not pass this test; the loop
    // below gives it a light from the paper alone.
    if (!is_known(solid) && !is_known(lights[1])) solid.x = solid.y;
  }
  // Gaps are filled from this copy, so a light that was worked out for one gap never becomes a
  // support for the next.
  CurvePoints known;
  std::ranges::copy_if(lights, std::back_inserter(known), is_known);
  for (CurvePoint& gap : lights) {
    if (is_known(gap)) continue;
    // The number of known points at or below the gap's level, which is also the index of the first
    // one above it.
    const auto later =
        size_t(std::ranges::upper_bound(known, gap.y, {}, &CurvePoint::y) - known.begin());
    // These ends serve when fewer than two points are known: a single reading is joined to no
    // light at level 0 or to full light at level 1, and with none at all the light equals the
    // level.
    CurvePoint low = {0, 0}, high = {1, 1};
    if (known.size() >= 2) {
      // The clamp also picks a pair for a gap outside the known points. With known levels 0.2, 0.5
      // and 0.9, a gap at 0.6 uses the last two, and one at 0.1 uses the first two and lies beyond
      // them.
      const size_t second = std::clamp<size_t>(later, 1, known.size() - 1);
      low = known[second - 1];
      high = known[second];
    } else if (!known.empty()) {
      (later == 0 ? high : low) = known[0];
    }
    // Two readings at one level would divide by zero; the lower one's light is taken then.
    const float share = high.y == low.y ? 0 : (gap.y - low.y) / (high.y - low.y);
    // A line carried past its points can leave the range. From light 0.1 at level 0.2 and 0.4 at
    // level 0.4, a gap at 0.1 comes to -0.05 and is set to 0.
    gap.x = std::clamp(low.x + (high.x - low.x) * share, 0.0f, 1.0f);
  }
}

// Each point becomes a weighted mean of the light at its own level and at 0.02 and 0.04 to either
// side, read off the untouched copy so that earlier results do not feed later ones. The weights
// add up to 1, so a flat stretch stays as it is. The first two and last two points are kept, and a
// list of four or fewer does not change.
void smooth(CurvePoints& lights) {
  constexpr double kKernel[] = {0.0244, 0.2317, 0.4878, 0.2317, 0.0244};
  constexpr double kSpacing = 0.02, kFarthest = 0.005;
  const CurvePoints rough = lights;
  for (size_t i = 2; i + 2 < lights.size(); ++i) {
    double sum = 0;
    for (int k = -2; k <= 2; ++k)
      sum += kKernel[k + 2] * inverse_lookup(rough, rough[i].y + k * kSpacing);
    // No point moves by more than 0.005: where 0.40 was read and the mean is 0.41, the result is
    // 0.405.
    lights[i].x = float(std::clamp(sum, rough[i].x - kFarthest, rough[i].x + kFarthest));
  }
}

// Steps back that are only the noise of rounding are flattened.
bool make_monotonic(CurvePoints& lights, const calset_open_set& open,
                    const CalsetChannel& channel) {
  constexpr float kNoise = 0.00001f;
  // The two ends decide which way the whole curve must run. The list must not be empty, which
  // calset_set_readings ensures by refusing such a list beforehand.
  const float way = lights.back().x < lights.front().x ? -1 : 1;
  for (size_t i = 1; i < lights.size(); ++i) {
    // Positive when this step runs against the curve. On a rising curve 0.32 followed by 0.30
    // gives 0.02 and is refused.
    const float back = way * (lights[i - 1].x - lights[i].x);
    if (back >= kNoise) {
      return calibration_refuse(
          "The calibration data for channel %t is not monotonic; please adjust the reading for "
          "patch level '%5.2f' or '%5.2f'.",
          channel.name.text(), patch_level(open, channel, lights[i - 1].y),
          patch_level(open, channel, lights[i].y));
    }
    // The flattened value is what the next point is compared with, so many tiny steps back cannot
    // add up to a fall.
    if (back > 0) lights[i].x = lights[i - 1].x;
  }
  return true;
}

bool import_channel(calset_open_set& open, const ImportedChannel& imported) {
  const int index = calset_channel_index(*open.set, imported.channel);
  if (index < 0) return calibration_refuse("Channel for '%s' could not be found", imported.channel);
  const calprofile_linearization* served =
      open.profile ? calset_find_profile_channel(*open.profile, imported.channel) : nullptr;
  // A channel that the profile does not serve has nothing to be checked against here, and goes on
  // to calset_set_readings.
  if (served &&
      !calset_find_conversion_table(*served, imported.measurement_system, imported.filter)) {
    return calibration_refuse(
        "Unable to import readings: cannot convert import data using measurement system '%t' and "
        "filter '%t' for channel '%t'",
        imported.measurement_system, imported.filter, imported.channel);
  }
  // This has to come before the readings are set, since calset_conversion goes by the channel's
  // own system. If the readings are then refused, calset_import_readings puts the old system back.
  open.set->channels[size_t(index)].measurement_system = imported.measurement_system;
  return calset_set_readings(open, size_t(index), ReadingMode::imported, imported.readings);
}

}  // namespace

bool calset_set_readings(calset_open_set& open, size_t index, ReadingMode mode,
                         std::span<const CurvePoint> readings) {
  const std::optional<ReadingConversion> conversion = calset_conversion(open, index);
  if (!conversion) return false;
  // The conversion may change the set, so the copy of the channel is taken after it. All further
  // work is on that copy, which replaces the channel only when nothing has refused.
  calset_convert(open);
  CalsetChannel channel = open.set->channels[index];
  // lights_of looks at the mode to decide whether paper counts, so it is set first.
  channel.mode = mode;
  CurvePoints lights = lights_of(open, *conversion, readings, channel);
  if (mode == ReadingMode::extrapolated) fill_gaps(lights);
  // Outside the extrapolated mode, patches that were not read are simply left out of the curve.
  std::erase_if(lights, [](const CurvePoint& one) { return !is_known(one); });
  // No job could be printed through such a curve.
  if (std::ranges::all_of(lights, [&](const CurvePoint& one) { return one.x == lights[0].x; })) {
    // A list with no readings at all ends here too, because all_of holds for an empty list without
    // looking at its first element.
    return calibration_refuse("The calibration data for channel %t needs two readings that differ.",
                              channel.name.text());
  }
  if (mode == ReadingMode::smoothed) smooth(lights);
  if (!make_monotonic(lights, open, channel)) return false;
  channel.readings = std::move(lights);
  channel.raw.assign(readings.begin(), readings.end());
  // The levels stay in the raw list but their readings are blanked. The comparison relies on the
  // order of ReadingMode, so the place of a new mode there decides whether its raw readings are
  // kept.
  if (open.is_calibrated() || mode >= ReadingMode::smoothed) {
    for (CurvePoint& raw : channel.raw) raw.y = kNoReading;
  }
  open.set->channels[index] = std::move(channel);
  return true;
}

std::optional<CurvePoints> calset_channel_curve(calset_open_set& open, size_t index) {
  const std::optional<ReadingConversion> conversion = calset_conversion(open, index);
  if (!conversion) return {};
  calset_convert(open);
  const CalsetChannel& channel = open.set->channels[index];
  // What lights_of took off for the paper, found again from the stored light. It is zero when no
  // paper was noted, as that light is then 1.
  const double paper = conversion->subtracts_paper
                           ? conversion->reading_of(channel.paper) - conversion->reading_of(1)
                           : 0;
  CurvePoints curve;
  for (size_t patch :
       caltarget_patches_of(open.target, calset_target_channel_for(open, channel.name))) {
    const float level = caltarget_patch_value(open.target, patch);
    // The stored curve is by the level that was printed, so the patch's own level takes the same
    // way through medium and reference as it did when the readings came in.
    const double light = inverse_lookup(channel.readings, printed_level(open, channel, level));
    const double reading = conversion->reading_of(light) + paper;
    // The paper goes back on before the reading is made relative, the reverse of the order in
    // lights_of.
    curve.push_back(
        {level, float(conversion->relative ? conversion->made_relative(reading, level) : reading)});
  }
  return curve;
}

// The whole set is copied first and put back at the first refusal. If the third of four channels
// refuses, the first two are undone and the fourth is not tried. A channel without readings is
// passed over and counts as done.
bool calset_import_readings(calset_open_set& open, std::span<const ImportedChannel> channels) {
  const calset before = *open.set;
  const bool all = std::ranges::all_of(channels, [&](const ImportedChannel& one) {
    return one.readings.empty() || import_channel(open, one);
  });
  if (!all) *open.set = before;
  return all;
}

}  // namespace rip
