// From the planes of a page to the commands that print its rows. It holds three rows: the last in
// RGB, the one before that, and the command.
#pragma once

#include <array>
#include <span>
#include <string_view>
#include <vector>

#include "plugins/jetprint/page_plan.h"

namespace rip::plugin::jetprint {

// A line of each plane; 255 is full ink.
using PlaneLines = std::array<const uint8_t*, 4>;

class RasterRows {
 public:
  explicit RasterRows(const PagePlan& plan);

  // What is answered stays until the next call.
  std::string_view next(const PlaneLines& lines);
  // For a row that is known to be like the last.
  std::string_view repeat() { return command(0); }

  // Room for the lines of all planes, for whoever has them nowhere else. `next` overwrites it.
  std::span<uint8_t> spare() { return command_; }

 private:
  std::string_view command(size_t data_size);

  const PagePlan plan_;
  const size_t size_;  // of a row in RGB
  std::vector<uint8_t> row_, seed_, command_;
  bool is_first_ = true;
};

}  // namespace rip::plugin::jetprint
