// Draws the readings over the tints that were asked for.
#include "app/managers/windows/calset_graph.h"

#include <algorithm>

#include "framework/gui/canvas.h"

namespace rip {
namespace {

// Plots a channel's patch readings in a canvas whose coordinates run from 0 to 1: a grey ground,
// two axes, then a line in the channel's colour. Patches without a value are skipped and the line
// bridges them.
constexpr double kOrigin = 0.05, kSpan = 0.9, kOverhang = 0.04, kCross = 0.02;

FxColour colour_of(std::string_view channel) {
  constexpr std::pair<std::string_view, FxColour> kColours[] = {
      {"Cyan", FxColour::cyan}, {"Magenta", FxColour::magenta}, {"Yellow", FxColour::yellow},
      {"Red", FxColour::red},   {"Green", FxColour::green},     {"Blue", FxColour::blue}};
  for (const auto& [name, colour] : kColours) {
    if (name == channel) return colour;
  }
  return FxColour::black;
}

}  // namespace

void draw_readings(FxControlItem& canvas, std::span<const PatchReading> readings,
                   ReadingRange range, std::string_view channel) {
  // On gray, every ink can be seen.
  FxCanvasFillRect(canvas, 0, 0, 1, 1, FxColour::light_grey);
  FxCanvasLine(canvas, kOrigin - kOverhang, kOrigin, kOrigin + kSpan, kOrigin);
  FxCanvasLine(canvas, kOrigin, kOrigin - kOverhang, kOrigin, kOrigin + kSpan);
  // Also catches a NaN bound, so the division below has a positive divisor; the axes then stay
  // without a curve.
  if (!(range.high > range.low)) return;
  // One gap puts a cross on each measured patch, since a lone reading has no line to show it.
  const bool has_gaps = std::ranges::any_of(readings, [](auto& patch) { return !patch.value; });
  const FxPen pen = {colour_of(channel), 1};
  std::optional<std::pair<double, double>> before;
  for (const PatchReading& patch : readings) {
    if (!patch.value) continue;
    const double share = (*patch.value - range.low) / (range.high - range.low);
    // Level 1 is at the left axis, level 0 at the right end: 0.25 gives 0.05 + 0.9 * 0.75 = 0.725.
    const double x = kOrigin + kSpan * (1 - patch.level);
    // A share of 1.2 would give 1.13 and is held at 1, the canvas edge.
    const double y = std::clamp(kOrigin + kSpan * share, 0.0, 1.0);
    if (before) FxCanvasLine(canvas, before->first, before->second, x, y, pen);
    before = {x, y};
    if (!has_gaps) continue;
    FxCanvasLine(canvas, x - kCross, y, x + kCross, y);
    FxCanvasLine(canvas, x, y - kCross, x, y + kCross);
  }
}

}  // namespace rip
