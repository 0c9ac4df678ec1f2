// The outlines of the display list's objects and clips: from their edges where they have some, and
// else from their pixels. All are appended.
#pragma once

#include <map>
#include <memory>
#include <vector>

#include "core/dl/dl_pattern.h"
#include "core/separation/trapping/pixel_polygons.h"
#include "core/separation/trapping/trap_inks.h"
#include "core/separation/trapping/widening.h"

namespace rip {

// While trapping, each form has an object of its own.
inline const dl_form_entry& form_of(const dl_object& object) {
  return static_cast<const dl_forms&>(object).entries[0];
}

[[nodiscard]] bool outline_of_box(const pixel_box& box, Outline& outline);
// With its top left pixel at (x, y).
[[nodiscard]] bool outline_of_form(const bitmap_form& form, int32_t x, int32_t y, Outline& outline);

// These two are right within the box, which lies within that of the clip. That of an image is what
// its mask leaves of it.
[[nodiscard]] bool outline_of_object(const dl_object& object, const pixel_box& box,
                                     Outline& outline);
[[nodiscard]] bool outline_of_clip(const dl_clip_element& element, const pixel_box& box,
                                   Outline& outline);
// Of what a pattern's cell paints within the box, where it lies itself.
[[nodiscard]] bool outline_of_cell(const dl_pattern& pattern, const pixel_box& box,
                                   Outline& outline);
// Whether a good deal of what lies below is to be seen through a pattern that repeats.
[[nodiscard]] bool tiles_leave_gaps(const dl_pattern& pattern, bool& gaps);

// How long the edges of an object's lines are, in pixels, if they cross more often than those of
// its box can show; else 0.
[[nodiscard]] bool length_of_scribble(std::span<const dl_member> pieces, const pixel_box& box,
                                      double& length);

bool is_even_odd(const dl_object& object);
bool is_even_odd(const dl_clip_element& element);

// What still has to clip the object's outline; null for none. The members of a blend may each have
// a clip of their own, and its outline is then of what these leave.
const dl_clip_element* clip_of_outline(const dl_object& object);

// Goes through the runs of pixels that the object has within the box.
[[nodiscard]] bool for_runs_of_object(const dl_object& object, const pixel_box& box,
                                      const PixelRunCall& each);
// The same of several, row by row: a pixel that some of them share is in one run.
[[nodiscard]] bool for_runs_of_pieces(std::span<const dl_member> pieces, const pixel_box& box,
                                      const PixelRunCall& each);
// Whether it has all of them.
[[nodiscard]] bool object_fills_box(const dl_object& object, const pixel_box& box, bool& fills);

// Edges in the page's pool that paint the same within the box; null for none.
[[nodiscard]] bool edges_around(std::span<const polygon_point> polygons, const pixel_box& box,
                                edge_list*& edges);

// What patterns paint.
class PatternMarks {
 public:
  // Within the box, in the page's pool; null for nothing, and for what is too fine to matter.
  [[nodiscard]] bool find_edges(const dl_pattern& pattern, const pixel_box& box, edge_list*& edges);

 private:
  std::map<const dl_pattern*, PixelPolygons> cells_;
};

// Of all pixels that any of them has within the box. The edges lie in the page's pool, and are null
// for none. With `marks` a pattern has only those that it paints.
[[nodiscard]] bool edges_of_objects(std::span<const dl_object* const> objects, const pixel_box& box,
                                    edge_list*& edges, PatternMarks* marks = nullptr);

// As a program writes it that traces an engraving.
bool is_drawing(const dl_object& object);

// The edges of its shapes that lie clear of each other, such as the letters of a word; none where
// it is one shape, has thousands of outlines, or is an engraving. They lie in the page's pool.
[[nodiscard]] bool shapes_of_fill(const dl_fill& fill, std::vector<edge_list*>& shapes);
// The same of what a mask or a clip leaves of a picture.
[[nodiscard]] bool shapes_of_picture(const dl_member& picture, std::vector<edge_list*>& shapes);

// The colours that a picture has, by numbers that count from 0.
class PictureColours {
 public:
  static constexpr size_t kMost = 1 << 16;  // any further one gets a number of these

  explicit PictureColours(std::span<const trap_ink> inks) : inks_(inks) {}

  // Calls `each` with every run of one colour in these rows.
  using ColourRunCall = std::function<void(int32_t y, int32_t x1, int32_t x2, uint32_t colour)>;
  [[nodiscard]] bool find(const dl_object& picture, const pixel_box& rows,
                          const ColourRunCall& each);

  uint32_t number_of(const std::vector<float>& tints);
  size_t count() const { return colours_.size(); }
  const std::vector<float>& tints(uint32_t number) const { return colours_[number]; }

 private:
  std::span<const trap_ink> inks_;
  std::vector<std::vector<float>> colours_;
  std::map<std::vector<float>, uint32_t> numbers_;
  uint32_t last_ = 0;
  std::vector<uint32_t> pixels_;
};

// What a trap lies on.
struct trap_ground {
  std::span<const dl_object* const> objects;  // from below, those that count
  std::span<const trap_ink> inks;
  float white_density_limit;  // what is lighter counts as paper
};
// Leaves of a trap only what the ground has ink under: `whole` where that is all of it, and else
// these edges. They lie in the page's pool, and are null for nothing.
[[nodiscard]] bool trap_on_inks(const edge_list& trap, const pixel_box& box,
                                const trap_ground& ground, bool& whole, edge_list*& rest);

// The pixels of a shape in a few rows, which stand for all of them.
struct PixelStretch {
  int32_t first, last;
};
struct SampledRow {
  int32_t y;
  std::vector<PixelStretch> runs;

  [[nodiscard]] int64_t pixels() const;
};
struct ShapeSample {
  pixel_box box;
  std::array<SampledRow, 8> rows;
};
[[nodiscard]] bool sample_shape(std::span<const dl_member> shape, const pixel_box& box,
                                ShapeSample& sample);
// The same of the pixels along its edge alone.
[[nodiscard]] bool sample_rim(std::span<const dl_member> shape, const pixel_box& box,
                              ShapeSample& sample);

// The colours of a ground below a shape. Looking costs much more than asking.
constexpr float kNoDensity = 666;
struct GroundSample {
  struct Colour {
    int64_t pixels;
    std::vector<float> densities;        // of each ink
    std::unique_ptr<GroundSample> cell;  // of a pattern in its place
  };
  std::vector<Colour> colours;

  // How dense the ground is in these inks, by number, where that `share` of it is lighter; or
  // `kNoDensity` without a ground.
  float density(std::span<const size_t> inks, double share) const;
};
// Of objects from below, those that count.
[[nodiscard]] bool sample_ground(const ShapeSample& shape, std::span<const dl_object* const> ground,
                                 std::span<const trap_ink> inks, GroundSample& sample);

// Whether the object paints the pixel.
[[nodiscard]] bool object_covers(const dl_object& object, int32_t x, int32_t y, bool& covers);

}  // namespace rip
