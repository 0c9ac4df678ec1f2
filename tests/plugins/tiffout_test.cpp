// Pages printed through the TIFF plug-in as the program prints them, and read back by libtiff's
// tools.
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <csignal>
#include <cstring>
#include <filesystem>
#include <random>
#include <sstream>

#include "core/host_services.h"
#include "host/plugins/device_output.h"
#include "host/plugins/device_plugin.h"
#include "platform/clock.h"
#include "plugins/tiffout/tiff_config.h"
#include "tests/platform/test_folder.h"
#include "tests/plugins/tiff_reader.h"
#include "tests/tools/places.h"

namespace rip {
namespace {

using plugin::tiffout::TiffConfig;

// Prints made-up pages through the loaded plug-in and compares the files with the raster they came
// from. A Page holds the settings, the header and the lines; print hands them over in bands, and
// expect_pixels checks the result, after decoded has unpacked it where needed. The taller pages go
// through print_tall or are offered as a WholePage that the device fetches from. The sizes leave
// remainders: 1003 pixels end with 3 in the last byte of a bilevel row, and 211 lines make three
// bands of 64 and one of 19.
constexpr int kWidth = 1003, kHeight = 211, kBand = 64;

// Style 2 mixes the channels within a pixel, and style 3 puts the planes of a band one after the
// other. The photometric value is what tag 262 must say. Page keeps a reference to its entry, so
// an entry has to outlive the page.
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
    // The plug-in is loaded once and serves the later pages too, so what it keeps goes from page
    // to page. The message is static as well, because a failed load is reported again by the pages
    // that follow.
    static const std::unique_ptr<DevicePlugin> loaded =
        DevicePlugin::load(in_build(""), "plugins/", "tiffout.i32", message);
    if (!loaded) throw std::runtime_error(message);
    device = loaded.get();
    // The monitor is shared and points to this page until the destructor takes it away, so two
    // pages must not be alive at once.
    host_services.monitor = [this](std::string_view text) { monitor += text; };
    device->select(device->devices().at(0));
    record = device->default_config().value();
    set(config().folder, folder.path());

    header.page_header_version = PageHeader::kVersion;
    header.x_resolution = header.y_resolution = 600;
    header.image_width = kWidth;
    header.image_height = kHeight;
    const int bits = kWidth * colours.depth * (colours.style == 2 ? colours.channels : 1);
    // Lines end on whole words of 32 bits: 1003 bits become 1024, and the 24072 bits of an RGB
    // line become 24096.
    header.data_width = (bits + 31) / 32 * 32;
    header.num_channels = colours.channels;
    header.raster_depth = colours.depth;
    header.interleaving_style = colours.style;
    set(header.job_name, "1. Brochure");
    set(header.color_name, "Composite");
    // The header points into the record, so changes made through config count for the next print
    // without being copied. The record must not be given other storage.
    header.device_config = record.values.data();
    fill_raster();
  }
  ~Page() { host_services.monitor = nullptr; }

  template <size_t size>
  static void set(char (&field)[size], const std::string& text) {
    // Clearing the field first ends the text, since copy adds no terminator. A text that is too
    // long is cut to leave room for one.
    std::memset(field, 0, size);
    text.copy(field, size - 1);
  }
  TiffConfig& config() { return *reinterpret_cast<TiffConfig*>(record.values.data()); }

  size_t line_words() const { return size_t(header.data_width / 32) * size_t(planes()); }
  // With planes this is where a band begins if y is its first line. Within the band the lines are
  // arranged differently, as expected_row works out.
  uint8_t* line(int y) {
    return reinterpret_cast<uint8_t*>(raster.data() + size_t(y) * line_words());
  }

