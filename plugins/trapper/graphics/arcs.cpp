// Arcs, a curve for each quarter turn.
#include "plugins/trapper/graphics/arcs.h"

#include "plugins/trapper/base/host.h"
#include "plugins/trapper/graphics/gstate.h"

namespace rip::plugin::trapper {
namespace {

// Builds circular arcs in user space and adds them to a path as cubic curves, passing each point
// through the matrix just before it is stored. GPS_arc and GPS_arcn differ only in the sense they
// give to add_arc. GPS_arcto first works out the circle that touches both lines, then uses add_arc
// as well.
void GPS_arc_piece(GPS_path& path, const GPS_matrix& matrix, GPS_point centre, double radius,
                   double from, double to) {
  // For a quarter turn this is about 0.552 of the radius. A clockwise piece makes it negative,
  // which turns both handles round, so no second case is needed.
  const double handle = 4.0 / 3 * std::tan((to - from) / 4);
  const GPS_point start = heading(from) * radius, end = heading(to) * radius;
  path.curveto(GPS_transform(matrix, centre + start + turned_left(start) * handle),
               GPS_transform(matrix, centre + end - turned_left(end) * handle),
               GPS_transform(matrix, centre + end));
}

// `sense` is 1 for counter-clockwise and -1 for clockwise.
void add_arc(GPS_path& path, const GPS_matrix& matrix, GPS_point centre, double radius, double from,
             double to, double sense) {
  const GPS_point start = GPS_transform(matrix, centre + heading(from) * radius);
  if (path.empty()) {
    path.moveto(start);
  } else {
    path.lineto(start);
  }
  double sweep = (to - from) * sense;
  // Whole turns are added until the sweep is no longer negative: from 0 to -90 degrees
  // counter-clockwise becomes 270, drawn as three pieces. Equal angles give no curve, only the
  // move or line above.
  if (sweep < 0) sweep += 2 * kPi * std::ceil(-sweep / (2 * kPi));
  while (sweep > 0) {
    poll_host();
    const double piece = std::min(sweep, kPi / 2);
    GPS_arc_piece(path, matrix, centre, radius, from, from + piece * sense);
    from += piece * sense;
    sweep -= piece;
  }
}

}  // namespace

void GPS_arc(GPS_path& path, const GPS_matrix& matrix, GPS_point centre, double radius, double from,
             double to) {
  add_arc(path, matrix, centre, radius, from, to, 1);
}

void GPS_arcn(GPS_path& path, const GPS_matrix& matrix, GPS_point centre, double radius,
              double from, double to) {
  add_arc(path, matrix, centre, radius, from, to, -1);
}

int GPS_arcto(GPS_path& path, const GPS_matrix& matrix, GPS_point corner, GPS_point towards,
              double radius, GPS_point& tangent1, GPS_point& tangent2) {
  constexpr double kTiny = 1e-8;
  if (path.empty()) return GPS_set_error(GPSnocurrentpoint);
  const std::optional<GPS_point> current = GPS_itransform(matrix, path.current_point());
  if (!current) return GPS_set_error(GPSundefinedresult);

  const GPS_point in = corner - *current, out = towards - corner;
  const double turn = std::atan2(cross(in, out), dot(in, out));
  // With no length on one side, or lines that run straight on or double back, no circle fits, so
  // the corner itself is used.
  if (length(in) < kTiny || length(out) < kTiny || std::abs(std::sin(turn)) < kTiny) {
    tangent1 = tangent2 = corner;
    path.lineto(GPS_transform(matrix, corner));
    return 0;
  }
  const double sense = turn > 0 ? 1 : -1;
  // Distance from the corner to each tangent point: for a right angle it equals the radius.
  const double back = radius * std::tan(std::abs(turn) / 2);
  tangent1 = corner - in * (back / length(in));
  tangent2 = corner + out * (back / length(out));
  const GPS_point centre = tangent1 + turned_left(in) * (sense * radius / length(in));
  // The radius to the first tangent point stands square to the incoming line, on the side away
  // from the turn. add_arc also draws the line up to that point.
  const double from = angle_of(in) - sense * kPi / 2;
  add_arc(path, matrix, centre, radius, from, from + turn, sense);
  return 0;
}

}  // namespace rip::plugin::trapper
