// Pages printed through the TIFF plug-in as the program prints them, and read back by libtiff's
// tools.
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <csignal>
#include <cstring>
#include <filesystem>
#include <sstream>

#include "core/seams/job_control.h"
#include "host/plugins/device_output.h"
#include "host/plugins/device_plugin.h"
#include "plugins/tiffout/tiff_config.h"
#include "tests/platform/test_folder.h"
#include "tests/plugins/tiff_reader.h"

namespace rip {
namespace {

using plugin::tiffout::TiffConfig;

constexpr int kWidth = 1003, kHeight = 211, kBand = 64;

struct Colours {
  const char* name;
  int channels, depth, style;
  int photometric;
};
constexpr Colours kColours[] = {{"bilevel", 1, 1, 1, 0},       {"grey", 1, 8, 1, 0},
                                {"RGB", 3, 8, 2, 2},           {"CMYK", 4, 8, 2, 5},
                                {"planes of RGB", 3, 8, 3, 2}, {"planes of CMYK", 4, 8, 3, 5}};

// One page and all that belongs to it.
class Page {
 public:
  explicit Page(const Colours& colours) : colours(colours) {
    static std::string message;
    static const std::unique_ptr<DevicePlugin> loaded =
        DevicePlugin::load(BINARY_ROOT "/", "plugins/", "tiffout.i32", message);
    if (!loaded) throw std::runtime_error(message);
    device = loaded.get();
    host_services.monitor = [this](std::string_view text) { monitor += text; };
    device->select(device->devices().at(0));
    record = device->default_config().value();
    set(config().folder, folder.path());

    header.page_header_version = PageHeader::kVersion;
    header.x_resolution = header.y_resolution = 600;
    header.image_width = kWidth;
    header.image_height = kHeight;
    const int bits = kWidth * colours.depth * (colours.style == 2 ? colours.channels : 1);
    header.data_width = (bits + 31) / 32 * 32;
    header.num_channels = colours.channels;
    header.raster_depth = colours.depth;
    header.interleaving_style = colours.style;
    set(header.job_name, "1. Brochure");
    set(header.color_name, "Composite");
    header.device_config = record.values.data();
    fill_raster();
  }
  ~Page() { host_services.monitor = nullptr; }

  template <size_t size>
  static void set(char (&field)[size], const std::string& text) {
    std::memset(field, 0, size);
    text.copy(field, size - 1);
  }
  TiffConfig& config() { return *reinterpret_cast<TiffConfig*>(record.values.data()); }

  size_t line_words() const { return size_t(header.data_width / 32) * size_t(planes()); }
  uint8_t* line(int y) {
    return reinterpret_cast<uint8_t*>(raster.data() + size_t(y) * line_words());
  }

  // Prints the page, or as much of it as the device takes.
  int print(int lines = kHeight, bool failed = false) {
    DeviceOutput output(*device);
    int result = output.open(header, kBand, 2);
    for (int y = 0; result >= 0 && y < lines; y += kBand) {
      result = output.band(raster.data() + size_t(y) * line_words(), std::min(kBand, lines - y));
      while (result > 1) result = output.poll();
    }
    const int closed = output.close(failed || result < 0);
    return result < 0 ? result : closed;
  }

  std::vector<std::string> files() const {
    std::vector<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(folder.path())) {
      names.push_back(entry.path().filename());
    }
    return names;
  }

  int planes() const { return colours.style == 3 ? colours.channels : 1; }

  // The pixels of a row in one plane, as an uncompressed file has them.
  std::vector<uint8_t> expected_row(int y, int plane) {
    const uint8_t* from = line(y) + plane * (header.data_width / 8);
    if (colours.depth == 8) return {from, from + kWidth * colours.channels / planes()};
    std::vector<uint8_t> row;
    for (int i = 0; i < (kWidth + 7) / 8; i++) row.push_back(from[i ^ 3]);
    return row;
  }

  const Colours& colours;
  TestFolder folder;
  DevicePlugin* device;
  PluginConfig record;
  PageHeader header = {};
  std::vector<uint32_t> raster;
  std::string monitor;

