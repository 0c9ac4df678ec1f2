// A run-length page as a raster of bytes: what the same page would be without run lines.
#pragma once

#include <map>

#include "core/pagedev/buffers/run_bands.h"
#include "core/render/run_reader.h"
#include "framework/plugin_records.h"

namespace rip {

// Whether the numbers of such a page agree with each other.
bool is_sound_run_page(const PageHeader& page);
// Those of its runs: 0 where each has one tint.
int32_t run_color_channels(const PageHeader& page);
// Tells the operator when it was not for the page's fault that the reader has refused a line.
void report_lack_of_memory(const RunReader& reader);

// Where the channels of a page with InterleavingStyle 2 come to lie.
enum class RunPixels { side_by_side, in_planes };

class RunExpansion final : RunSink {
 public:
  // Of a sound page, which is made the description of the raster.
  RunExpansion(PageHeader& page, RunPixels pixels);

  // `data` has the size of a band of so many lines.
  [[nodiscard]] DeviceError expand(RunBandReader& band, int32_t lines, std::span<uint8_t> data);

 private:
  void screen(int32_t index) override;
  void tint(int32_t x, int32_t length, uint16_t ink) override;
  void color(int32_t x, int32_t length, const RunColor& color, const uint16_t* inks) override;
  void fill(size_t channel, int32_t x, int32_t length, uint16_t ink, bool combined);
  bool read_block(RunReader::Words words);
  DeviceError expand_line(RunBandReader& band);
  void repeat_line();

  RunReader reader_;
  bool of_colors_;
  size_t channels_;  // of a band
  size_t pixel_bytes_ = 1, line_bytes_ = 0;
  uint8_t paper_ = 0;
  std::map<int32_t, size_t> channel_of_screen_;  // where several share a line of tints

  uint8_t* line_ = nullptr;
  size_t channel_step_ = 0;
  bool lacks_paper_ = false;      // a line of one channel gets it around its first run
  uint8_t* tint_line_ = nullptr;  // null under a screen that the page doesn't have
  bool lost_ = false;
};

}  // namespace rip
