// Pages that are screened when they are output: their screens go from the screen database to the
// accelerator, then their lines, and its bitmaps go to the device.
#pragma once

#include <memory>

#include "app/shell/output/band_sender.h"
#include "core/pagedev/runs/accelerator.h"
#include "core/pagedev/runs/band_run.h"

namespace rip {

// When the queues have been loaded for the first time: what has no page in them is dropped from the
// screen database. `highest` is the last generation that a page has, or 0.
void StartScreenGeneration(int32_t highest);

// It has the accelerator from a successful start to its end.
class LateScreening {
 public:
  // Of a page that is sound.
  explicit LateScreening(PageBuffer& file);

  // Makes it the description of the bitmaps.
  void describe(PageHeader& page) const;

  enum class Start { ready, waiting, failed };
  Start start();
  std::unique_ptr<PageSender> sender(DevicePage& page);

 private:
  bool upload_screens();

  PageBuffer& file_;
  BandRunShape shape_;
  AcceleratorClaim claim_{Screening::late};
  BandRun run_;
};

}  // namespace rip
