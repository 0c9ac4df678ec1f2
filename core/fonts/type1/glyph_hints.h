// Fitting glyphs to the pixels of the page: stems get whole pixels, and heights that belong
// together come out equal. Everything is in glyph units: an edge is fitted by a displacement, and
// the points that lie on it move along.
#pragma once

#include <cstddef>
#include <cstdint>

#include "core/graphics/gstate_text.h"

namespace rip {

class GlyphHints {
 public:
  explicit GlyphHints(const gstate_text& font);

  void set_origin(int32_t x, int32_t y);
  void add_hstem(int32_t y, int32_t dy) { add(kHorizontal, y, dy); }
  void add_vstem(int32_t x, int32_t dx) { add(kVertical, x, dx); }
  void add_hstem3(const int32_t (&pairs)[6]) { add_three(kHorizontal, pairs); }
  void add_vstem3(const int32_t (&pairs)[6]) { add_three(kVertical, pairs); }
  // For the eight stems from `first` on: only those with a bit, from the highest down, count.
  void apply_mask(uint8_t bits, int first);
  void toggle_dot_section() { in_dot_ = !in_dot_; }
  void clear() { count_ = 0; }
  void subpath_ended() { last_ = {}; }

  // From coordinates relative to the origin to fitted ones with it.
  void map_point(int32_t& x, int32_t& y);
  void map_curve(int32_t (&x)[3], int32_t (&y)[3]);
  // True when a flex from one end to the other, with its middle point between, is to be a line.
  // `height` is in hundredths of a pixel.
  bool flex_is_flat(int32_t x0, int32_t y0, int32_t middle_x, int32_t middle_y, int32_t x1,
                    int32_t y1, int32_t height) const;
  // How long a distance along one of the axes is on the page.
  double pixels(double units, bool along_x) const;

 private:
  enum Axis { kHorizontal, kVertical };
  static constexpr int kStems = 128;
  static constexpr int kZones = 12;
  static constexpr int kEdges = 16;

  struct Zone {
    bool top;
    double bottom_edge;
    double top_edge;
  };
  struct Stem {
    Axis axis;
    int32_t position;  // of the low edge
    int32_t width;
    double low;  // displacements of the edges
    double high;
    bool disabled;
  };
  // Where edges have gone that points lie on: others near them go there too.
  struct EdgeMemory {
    struct Entry {
      int32_t edge;
      double displacement;
    } entries[kEdges];
    int count = 0;

    const Entry* find(int32_t edge, double pixel) const;
    void remember(int32_t edge, double displacement);
  };
  struct AxisData {
    double scale = 0;   // pixels for one glyph unit
    double pixel = 0;   // glyph units for one pixel
    double widths[13];  // of the font's usual stems, the standard one first
    int width_count = 0;
    EdgeMemory low_edges;
    EdgeMemory high_edges;
  };
  struct Fitted {
    double x = 0;
    double y = 0;
    bool x_hinted = false;
  };

  void read_font(const gstate_text& font);
  void add(Axis axis, int32_t position, int32_t width);
  void add_three(Axis axis, const int32_t (&pairs)[6]);
  void fit(Stem& stem);
  bool fit_to_zone(Stem& stem, double width_change);
  const Zone* zone_of(double low, double high, double width) const;
  void join_edges(Stem& stem);
  Fitted fitted(int32_t x, int32_t y);
  double displacement(const Stem& stem, int32_t at);

  AxisData axes_[2];
  Zone zones_[kZones];
  int zone_count_ = 0;
  double blue_scale_ = 0.039625;
  int32_t blue_shift_ = 7;
  int32_t blue_fuzz_ = 1;
  bool force_bold_ = false;

  Stem stems_[kStems];
  int count_ = 0;  // of those that the glyph has declared, also beyond the last that is kept
  int32_t origin_x_ = 0;
  double origin_y_ = 0;  // on a whole pixel
  bool in_dot_ = false;
  Fitted last_;
};

}  // namespace rip
