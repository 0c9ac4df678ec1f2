// The texts about screens.
#include "core/halftone/screen_log.h"

#include <algorithm>

#include "core/devices/device.h"
#include "core/devices/files/file_progress.h"
#include "core/halftone/degrees.h"
#include "core/halftone/spots/spot_lookup.h"
#include "core/interp/format.h"
#include "core/interp/parameters/system_params.h"

namespace rip {
namespace {

// Builds the texts about screens and writes each one to the "HalftoneInfo" file of the progress
// device, opening and closing that file for every text. The log functions share `write_info`,
// which alone talks to that file; the text functions only put strings together. A caller gathers
// the lines of `screen_usage_text` and hands them to `report_screen_usage`, which remembers in
// this flag that there was something to tell. `halftone_report_close` clears the flag and has the
// device delete its file only if it was set.
bool usage_reported;  // for the page in progress

bool write_info(const std::string& text) {
  device_entry* device = progress_device();
  if (!device) return true;
  // A file that cannot be opened counts like a missing device: the text is dropped and the job
  // goes on. Only what fails after this point is an error.
  int32_t handle = device->type->open_file(device, "HalftoneInfo", kOpenWrite | kOpenCreate);
  if (handle < 0) return true;
  const auto* bytes = reinterpret_cast<const uint8_t*>(text.data());
  if (device->type->write_file(device, handle, bytes, static_cast<int32_t>(text.size())) < 0) {
    // The failed write is turned into an error first; the handle is closed all the same, so that
    // it does not stay open.
    device_error_to_ps(device);
    device->type->close_file(device, handle);
    return false;
  }
  return device->type->close_file(device, handle) >= 0 || device_error_to_ps(device);
}

// Two lines, the first of which has begun.
std::string achieved_text(const std::string& shape, const screen_description& screen) {
  return format_text(
      "Dot Shape: '%s', Frequency: %f, Angle: %f\n"
      "    Deviated Frequency: %f, Frequency Inacc: %f, Angle Inacc: %f\n",
      shape.c_str(), screen.frequency, screen.angle, screen.deviated_frequency,
      screen.frequency_inaccuracy, screen.angle_inaccuracy);
}

std::string spot_usage_text(const std::string& shape, const screen_entry& entry) {
  const screen_description& screen = entry.description;
  const float* angles = system_params.ScreenAngles;
  std::string text;
  // Angles are compared within a quarter turn, so 105 degrees matches a system angle of 15. The
  // match is exact, hence the cast to float: 18.4 as a double would not equal the same number kept
  // as a float.
  if (entry.colorant >= 0 &&
      !std::count(angles, angles + 4, float(reduce_angle(screen.angle, 90)))) {
    text = format_text("***** Unoptimized screen angle (would optimize %f, %f, %f, %f)\n",
                       angles[0], angles[1], angles[2], angles[3]);
  }
  // A value that lies exactly on its limit is not marked.
  if (screen.frequency_inaccuracy > system_params.ScreenFrequencyAccuracy ||
      screen.angle_inaccuracy > system_params.ScreenAngleAccuracy) {
    text += "*****  ";
  }
  return text + "  " + achieved_text(shape, screen);
}

}  // namespace

std::string screen_display_name(std::string_view pdf_name, std::string_view spot_name) {
  // The same shapes, which PDF calls otherwise.
  static constexpr std::pair<std::string_view, std::string_view> kAliases[] = {
      {"SimpleDot", "Round"},
      {"Round", "Euclidean"},
      {"Line", "LineAdobe"},
      {"Rhomboid", "RhomboidAdobe"}};
  std::string name = spot_function_display_name(spot_name);
  // Both names must match one pair. A halftone that asked for "Round" and got the spot function
  // "Euclidean" shows both names, while "Round" with any other function shows only that
  // function's.
  if (!std::ranges::count(kAliases, std::pair(pdf_name, spot_name))) return name;
  return name + format_text(" [%s(PDF)]", spot_function_display_name(pdf_name).c_str());
}

bool log_screen_search(double frequency) {
  return write_info(format_text("Searching for a screen set for frequency: %f\n", frequency));
}

bool log_screen_about_to_generate(const std::string& shape, const screen_description& screen) {
  return write_info(
      format_text("About to generate a screen: Freq: %f, Angle: %f, Spot Function: '%s'\n",
                  screen.frequency, screen.angle, shape.c_str()));
}

bool log_screen_finished(const std::string& shape, const screen_description& screen) {
  return write_info("Finished generating screen:\n    " + achieved_text(shape, screen));
}

std::string screen_usage_text(const screen_entry& entry) {
  const form_key& key = entry.form->key;
  bool special = key.accurate || entry.for_colorant || key.technique != Technique::none;
  if (!special || entry.form->is_pattern()) return {};
  std::string shape = screen_display_name(entry.halftone_name, key.name);
  // Only a form without thresholds, and not of the tds technique, has a ruling and an angle worth
  // telling. The rest get one line with shape and colour.
  if (key.technique != Technique::tds && !entry.form->has_thresholds()) {
    return spot_usage_text(shape, entry);
  }
  constexpr const char* kColors[] = {"Cyan", "Magenta", "Yellow", "Black", "Default"};
  // An index of 5 or more is beyond the names here and falls back on the colorant's own name.
  const char* color = key.technique == Technique::tds && key.color_index < std::size(kColors)
                          ? kColors[key.color_index]
                          : entry.colorant_name.c_str();
  return format_text(" Dot Shape: '%s'   Color: %s\n", shape.c_str(), color);
}

bool report_screen_usage(const std::string& lines) {
  usage_reported |= !lines.empty();
  return lines.empty() || write_info("Screen Usage:\n" + lines);
}

void halftone_report_close() {
  // The flag is cleared even if there is no device, so a second call does nothing until new lines
  // are reported.
  device_entry* device = std::exchange(usage_reported, false) ? progress_device() : nullptr;
  if (device) device->type->delete_file(device, nullptr);
}

}  // namespace rip
