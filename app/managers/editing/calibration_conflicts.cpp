// Compares the criteria of a set with a page setup.
#include "app/managers/editing/calibration_conflicts.h"

#include <algorithm>

#include "app/shell/monitor.h"

namespace rip {
namespace {

// Compares a calibration set with the page setup and separation style it would be used with, and
// returns the differences as indented lines of text, or an empty string when there are none.
// CalibrationConflicts runs the checks in a fixed order and joins their results, and no state is
// kept between calls. Resolution, dot shape, frequency, exposure and sign count only where the
// set's own match flag asks for them. Colorants and profile have no such flag and depend on the
// colour space and on the caller's profile name instead.
template <typename... Arguments>
std::string line(std::string_view format, const Arguments&... arguments) {
  return translated(message_text(format, arguments...));
}

std::string missing_colorants(const calset& set, const SeparationStyle& style) {
  // A gray set serves every plate.
  if (set.color_space == "DeviceGray" || set.color_space != style.summary.family) return {};
  // A channel for the other colours stands in for missing spot colours only. A process colorant
  // still needs a channel of its own.
  const bool covers_all = calset_channel_index(set, kOtherColorsChannel) >= 0;
  std::string spots, process;
  int count = 0;
  for (const StyleColorant& colorant : style.colorants) {
    if (calset_channel_index(set, colorant.name) >= 0) continue;
    // Process is tested first, so a colorant with both flags is reported once, as process. One
    // with neither flag is passed over.
    if (colorant.flags & StyleColorant::kProcess) {
      process += line("    * calset does not include calibration data for '%t'\n", colorant.name);
    } else if ((colorant.flags & StyleColorant::kSpot) && !covers_all) {
      spots += (count++ > 0 ? ", " : "") + colorant.name.text();
    }
  }
  // Without this return, a set that lacks only process colorants would also get a spot colour line
  // with no names in it.
  if (count == 0) return process;
  constexpr auto kOne = "    * calset does not include calibration data for spot color '%s'\n";
  constexpr auto kSeveral =
      "    * calset does not include calibration data for the following spot colors: %s\n";
  return line(count == 1 ? kOne : kSeveral, spots) + process;
}

std::string other_screen(const calset& set, const PageSetup& setup, const SeparationStyle& style) {
  std::string lines;
  if (set.match_screen_name && set.screen_name != style.dot_shape) {
    lines +=
        line("    * calset dot shape '%t' does not match '%t'\n", set.screen_name, style.dot_shape);
  }
  // The clamp keeps the index inside the table of rulings: an index of 40 reads entry 31, and -1
  // reads entry 0.
  const float ruling = style.frequencies[std::clamp(setup.frequency_index, 0, 31)];
  const auto [lowest, highest] = set.frequency_range;
  // Both ends belong to the range, so a ruling equal to the lowest or the highest is accepted.
  if (set.match_frequency && (ruling < lowest || ruling > highest)) {
    lines += line("    * calset screen frequency range '%.1f-%.1f' does not include '%.1f'\n",
                  lowest, highest, ruling);
  }
  return lines;
}

}  // namespace

std::string CalibrationConflicts(const calset& set, const PageSetup& setup,
                                 const SeparationStyle& style, std::string_view profile) {
  std::string lines = missing_colorants(set, style);
  if (!profile.empty() && set.profile != profile) {
    lines += line("    * calset profile '%t' does not match '%t'\n", set.profile, profile);
  }
  if (set.match_resolution && !std::ranges::equal(set.resolution, setup.resolution)) {
    lines += line("    * calset resolution '%.1fx%.1f' does not match '%.1fx%.1f'\n",
                  set.resolution[0], set.resolution[1], setup.resolution[0], setup.resolution[1]);
  }
  if (style.summary.screened) lines += other_screen(set, setup, style);
  if (set.match_exposure && set.exposure != setup.exposure) {
    lines += line("    * calset exposure '%d' does not match '%d'\n", set.exposure, setup.exposure);
  }
  // Both sides become bool first, so two different nonzero values count as the same setting.
  if (set.match_sign && bool(set.negative_media) != bool(setup.negative)) {
    lines += line("    * calset Negative media setting '%t' does not match Negative setting '%t'\n",
                  set.negative_media ? "Yes" : "No", setup.negative ? "Yes" : "No");
  }
  return lines;
}

}  // namespace rip
