// Each edge is compared with all that comes near it, and each of these with the others: where areas
// lie close together, that costs the cube of their number. Lines hardly ever hide each other whole,
// so with them it is how often they are seen to cross that counts, and where they meet in one point
// their colours.
//
// All costs are in units of about two microseconds. They need not be exact: near the limit both
// ways take as long.
#include "plugins/trapper/primitives/crowding.h"

#include <limits>

#include "plugins/trapper/primitives/pathtext.h"
#include "plugins/trapper/primitives/rip_queries.h"
#include "plugins/trapper/primitives/ve_state.h"

namespace rip::plugin::trapper {
namespace {

// How long lines are, and which way they go on the whole: each has its angle doubled, so that both
// ways along it are one.
struct Course {
  double length = 0;
  GPS_point way;

  void add(const Course& other, double times) {
    length += other.length * times;
    way = way + other.way * times;
  }

  // About as many as they have in this area if they are spread evenly.
  double crossings(double area) const { return (length * length - squared(way)) / (kPi * area); }
};

Course course_of(const GPS_path& path) {
  Course course;
  GPS_point from = path.segments().front().at;
  for (const GPS_segment& segment : path.segments()) {
    const GPS_point way = segment.at - from;
    const double size = length(way);
    from = segment.at;
    if (segment.kind == SegmentKind::moveto || !(size > 0)) continue;
    const GPS_point doubled = {way.x * way.x - way.y * way.y, 2 * way.x * way.y};
    course.add({size, doubled * (1 / size)}, 1);
  }
  return course;
}

// A path's corners, and its crossings with itself.
double corners_of(const GPS_path& path, const Course& course) {
  const double corners = double(path.segments().size());
  const double area = std::max(path.box().width() * path.box().height(), 1e-9);
  return corners + std::min(course.crossings(area), corners * corners);
}

// Paper has no traps. A layer is such as white or varnish, which is to change nothing.
enum class Kind { paper, letter, line, area, layer };

struct Look {
  Kind kind = Kind::paper;
  uint32_t colour = 0;
  double width = 0;  // of a line
  Course course;
};

class Crowds {
 public:
  explicit Crowds(std::span<VePrim* const> prims) : looks_(prims.size()) {
    constexpr double kMostCorners = 40'000;
    Map<std::pair<TrapColour, bool>, uint32_t> colours;  // those of letters apart
    for (VePrim* prim : prims) {
      Look& look = looks_[size_t(prim->z_order)];
      if (prim->path && !prim->path->empty()) {
        look.course = course_of(*prim->path);
        // One that has very many is a crowd by itself.
        if (corners_of(*prim->path, look.course) > kMostCorners) pairs_ = kEndless;
      }
      const RipColour own = prim->object ? RipColour::of(*prim) : RipColour();
      if (!prim->object || own.is_white()) continue;
      const bool is_line = prim->has_object_width() && look.course.length > 0;
      const bool is_layer = own.leaves_inks() && own.has_only_spot_inks();
      look.kind = vePrimText(*prim) ? Kind::letter
                  : is_line         ? Kind::line
                  : is_layer        ? Kind::layer
                                    : Kind::area;
      look.width = prim->stroke_width;
      const auto colour = ask_rip<TrapColour>(callbacks().trapcb_object_color, prim->object);
      const std::pair key = {colour, look.kind == Kind::letter};
      look.colour = colours.try_emplace(key, uint32_t(colours.size())).first->second;
      if (is_line) lines_ += look.course.length;
    }
    of_colour_.resize(colours.size() + 1);
  }

  // `before` are those of its neighbour.
  void add_cell(std::span<const uint32_t> members, std::span<const uint32_t> before, double side) {
    constexpr double kFew = 8, kLetterOnEdge = 20, kCrossing = 40, kPairOfLines = 1.0 / 30;
    constexpr int kMostLayers = 3;  // more are artwork
    int layers = 0;
    double letters = 0, edges = 0, areas = 0, lines = 0, width = 0;
    double alike = 0, alike_letters = 0;  // in the end, the squares of their numbers
    Course course;
    for (const uint32_t number : members) {
      const Look& look = looks_[number];
      if (look.kind == Kind::paper) continue;
      if (look.kind == Kind::layer && ++layers <= kMostLayers) continue;
      const double more = 2 * of_colour_[look.colour]++ + 1;
      if (look.kind == Kind::letter) {
        letters++;
        alike_letters += more;
        continue;
      }
      edges += !std::ranges::binary_search(before, number);
      alike += more;
      areas += look.kind == Kind::area || look.kind == Kind::layer;
      if (look.kind != Kind::line) continue;
      lines++;
      width += look.width;
      course.add(look.course, kPi / 4 * side / look.course.length);
    }
    for (const uint32_t number : members) of_colour_[looks_[number].colour] = 0;
    // Letters are close all the time, with short edges: only those that lie across the edges of
    // shapes cost much, such as the names on a map, and those of other colours.
    pairs_ += letters * (kLetterOnEdge * edges + letters * letters - alike_letters);
    const double shapes = areas + lines;
    if (shapes <= kFew) return;
    pairs_ += areas * areas * shapes;
    if (lines == 0) return;
    const double room = side * lines / width;
    pairs_ += kCrossing * std::min(course.crossings(side * side), room * room) +
              kPairOfLines * (shapes * shapes - alike) * shapes;
  }

  bool cost_more_than_pixels() const {
    constexpr double kPixels = 200'000;
    // Above 300 dpi those along the edges of long lines are many.
    return pairs_ > kPixels + lines_ * (std::clamp(ve().scale, 1.0, 4.0) - 1) / 6;
  }

 private:
  static constexpr double kEndless = std::numeric_limits<double>::infinity();

  Vec<Look> looks_;          // by stacking order
  Vec<uint32_t> of_colour_;  // how many of each there are in the cell at hand
  double pairs_ = 0;         // the cost of comparing them
  double lines_ = 0;         // the length of their edges
};

}  // namespace

bool veIsCrowded(std::span<VePrim* const> prims, std::span<const Vec<uint32_t>> cells,
                 double cell_side) {
  Crowds crowds(prims);
  const Vec<uint32_t>* before = &cells.front();
  for (const Vec<uint32_t>& members : cells) {
    crowds.add_cell(members, *before, cell_side);
    before = &members;
  }
  return crowds.cost_more_than_pixels();
}

}  // namespace rip::plugin::trapper
