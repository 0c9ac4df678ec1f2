// The printer's resolutions, media and colours.
#include "plugins/jetprint/description.h"

#include "plugins/support/output_device.h"

namespace rip::plugin::jetprint {

// Fills the program's blocks with what the printer can do. One function gives the device's name,
// resolutions, media and limits, the other gives one colour mode for each index. Both test the
// block's layout or size before they write, since an older block may lack the fields. The colour
// modes are asked for one by one, and an index without a mode is no failure: the answer is true
// with `found` unset.
bool describe_device(const DescribeDeviceBlock& block) {
  constexpr int32_t kLayout = 3, kResolutions[] = {300, 600}, kScreenFrequency = 5300000;
  DeviceConfig& config = *block.config;
  PluginCapabilities& capabilities = *block.capabilities;
  if (config.layout < kLayout || capabilities.layout < kLayout) return false;
  give_text(kProductName, config.name, sizeof config.name);
  config.flags = kDeviceHasNoCassettes | kDeviceWidth0 | kDeviceLength0;
  config.x_count = config.y_count = int32_t(std::size(kResolutions));
  for (size_t i = 0; i < std::size(kResolutions); ++i) {
    config.x_resolutions[i] = config.y_resolutions[i] = kResolutions[i];
    capabilities.x_values[i] = kScreenFrequency;
  }
  config.device_class = 2;
  config.media_width = 11.69f;
  config.media_length = 16.54f;
  config.spare1[1] = config.make_device = 0;
  config.media_flags = kMediaIsUnmanaged;
  capabilities.x_resolution = capabilities.y_resolution = 600;
  capabilities.exposure = -1;  // none
  capabilities.cassette = 0;
  capabilities.x_index = config.layout;
  return true;
}

// Gray, which also takes separations, and CMYK with the planes of a band one behind the other.
bool describe_colour_mode(RasterFormatBlock& block) {
  if (block.tag < RasterFormat::kTag || block.size < RasterFormat::kSize) return false;
  block.found = block.index == 0 || block.index == 1;
  if (!block.found) return true;
  const bool gray = block.index == 0;
  RasterFormat& format = block.format;
  // The whole format is replaced, which clears the fields that are not named. The three text
  // pointers are carried over, because they lead to the program's buffers, which are filled below.
  format = {.arrangement = gray ? 1 : 3,
            .spare13 = 1,
            .depth = 8,
            .colour_space = format.colour_space,
            .most_spots = gray ? INT32_MAX : 0,
            .ordering = gray ? 2 : 1,
            .colorant_procedure = format.colorant_procedure,
            .family = format.family};
  // The four inks get the numbers 1 to 4 in the order of the planes. Gray leaves the list as the
  // assignment above made it.
  for (int i = 0; i < 4 && !gray; ++i) format.colorants[i] = i + 1;
  for (char* name : {format.colour_space, format.family}) {
    give_text(gray ? "DeviceGray" : "DeviceCMYK", name, RasterFormat::kTextSize);
  }
  give_text("{ {} {} {} } cvlit", format.colorant_procedure, RasterFormat::kTextSize);
  return true;
}

}  // namespace rip::plugin::jetprint
