// Page buffers without bands, which read as bare paper.
#pragma once

#include <string>

#include "core/devices/os_device.h"
#include "core/pagedev/buffers/page_buffer.h"

namespace rip {

// One bit a pixel at 72 dpi, on media of 200 by 200.
inline PageDescription plain_page(int32_t width, int32_t height) {
  PageDescription page;
  PageHeader& header = page.header;
  header.page_header_version = PageHeader::kVersion;
  header.x_resolution = header.y_resolution = 72;
  header.media_width = header.media_height = 200;
  header.image_width = width;
  header.image_height = header.band_height = height;
  header.data_width = (width + 31) / 32 * 32;
  header.bytes_in_line = header.data_width / 8;
  header.bytes_in_band = header.bytes_in_line * height;
  header.max_band = header.num_channels = header.interleaving_style = header.raster_depth = 1;
  header.plugin_decompression = -1;
  set_page_text(page.device_name, "Setter");
  set_page_text(page.add_colorant().name, "Black");
  return page;
}

// The folder ends in a separator.
inline bool write_page(const std::string& folder, const std::string& name,
                       const PageDescription& page) {
  PrivateOsDevice files(folder);
  PageBuffer file;
  return file.open(files.entry(), name, kOpenWrite | kOpenCreate | kOpenTruncate) ==
             DeviceError::none &&
         file.set_page(page) == DeviceError::none && file.close(false) == DeviceError::none;
}

}  // namespace rip
