// The table of colorant families.
#include "app/managers/colorant_families.h"

#include <algorithm>

namespace rip {
namespace {

constexpr const char* kFamiliesFile = "ConfigDIR/ColorantData";

FwCfgResult read_colorants(const FwCfgNode& members, void* data) {
  bool found = FwCfgGenericFind(members, "Names", static_cast<Colorant*>(data)->names);
  return found ? FwCfgResult::ok : FwCfgResult::key_missing;
}
void write_colorants(FwCfgNode& members, const void* data) {
  WriteConfigTexts(members, "Names", static_cast<const Colorant*>(data)->names);
}

constexpr ConfigKey kKnownColorantKeys[] = {
    RIP_KEY(Colorant, srgb, "/sRGB"),
    RIP_KEY(Colorant, presence, "/Presence"),
    RIP_KEY(Colorant, type, "/ColorantType"),
};
constexpr FwCfgSubRecord kColorantLists[] = {{.read = read_colorants, .write = write_colorants}};
constexpr FwCfgRecordDescriptor kKnownColorant = {"Colorants", kKnownColorantKeys, kColorantLists};

constexpr ConfigKey kTypeKeys[] = {
    RIP_KEY(ColorantDeviceType, type, "/DeviceType"),
    RIP_KEY(ColorantDeviceType, plugin, "/Plugin"),
    RIP_KEY(ColorantDeviceType, custom_conversions, "/CustomConversions"),
};
constexpr FwCfgSubRecord kTypeLists[] = {RIP_LIST(ColorantDeviceType, colorants, kKnownColorant)};
constexpr FwCfgRecordDescriptor kType = {"DeviceTypes", kTypeKeys, kTypeLists};

constexpr ConfigKey kFamilyKeys[] = {RIP_KEY(ColorantFamily, name, "/ColorantFamilyName")};
constexpr FwCfgSubRecord kFamilyLists[] = {RIP_LIST(ColorantFamily, types, kType)};
constexpr FwCfgRecordDescriptor kFamily = {"ColorantFamilies", kFamilyKeys, kFamilyLists};

std::vector<ColorantFamily> families;

std::vector<Colorant> usual_colorants(std::string_view space) {
  constexpr int32_t kPresent = 2, kProcess = 1, kBlack = 2;
  if (space == "DeviceGray") return {{{0, 0, 0}, kPresent, kBlack, {"Gray"}}};
  if (space == "DeviceRGB") {
    return {{{1, 0, 0}, kPresent, kProcess, {"Red"}},
            {{0, 1, 0}, kPresent, kProcess, {"Green"}},
            {{0, 0, 1}, kPresent, kProcess, {"Blue"}}};
  }
  if (space != "DeviceCMYK") return {};
  return {{{0, 1, 1}, kPresent, kProcess, {"Cyan"}},
          {{1, 0, 1}, kPresent, kProcess, {"Magenta"}},
          {{1, 1, 0}, kPresent, kProcess, {"Yellow"}},
          {{0, 0, 0}, kPresent, kBlack, {"Black"}}};
}

}  // namespace

constinit const FwCfgRecordDescriptor kColorantFamiliesRecord =
    kConfigList<ColorantFamily, kFamily>;

void LoadColorantFamilies() {
  if (ReadConfigRecord(kFamiliesFile, kColorantFamiliesRecord, &families) == FwCfgResult::ok)
    return;
  KeepBadConfigFile(kFamiliesFile);
  families.clear();
}

std::span<const ColorantFamily> ColorantFamilies() {
  return families;
}

bool RegisterColorantDeviceType(std::string_view name, ColorantDeviceType type) {
  auto family = std::ranges::find_if(families, [&](const auto& one) { return one.name == name; });
  if (family == families.end()) family = families.insert(family, {name, {}});
  for (const ColorantDeviceType& known : family->types) {
    if (known.type == type.type && known.plugin == type.plugin) return false;
  }
  family->types.push_back(std::move(type));
  static_cast<void>(WriteConfigRecord(kFamiliesFile, kColorantFamiliesRecord, &families));
  return true;
}

std::vector<Colorant> DefaultProcessColorants(std::string_view space,
                                              std::span<const int64_t> positions) {
  const std::vector<Colorant> usual = usual_colorants(space);
  std::vector<Colorant> ordered;
  for (size_t k = 0; k < usual.size(); ++k) {
    auto component =
        static_cast<size_t>(std::ranges::find(positions, int64_t(k + 1)) - positions.begin());
    ordered.push_back(usual[component < std::min(positions.size(), usual.size()) ? component : k]);
  }
  return ordered;
}

std::string_view ColorSpaceDisplayName(std::string_view family) {
  if (family == "DeviceGray") return "Monochrome";
  return family == "DeviceRGB" ? "RGB" : (family == "DeviceCMYK" ? "CMYK" : family);
}

}  // namespace rip
