// How a page buffer gets to its device: as a raster, as run lines, or through the accelerator.
#pragma once

#include <memory>

#include "app/shell/output/band_sender.h"
#include "app/shell/output/late_screening.h"
#include "core/pagedev/buffers/held_run_lines.h"

namespace rip {

// Whether one of its raster formats is run lines.
bool TakesRunLines(const OutputDeviceRecord& device);

class OutgoingPage {
 public:
  // `files` is the name of the mounted device on which that lies.
  OutgoingPage(PageBuffer& file, std::string files) : file_(file), files_(std::move(files)) {}

  // Chooses the way. False for a page that is damaged.
  [[nodiscard]] bool prepare(const OutputDeviceRecord* device);
  // As the device is to be told of it.
  PageDescription description() const;

  // Asked until it no longer waits. A failure has been reported.
  LateScreening::Start get_accelerator() {
    return screening_ ? screening_->start() : LateScreening::Start::ready;
  }
  // Opens the page on the device.
  std::unique_ptr<PageSender> open(DevicePage& page);

 private:
  PageBuffer& file_;
  std::string files_;
  StoredRunLines lines_;
  // The device may read from these two until the page is closed.
  HeldRunLines held_;
  std::optional<LentBands> lent_;
  std::optional<LateScreening> screening_;
};

}  // namespace rip
