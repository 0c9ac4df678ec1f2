// The page output controller, mounted as "pagebuffer": takes the bands of each page and makes a
// finished page buffer of them, queued for output under a number of its own.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "core/devices/device.h"

namespace rip {

extern device_type page_output_device_type;  // 4

// Of the page that it has been told of last, in its job.
int32_t page_output_number();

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

// A copy of what has been painted of the separation that the controller was told of last, while
// that goes out. Both are false after an error.
class KeptPaintedPage {
 public:
  KeptPaintedPage() = default;
  ~KeptPaintedPage();
  KeptPaintedPage(const KeptPaintedPage&) = delete;
  KeptPaintedPage& operator=(const KeptPaintedPage&) = delete;

  [[nodiscard]] bool keep();
  // The next render paints over it.
  [[nodiscard]] bool give_back();

 private:
  std::string name_;  // empty while there is no copy
};

}  // namespace rip
