// From readings to lines.
#include "tools/calmeter/linearization_data.h"

#include <algorithm>
#include <cmath>

#include "framework/config/config_files.h"
#include "framework/dv_files.h"
#include "framework/paths.h"

namespace rip {
namespace {

// By Murray and Davies, in percent; no number where paper and solid are alike.
double dot_area(double density, double paper, double solid) {
  // With paper 0.1, solid 1.6 and density 0.4 this is 100 * 0.4988 / 0.9684, about 51.5.
  const double area = 100 * (1 - std::pow(10, paper - density)) / (1 - std::pow(10, paper - solid));
  // The inputs are tested as well as the result, because an infinite density could still give a
  // finite area. Equal paper and solid divide by zero and are caught here.
  const bool sound = std::isfinite(density + paper + solid + area);
  // A reading lighter than paper comes out below 0 and one darker than the solid above 100; both
  // are brought to the limit.
  return sound ? std::min(std::max(0.0, area), 100.0) : NAN;
}

std::vector<double> values_of(const MeasuredStrip& strip, const InstrumentReading& reading,
                              bool negative) {
  const size_t filter = strip.colorant.measurement().component;
  const double density = reading.components[filter];
  // The first patch of a strip is taken as the solid and the last as paper, the other way round
  // for a negative. There must be at least one reading; put_readings calls this from its loop over
  // them.
  double solid = strip.readings.front().components[filter];
  double paper = strip.readings.back().components[filter];
  if (negative) std::swap(solid, paper);
  switch (strip.type) {
    case MeasurementType::status_t:
      return {density};
    case MeasurementType::plus_dot:
      return {dot_area(density, paper, solid)};
    case MeasurementType::minus_dot:
      // The complement: a plus dot of 51.5 is a minus dot of 48.5, and NAN stays NAN.
      return {100 - dot_area(density, paper, solid)};
    case MeasurementType::visual:
    case MeasurementType::unknown:
      // No values: put_readings takes this as a reason to give up the whole text.
      return {};
    default:
      // The remaining types, reflectance among them, use the first three of the four components,
      // whatever the filter.
      return {reading.components, reading.components + 3};
  }
}

bool put_readings(std::string& text, const caltarget& target, const MeasuredStrip& strip,
                  bool negative) {
  size_t patch = strip.first_patch;
  for (const InstrumentReading& reading : strip.readings) {
    const std::vector<double> values = values_of(strip, reading, negative);
    if (values.empty() || !std::ranges::all_of(values, [](double v) { return std::isfinite(v); })) {
      return false;
    }
    // Patches are numbered through the target, so reading i of the strip belongs to first_patch +
    // i. A line looks like `"C1",51.510000'.
    text += '"' + target.patch_names[patch++] + '"';
    for (double value : values) text += FwFormat(FormatMode::plain, ",%f", value);
    text += '\n';
  }
  return true;
}

std::string simple_header(const caltarget& target) {
  std::string text =
      "# Linearization Data for target `" + target.name + "'\n# Colour Space " + target.channels[0];
  for (const std::string& channel : target.channels) text += ", " + channel;
  return text + '\n';
}

std::string header_of(const caltarget& target, const PendingInfo& pending, size_t colorants) {
  return "#Device: " + pending.device + "\n#Profile: " + pending.profile +
         "\n#Target: " + target.name + "\n#Colorants: " + std::to_string(colorants) + '\n';
}

std::string header_of(const MeasuredStrip& strip) {
  const Measurement& measurement = strip.colorant.measurement();
  return "\n#Colorant: " + strip.colorant.name + "\n#Measurement System: " + measurement.system +
         "\n#Filter: " + measurement.filter +
         "\n#Readings: " + std::to_string(strip.readings.size()) + '\n';
}

bool has_ink(const std::vector<float>& colour) {
  // 1 stands for no ink: 0.5 counts as ink, while 0.999995 does not, being within the tolerance.
  return std::ranges::any_of(colour, [](float value) { return std::abs(value - 1) >= 0.00001f; });
}

}  // namespace

std::optional<std::string> linearization_text(const caltarget& target, const PendingInfo& pending,
                                              const std::vector<MeasuredStrip>& strips) {
  const bool simple = pending.calmeter_type == PendingInfo::kSimple;
  // A simple target gets one header and no more; otherwise the file's header is followed by one
  // for each strip.
  std::string text = simple ? simple_header(target) : header_of(target, pending, strips.size());
  for (const MeasuredStrip& strip : strips) {
    if (!simple) text += header_of(strip);
    if (!put_readings(text, target, strip, pending.negative_print)) return {};
  }
  return text;
}

bool write_linearization_data(const std::string& path, const caltarget& target,
                              const PendingInfo& pending, const std::vector<MeasuredStrip>& strips,
                              Operator& op) {
  if (std::ranges::none_of(target.patch_colors, has_ink)) {
    return op.fail(Failure::data_file, "Bad target");
  }
  if (NativeFolderExists(path) || !NativeFolderExists(std::string(FwFileParent(path)))) {
    return op.fail(Failure::data_file, "Error opening file %s", path);
  }
  // Made whole in memory first, so readings that give no numbers fail before the file is touched.
  const std::optional<std::string> text = linearization_text(target, pending, strips);
  if (fwError error; !text || FwCfgWriteText(error, path, *text) != FwCfgResult::ok) {
    return op.fail(Failure::data_file, "Error writing to %s", path);
  }
  op.report(Failure::none, "The RIP may now import the linearization data");
  return true;
}

}  // namespace rip
