// From quadrilaterals to triangles.
#include "plugins/crdmaker/facets.h"

#include <algorithm>
#include <optional>

namespace rip::plugin::crdmaker {
namespace {

// Cuts quadrilaterals into triangles and tests whether a point lies in one. add_quadrilateral()
// takes the corners in order around the outline and drops shapes without area. It splits a twisted
// one into four around its centre, and a flat one into one or two. Each Facet works out its plane,
// box and projection once, so that holds() has little left to do.
constexpr double kNoArea = 0.0001, kNoAngle = 0.001;

// Rounding can take the product just past 1, where std::acos would give NaN. A vector without
// length gives 0, and so is in line with nothing.
double cosine(const Lab& u, const Lab& v) {
  return std::clamp(dot(unit(u), unit(v)), -1.0, 1.0);
}
bool in_line(const Lab& u, const Lab& v) {
  return 1 - std::abs(cosine(u, v)) < kNoAngle;
}
bool same(const Lab& p, const Lab& q) {
  return length(p - q) <= kTiny;
}
double area(const Lab& p, const Lab& q, const Lab& r) {
  return length(cross(q - p, r - p)) / 2;
}

// Whether the line through `q0` and `q1` passes the one from `p0` to `p1` further away from `p0`
// than `p1` is.
bool passes_beyond(const Lab& p0, const Lab& p1, const Lab& q0, const Lab& q1) {
  // The lines meet at p0 + t * (p1 - p0), and the test is whether t is beyond 1 in size. As it
  // does not divide, parallel lines simply give false.
  const Lab v = q1 - q0, normal = cross(p1 - p0, v);
  return std::abs(dot(cross(q0 - p0, v), normal)) > dot(normal, normal);
}

// The one triangle that a flat quadrilateral is when a corner adds nothing.
std::optional<Facet> as_triangle(const Lab& p0, const Lab& p1, const Lab& p2, const Lab& p3) {
  if (same(p1, p0) || same(p3, p0)) return Facet(p1, p2, p3);
  if (same(p1, p2) || same(p3, p2)) return Facet(p0, p1, p3);
  if (area(p0, p1, p2) >= kNoArea && area(p0, p2, p3) >= kNoArea) return {};
  // One half has next to no area, so three corners are nearly in line. Each case leaves out the
  // corner that the other two make needless.
  if (in_line(p1 - p0, p3 - p0)) return Facet(p1, p2, p3);
  if (in_line(p2 - p0, p1 - p0)) return Facet(p0, p2, p3);
  if (in_line(p2 - p0, p3 - p0)) return Facet(p0, p1, p2);
  if (in_line(p2 - p1, p3 - p2)) return Facet(p0, p1, p3);
  return {};
}

// Along the diagonal that lies within it.
void add_halves(std::vector<Facet>& facets, const Lab& p0, const Lab& p1, const Lab& p2,
                const Lab& p3) {
  // Angles at p0: between its two sides, and from the diagonal to each side. When the diagonal
  // runs inside, beta1 + beta3 is alpha. With 30, 20 and 50 degrees p1 lies between the diagonal
  // and p3, so the diagonal may run outside.
  const double alpha = std::acos(cosine(p1 - p0, p3 - p0));
  const double beta1 = std::acos(cosine(p2 - p0, p1 - p0));
  const double beta3 = std::acos(cosine(p2 - p0, p3 - p0));
  const bool p1_between = std::abs(beta1 - (beta3 - alpha)) < kNoAngle;
  const bool p3_between = !p1_between && std::abs(beta1 - (beta3 + alpha)) < kNoAngle;
  if ((p1_between && passes_beyond(p0, p1, p2, p3)) ||
      (p3_between && passes_beyond(p0, p3, p1, p2))) {
    facets.insert(facets.end(), {Facet(p0, p1, p3), Facet(p1, p2, p3)});
  } else if (p3_between) {
    facets.insert(facets.end(), {Facet(p0, p2, p3), Facet(p0, p1, p2)});
  } else {
    facets.insert(facets.end(), {Facet(p0, p1, p2), Facet(p0, p2, p3)});
  }
}

}  // namespace

Facet::Facet(const Lab& v0, const Lab& v1, const Lab& v2) : vertices{v0, v1, v2}, box{v0, v0} {
  const double edge01 = length(v1 - v0), edge12 = length(v2 - v1), edge20 = length(v0 - v2);
  // Rotates the corner opposite the shortest edge to the front, so that the two longer edges start
  // from it. Rotation keeps the sense of the corners and thus the normal's direction.
  const int first = edge20 <= edge01 && edge20 <= edge12 ? 1 : edge12 < edge01 ? 0 : 2;
  std::ranges::rotate(vertices, vertices.begin() + first);
  normal = unit(cross(vertices[1] - vertices[0], vertices[2] - vertices[0]));
  offset = -dot(normal, vertices[0]);

  const double l = std::abs(normal.l), a = std::abs(normal.a), b = std::abs(normal.b);
  // Leaves out the axis along which the normal is longest, so the projected triangle is as large
  // as possible and the determinant in holds() stays away from 0.
  axes = b >= a && b >= l ? std::array{0, 1} : a >= l ? std::array{0, 2} : std::array{1, 2};
  box.add(v1);
  box.add(v2);
  box = box.widened(0.001);
}

// Expects a point on the facet's plane, since beyond the box only the projection is tested. It
// solves q = r1 * e1 + r2 * e2 in the two kept axes. With e1 = (1, 0), e2 = (0, 1) and q = (0.25,
// 0.5) the shares add up to 0.75, which is inside. Points on an edge count as inside.
bool Facet::holds(const Lab& point) const {
  if (!box.holds(point)) return false;
  const auto [u, v] = axes;
  const Lab e1 = vertices[1] - vertices[0], e2 = vertices[2] - vertices[0], q = point - vertices[0];
  const double qu = std::abs(q[u]) < kTiny ? 0 : q[u], qv = std::abs(q[v]) < kTiny ? 0 : q[v];
  const double determinant = e1[u] * e2[v] - e1[v] * e2[u];
  if (determinant == 0) return false;
  const double r1 = (qu * e2[v] - qv * e2[u]) / determinant;
  const double r2 = (e1[u] * qv - e1[v] * qu) / determinant;
  return r2 > -kTiny && r2 < 1 + kTiny && r1 > -kTiny && r1 + r2 < 1 + kTiny;
}

void add_quadrilateral(std::vector<Facet>& facets, const Lab& p0, const Lab& p1, const Lab& p2,
                       const Lab& p3) {
  const Lab normal = cross(p3 - p1, p2 - p0);
  if (length(normal) < kNoArea) return;
  // Joins the middles of the two diagonals. In a flat shape it lies in the plane, at right angles
  // to the normal, or has no length.
  const Lab twist = 0.5 * (p0 + p2) - 0.5 * (p1 + p3);
  if (std::abs(cosine(normal, twist)) > kNoAngle) {
    const Lab centre = 0.25 * (p0 + p1 + p2 + p3);
    facets.insert(facets.end(), {Facet(p0, p1, centre), Facet(p1, p2, centre),
                                 Facet(p2, p3, centre), Facet(p3, p0, centre)});
  } else if (const std::optional<Facet> triangle = as_triangle(p0, p1, p2, p3)) {
    facets.push_back(*triangle);
  } else {
    add_halves(facets, p0, p1, p2, p3);
  }
}

}  // namespace rip::plugin::crdmaker
