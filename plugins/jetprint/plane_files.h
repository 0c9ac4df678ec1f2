// A page on disk, a file for each plane, so that it can be read from its end.
#pragma once

#include <span>
#include <string>

#include "platform/files.h"
#include "plugins/jetprint/band_queue.h"
#include "plugins/jetprint/raster_rows.h"

namespace rip::plugin::jetprint {

class PlaneFiles {
 public:
  explicit PlaneFiles(const PagePlan& plan) : plan_(plan) {}

  // The files lose their names at once, so that not even a crash leaves them behind.
  bool open(const std::string& folder);
  bool write(const Band& band, int64_t first_row, int64_t rows);
  // A row of the page as it is after half a turn. The lines lie in `room`.
  bool read_turned(int64_t row, std::span<uint8_t> room, PlaneLines& lines) const;

 private:
  const PagePlan plan_;
  std::array<platform::File, 4> files_;
};

}  // namespace rip::plugin::jetprint
