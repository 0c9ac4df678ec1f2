// Takes the bands of a page buffer to a device through the printer buffer, which is a ring of them.
// Those that threads have decompressed go from where they lie, and no more of them at a time.
#pragma once

#include "app/shell/output/device_page.h"
#include "core/devices/progress_dial.h"
#include "core/pagedev/buffers/bands_ahead.h"

namespace rip {

// Whether the numbers of a page that has come from a file agree with each other.
bool IsSoundRaster(const PageHeader& page);
// The page as its device gets it: without the bands that are trimmed off.
PageDescription TrimmedPage(const PageDescription& page);
// To be called before the interpreter takes its memory: a page that is under way can't do without.
void ReservePrinterBuffer();
// How many of its bands the printer buffer holds; two are needed.
size_t PrinterBufferBands(const PageHeader& page);

// Takes a page to its device, a step at a time.
class PageSender {
 public:
  virtual ~PageSender() = default;

  enum class Progress { sent, waiting, complete, damaged, accelerator_failed };
  // Sends a band or a line, if the device has room for it.
  Progress step();

 protected:
  // Both open the page on the device: for bands, and for so many pending run lines.
  explicit PageSender(DevicePage& page);
  PageSender(DevicePage& page, size_t lines, const rle_screen_record* screens);

  virtual bool all_sent() const = 0;
  virtual bool is_damaged() const { return false; }
  virtual Progress send() = 0;

  int64_t first_band(int64_t pass) const;  // in the page buffer
  // In the printer buffer; it is the same until it has been sent.
  uint32_t* free_buffer();
  void send_buffer(int lines);

  DevicePage& page_;
  const PageHeader& header_;  // as it leaves
  const size_t words_;        // of a buffer

 private:
  size_t buffers_;
  size_t turn_ = 0;  // in the ring
  ProgressDial dial_;
};

// What the device may read from until the page is closed, beside the printer buffer: the bands that
// threads have decompressed, or all, where it fetches them itself.
struct LentBands {
  explicit LentBands(PageBuffer& file) : source(file) {}

  const BandSource source;
  int64_t first = 0;  // of the page as it leaves
  std::atomic<bool> is_damaged = false;
  std::optional<BandsAhead> ahead = {};
};

class BandSender final : public PageSender {
 public:
  BandSender(PageBuffer& file, LentBands& lent, DevicePage& page);

 private:
  bool all_sent() const override { return sent_ == bands_ * page_.passes(); }
  bool is_damaged() const override { return lent_.is_damaged; }
  Progress send() override;
  bool let_device_fetch();

  PageBuffer& file_;
  LentBands& lent_;
  int64_t bands_;  // of one pass
  int64_t sent_ = 0;
};

}  // namespace rip
