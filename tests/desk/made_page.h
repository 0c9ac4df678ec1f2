// Page buffers of any shape with samples that a formula gives, for whatever reads them.
#pragma once

#include <cstring>
#include <functional>
#include <string>
#include <vector>

#include "core/devices/os_device.h"
#include "core/pagedev/buffers/page_buffer.h"

namespace rip {

// Builds page buffers whose samples can be recomputed from position alone, so that a reader's
// output can be checked without stored images. The fields fix the page's shape; description()
// turns them into a header and colorants, and write() sizes and fills each band from that header
// before writing it out. sample() is the one source of pixel values, which put_line() packs into a
// band unless the caller's fill replaces it.
struct MadePage {
  int depth = 1, style = 1, channels = 1;
  const char* family = "DeviceCMYK";
  // Recorded in the header only; the samples are not inverted for it.
  bool negative = false;
  int width = 601, height = 203, band_height = 37;
  int first_ink = 0;  // tells the pages of a set apart
  int plugin_decompression = -1;

  int sample(int channel, int x, int y) const {
    // The x * y term keeps rows from being shifted copies of each other. At x 10, y 5 in ink 0 the
    // sum is 70 + 65 + 10 = 145, which is stored as 145 at depth 8 and as 0 at depth 1.
    const int value = (x * 7 + y * 13 + x * y / 5 + (first_ink + channel) * 101) % 256;
    return depth == 8 ? value : value > 150;
  }
  // Of 255. The first three are cyan, magenta and yellow, or red, green and blue.
  int colour(int channel, int part) const {
    const int ink = first_ink + channel;
    if (ink >= 3) return (ink * 40 + part * 90) % 256;
    // For ink 0 this gives 0, 255, 255 in a CMYK page and 255, 0, 0 in an RGB one.
    return (ink == part) == is_rgb() ? 255 : 0;
  }
  bool is_rgb() const { return family == std::string_view("DeviceRGB"); }

  PageDescription description() const {
    PageDescription page;
    PageHeader& header = page.header;
    header.page_header_version = PageHeader::kVersion;
    header.x_resolution = header.y_resolution = 300;
    header.image_width = header.raster_width = width;
    header.image_height = header.raster_height = height;
    header.num_channels = channels;
    header.interleaving_style = style;
    header.raster_depth = depth;
    header.image_negate = negative;
    // Lines are padded to whole 32-bit words: 601 one-bit pixels take 19 words, or 76 bytes.
    header.bytes_in_line = (width * depth * (style == 2 ? channels : 1) + 31) / 32 * 4;
    header.data_width = 8 * header.bytes_in_line;
    header.band_height = band_height;
    header.bytes_in_band = band_height * header.bytes_in_line * (style == 3 ? channels : 1);
    // Rounded up, so 203 lines in bands of 37 make 6 bands; style 4 has that many for each
    // channel.
    header.max_band = (height + band_height - 1) / band_height * (style == 4 ? channels : 1);
    header.compressed = 7;
    header.plugin_decompression = plugin_decompression;
    set_page_text(header.colorant_family, family);
    set_page_text(header.job_name, "1. Job (C)");
    for (int channel = 0; channel < channels; ++channel) {
      PageColorant& colorant = page.add_colorant();
      colorant.channel = channel;
      set_page_text(colorant.name, first_ink + channel == 0 ? "Cyan" : "Spot");
      for (int part = 0; part < 3; ++part) {
        colorant.srgb_equivalent[part] = float(colour(channel, part)) / 255;
      }
    }
    return page;
  }

  void put_line(int channel, int y, uint8_t* line) const {
    for (int x = 0; x < width; ++x) {
      const auto value = uint8_t(sample(channel, x, y));
      // The ^ 3 reverses the bytes within each 32-bit word, and the padding keeps it inside the
      // line. Bits are ORed in, so the line must start zeroed.
      if (depth == 1) line[x / 8 ^ 3] |= uint8_t(value << (7 - x % 8));
      if (depth == 8) line[style == 2 ? x * channels + channel : x] = value;
    }
  }

  // `fill` may take the formula's place.
  bool write(const std::string& folder, const std::string& name,
             const std::function<void(std::vector<uint8_t>& band)>& fill = {}) const {
    PrivateOsDevice files(folder);
    PageBuffer file;
    const PageDescription page = description();
    bool good = file.open(files.entry(), name, kOpenWrite | kOpenCreate | kOpenTruncate) ==
                    DeviceError::none &&
                file.set_page(page) == DeviceError::none;
    file.set_compression_ratio(1);
    const int bands = (height + band_height - 1) / band_height;
    for (int index = 0; good && index < page.header.max_band; ++index) {
      // The last band holds only what is left, 18 lines by default.
      const int top = index % bands * band_height, lines = std::min(band_height, height - top);
      const int line_bytes = page.header.bytes_in_line;
      std::vector<uint8_t> band(size_t(lines * line_bytes * (style == 3 ? channels : 1)));
      for (int channel = 0; channel < channels && !fill; ++channel) {
        if (style == 4 && channel != index / bands) continue;
        for (int y = 0; y < lines; ++y) {
          // Style 3 stacks the channels' planes by the band's actual line count, so a short last
          // band has no gaps.
          put_line(channel, top + y,
                   &band[size_t((style == 3 ? channel * lines + y : y) * line_bytes)]);
        }
      }
      // The band arrives zeroed and at its final size.
      if (fill) fill(band);
      good = file.write_band(index, band) == DeviceError::none;
    }
    return good && file.close(false) == DeviceError::none;
  }
};

}  // namespace rip
