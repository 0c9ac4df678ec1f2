// What one output device offers.
#include "app/managers/colorant_selection.h"

#include <algorithm>

#include "app/managers/colorant_families.h"
#include "app/managers/output_devices.h"

namespace rip {
namespace {

constexpr int32_t kStylesOfFormat = 8;

// Labels have numbers: 0 is the kind's word alone, and these begin the others.
constexpr int kRunLengthLabels = 1, kScreeningLabels = 3, kDeliveryLabels = 7, kBothLabels = 10,
              kLabels = 22;

// Empty for a number that has none.
std::string label_of(SeparationStyleKind kind, int number) {
  constexpr const char* kWords[] = {"Monochrome", "Separations", "Colored separations",
                                    "Progressives", "Composite"};
  constexpr const char* kScreenings[] = {"Halftone", "Contone", "Externally screened",
                                         "Fixed halftone"};
  constexpr const char* kDeliveries[] = {"Pixel", "Band", "Frame"};
  const std::string word = kWords[kind], via = kind == kMonochrome ? "via " : "";
  if (number == 0) return word;
  if (number < kScreeningLabels) {
    return kind > kSeparations ? "" : word + (number == 1 ? " (8-bit RLE)" : " (10-bit RLE)");
  }
  if (number < kDeliveryLabels) return word + " (" + kScreenings[number - kScreeningLabels] + ")";
  if (number < kBothLabels) return word + " (" + via + kDeliveries[number - kDeliveryLabels] + ")";
  const int screening = (number - kBothLabels) / 3, delivery = (number - kBothLabels) % 3;
  if (delivery == 0 && (screening == 0 || screening == 3)) return "";  // one bit is no pixel
  return word + " (" + (screening == 3 ? "Fixed screen" : kScreenings[screening]) + ", " + via +
         kDeliveries[delivery] + ")";
}

int number_of(SeparationStyleKind kind, std::string_view label) {
  for (int number = 0; number < kLabels && !label.empty(); ++number) {
    if (label_of(kind, number) == label) return number;
  }
  return -1;
}

void describe(OutputStyle& style, std::string_view family, const RasterFormatList& formats) {
  const DeviceRasterFormat& own = style.format;
  bool screening = false, run_length = false, space = false, delivery = false;
  for (const DeviceRasterFormat& other : formats) {
    if (style.kind > kSeparations && other.space != own.space && own.space != "DeviceN") continue;
    screening |= other.screened != own.screened || other.depth != own.depth;
    run_length |= other.run_length && own.run_length && other.depth != own.depth;
    space |= other.space != own.space;
    delivery |=
        other.arrangement != own.arrangement && own.arrangement >= 2 && own.arrangement <= 4;
  }
  const int how = own.screened ? (own.depth == 1 ? 0 : 2) : (own.depth == 1 ? 3 : 1);
  const int way = static_cast<int>(own.arrangement) - 2;
  int number = delivery ? kDeliveryLabels + way : 0;
  if (screening) number = delivery ? kBothLabels + 3 * how + way : kScreeningLabels + how;
  if (run_length) number = kRunLengthLabels + (own.depth != 8);
  style.label = label_of(style.kind, number);
  if (style.label.empty()) style.label = label_of(style.kind, kScreeningLabels + how);
  style.calibration_family = style.kind <= kSeparations ? family : own.family_name;
  style.converts = space && family != own.space;
}

const ColorantFamily* family_named(std::string_view name) {
  for (const ColorantFamily& family : ColorantFamilies()) {
    if (family.name == name) return &family;
  }
  return nullptr;
}

const ColorantDeviceType* type_in(const ColorantFamily* family, std::string_view type,
                                  std::string_view plugin) {
  if (!family) return nullptr;
  for (const ColorantDeviceType& entry : family->types) {
    if (entry.type == type && entry.plugin == plugin) return &entry;
  }
  return nullptr;
}

}  // namespace

std::vector<std::string> ColorantSelection::family_names() const {
  std::vector<std::string> names;
  for (const ColorantFamily& family : ColorantFamilies()) {
    if (family.name != "DeviceN") names.push_back(family.name.text());
  }
  return names;
}

ColorantDeviceType ColorantSelection::colorants(std::string_view name) const {
  const ColorantFamily* family = family_named(name);
  const ColorantDeviceType* entry = type_in(family, type_, plugin_);
  if (!entry) entry = type_in(family, "TsnStandard", "TsnStandard");
  if (!entry && family && !family->types.empty()) entry = &family->types[0];
  ColorantDeviceType found = entry ? *entry : ColorantDeviceType();
  std::erase_if(found.colorants, [](const Colorant& colorant) { return colorant.names.empty(); });
  if (found.colorants.empty()) found.colorants = DefaultProcessColorants(name);
  return found;
}

std::vector<std::string> ColorantSelection::colorant_names(std::string_view family) const {
  std::vector<std::string> names;
  for (const Colorant& colorant : colorants(family).colorants) names.push_back(colorant.names[0]);
  return names;
}

std::vector<OutputStyle> ColorantSelection::output_styles(std::string_view name) const {
  const ColorantFamily* family = family_named(name);
  const bool several = family && !family->types.empty() && family->types[0].colorants.size() > 1;
  std::vector<OutputStyle> styles;
  for (int32_t place = 0; place < std::ssize(formats_); ++place) {
    const std::string& space = formats_[place].space;
    const int32_t first = several ? kSeparations : kMonochrome;
    const int32_t last = several && (space == name || space == "DeviceN") ? kComposite : first;
    for (int32_t kind = first; kind <= last; ++kind) {
      styles.push_back(*SelectOutputStyle(name, place * kStylesOfFormat + kind));
    }
  }
  return styles;
}

std::optional<OutputStyle> ColorantSelection::SelectOutputStyle(std::string_view family,
                                                                int32_t number) const {
  const int32_t place = number / kStylesOfFormat, kind = number % kStylesOfFormat;
  if (number < 0 || place >= std::ssize(formats_) || kind > kComposite) return {};
  const DeviceRasterFormat& format = formats_[place];
  OutputStyle style = {number, SeparationStyleKind(kind), format,
                       format.kind == 0 ? place + 1 : -(place + 1)};
  describe(style, family, formats_);
  return style;
}

std::optional<ColorantSelection> ColorantSelectionForDevice(std::string_view name) {
  const OutputDeviceRecord* device = find_device_record(name);
  if (!device) return {};
  return ColorantSelection(device->type->name, device->plugin->name, device->type->formats);
}

size_t CountColorantFamilies(std::string_view device) {
  std::optional<ColorantSelection> selection = ColorantSelectionForDevice(device);
  return selection ? selection->family_names().size() : 0;
}

bool OutputStyleLabelCovers(SeparationStyleKind kind, std::string_view special,
                            std::string_view general) {
  const int a = number_of(kind, special), b = number_of(kind, general);
  if (b == 0 || a == b) return true;
  if (b >= kScreeningLabels && b < kDeliveryLabels) return a > 3 * b && a <= 3 * b + 3;
  return b >= kDeliveryLabels && b < kBothLabels && a >= kBothLabels && (a - b) % 3 == 0;
}

}  // namespace rip
