// The device "TIFF" as the program sees it: what it can do, how it is set up, and its pages.
#pragma once

#include <memory>
#include <string>

#include "plugins/support/trellis.h"
#include "plugins/tiffout/tiff_page.h"

namespace rip::plugin::tiffout {

class TiffDevice : public OutputDevice {
 public:
  explicit TiffDevice(Trellis& plugin);

  std::vector<ConfigKey> config_keys() const override;
  uint32_t config_size() const override { return sizeof(TiffConfig); }
  void config_defaults(const DeviceCall& call, void* record) const override;
  void dialog(DialogBlock& block) override;
  void dialog_items(const DialogItemsBlock& block) const override;
  std::string_view dialog_choice(int64_t item, int64_t index) const override;

  std::string error_text(int64_t number) const override;
  std::optional<int64_t> error_code(int64_t number) const override;

  bool raster_format(int64_t index, RasterFormat& format) const override;
  void raster_format_of(const void* config, RasterFormat& format) const override;

  void page_open(DeviceCall& call) override;
  bool page_source(DeviceCall& call, const PageSourceBlock& source) override;
  void page_lines(DeviceCall& call) override;
  bool page_finish(DeviceCall& call, bool abort) override;

 private:
  // Programs up to interface 14 leave it to the device which colours a page is rendered in.
  bool chooses_colours() const { return plugin_.host_major() < 15; }
  template <class Action>
  void guard(DeviceCall& call, Action action);
  void choose_threads();

  Trellis& plugin_;
  PageLegacy legacy_;
  std::unique_ptr<TiffPage> page_;
  OutputResult last_output_;
  bool out_of_memory_ = false;  // the last page was
  int pages_without_threads_ = 0;
};

}  // namespace rip::plugin::tiffout