  // Prints the page, or as much of it as the device takes.
  int print(int lines = kHeight, bool failed = false) {
    DeviceOutput output(*device);
    // From here on a negative result is an error, and a positive one says how many bands the
    // device still holds. With two buffers, the loop waits until at most one is held before it
    // gives the next.
    int result = output.open(header, kBand, 2);
    for (int y = 0; result >= 0 && y < lines; y += kBand) {
      result = output.band(raster.data() + size_t(y) * line_words(), std::min(kBand, lines - y));
      while (result > 1) result = output.poll();
    }
    while (result > 0) result = output.poll();
    const int closed = output.close(failed || result < 0);
    // An error from the bands counts for more than what close returns while it clears up.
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
    const int top = y / kBand * kBand, lines = std::min(kBand, kHeight - top);
    const uint8_t* from = line(top) + (plane * lines + y - top) * (header.data_width / 8);
    if (colours.depth == 8) return {from, from + kWidth * colours.channels / planes()};
    std::vector<uint8_t> row;
    // The first pixel is the highest bit of a 32-bit word, which in memory is its fourth byte.
    // Byte 0 of the file therefore comes from byte 3, byte 1 from byte 2.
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
    // A fixed start gives the same page in each run.
    uint32_t random = 1;
    for (int y = 0; y < kHeight; y++) {
      for (size_t i = 0; i < line_words() * 4; i++) {
        random = random * 1664525 + 1013904223;
        // Of 16 lines the first four have noise in 20 of 64 bytes, the next four are blank, and
        // the last eight have runs of 40 in 100. The runs move on by one byte every 16 lines, so
        // those eight are equal.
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
  // Packed data and reversed bits are undone by tiffcp, so expect_pixels need know of neither. A
  // complaint of the tool fails the test even if it has written a file.
  EXPECT_EQ(complaints_of("tiffcp -c none -f msb2lsb " + path + " " + plain), "");
  TiffFile file(plain);
  // The copy must not be counted among the files of the page.
  std::filesystem::remove(plain);
  return file;
}

// A disk that is full, as far as this process is concerned.
class FileSizeLimit {
 public:
  // The signal is ignored because it would end the process by default; ignored, it leaves the
  // write to fail with an error. The hard limit stays as it is, or the destructor could not raise
  // the soft one again.
  explicit FileSizeLimit(rlim_t bytes) : handler_(signal(SIGXFSZ, SIG_IGN)) {
    getrlimit(RLIMIT_FSIZE, &before_);
    const rlimit small = {bytes, before_.rlim_max};
    setrlimit(RLIMIT_FSIZE, &small);
  }
  ~FileSizeLimit() {
    setrlimit(RLIMIT_FSIZE, &before_);
    signal(SIGXFSZ, handler_);
  }

 private:
  sighandler_t handler_;
  rlimit before_;
};

void expect_pixels(Page& page, const TiffFile& file) {
  const std::vector<uint8_t> data = file.data();
  auto from = data.begin();
  for (int plane = 0; plane < page.planes(); plane++) {
    for (int y = 0; y < kHeight; y++) {
      std::vector<uint8_t> expected = page.expected_row(y, plane);
      // Checked before the row is taken, so that a file that is too short does not lead past the
      // end of its data.
      ASSERT_GE(size_t(data.end() - from), expected.size()) << "row " << y << " is missing";
      std::vector<uint8_t> row(from, from + int64_t(expected.size()));
      from += int64_t(expected.size());
      if (page.colours.depth == 1) {  // what follows the last pixel does not count
        // 1003 pixels leave 3 in the last byte, so the mask keeps its upper three bits, 0xE0.
        row.back() &= 0xFF << (8 - kWidth % 8);
        expected.back() &= 0xFF << (8 - kWidth % 8);
      }
      ASSERT_EQ(row, expected) << "row " << y << " of plane " << plane;
    }
  }
  // Rows that nobody asked for are an error too.
  EXPECT_EQ(from, data.end());
}

TEST(TiffOut, WritesWhatLibtiffReads) {
  for (const Colours& colours : kColours) {
    Page page(colours);
    // The device gets the page's own lines, and the comparison at the end shows whether it wrote
    // to them.
    const std::vector<uint32_t> before = page.raster;
    std::vector<std::string> compressions = {"None", "Packbits", "LZW"};
    if (colours.depth == 1) {
      compressions.insert(compressions.end(), {"CCITT Huffman", "CCITT Group 3", "CCITT Group 4"});
    }
    // Bit 0 of a variant is the bit order, bit 1 the byte order and bit 2 the strips. A turn and 7
    // less the turn are opposites, such as 1 and 6, so a compression meets both values of each
    // setting.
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
        EXPECT_EQ(file.value(266) == 2, (variant & 1) != 0);  // readers turn the bits themselves
        EXPECT_EQ(file.value(262), uint32_t(colours.photometric));
        // A tag that is left out reads as 0, which is what is expected unless the page has planes.
        EXPECT_EQ(file.value(284), colours.style == 3 ? 2u : 0u);
        EXPECT_EQ(page.files().size(), 1u);
        // The name has to be free again, or the next page would get another number.
        std::filesystem::remove(path);
        if (HasFailure()) return;
      }
      turn = (turn + 1) % 4;
    }
    EXPECT_EQ(page.raster, before) << "the program's lines were changed";
  }
}

// Edges that wander a little from row to row, so that thin runs come and go between them.
TEST(TiffOut, FaxCodesFollowAFineScreen) {
  Page page(kColours[0]);
  std::ranges::fill(page.raster, 0);
  std::minstd_rand random;
  for (int y = 0; y < kHeight; y++) {
    // The distance between edges grows from 2 pixels at the top to 9 at the bottom.
    const int gap = 2 + y / 30;
    for (int edge = 0; edge < kWidth; edge += gap) {
      // All pixels from an edge to the end of the line are turned over, so the colour changes at
      // the edge. About one edge in eight moves up to 5 pixels to the right and may pass the one
      // after it.
      for (int x = edge + int(random() % 8 ? 0 : random() % 6); x < kWidth; x++) {
        page.line(y)[x / 8 ^ 3] ^= uint8_t(0x80 >> x % 8);
      }
    }
  }
  Page::set(page.config().compression, "CCITT Group 4");
  ASSERT_EQ(page.print(), 0) << page.monitor;
  expect_pixels(page, decoded(page.folder / "TIFF00.TIF"));
}

// Pages that are large enough for threads.
constexpr int kTall = 40 * kBand + 1;
constexpr struct {
  size_t colours;
  const char *compression, *format;
} kTallPages[] = {{0, "CCITT Group 4", "Single strip"},
                  {0, "CCITT Group 3", "Multiple strips"},
                  {1, "LZW", "Single strip"},
                  {2, "Packbits", "Multiple strips"},
                  {5, "LZW", "Multiple strips"}};

void make_tall(Page& page, const char* compression, const char* format) {
  Page::set(page.config().compression, compression);
  Page::set(page.config().format, format);
  // Bilevel lines grow from 1024 to 8192 bits, of which 8181 are pixels. This multiplies what is
  // there, so it must be done once for a page.
  if (page.colours.depth == 1) page.header.image_width = (page.header.data_width *= 8) - 11;
  // 2561 lines make 41 bands, the last of a single line.
  page.header.image_height = kTall;
  page.header.image_negate = page.planes() > 1;
}

void fill_tall_band(Page& page, int band, uint32_t* buffer) {
  for (size_t i = 0; i < page.line_words() * kBand; ++i) {
    // What a band holds depends on its number alone, so it is the same in any buffer and when it
    // is fetched. The raster is shorter than the page and starts over at its end.
    buffer[i] = page.raster[(i + size_t(band) * 77) % page.raster.size()];
  }
}

// The program fills a buffer again as soon as the device is done with it.
std::string print_tall(Page& page, size_t buffers, int bands, int pause,
                       const PageSourceBlock* refused = nullptr) {
  const size_t words = page.line_words() * kBand;
  std::vector<uint32_t> ring(buffers * words);
  DeviceOutput output(*page.device);
  EXPECT_EQ(output.open(page.header, kBand, buffers), 0);
  // The device has to decline the offer without raising an error. If it does not, the empty string
  // differs from the file the caller expects.
  if (refused && (output.offer(*refused, kTall) || page.device->call_block.error)) return "";
  for (int band = 0; band < bands; ++band) {
    // Also in the middle of the page a program may want all its buffers back.
    const int most = band % pause == 0 ? 0 : int(buffers) - 1;
    while (output.bands_pending() > most) output.poll();
    uint32_t* buffer = &ring[size_t(band) % buffers * words];
    fill_tall_band(page, band, buffer);
    output.band(buffer, std::min(kBand, kTall - band * kBand));
  }
  // 41 bands cover the page and 20 do not. A page that is cut short is given up, so close must
  // succeed and leave no file.
  const bool cancelled = bands * kBand < kTall;
  while (!cancelled && output.bands_pending() > 0) output.poll();
  EXPECT_EQ(output.close(cancelled), 0) << page.monitor;
  const std::string bytes = page.folder.read("TIFF00.TIF");
  // remove tells whether there was a file, and also frees the name for the next page.
  EXPECT_NE(std::filesystem::remove(page.folder / "TIFF00.TIF"), cancelled);
  return bytes;
}

TEST(TiffOut, LinesThatThreadsReadInPlaceGiveTheSameFile) {
  for (const auto& [colours, compression, format] : kTallPages) {
    Page page(kColours[colours]);
    make_tall(page, compression, format);
    const std::string from_copies = print_tall(page, 2, 41, 99);
    // A page that is given up after 20 of its 41 bands must not show in the pages after it.
    print_tall(page, 12, 20, 99);
    EXPECT_TRUE(print_tall(page, 8, 41, 99) == from_copies) << colours << compression;
    EXPECT_TRUE(print_tall(page, 30, 41, 13) == from_copies) << colours << compression;
  }
}

// What a program offers that has the whole page.
struct WholePage {
  Page& page;
  int damaged_band = -1;

