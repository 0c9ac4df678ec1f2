// The bands of one plate, and how each is painted from the display list. Once its screens are
// prepared it is constant, so any number of painters may work from it.
#pragma once

#include <span>
#include <vector>

#include "core/pagedev/output/plates.h"
#include "core/pagedev/runs/run_screens.h"
#include "core/render/band_painter.h"
#include "core/render/paint_needs.h"

namespace rip {

// Bands are counted in the order in which they leave: a frame of each colorant after the other.
class PlateBands {
 public:
  PlateBands(const PagePlates& plates, const Plate& plate);

  const Plate& plate() const { return plate_; }
  uint64_t serial() const { return serial_; }  // no other ever had it
  int32_t count() const;
  size_t bytes(int32_t position) const;
  // Its bands hold what an earlier render has left when they come to be painted.
  bool paints_over() const { return paints_over_; }
  // For room of a band's size.
  bool needs_scratch() const {
    return (plate_.sheet || woven_ > 0 || !plate_.shown.empty()) && !has_runs();
  }
  size_t planes_at_once() const { return planes_at_once_; }

  // When it is the plate's turn. False after an error.
  [[nodiscard]] bool prepare_screens();
  // Before that, if there is memory to spare.
  bool prepare_screens_ahead();
  // For run lines, in place of both.
  void use_run_screens(RunScreenIndexes indexes, bool partial);
  // After that, before a painter's first band. False without memory.
  [[nodiscard]] bool set_up(BandPainter& painter) const;

  enum class Painted { failed, marked, zeros, too_large };
  // With a painter that has been set up. `data` may stay as it is for a band of zeros,
  // unless `always`. `scratch` is for those who need it. Run lines have `data` for their pool, and
  // may be too large for it.
  Painted paint(BandPainter& painter, int32_t position, std::span<uint8_t> data, uint8_t* scratch,
                bool always) const;

  // For a band of run lines that was: fewer lines at a time, down to one. False when the painter or
  // the taker has stopped.
  [[nodiscard]] bool paint_in_pieces(BandPainter& painter, int32_t position,
                                     std::span<uint32_t> pool, RunLineTaker& taker) const;
  struct Planes {
    size_t first, count;
  };
  // The same for some lines of a band.
  [[nodiscard]] bool paint_lines(BandPainter& painter, Planes planes, int32_t first, int32_t count,
                                 std::span<uint32_t> pool, RunLineTaker& taker) const;

 private:
  bool has_runs() const { return raster_.run_top_level > 0; }
  Planes planes_of(int32_t position) const;
  int32_t lines_of(int32_t band) const;
  bool paint_together(BandPainter& painter, Planes planes, int32_t first, int32_t count) const;
  Painted paint_runs(BandPainter& painter, int32_t position, std::span<uint32_t> pool) const;
  std::vector<int32_t> screened_colorants() const;
  bool paint_planes(BandPainter& painter, int32_t position, std::span<uint8_t> data,
                    uint8_t* scratch, bool& marked) const;
  bool show_ink(BandPainter& painter, const produced_colorant& ink, int32_t position,
                std::span<uint8_t> data, uint8_t* scratch) const;
  bool add_to_sheet(BandPainter& painter, size_t colorant, int32_t band, std::span<uint8_t> data,
                    uint8_t* scratch) const;

  const Plate& plate_;
  const BandRaster raster_;
  const uint64_t serial_;
  const bool paints_over_;
  std::vector<ColorantPlane> planes_;
  size_t planes_at_once_ = 1;
  size_t woven_ = 0;  // channels of pixels that are put together of planes
  PageScreens screens_;
  RunFormat run_format_;
  RunPass run_pass_;
  PaintNeeds needs_;  // of run lines
};

}  // namespace rip