 private:
  // Blank lines, long runs that lines have in common, and noise.
  void fill_raster() {
    raster.resize(line_words() * kHeight);
    uint32_t random = 1;
    for (int y = 0; y < kHeight; y++) {
      for (size_t i = 0; i < line_words() * 4; i++) {
        random = random * 1664525 + 1013904223;
        const bool noise = y % 16 < 4 && i % 64 < 20;
        const bool run = y % 16 > 7 && (i + size_t(y) / 16) % 100 < 40;
        line(y)[i] = noise ? uint8_t(random >> 24) : run ? 0xFF : 0;
      }
    }
  }
};

// What one of libtiff's tools has to say, but for its wonder at the two tags of picture servers.
std::string complaints_of(const std::string& command) {
  std::string rest;
  std::istringstream lines(output_of(command));
  for (std::string line; std::getline(lines, line);) {
    const bool known = line.find("tag 32781 ") != line.npos || line.find("tag 351 ") != line.npos;
    if (!known) rest += line + "\n";
  }
  return rest;
}

TiffFile decoded(const std::string& path) {
  const std::string plain = path + ".plain";
  EXPECT_EQ(complaints_of("tiffcp -c none -f msb2lsb " + path + " " + plain), "");
  TiffFile file(plain);
  std::filesystem::remove(plain);
  return file;
}

void expect_pixels(Page& page, const TiffFile& file) {
  const std::vector<uint8_t> data = file.data();
  auto from = data.begin();
  for (int plane = 0; plane < page.planes(); plane++) {
    for (int y = 0; y < kHeight; y++) {
      std::vector<uint8_t> expected = page.expected_row(y, plane);
      ASSERT_GE(size_t(data.end() - from), expected.size()) << "row " << y << " is missing";
      std::vector<uint8_t> row(from, from + int64_t(expected.size()));
      from += int64_t(expected.size());
      if (page.colours.depth == 1) {  // what follows the last pixel does not count
        row.back() &= 0xFF << (8 - kWidth % 8);
        expected.back() &= 0xFF << (8 - kWidth % 8);
      }
      ASSERT_EQ(row, expected) << "row " << y << " of plane " << plane;
    }
  }
  EXPECT_EQ(from, data.end());
}

TEST(TiffOut, WritesWhatLibtiffReads) {
  for (const Colours& colours : kColours) {
    Page page(colours);
    const std::vector<uint32_t> before = page.raster;
    std::vector<std::string> compressions = {"None", "Packbits", "LZW"};
    if (colours.depth == 1) {
      compressions.insert(compressions.end(), {"CCITT Huffman", "CCITT Group 3", "CCITT Group 4"});
    }
    int turn = 0;
    for (const std::string& compression : compressions) {
      // Byte order, bit order and strips change so that each meets each.
      for (const int variant : {turn, 7 - turn}) {
        SCOPED_TRACE(colours.name + (", " + compression) + ", " + std::to_string(variant));
        TiffConfig& config = page.config();
        Page::set(config.compression, compression);
        config.reverse_bits = variant & 1;
        Page::set(config.byte_order, variant & 2 ? "Macintosh" : "IBM PC");
        Page::set(config.format, variant & 4 ? "Single strip" : "Multiple strips");
        ASSERT_EQ(page.print(), 0) << page.monitor;
        const std::string path = page.folder / "TIFF00.TIF";
        expect_pixels(page, decoded(path));
        const TiffFile file(path);
        EXPECT_EQ(file.big_endian, (variant & 2) != 0);
        EXPECT_EQ(file.value(262), uint32_t(colours.photometric));
        EXPECT_EQ(file.value(284), colours.style == 3 ? 2u : 0u);
        EXPECT_EQ(page.files().size(), 1u);
        std::filesystem::remove(path);
        if (HasFailure()) return;
      }
      turn = (turn + 1) % 4;
    }
    EXPECT_EQ(page.raster, before) << "the program's lines were changed";
  }
}

}  // namespace
}  // namespace rip