  // The source is the WholePage itself. A negative result tells the device that the band cannot be
  // had.
  static int16_t fetch(void* source, int64_t band, uint32_t* buffer) {
    const auto& [page, damaged_band] = *static_cast<WholePage*>(source);
    if (band == damaged_band) return -1;
    fill_tall_band(page, int(band), buffer);
    return 0;
  }
  PageSourceBlock block() {
    // The block points to this object, which must live until the output is done with it. The size
    // is that of a full band in bytes, also for the last one.
    return {this, 41, int64_t(page.line_words() * kBand * sizeof(uint32_t)), fetch};
  }
};

TEST(TiffOut, PagesThatItFetchesGiveTheSameFile) {
  for (const auto& [colours, compression, format] : kTallPages) {
    Page page(kColours[colours]);
    make_tall(page, compression, format);
    SCOPED_TRACE(compression);
    const std::string from_bands = print_tall(page, 2, 41, 99);
    // The damage is in no band, the first, one in the middle and the last. The final -1 shows that
    // good pages still come out after bad ones.
    for (const int damaged : {-1, 0, 29, 40, -1}) {
      WholePage whole = {page, damaged};
      DeviceOutput output(*page.device);
      ASSERT_EQ(output.open(page.header, kBand, 8), 0);
      ASSERT_TRUE(output.offer(whole.block(), kTall));
      // The whole page counts as one band that is pending.
      EXPECT_EQ(output.bands_pending(), 1);
      while (output.poll() > 0) std::this_thread::yield();
      // The program knows of the damage, and need not be told.
      EXPECT_EQ(output.close(false), 0) << damaged;
      if (damaged >= 0) {
        // The result is 0 here as well, so the missing file is what tells a damaged page from a
        // good one.
        EXPECT_TRUE(page.files().empty()) << damaged;
        continue;
      }
      EXPECT_TRUE(page.folder.read("TIFF00.TIF") == from_bands);
      std::filesystem::remove(page.folder / "TIFF00.TIF");
    }
  }
}

TEST(TiffOut, BandsThatItHasNoMemoryToFetchAreBrought) {
  Page page(kColours[0]);
  make_tall(page, "CCITT Group 4", "Multiple strips");
  WholePage whole = {page};
  PageSourceBlock huge = whole.block();
  // No machine gives 2 to the power of 46 bytes for one band, so the offer must be declined and
  // the page brought in bands.
  huge.band_size = int64_t{1} << 46;
  const std::string from_bands = print_tall(page, 2, 41, 99);
  EXPECT_TRUE(print_tall(page, 8, 41, 99, &huge) == from_bands);
}

TEST(TiffOut, PagesBehindOneThatRanOutOfMemoryNeedLess) {
  Page page(kColours[0]);
  make_tall(page, "CCITT Group 4", "Multiple strips");
  WholePage whole = {page};
  const std::string from_bands = print_tall(page, 2, 41, 99);
  const PageSourceBlock source = whole.block();
  PageSourceBlock starved = source;
  // The exception stands for memory that runs out while the page is being fetched, after the offer
  // has been accepted.
  starved.fetch = [](void*, int64_t, uint32_t*) -> int16_t { throw std::bad_alloc(); };
  DeviceOutput output(*page.device);
  ASSERT_EQ(output.open(page.header, kBand, 8), 0);
  ASSERT_TRUE(output.offer(starved, kTall));
  while (output.poll() > 0) std::this_thread::yield();
  EXPECT_EQ(page.device->call_block.error, 0x3011);
  output.close(true);
  // The offer is sound this time, but print_tall gives the file only if it is declined: after
  // running out of memory the device takes bands, which need less.
  EXPECT_TRUE(print_tall(page, 8, 41, 99, &source) == from_bands);
  ASSERT_EQ(output.open(page.header, kBand, 8), 0);
  EXPECT_FALSE(output.offer(starved, kTall));
  output.close(true);
}

TEST(TiffOut, AFetchedPageCanBeGivenUpAndTheDiskCanFill) {
  Page page(kColours[0]);
  make_tall(page, "CCITT Group 4", "Multiple strips");
  WholePage whole = {page};
  // The page is given up at once, after a few polls, and after many, when it may be nearly or
  // quite done.
  for (const int polls : {0, 3, 300}) {
    DeviceOutput output(*page.device);
    ASSERT_EQ(output.open(page.header, kBand, 8), 0);
    ASSERT_TRUE(output.offer(whole.block(), kTall));
    for (int i = 0; i < polls; ++i) output.poll();
    EXPECT_EQ(output.close(true), 0);
    EXPECT_TRUE(page.files().empty());
  }
  // The limit holds until the end of the test, so the output is destroyed while it is still in
  // force.
  const FileSizeLimit full(10'000);
  DeviceOutput output(*page.device);
  ASSERT_EQ(output.open(page.header, kBand, 8), 0);
  ASSERT_TRUE(output.offer(whole.block(), kTall));
  int pending = 0;
  while ((pending = output.poll()) > 0) std::this_thread::yield();
  EXPECT_EQ(pending, DeviceOutput::kDeviceError);
  EXPECT_EQ(page.device->call_block.error, 0x301A);
  output.close(true);
  EXPECT_TRUE(page.files().empty());
}

TEST(TiffOut, TagsSayWhatThePageIs) {
  Page page(kColours[0]);
  TiffConfig& config = page.config();
  page.header.x_res_frac = 0.5;
  page.header.image_negate = 1;
  config.proxy_tag = config.pad_to_32_bits = config.resolution_in_path = 1;
  Page::set(config.compression, "CCITT Group 3");
  ASSERT_EQ(page.print(), 0);
  const TiffFile file(page.folder / "600/TIFF00.TIF");
  EXPECT_EQ(file.value(256), 1024u);
  EXPECT_EQ(file.value(257), uint32_t(kHeight));
  EXPECT_EQ(file.value(262), 1u) << "set bits are paper here";
  EXPECT_EQ(file.text(270), "Composite");
  EXPECT_EQ(file.value(278), uint32_t(kBand));
  // 600.5 is written as 39354368 / 65536. The other direction has no fraction and stays 600 / 1.
  EXPECT_EQ(file.tags.at(282), (std::vector<uint32_t>{39354368, 65536}));
  EXPECT_EQ(file.tags.at(283), (std::vector<uint32_t>{600, 1}));
  EXPECT_EQ(file.value(292), 1u);
  EXPECT_EQ(file.value(351), 1u);
  EXPECT_EQ(file.text(32781), "1. Brochure");

  config.resolution_in_path = 0;
  // The first page went to the folder 600, so the numbers here begin at TIFF00. The file of type 1
  // is left in place, and type 2 gets TIFF01.
  for (const auto& [type, text] : {std::pair{1, "Tag270-undef"}, {2, "1. Brochure"}}) {
    config.description_type = type;
    ASSERT_EQ(page.print(), 0);
    EXPECT_EQ(TiffFile(page.folder / ("TIFF0" + std::to_string(type - 1) + ".TIF")).text(270),
              text);
  }
}

TEST(TiffOut, InvertedTonesAreTurnedBack) {
  Page page(kColours[1]);
  page.header.image_negate = 1;
  ASSERT_EQ(page.print(), 0);
  // Turned over after printing, because the device read the lines as they were. The file is read
  // without tiffcp, so the default settings must leave it uncompressed.
  for (uint32_t& word : page.raster) word = ~word;
  expect_pixels(page, TiffFile(page.folder / "TIFF00.TIF"));
}

// The program of interface 14 says by a number what a page is.
TEST(TiffOut, ColourModesOfOlderPrograms) {
  Page page(kColours[5]);
  PageHeader& header = page.header;
  header.color_type = 6;
  // With these at 0 the page is described by color_type and the colour fields alone, while the
  // expected pixels still follow the planes of CMYK.
  header.num_channels = header.raster_depth = header.interleaving_style = 0;
  for (int i = 0; i < 4; i++) header.color_bits[i] = 8, header.color_values[i] = i + 1;
  ASSERT_EQ(page.print(), 0) << page.monitor;
  expect_pixels(page, TiffFile(page.folder / "TIFF00.TIF"));
  // The colours are now 2, 2, 3, 4, with the first missing and the second there twice, and the
  // page must be refused.
  header.color_values[0] = 2;
  EXPECT_EQ(page.print(), DeviceOutput::kDeviceError);
  EXPECT_EQ(page.device->call_block.error, 0x3010);
}

TEST(TiffOut, PagesOfUnknownLength) {
  Page page(kColours[3]);
  page.header.image_height = 0;
  ASSERT_EQ(page.print(), 0);
  expect_pixels(page, TiffFile(page.folder / "TIFF00.TIF"));
  // A page of unknown length that gets no lines becomes one blank row, since a picture of no rows
  // would be none at all. The same call for a page of known length leaves no file.
  ASSERT_EQ(page.print(0), 0);
  const TiffFile blank(page.folder / "TIFF01.TIF");
  EXPECT_EQ(blank.value(257), 1u);
  EXPECT_EQ(blank.data(), std::vector<uint8_t>(kWidth * 4, 0));
}

// Whatever goes wrong with a page, nothing stays of it but the error.
TEST(TiffOut, FailedPagesLeaveNothing) {
  struct Failure {
    const char* name;
    const Colours& colours;
    int64_t error;
    const char* text;
    const char* message;
    void (*spoil)(Page& page);
    bool in_vain = false;  // to be tried again
  };
  // In the case of 4 GB, 1 << 23 lines of 1003 bytes come to more than 8 billion bytes, while
  // offsets in a TIFF file have 32 bits.
  const Failure failures[] = {
      {"an old header", kColours[0], 0x3062, "API missing", "TIFF: Obsolete Page Header?\n",
       [](Page& page) { page.header.page_header_version = 9; }},
      {"anti-aliasing", kColours[0], 0x3010, "Cannot convert this to TIFF",
       "TIFF: Cannot anti-alias monochrome jobs\n",
       [](Page& page) { Page::set(page.config().anti_alias, "2x2"); }, true},
      {"fax of tones", kColours[1], 0x3019, "Inappropriate compression scheme",
       "TIFF: CCITT compression is for pages of one bit a pixel\n",
       [](Page& page) { Page::set(page.config().compression, "CCITT Group 4"); }, true},
      {"two colours", kColours[1], 0x3013, "Wrong color type for TIFF", "",
       [](Page& page) { page.header.num_channels = 2; }, true},
      {"lines shorter than the page is wide", kColours[1], 0x3010, "Cannot convert this to TIFF",
       "", [](Page& page) { page.header.image_width += 8; }, true},
      {"more than 4 GB", kColours[1], 0x3014, "Write error on TIFF file",
       "The page is too large for a TIFF file",
       [](Page& page) { page.header.image_height = 1 << 23; }, true},
      {"a file in the folder's place", kColours[1], 0x3015, "Filing system error",
       "Filing System Error (10001)\n",
       [](Page& page) { Page::set(page.config().folder, "/dev/null/x"); }},
      {"a folder with a long name", kColours[1], 0x3015, "Filing system error",
       "Filing System Error (10002)\n",
       [](Page& page) {
         // A slash goes in wherever the length is a multiple of 100, so the single names stay
         // short and it is the path as a whole that is too long.
         std::string name = page.folder.path();
         while (name.size() < 256) name += name.size() % 100 ? "x" : "/";
         Page::set(page.config().folder, name);
       }},
  };
  for (const Failure& failure : failures) {
    SCOPED_TRACE(failure.name);
    Page page(failure.colours);
    failure.spoil(page);
    // The call block belongs to the plug-in that the pages share, so the mark of the failure
    // before would still be there.
    page.device->call_block.in_vain = 0;
    EXPECT_EQ(page.print(), DeviceOutput::kDeviceError);
    EXPECT_EQ(page.device->call_block.error, failure.error);
    EXPECT_EQ(page.device->error_text(), failure.text);
    EXPECT_EQ(page.device->call_block.in_vain, failure.in_vain);
    EXPECT_NE(page.monitor.find(failure.message), std::string::npos) << page.monitor;
    EXPECT_NE(page.monitor.find("Job output for \"1. Brochure\""), std::string::npos);
    EXPECT_TRUE(page.files().empty());
  }
}

TEST(TiffOut, CancelledPagesAreDeleted) {
  Page page(kColours[3]);
  // One band is printed and the page is then given up, which is not an error.
  EXPECT_EQ(page.print(kBand, true), 0);
  EXPECT_NE(page.monitor.find("filename \"" + page.folder / "TIFF00.TIF\", aborted on "),
            std::string::npos)
      << page.monitor;
  EXPECT_TRUE(page.files().empty());
  page.print(0);
  EXPECT_TRUE(page.files().empty()) << "a page without lines";
}

TEST(TiffOut, AFullDiskFailsThePage) {
  Page page(kColours[3]);
  int result = 0;
  {
    // The page has 1003 * 4 * 211 = 846532 bytes, far more than the limit. The limit ends with
    // this block and does not touch the checks.
    const FileSizeLimit full(100'000);
    result = page.print();
  }
  EXPECT_EQ(result, DeviceOutput::kDeviceError);
  EXPECT_EQ(page.device->call_block.error, 0x301A);
  EXPECT_EQ(page.device->error_text(), "Disk Full");
  EXPECT_NE(
      page.monitor.find("(Error reported by WriteFile : 202, 5): the disk or a quota is full"),
      std::string::npos);
  EXPECT_TRUE(page.files().empty());
}

TEST(TiffOut, AFolderThatVanishesFailsThePage) {
  Page page(kColours[3]);
  DeviceOutput output(*page.device);
  ASSERT_EQ(output.open(page.header, kBand, 2), 0) << page.monitor;
  int pending = output.band(page.raster.data(), kBand);
  while (pending > 0) pending = output.poll();
  // An open file can still be written when its folder is gone, so the loss shows at close, when
  // the file is to get its final name.
  std::filesystem::remove_all(page.folder.path());
  EXPECT_EQ(output.close(false), DeviceOutput::kDeviceError);
  EXPECT_EQ(page.device->call_block.error, 0x3015);
  EXPECT_NE(page.monitor.find("Filing System Error (10003)\n"), std::string::npos);
}

TEST(TiffOut, AFileThatSomebodyHasPutInItsPlaceIsNotTakenForThePage) {
  Page page(kColours[3]);
  DeviceOutput output(*page.device);
  ASSERT_EQ(output.open(page.header, kBand, 2), 0) << page.monitor;
  int pending = output.band(page.raster.data(), kBand);
  while (pending > 0) pending = output.poll();
  // The page is written as TIFF00.TMP and is to become TIFF00.TIF at close. By then another file
  // has the name, and the device must neither rename nor delete it.
  std::filesystem::remove(page.folder / "TIFF00.TMP");
  page.folder.write("TIFF00.TMP", "another's page");
  EXPECT_EQ(output.close(false), DeviceOutput::kDeviceError);
  EXPECT_EQ(page.files(), std::vector<std::string>{"TIFF00.TMP"});
  EXPECT_EQ(page.folder.read("TIFF00.TMP"), "another's page");
}

TEST(TiffOut, FilesAndLinksThatAreThereStayAsTheyAre) {
  Page page(kColours[1]);
  page.folder.write("TIFF00.TIF", "mine");
  page.folder.write("victim", "mine too");
  std::filesystem::create_symlink(page.folder / "victim", page.folder / "TIFF01.TMP");
  // A link that leads nowhere looks like a missing file to a check that follows links. Numbers 0
  // to 2 are all taken, by a file, by a link under the temporary name and by this one, so the page
  // becomes TIFF03.
  std::filesystem::create_symlink(page.folder / "nowhere", page.folder / "TIFF02.TIF");
  ASSERT_EQ(page.print(), 0);
  EXPECT_EQ(page.folder.read("TIFF00.TIF"), "mine");
  EXPECT_EQ(page.folder.read("victim"), "mine too");
  expect_pixels(page, TiffFile(page.folder / "TIFF03.TIF"));
}

TEST(TiffOut, TheCommandRunsAfterThePage) {
  Page page(kColours[1]);
  // The job name would create a file if a shell were to run it. It has to arrive as one plain
  // argument.
  Page::set(page.header.job_name, "1. x; touch $(pwd)/stolen");
  // The doubled percent sign reaches printf as one, while %f and %j are replaced by the file and
  // the job. A bar after each argument shows where it ends.
  Page::set(page.config().command, "sh -c 'printf \"%%s|\" \"$@\" > arguments' sh %f %j");
  page.config().run_command = 1;
  ASSERT_EQ(page.print(), 0);
  auto written_arguments = [&](const char* folder) {
    std::string arguments;
    // print does not wait for the command, so its file is awaited for up to 6000 times 10 ms, a
    // minute.
    for (int i = 0; i < 6000 && arguments.empty(); i++) {
      platform::sleep_milliseconds(10);
      arguments = page.folder.read(folder + std::string("arguments"));
    }
    return arguments;
  };
  EXPECT_EQ(written_arguments(""), "TIFF00.TIF|1. x; touch $(pwd)/stolen|");
  // The page and the arguments are there, and no file called stolen.
  EXPECT_EQ(page.files().size(), 2u);

  // One that gets no file has no name to give, and may be the first for its folder.
  Page::set(page.config().folder, page.folder / "later");
  // Fax codes do not go with tones, so the page fails. The command runs even so, with an empty
  // file name and in the new folder.
  Page::set(page.config().compression, "CCITT Group 4");
  EXPECT_EQ(page.print(), DeviceOutput::kDeviceError);
  EXPECT_EQ(written_arguments("later/"), "|1. x; touch $(pwd)/stolen|");
}

}  // namespace
}  // namespace rip
