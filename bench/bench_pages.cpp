// What the coders of bands and a whole page on its way to the disk take. The argument is the folder
// to write to.
#include <cmath>
#include <cstdlib>
#include <string>
#include <vector>

#include "bench/bench.h"
#include "core/devices/builtin_devices.h"
#include "core/host_services.h"
#include "core/pagedev/buffers/band_compression.h"
#include "core/pagedev/buffers/page_buffer.h"

namespace rip {
namespace {

using Raster = std::vector<uint8_t>;

// A4 at 2400 dpi, in bands as 8 MB of band memory give them.
constexpr int32_t kWidth = 19843, kHeight = 28063, kLines = 1120;
// Rounded up to whole 32-bit words: 19,843 pixels need 621 words, which is 2,484 bytes.
constexpr int32_t kLineBytes = (kWidth + 31) / 32 * 4;

// Sets the pixels from x1 up to but not including x2, and nothing if x1 is not below x2. Pixel 0
// is the top bit of byte 3, because the exclusive or with 3 reverses the bytes within each word.
void set_span(uint8_t* line, int x1, int x2) {
  // As words with the leftmost pixel on top, stored little-endian.
  for (int x = x1; x < x2; ++x) line[x / 8 ^ 3] |= uint8_t(0x80 >> x % 8);
}

// Rings and stems in the size of 10 point type, a letter's width apart, for each line of the page.
Raster text_band(int32_t first, int32_t lines) {
  constexpr int kLetter = 180, kTypeLine = 400, kRadius = 70, kStroke = 28, kMargin = 2000;
  Raster band(size_t(lines) * kLineBytes);
  for (int32_t y = 0; y < lines; ++y) {
    // The row within a type line, from -200 to 199. Marks lie within 120 rows of the middle, so
    // the rest of the 400 is white space between the lines.
    int row = (first + y) % kTypeLine - 200;
    // The margins are tested with the line of the page, not of the band, so bands made one by one
    // fit together.
    if (first + y < kMargin || first + y > kHeight - kMargin || std::abs(row) > 120) continue;
    uint8_t* line = &band[size_t(y) * kLineBytes];
    for (int x = kMargin, n = 0; x < kWidth - kMargin; x += kLetter, ++n) {
      // Each sixth place stays empty, like the space after a word of five letters.
      if (n % 6 == 5) continue;
      // A stem has the full height of the letter, so it is drawn before the test that ends the
      // lower ring.
      if (n % 3 == 0) set_span(line, x - kStroke / 2, x + kStroke / 2);
      if (std::abs(row) >= kRadius) continue;
      // Half the width of the outer and the inner circle on this row. Row 0 gives 70 and 42, hence
      // two spans with a hole between them; row 50 gives 48 and 0, and the two spans meet in the
      // middle.
      int outer = int(std::sqrt(kRadius * kRadius - row * row)), inside = kRadius - kStroke;
      int inner = std::abs(row) < inside ? int(std::sqrt(inside * inside - row * row)) : 0;
      set_span(line, x - outer, x - inner);
      set_span(line, x + inner, x + outer);
    }
  }
  return band;
}

// The shades of a photograph with its grain.
Raster photo_band() {
  Raster band(size_t(kLines) * kLineBytes);
  uint32_t random = 1;
  for (size_t i = 0; i < band.size(); ++i) {
    // The unsigned product wraps, which is defined, and the sequence is the same each time.
    random = random * 1664525 + 1013904223;
    size_t x = i % kLineBytes, y = i / kLineBytes;
    // The shade lies between 28 and 228 and the grain adds the top bit of the random number, 0 or
    // 1, so the sum stays within a byte.
    band[i] = uint8_t(128 + 100 * std::sin(double(x) / 300) * std::cos(double(y) / 200)) +
              uint8_t(random >> 31);
  }
  return band;
}

// Both rows count bytes of the uncompressed band, whatever the compressed length. That length
// comes from the last timed call; if the coder gave none it is 0, and there is nothing to restore.
void bench_coders(const char* name, const Raster& band) {
  Raster coded(band.size()), back(band.size());
  size_t length = 0;
  std::string what = std::string(name) + ": a byte compressed";
  bench(what.c_str(), band.size(),
        [&] { length = compress1PageBuffer(band, kLineBytes, coded).value_or(0); });
  if (!length) return;
  // The decoder gets just the compressed bytes, not the unused rest of the buffer.
  coded.resize(length);
  what = std::string(name) + ": a byte restored";
  bench(what.c_str(), band.size(),
        [&] { static_cast<void>(decompress1PageBuffer(coded, kLineBytes, back)); });
}

// Writes the page as one channel of one bit. The first failure ends the chain: later bands are
// skipped, close is not called, and a message is printed instead of the program stopping.
void write_page(device_entry* device, const std::vector<Raster>& bands) {
  PageDescription page;
  PageHeader& header = page.header;
  header.page_header_version = PageHeader::kVersion;
  header.image_width = kWidth;
  header.image_height = kHeight;
  header.bytes_in_line = kLineBytes;
  header.band_height = kLines;
  header.max_band = static_cast<int32_t>(bands.size());
  header.num_channels = header.interleaving_style = header.raster_depth = 1;
  header.compressed = kCompressBytes;
  PageBuffer file;
  file.set_compression_ratio(1);
  bool done = file.open(device, "rip-bench.PGB", kOpenWrite | kOpenCreate | kOpenTruncate) ==
                  DeviceError::none &&
              file.set_page(page) == DeviceError::none;
  for (size_t i = 0; i < bands.size() && done; ++i) {
    done = file.write_band(int64_t(i), bands[i]) == DeviceError::none;
  }
  if (!done || file.close() != DeviceError::none) std::puts("the page could not be written");
}

}  // namespace
}  // namespace rip

int main(int count, char** arguments) {
  using namespace rip;
  size_t size = size_t(kLines) * kLineBytes;
  Raster numbers(size, 1);
  uint64_t sum = 0;
  // The plain reading speed, to hold the coders against. Eight bytes are read at a time, and the
  // band's size is a multiple of eight.
  bench("reading a byte", size, [&] {
    for (size_t i = 0; i < size; i += 8) sum += *reinterpret_cast<uint64_t*>(&numbers[i]);
  });
  bench_coders("blank", Raster(size, 0));
  bench_coders("solid", Raster(size, 0xFF));
  bench_coders("text", text_band(5 * kLines, kLines));
  bench_coders("photograph", photo_band());

  host_services.data_folder = count > 1 ? arguments[1] : "/tmp";
  device_entry device = {};
  device.type = &os_device_type;
  // The private part starts zeroed and must exist before init_device is called.
  device.private_data = std::calloc(1, size_t(os_device_type.private_size));
  os_device_type.init_device(&device);
  std::vector<Raster> bands;
  // 25 full bands and a last one of 63 lines, for 28,063 lines in all.
  for (int32_t y = 0; y < kHeight; y += kLines) {
    bands.push_back(text_band(y, std::min(kLines, kHeight - y)));
  }
  bench("text page, A4 at 2400 dpi, to the disk", 1, [&] { write_page(&device, bands); });
  os_device_type.delete_file(&device, "rip-bench.PGB");
  // Using the sum keeps the compiler from dropping the reading loop. The sum is of an even number
  // of equal words and so never 1, which makes the exit code 0.
  return sum == 1;
}
