// The arrangements of colours and bits that output devices take.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "host/plugins/device_plugin.h"

namespace rip {

// A plug-in's record with its three texts, for which its own words are null.
struct DeviceRasterFormat : RasterFormat {
  std::string space = "DeviceGray";
  std::string procedure = "{{}{}{}}cvlit";
  std::string family_name = "DeviceGray";
};
using RasterFormatList = std::vector<DeviceRasterFormat>;

DeviceRasterFormat GetDefaultRasterFormat();  // one bit of gray
// Fills in what the format's kind stands for.
void NormaliseRasterFormat(DeviceRasterFormat& format);

// Both enter the formats' colorants in the table of families, under the name of the device type.
RasterFormatList BuildRasterFormatList(DevicePlugin& plugin, std::string_view type_name);
RasterFormatList PreviewRasterFormats(std::string_view type_name, std::string_view plugin_name);

// The format that these values of a device's configuration ask for; false when it doesn't say.
bool device_query_raster_format(DevicePlugin& plugin, std::span<const uint32_t> values,
                                DeviceRasterFormat& format);

}  // namespace rip
