// Checks measurements against a set, and gives them to its channels.
#include "calibration/calibration_import.h"

#include <algorithm>

#include "calibration/import_file.h"
#include "calibration/record_text.h"
#include "calibration/services.h"
#include "framework/dv_files.h"

namespace rip {
namespace {

using Colorants = std::vector<MeasuredColorant>;

// The first run of digits, without zeros before it.
std::string_view number_in(std::string_view name) {
  constexpr const char* kDigits = "0123456789";
  name.remove_prefix(std::min(name.find_first_of(kDigits), name.size()));
  name = name.substr(0, name.find_first_not_of(kDigits));
  return name.substr(std::min(name.find_first_not_of('0'), name.size()));
}

bool can_convert(const calset_open_set& open, std::string_view channel,
                 const MeasuredColorant& colorant) {
  const auto* served = open.profile ? calset_find_profile_channel(*open.profile, channel) : nullptr;
  return served &&
         calset_find_conversion_table(*served, *colorant.measurement_system, *colorant.filter);
}

std::vector<size_t> patches_for(const calset_open_set& open, const MeasuredColorant& colorant) {
  return caltarget_patches_of(open.target, calset_target_channel_for(open, colorant.name));
}

bool check(const calset_open_set& open, const MeasuredColorant& colorant) {
  if (!can_convert(open, colorant.name, colorant)) {
    return calibration_refuse(
        "Profile '%t' does not support the use of measurement system '%t' and filter '%t' with "
        "colorant '%t'",
        open.set->profile.text(), *colorant.measurement_system, *colorant.filter, colorant.name);
  }
  if (calset_target_channel_for(open, colorant.name).empty()) {
    return calibration_refuse("Unable to select target channel for import data colorant '%t'",
                              colorant.name);
  }
  const std::vector<size_t> patches = patches_for(open, colorant);
  for (size_t k = 0; k < std::min(patches.size(), colorant.readings.size()); ++k) {
    const std::string& name = colorant.readings[k].patch;
    if (!name.empty() && number_in(name) != number_in(open.target.patch_names[patches[k]])) {
      return calibration_refuse("Patch values for colorant '%t' do not match target",
                                colorant.name);
    }
  }
  return colorant.readings.size() == patches.size() ||
         calibration_refuse(
             "Unexpected number of readings (%d) for import data colorant '%t' - expected %d",
             int32_t(colorant.readings.size()), colorant.name, int32_t(patches.size()));
}

std::optional<Colorants> read_checked(const calset_open_set& open, std::string_view file) {
  const std::optional<std::string> text = read_record_text("%os%" + std::string(file));
  if (!text) return {};
  std::optional<Colorants> colorants =
      parse_import_file(*text, {open.owner, open.set->profile.text(), open.target.name});
  auto fits = [&](const MeasuredColorant& one) { return check(open, one); };
  return colorants && std::ranges::all_of(*colorants, fits) ? colorants : std::nullopt;
}

ChannelMapping mapping_of(const calset_open_set& open, const std::string& channel,
                          const Colorants& colorants) {
  ChannelMapping mapping = {channel, kNoChange, {}};
  for (const MeasuredColorant& colorant : colorants) {
    if (colorant.name == channel) mapping.colorant = channel;
    const bool same_strip =
        calset_target_channel_for(open, colorant.name) == calset_target_channel_for(open, channel);
    if (same_strip && can_convert(open, channel, colorant))
      mapping.choices.push_back(colorant.name);
  }
  mapping.choices.emplace_back(kNoChange);
  return mapping;
}

ImportedChannel imported(const calset_open_set& open, const std::string& channel,
                         const MeasuredColorant& colorant) {
  ImportedChannel result = {
      channel, colorant.name, *colorant.measurement_system, *colorant.filter, {}};
  for (size_t patch : patches_for(open, colorant)) {
    const float reading = colorant.readings[result.readings.size()].value;
    result.readings.push_back({caltarget_patch_value(open.target, patch), reading});
  }
  return result;
}

}  // namespace

std::optional<std::vector<ImportedChannel>> ImportCalibrationData(const calset_open_set& open,
                                                                  std::string_view file,
                                                                  const MappingDialog& dialog) {
  if (!DvFileExists(file)) {
    calibration_refuse("Unable to import data from file '%s' because it does not exist.", file);
    return {};
  }
  const std::optional<Colorants> colorants = read_checked(open, file);
  if (!colorants) {
    calibration_refuse("Unable to import data from file '%s'", file);
    return {};
  }
  std::vector<ChannelMapping> mappings;
  for (const CalsetChannel& channel : open.set->channels) {
    mappings.push_back(mapping_of(open, channel.name.text(), *colorants));
  }
  if (dialog && !dialog(mappings)) return {};
  std::vector<ImportedChannel> channels;
  for (const ChannelMapping& mapping : mappings) {
    auto colorant = std::ranges::find(*colorants, mapping.colorant, &MeasuredColorant::name);
    if (colorant != colorants->end())
      channels.push_back(imported(open, mapping.channel, *colorant));
  }
  return channels;
}

}  // namespace rip
