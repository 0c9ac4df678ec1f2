// The test host's painting. A pixel belongs to what covers its centre.
#include "tests/trapper/support/test_host.h"

namespace rip::plugin::trapper {
namespace {

using Mask = std::vector<uint8_t>;

// A hair off the centre, so that no edge of a scene passes through it.
GPS_point centre_of(int x, int y) {
  return {x + 0.50013, y + 0.50029};
}

Mask filled(const Figure& figure, int size) {
  Mask mask(size_t(size * size));
  const Rings rings = figure.rings();
  for (int y = 0; y < size; y++) {
    const GPS_point first = centre_of(0, y);
    // One slot more than there are pixels takes the crossings to the right of the last centre.
    std::vector<int> steps(size_t(size) + 1);
    for (const Ring& ring : rings) {
      for (size_t i = 0; i < ring.size(); i++) {
        const GPS_point a = ring[i], b = ring[(i + 1) % ring.size()];
        // Counting a point on the line as below it gives a corner shared by two edges one
        // crossing, not two. It also skips level edges, which would divide by zero.
        if ((a.y <= first.y) == (b.y <= first.y)) continue;
        const double x = a.x + (b.x - a.x) * ((first.y - a.y) / (b.y - a.y));
        // The step goes to the first pixel whose centre is at or beyond the crossing. A square
        // from 10 to 20 has steps at 10 and 20, so pixels 10 to 19 are filled.
        steps[size_t(std::clamp(std::ceil(x - first.x), 0.0, double(size)))] += b.y > a.y ? 1 : -1;
      }
    }
    for (int x = 0, winding = 0; x < size; x++) {
      mask[size_t(y * size + x)] = is_inside(winding += steps[size_t(x)], figure.rule);
    }
  }
  return mask;
}

// With butt ends and round joins.
Mask stroked(const Figure& figure, double width, int size) {
  Mask mask(size_t(size * size));
  for (const Ring& chain : figure.rings()) {
    // A closed one comes back to its start, perhaps twice.
    const bool closed = chain.size() > 1 && chain.front() == chain.back();
    // The last point that differs from the start, which is where a closed chain arrives from; a
    // repeated start would give a join without direction.
    const auto last = std::ranges::find_if(chain.rbegin(), chain.rend(),
                                           [&](GPS_point p) { return p != chain.front(); });
    for (size_t i = 1; i < chain.size(); i++) {
      const GPS_point a = chain[i - 1], b = chain[i];
      // The start of an open chain gets `a` itself, which means no join.
      const GPS_point before = i > 1 ? chain[i - 2] : closed && last != chain.rend() ? *last : a;
      const GPS_bounds near = GPS_bounds::of(GPS_box::around(a, b).grown(width));
      for (int y = std::max(near.ymin, 0); y <= std::min(near.ymax, size - 1); y++) {
        for (int x = std::max(near.xmin, 0); x <= std::min(near.xmax, size - 1); x++) {
          const GPS_point p = centre_of(x, y);
          const bool beside = dot(p - a, b - a) >= 0 && dot(p - b, a - b) > 0;
          // Past the end of the segment before and short of the start of this one: the wedge that
          // the two leave open at a bend. The distance below rounds it.
          const bool in_join = before != a && dot(p - a, b - a) < 0 && dot(p - a, a - before) >= 0;
          // A level line from (10, 10) to (20, 10) of width 4 paints x 10 to 19 and y 8 to 11.
          if ((beside || in_join) && distance_to(a, b, p) <= width / 2)
            mask[size_t(y * size + x)] = 1;
        }
      }
    }
  }
  return mask;
}

void paint(Plates& plates, const Mark& mark) {
  Mask mask = mark.stroke_width > 0 ? stroked(mark.figure, mark.stroke_width, plates.size)
                                    : filled(mark.figure, plates.size);
  for (const auto& clip : mark.clips) {
    std::ranges::transform(mask, filled(*clip, plates.size), mask.begin(), std::logical_and());
  }
  for (size_t pixel = 0; pixel < mask.size(); pixel++) {
    for (size_t i = 0; mask[pixel] && i < kSeparations; i++) {
      const float tint = mark.colour.tints[i];
      // A tint of 0 is painted and clears what lies below, even with overprint. An absent one
      // clears it too, unless the colour overprints.
      if (tint >= 0 || !mark.colour.overprint) plates.pixels[pixel][i] = std::max(tint, 0.0f);
    }
  }
}

}  // namespace

Plates TestHost::plates(bool with_traps) const {
  Plates plates = {size, std::vector<Tints>(size_t(size * size))};
  for (const SceneObject& object : objects) {
    const auto marks = std::span(object.marks).first(with_traps ? object.marks.size() : 0);
    // A fill sent back stands in for the object itself; strokes alone are laid over it.
    if (std::ranges::count(marks, 0, &Mark::stroke_width) == 0) {
      Mark itself = {object.outline(), object.colour, 0, {}};
      for (const Figure& clip : object.clips)
        itself.clips.push_back(std::make_shared<Figure>(clip));
      paint(plates, itself);
    }
    // Painted before the next object, so objects higher up cover the traps of those below.
    for (const Mark& mark : marks) paint(plates, mark);
  }
  return plates;
}

}  // namespace rip::plugin::trapper
