// Several colorants on one sheet, in run lines. Runs can't add their inks, so those of each
// colorant are read back and added pixel by pixel; a pixel keeps the screen of the ink that it has
// most of.
#pragma once

#include "core/pagedev/output/plate_bands.h"
#include "core/render/run_reader.h"

namespace rip {

class RunSheet final : RunLineTaker, RunSink {
 public:
  explicit RunSheet(const PlateBands& plate);

  // False when the painter or the taker has stopped.
  [[nodiscard]] bool paint(BandPainter& painter, int32_t band, std::span<uint32_t> pool,
                           RunLineTaker& taker);

 private:
  struct Pixel {
    uint16_t ink = 0;
    uint16_t largest = 0;  // share of it
    int32_t screen = -1;
  };

  bool take(int32_t y, const RunChain& line, bool complete) override;
  void screen(int32_t index) override { screen_ = index; }
  void tint(int32_t x, int32_t length, uint16_t ink) override;
  void color(int32_t, int32_t, const RunColor&, const uint16_t*) override {}
  void add_own_line(Pixel* sums) const;
  bool add_colorant(BandPainter& painter, size_t colorant, int32_t end, std::span<uint32_t> pool);
  void write(RunLines& lines, int32_t y) const;

  const PlateBands& plate_;
  int32_t width_;
  int bits_;
  RunReader reader_;
  std::vector<Pixel> own_, sums_;  // a line of one colorant; a few of the sheet
  int32_t first_ = 0;              // of those few
  colorant_placement place_ = {};  // of the colorant whose lines come
  int32_t screen_ = -1;
  bool within_line_ = false;
};

}  // namespace rip
