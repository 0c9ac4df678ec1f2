// The way out for a plate that is no plain raster: its run lines go to the page output controller,
// or through the accelerator, whose bitmaps go there in their place.
#pragma once

#include <optional>

#include "core/pagedev/output/band_slots.h"
#include "core/pagedev/output/page_output.h"
#include "core/pagedev/output/plate_bands.h"
#include "core/pagedev/runs/accelerator.h"
#include "core/pagedev/runs/band_run.h"
#include "core/pagedev/runs/run_sheets.h"
#include "core/pagedev/runs/screen_control.h"

namespace rip {

// All are false after an error, or with a request of the controller in the file.
class RunOutlet final : RunLineTaker {
 public:
  RunOutlet(PlateBands& bands, SeparationFile& file, bool partial);
  // A page that has not been completed leaves nothing in the screen database.
  ~RunOutlet();

  // Gets the accelerator, sends the screens, and tells the controller. Before the file is opened.
  [[nodiscard]] bool prepare();
  [[nodiscard]] bool open();
  // A band as PlateBands has painted it.
  [[nodiscard]] bool take_band(int32_t position, std::span<uint8_t> data);
  // One that was too large for that, painted here.
  [[nodiscard]] bool paint_in_pieces(BandPainter& painter, int32_t position,
                                     std::span<uint8_t> room);
  // After the last band.
  [[nodiscard]] bool drain();
  void keep_screens() { control_ = {}; }

 private:
  bool take(int32_t y, const RunChain& line, bool complete) override;
  bool name_screen_control();
  bool begin_band(int32_t position);
  bool end_band();
  bool collect_accelerator_bitmaps();
  template <typename Step>
  bool until_done(Step&& step);

  PlateBands& bands_;
  SeparationFile& file_;
  bool partial_;
  bool screens_;  // the accelerator does, now
  std::optional<ScreenReceiver> receiver_;
  ScreenControl control_;
  BandRunShape shape_;
  BandRun run_;
  std::optional<RunSheet> sheet_;
  BandSlots bitmaps_;
  std::vector<uint8_t> earlier_;
  int32_t position_ = 0;
};

}  // namespace rip
