// From the page buffer to the device.
#include "app/shell/output/band_sender.h"

#include <algorithm>
#include <memory>

#include "app/shell/memory_sizes.h"
#include "app/shell/rip_configuration.h"
#include "core/boot_settings.h"

namespace rip {
namespace {

// Checks and trims page headers, and feeds a page's bands to its device. A caller repeats
// PageSender::step, which calls the subclass's send while fewer buffers are pending than the page
// was opened with, and otherwise lets the device work. BandSender has the device fetch the bands
// itself if it will, else sends decompressed ones from where they lie, else reads them into the
// printer buffer. That buffer is allocated once, at its first use, with the size that memory_sizes
// has then, so the sizes must be settled before.
size_t printer_buffer_bytes() {
  return static_cast<size_t>(GetPrinterBufferKb()) * 1024;
}

// Only as much of it is touched as pages need.
uint32_t* printer_buffer() {
  static const auto buffer = std::make_unique_for_overwrite<uint32_t[]>(printer_buffer_bytes() / 4);
  return buffer.get();
}

int64_t bands_of(const PageHeader& page) {
  // Rounds up, in 64 bits: 1000 lines in bands of 300 are 1299 / 300 = 4. band_height must not be
  // 0.
  return (int64_t{page.image_height} + page.band_height - 1) / page.band_height;
}

}  // namespace

bool IsSoundRaster(const PageHeader& page) {
  constexpr int32_t kMostChannels = 1024;
  if (page.image_height == 0 && page.insert_sheet) return true;
  if (page.image_width < 1 || page.image_height < 1 || page.band_height < 1 || page.run_length ||
      page.num_channels < 1 || page.num_channels > kMostChannels || page.raster_depth < 1 ||
      page.raster_depth > 16) {
    return false;
  }
  // The channels multiply one number, which depends on the style: 2 the bits of a line, 3 the
  // bytes of a band, 4 the count of bands. For the other two the factor is 1.
  auto channels_in = [&](int style) {
    return page.interleaving_style == style ? page.num_channels : 1;
  };
  return page.data_width % 32 == 0 && page.bytes_in_line == page.data_width / 8 &&
         int64_t{page.image_width} * page.raster_depth * channels_in(2) <= page.data_width &&
         (page.num_channels == 1 ||
          (page.interleaving_style >= 2 && page.interleaving_style <= 4)) &&
         page.bytes_in_band / channels_in(3) >= int64_t{page.bytes_in_line} * page.band_height &&
         page.max_band == bands_of(page) * channels_in(4);
}

PageDescription TrimmedPage(const PageDescription& page) {
  PageDescription trimmed = page;
  PageHeader& header = trimmed.header;
  header.band_height = std::max(header.band_height, 1);
  const auto last = static_cast<int32_t>(bands_of(header) - 1);
  header.trim_start =
      header.trim_the_page ? std::clamp(header.trim_start, 0, std::max(last, 0)) : 0;
  header.trim_end = header.trim_the_page ? std::clamp(header.trim_end, -1, last) : last;
  // The last band may be short. Of 1000 lines in bands of 300, trimming to bands 1 to 3 ends at
  // min(1200, 1000) and leaves 1000 - 300 = 700 lines. max_band keeps its value, which first_band
  // needs to find the later passes.
  const int64_t end =
      std::min<int64_t>((header.trim_end + int64_t{1}) * header.band_height, header.image_height);
  header.image_height = static_cast<int32_t>(
      std::max<int64_t>(end - int64_t{header.trim_start} * header.band_height, 0));
  return trimmed;
}

void ReservePrinterBuffer() {
  printer_buffer();
}

size_t PrinterBufferBands(const PageHeader& page) {
  // Bands start at multiples of 4 bytes, in step with words_: one of 10 bytes takes 12. A band
  // larger than the buffer gives 0.
  return printer_buffer_bytes() /
         ((static_cast<size_t>(std::max(page.bytes_in_band, 1)) + 3) & ~size_t{3});
}

// The ring has no more buffers than the passes have bands together. The clamp needs a printer
// buffer that holds at least one band.
PageSender::PageSender(DevicePage& page)
    : PageSender(page,
                 std::clamp<size_t>(size_t(bands_of(page.header()) * page.passes()), 1,
                                    PrinterBufferBands(page.header())),
                 nullptr) {}

PageSender::PageSender(DevicePage& page, size_t lines, const rle_screen_record* screens)
    : page_(page),
      header_(page.header()),
      words_((static_cast<size_t>(header_.bytes_in_band) + 3) / 4),
      buffers_(lines) {
  page.open(buffers_, screens);
  dial_.open(PagesAreQueued() ? "Throughput" : "Output",
             int64_t{header_.image_height} * page.passes());
}

int64_t PageSender::first_band(int64_t pass) const {
  // With 16 bands in 4 passes and a trim_start of 1, pass 2 begins at 1 + 4 * 2 = 9.
  return header_.trim_start + header_.max_band / page_.passes() * pass;
}

uint32_t* PageSender::free_buffer() {
  // A device that keeps up gets the same memory every time, which is still in the cache.
  if (page_.pending() == 0) turn_ = 0;
  return printer_buffer() + turn_ % buffers_ * words_;
}

void PageSender::send_buffer(int lines) {
  // This is the address that free_buffer gave; turn_ moves on only now. step has made sure that
  // fewer than buffers_ are pending, so the next place in the ring is free again.
  page_.band(printer_buffer() + turn_++ % buffers_ * words_, lines);
}

PageSender::Progress PageSender::step() {
  const int before = page_.pending();
  // After a failure nothing more is sent and the page doesn't become complete; the caller has to
  // look at the verdict.
  const bool sends = !all_sent() && size_t(before) < buffers_ && !page_.verdict().failed;
  const Progress progress = sends ? send() : Progress::waiting;
  if (progress == Progress::waiting) page_.idle();
  if (is_damaged()) return Progress::damaged;
  dial_.show(page_.lines_done());
  dial_.show_waiting(page_.lines_pending());
  if (progress != Progress::waiting || page_.verdict().failed) return progress;
  if (all_sent() && page_.pending() == 0) return Progress::complete;
  // Buffers that came free while the device was polled count as progress too.
  return page_.pending() < before ? Progress::sent : Progress::waiting;
}

BandSender::BandSender(PageBuffer& file, LentBands& lent, DevicePage& page)
    : PageSender(page), file_(file), lent_(lent), bands_(bands_of(header_)) {
  if (!lent.source.is_open() || bands_ == 0) return;
  if (page.passes() == 1 && let_device_fetch()) {
    // With all counted as sent, step just polls the device until nothing is pending.
    sent_ = bands_;
  } else {
    static BandsAhead::Workshop workshop(boot_settings.workers);
    lent.ahead.emplace(lent.source, workshop, PrinterBufferBands(header_));
  }
}

bool BandSender::let_device_fetch() {
  // The callback adds this to the band number, so it is set before the offer. It fits one pass,
  // which is why pages with more are not offered.
  lent_.first = first_band(0);
  const auto fetch = [](void* source, int64_t band, uint32_t* buffer) -> int16_t {
    auto& lent = *static_cast<LentBands*>(source);
    const std::span data(reinterpret_cast<uint8_t*>(buffer), lent.source.band_bytes());
    if (lent.source.read(lent.first + band, data)) return 0;
    lent.is_damaged = true;
    return -1;
  };
  return page_.offer({&lent_, bands_, int64_t(lent_.source.band_bytes()), fetch});
}

PageSender::Progress BandSender::send() {
  // With 4 bands to a pass, sent_ 9 is band 1 of pass 2. bands_ isn't 0 here, since all_sent holds
  // at once for a page without bands.
  const int64_t first = first_band(sent_ / bands_), band = sent_ % bands_;
  ++sent_;
  const int64_t left = header_.image_height - band * header_.band_height;
  const auto lines = static_cast<int>(std::min<int64_t>(header_.band_height, left));
  std::span<const uint8_t> decoded;
  if (lent_.ahead) {
    decoded = lent_.ahead->take(first + band, first + bands_ - 1, size_t(page_.pending()));
  }
  if (!decoded.empty()) {
    page_.band(reinterpret_cast<const uint32_t*>(decoded.data()), lines);
    return Progress::sent;
  }
  const std::span buffer(reinterpret_cast<uint8_t*>(free_buffer()), words_ * 4);
  size_t got = 0;
  if (file_.read_band(first + band, buffer, got) != DeviceError::none) return Progress::damaged;
  send_buffer(lines);
  return Progress::sent;
}

}  // namespace rip
