// The page output controller, mounted as "pagebuffer": takes the bands of each page and makes a
// finished page buffer of them, queued for output under a number of its own.
#pragma once

#include <memory>

#include "core/devices/device.h"

namespace rip {

extern device_type page_output_device_type;  // 4

class PageFile;
struct OutputSettings;

// For those who send it a page of their own between those of a job: whatever they tell the
// controller meanwhile is forgotten afterwards.
class BorrowedController {
 public:
  BorrowedController();
  ~BorrowedController();

 private:
  std::unique_ptr<OutputSettings> before_;
};

// A new page buffer on the painting device, for bands like those of the page that is open. They
// can be read back until it is abandoned, which deletes it.
[[nodiscard]] bool open_scratch_page(PageFile& file);

}  // namespace rip
