// What one output device offers: its colour spaces, the colorants of each, and the ways in which
// its raster formats can deliver them.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "app/managers/colorant_families.h"
#include "app/managers/raster_formats.h"

namespace rip {

enum SeparationStyleKind : int32_t {
  kMonochrome = 0,
  kSeparations = 1,
  kColoredSeparations = 2,
  kProgressives = 3,
  kComposite = 4,
};

// A raster format, used in one of those ways.
struct OutputStyle {
  int32_t number;  // eight times the format's place in its list, and the kind
  SeparationStyleKind kind;
  DeviceRasterFormat format;
  int32_t format_number;  // from 1; negative for a format that its own kind describes

  // The shortest that tells the format from the device's others.
  std::string label = {};
  std::string calibration_family = {};
  bool converts = false;  // the family is not the format's colour space, as it is for another's

  int32_t levels() const { return format.depth == 8 ? 256 : (format.depth == 10 ? 1024 : 2); }
  bool is_whole() const { return kind == kMonochrome || kind == kComposite; }
  int32_t most_spots() const { return is_whole() ? int32_t(format.most_spots) : INT32_MAX; }
  int32_t fewest_spots() const { return is_whole() ? int32_t(format.fewest_spots) : 0; }
  int32_t ordering() const { return is_whole() ? int32_t(format.ordering) : 14; }
  bool takes_no_color_setup() const { return kind == kSeparations || format.spare23 != 0; }
};

class ColorantSelection {
 public:
  ColorantSelection(std::string_view type, std::string_view plugin, RasterFormatList formats)
      : type_(type), plugin_(plugin), formats_(std::move(formats)) {}

  // Of the whole table, but for "DeviceN".
  std::vector<std::string> family_names() const;
  // Each has a name.
  ColorantDeviceType colorants(std::string_view family) const;
  std::vector<std::string> colorant_names(std::string_view family) const;

  std::vector<OutputStyle> output_styles(std::string_view family) const;
  std::optional<OutputStyle> SelectOutputStyle(std::string_view family, int32_t number) const;

 private:
  std::string type_, plugin_;
  RasterFormatList formats_;
};

// Nothing for a device that is not installed.
std::optional<ColorantSelection> ColorantSelectionForDevice(std::string_view device);
size_t CountColorantFamilies(std::string_view device);

// Whether a style that is called `general` is what was once called `special`.
bool OutputStyleLabelCovers(SeparationStyleKind kind, std::string_view special,
                            std::string_view general);

}  // namespace rip
