// Loading a glyph: its contours or its components, scaled and fitted to the grid.
#pragma once

#include "core/fonts/truetype/tt_font.h"
#include "core/fonts/truetype/tt_machine.h"

namespace rip {

// In font units, the box as it lies from the glyph's origin.
struct TtGlyphMetrics {
  int32_t advance = 0;
  int32_t x_min = 0, y_min = 0, x_max = 0, y_max = 0;
};
TtError tt_glyph_metrics_lookup(const TtFont& font, tt_font_record& record, uint16_t glyph,
                                TtGlyphMetrics& metrics);

struct TtComponent;

class TtGlyphLoader {
 public:
  // The glyph is put together in `points` and `contour_ends`, which have room for the largest.
  TtGlyphLoader(const TtFont& font, tt_font_record& record, const TtSize& size,
                const TtGraphicsState& state, TtMemory& memory, std::span<TtPoint> points,
                std::span<uint16_t> contour_ends);

  // The points are upright, and still stretched as the size's shape says.
  TtError load(uint16_t glyph, TtZone& outline);

 private:
  // A glyph or a component: what lies in the zone from here on.
  struct Part {
    size_t first_point;
    size_t first_contour;
    const TtShape& shape;
    TtSideMetrics metrics = {};
    int32_t x_min = 0;
  };

  TtError load_part(uint16_t glyph, const TtShape& shape, int depth);
  TtError load_simple(const Part& part, int contours, ByteReader& data);
  TtError read_contour_ends(int contours, ByteReader& data, size_t& count);
  TtError load_composite(const Part& part, ByteReader& data, int depth);
  TtError add_component(const Part& part, const TtComponent& component, int depth);
  std::span<TtPoint> add_phantom_points(const Part& part);
  TtError fit(const Part& part, std::span<TtPoint> points, ByteSpan instructions, bool composite);

  const TtFont& font_;
  tt_font_record& record_;
  const TtSize& size_;
  const TtGraphicsState& state_;
  TtMemory& memory_;
  std::span<TtPoint> points_;
  std::span<uint16_t> contour_ends_;  // each counted from the first point of the part it came with
  size_t point_count_ = 0;
  size_t contour_count_ = 0;
};

}  // namespace rip
