// Pages that are screened when they are output: their screens go from the screen database to the
// accelerator, then their lines, and its bitmaps go to the device.
#pragma once

#include <memory>

#include "app/shell/output/band_sender.h"
#include "core/pagedev/buffers/stored_run_lines.h"
#include "core/pagedev/runs/accelerator.h"
#include "core/pagedev/runs/band_run.h"

namespace rip {

// It has the accelerator from a successful start to its end.
class LateScreening {
 public:
  // Of a page that is sound. `lines` is open if it has any.
  LateScreening(PageBuffer& file, StoredRunLines& lines);

  // Makes it the description of the bitmaps.
  void describe(PageHeader& page) const;

  enum class Start { ready, waiting, failed };
  Start start();
  std::unique_ptr<PageSender> sender(DevicePage& page);

 private:
  bool upload_screens();

  PageBuffer& file_;
  StoredRunLines& lines_;
  BandRunShape shape_;
  AcceleratorClaim claim_{Screening::late};
  BandRun run_;
};

}  // namespace rip
