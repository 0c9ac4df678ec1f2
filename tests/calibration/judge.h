// Real profiles, and what Little CMS makes of colours with them.
#pragma once

#include <gmock/gmock.h>

#include <cmath>
#include <sstream>

#include "tests/platform/test_folder.h"

namespace rip {

// These are absolute paths, so the tests need the profiles installed in these places.
inline const std::string kSrgb = "/usr/share/color/icc/sRGB.icc";
inline const std::string kPress = "/usr/share/scribus/profiles/ISOcoated_v2_300_bas.icc";
// A folder that ends in a slash; file names are appended directly.
inline const std::string kArgyll = "/usr/share/color/argyll/ref/";

using Color = std::vector<double>;  // each from 0 to 1
using Colors = std::vector<Color>;

// All combinations of the steps, with the last channel changing fastest: three channels of four
// steps give 64 colours.
inline Colors chart(size_t channels, const Color& steps = {0, 0.4, 0.8, 1}) {
  // One colour without channels, and not an empty list, or the recursion would have nothing to
  // extend.
  if (channels == 0) return {{}};
  Colors colors;
  for (const Color& shorter : chart(channels - 1, steps)) {
    for (double step : steps) colors.emplace_back(shorter).push_back(step);
  }
  return colors;
}

// Each number is followed by a space, so texts can be joined as they are: 0.4 at scale 255 becomes
// "102.000000 ".
inline std::string numbers(const Color& color, double scale = 1) {
  std::string text;
  for (double value : color) text += std::to_string(value * scale) + " ";
  return text;
}

// What the command writes, as it is.
inline std::string shell(const TestFolder& folder, const std::string& command) {
  // The status is dropped, so a failing command shows only by what it wrote. The parentheses make
  // the redirection hold for several commands in a row.
  [[maybe_unused]] int status =
      std::system(("cd '" + folder.path() + "' && (" + command + ") >out 2>errors").c_str());
  return folder.read("out");
}

// Inks and XYZ go in percent, lights in bytes. Answers what the command does: L*a*b* as it is.
inline Colors looks(const std::string& options, const Colors& colors) {
  // A folder of its own keeps this command's files apart from those of the jobs under test.
  const TestFolder folder;
  std::string input;
  for (const Color& color : colors) input += numbers(color, color.size() == 4 ? 100 : 255) + "\n";
  folder.write("in", input);
  std::istringstream lines(shell(folder, "transicc -n " + options + " <in"));
  Colors results;
  // One line of output makes one colour, and reading stops at the first thing that is no number.
  for (std::string line; std::getline(lines, line);) {
    std::istringstream values(line);
    Color& color = results.emplace_back();
    for (double value; values >> value;) color.push_back(value);
  }
  return results;
}
inline Colors transicc(const std::string& options, const Colors& colors, double out_scale) {
  Colors results = looks(options, colors);
  for (Color& color : results) {
    // A raster byte can't hold values outside the range, so the reference is cut in the same way:
    // -3 becomes 0.
    for (double& value : color) value = std::clamp(value / out_scale, 0.0, 1.0);
  }
  return results;
}

// Between colours in L*a*b*.
inline double mean_distance(const Colors& ours, const Colors& theirs) {
  // Nothing to compare counts as a large distance, so that a missing page fails the test.
  if (ours.empty() || ours.size() != theirs.size()) return 100;
  double sum = 0;
  for (size_t i = 0; i < ours.size(); ++i) {
    sum += std::hypot(ours[i].at(0) - theirs[i].at(0), ours[i].at(1) - theirs[i].at(1),
                      ours[i].at(2) - theirs[i].at(2));
  }
  return sum / double(ours.size());
}

inline double mean_difference(const Colors& ours, const Colors& theirs) {
  // For values from 0 to 1 this is the largest difference there can be.
  if (ours.empty() || ours.size() != theirs.size()) return 1;
  double sum = 0;
  for (size_t i = 0; i < ours.size(); ++i) {
    // Uses at for the other side, so a colour with too few channels throws instead of being read
    // past its end.
    for (size_t k = 0; k < ours[i].size(); ++k) sum += std::abs(ours[i][k] - theirs[i].at(k));
  }
  // Takes the number of channels from the first colour, so all must have as many.
  return sum / double(ours.size() * ours[0].size());
}

}  // namespace rip
