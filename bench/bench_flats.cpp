// Placing rows beside copying them, turning, and a whole flat beside only decoding and coding its
// pages.
#include <cstring>

#include "bench/bench.h"
#include "core/pagedev/buffers/band_compression.h"
#include "core/pagedev/output/output_device.h"
#include "core/pagedev/output/page_output_controller.h"
#include "core/pagedev/slots/row_kernels.h"
#include "tests/flats/fixture.h"
#include "tests/flats/page_files.h"

using namespace rip;

namespace {

// A4 at 2400 dpi.
constexpr int32_t kWidth = 19843, kHeight = 28063, kLines = 1024;
// Rounded up to whole words: (19843 + 31) / 32 is 621, or 2,484 bytes, with only three pixels in
// the last word.
constexpr size_t kRowWords = (kWidth + 31) / 32;

// Stems of type, in lines.
std::vector<uint32_t> text_band() {
  std::vector<uint32_t> band(kRowWords * kLines);
  for (size_t y = 0; y < kLines; ++y) {
    // 240 lines with stems are followed by 160 blank ones, and the first 60 words of a row stay
    // empty as a margin.
    for (size_t x = 60; y % 400 < 240 && x < kRowWords - 60; x += 5) {
      // x is a multiple of 5, so the shift is y / 9 % 5, at most 4, and none of the 24 set bits
      // falls off the end of the word. Odd hundreds of lines move one word to the right: at y =
      // 100, word x + 1 gets 0x07FFFFF8.
      band[y * kRowWords + x + y / 100 % 2] = 0x0FFFFFF0u >> (x + y / 9) % 5;
    }
  }
  return band;
}

void kernels(const std::vector<uint32_t>& band) {
  // Its rows are a word longer than the band's, 622 to 621, hence the two strides in `rows`.
  std::vector<uint32_t> sheet(band.size() + kLines);
  auto rows = [&](const char* name, auto place) {
    bench(name, kLines, [&] {
      for (size_t y = 0; y < kLines; ++y) place(&sheet[y * (kRowWords + 1)], &band[y * kRowWords]);
    });
  };
  rows("a row of 2,484 bytes copied",
       [](uint32_t* to, const uint32_t* from) { std::memcpy(to, from, kRowWords * 4); });
  for (bool mirrored : {false, true}) {
    rows(mirrored ? "such a row placed, mirrored" : "such a row placed",
         [&](uint32_t* to, const uint32_t* from) {
           row_combine(to, from, {13, 0, kWidth, mirrored}, RowOperation::overwrite, {});
         });
  }
  bench("a word turned", band.size(), [&] {
    // Turned, the band is 32 words wide and 19,872 rows high, which is 635,904 words as before, so
    // it fits into the sheet.
    block_transpose({sheet.data(), kLines / 32}, {band.data(), kRowWords}, kRowWords * 32, kLines,
                    {});
  });
}

PageDescription a4_page() {
  PageDescription page = plain_page(kWidth, kLines);
  page.header.image_height = kHeight;
  // A count, rounded up: 28063 lines take 28 bands, numbered 0 to 27, and the last holds only 415
  // lines of the page.
  page.header.max_band = (kHeight + kLines - 1) / kLines;
  page.header.compressed = kCompressBytes;
  return page;
}

// `fill` answers false on a failure.
template <typename Fill>
void write_a4(const std::string& folder, const char* name, Fill fill) {
  PrivateOsDevice files(folder);
  PageBuffer file;
  std::vector<uint32_t> band(kRowWords * kLines);
  const std::span bytes(reinterpret_cast<uint8_t*>(band.data()), band.size() * 4);
  bool done = file.open(files.entry(), name, kOpenWrite | kOpenCreate | kOpenTruncate) ==
                  DeviceError::none &&
              file.set_page(a4_page()) == DeviceError::none;
  file.set_compression_ratio(1);
  for (int32_t i = 0; i < a4_page().header.max_band; ++i) {
    // After a failure nothing more is filled or written, and the close below is not tried either.
    done = done && fill(i, bytes) && file.write_band(i, bytes) == DeviceError::none;
  }
  if (!done || file.close(false) != DeviceError::none) exit(2);
}

class Session : public FlatSession {
 public:
  // With the real controller.
  Session() {
    device_entry* controller = device_find("pagebuffer");
    controller->type = &page_output_device_type;
    // Static, because the lambda hands out its address after this constructor has returned.
    static const OutputDevice device;
    host_services.find_output_device = [](std::string_view) { return &device; };
    host_services.next_page_buffer_number = [n = 0]() mutable { return ++n; };
    run("(%pagebuffer%) << /RasterRDWR (pages) >> setdevparams");
  }

  void flat_of_eight(bool turned) {
    std::string slots;
    for (int i = 0; i < 8; ++i) {
      // Four plates across and two down, with 9 pixels between the columns. The sixth, i = 5, lies
      // at 19852, 28063 when upright and at 28072, 19843 when turned, as width and height change
      // places.
      const int x = i % 4 * ((turned ? kHeight : kWidth) + 9),
                y = i / 4 * (turned ? kWidth : kHeight);
      slots +=
          "<< /Device (pages) /Filename (a4) /Width 0 /Height 0 /Operation /Overwrite "
          "/Color /Gray /X " +
          std::to_string(x) + " /Y " + std::to_string(y) +
          (turned ? " /Orientation /Rotate90 >>" : " /Orientation /Normal >>");
    }
    const char* sheet = turned ? "/Filename () /Width 112300 /Height 39686"
                               : "/Filename () /Width 79400 /Height 56126";
    if (!assemble(sheet, slots).empty()) exit(2);
  }
};

}  // namespace

int main() {
  const std::vector<uint32_t> band = text_band();
  kernels(band);
  Session session;
  write_a4(session.folder(), "a4", [&](int32_t, std::span<uint8_t> bytes) {
    // memcpy returns its destination, which is not null here and so counts as the true that
    // write_a4 expects.
    return std::memcpy(bytes.data(), band.data(), bytes.size());
  });
  constexpr size_t kPageWords = kRowWords * kHeight;
  bench("a word of a plate decoded and coded", kPageWords, [&] {
    // Opened anew in each round, and its bands go straight into the buffer from which write_a4
    // codes them again.
    PrivateOsDevice files(session.folder());
    PageBuffer page;
    if (page.open(files.entry(), "a4", kOpenRead) != DeviceError::none) exit(2);
    write_a4(session.folder(), "copy", [&](int32_t i, std::span<uint8_t> bytes) {
      size_t got;
      return page.read_band(i, bytes, got) == DeviceError::none;
    });
  });
  bench("a word of eight plates on a flat", 8 * kPageWords, [&] { session.flat_of_eight(false); });
  bench("a word of eight plates, turned", 8 * kPageWords, [&] { session.flat_of_eight(true); });
}
