// With three inks the surface is the six faces of the lattice. With four it is the three light
// faces without black, the three dark ones with all of it, and between them a belt: the ring of
// the purest colours, at each amount of black.
#include "plugins/crdmaker/hull.h"

#include <algorithm>

#include "plugins/crdmaker/refusal.h"

namespace rip::plugin::crdmaker {
namespace {

enum Ink : size_t { kC, kM, kY };

// From `corner` on, each step of the inner ink within each of the outer, towards the far side.
void add_face(std::vector<Facet>& facets, const crd_device_model& model, const LatticePoint& corner,
              Ink outer, Ink inner) {
  const auto at = [&](size_t outer_steps, size_t inner_steps) {
    LatticePoint point = corner;
    point[outer] = corner[outer] ? corner[outer] - outer_steps : outer_steps;
    point[inner] = corner[inner] ? corner[inner] - inner_steps : inner_steps;
    return model.colour_at(point);
  };
  for (size_t i = 0; i < model.last_step(outer); ++i) {
    for (size_t j = 0; j < model.last_step(inner); ++j) {
      add_quadrilateral(facets, at(i, j), at(i + 1, j), at(i + 1, j + 1), at(i, j + 1));
    }
  }
}

// From yellow over red, magenta, blue, cyan and green.
void add_belt(std::vector<Facet>& facets, const crd_device_model& model, size_t black) {
  const auto darker = [&](LatticePoint point) {
    ++point[kBlack];
    return model.colour_at(point);
  };
  LatticePoint point = {0, 0, model.last_step(kY), black};
  for (Ink ink : {kM, kY, kC, kM, kY, kC}) {
    const bool rising = point[ink] == 0;
    for (size_t step = 0; step < model.last_step(ink); ++step) {
      const LatticePoint before = point;
      rising ? ++point[ink] : --point[ink];
      add_quadrilateral(facets, model.colour_at(before), model.colour_at(point), darker(point),
                        darker(before));
    }
  }
}

std::vector<Facet> facets_of(const crd_device_model& model) {
  std::vector<Facet> facets;
  const LatticePoint paper = {}, full = {model.last_step(kC), model.last_step(kM),
                                         model.last_step(kY), model.last_step(kBlack)};
  add_face(facets, model, paper, kC, kM);
  add_face(facets, model, paper, kM, kY);
  add_face(facets, model, paper, kY, kC);
  for (size_t black = 0; black < model.last_step(kBlack); ++black) add_belt(facets, model, black);
  add_face(facets, model, full, kM, kC);
  add_face(facets, model, full, kY, kM);
  add_face(facets, model, full, kC, kY);
  return facets;
}

void find_extremes(crd_hull& hull) {
  hull.least.fill(hull.facets[0].vertices[0]);
  hull.most = hull.least;
  for (const Facet& facet : hull.facets) {
    for (const Lab& vertex : facet.vertices) {
      for (int axis = 0; axis < 3; ++axis) {
        if (vertex[axis] < hull.least[axis][axis]) hull.least[axis] = vertex;
        if (vertex[axis] > hull.most[axis][axis]) hull.most[axis] = vertex;
      }
    }
  }
  const auto& [least, most] = std::pair(hull.least, hull.most);
  const Box box =
      Box{{least[0].l, least[1].a, least[2].b}, {most[0].l, most[1].a, most[2].b}}.widened(0.001);
  hull.box = {
      {std::max(box.low.l, 0.0), std::max(box.low.a, -128.0), std::max(box.low.b, -128.0)},
      {std::min(box.high.l, 100.0), std::min(box.high.a, 127.0), std::min(box.high.b, 127.0)}};
}

// How far along a ray of length 1 it meets the facet; 0 when it begins on it.
std::optional<double> distance_to(const Facet& facet, const Lab& origin, const Lab& direction) {
  const double slope = dot(facet.normal, direction), height = facet.height_of(origin);
  if (slope == 0 && std::abs(height) >= kTiny) return {};
  double distance = slope == 0 ? 0 : -height / slope;
  if (distance <= -kTiny) return {};
  if (distance <= kTiny) distance = 0;
  if (!facet.holds(origin + distance * direction)) return {};
  return distance;
}

}  // namespace

crd_hull crd_hull_build(const crd_device_model& model, int kind) {
  require(kind == 1, "only /Hull 1 can be built");
  crd_hull hull;
  hull.facets = facets_of(model);
  require(!hull.facets.empty(), "the profile's patches enclose no gamut");
  find_extremes(hull);
  std::vector<Box> boxes;
  for (const Facet& facet : hull.facets) boxes.push_back(facet.box);
  hull.index = BoxIndex(boxes);
  return hull;
}

std::optional<Lab> crd_hull_cast(const crd_hull& hull, const Lab& origin, const Lab& direction) {
  const Lab ray = unit(direction);
  double nearest = HUGE_VAL;
  for (uint32_t number : hull.index.along(origin, ray)) {
    nearest = std::min(nearest, distance_to(hull.facets[number], origin, ray).value_or(HUGE_VAL));
  }
  if (nearest == HUGE_VAL) return {};
  return origin + nearest * ray;
}

bool crd_hull_inside(const crd_hull& hull, const Lab& colour) {
  struct Crossing {
    double distance;
    bool outwards;
  };
  if (!hull.box.holds(colour)) return false;
  Lab ray = unit({0, colour.a, colour.b});
  if (ray == Lab()) ray = unit({0, 1, 1});
  std::vector<Crossing> crossings;
  for (uint32_t number : hull.index.along(colour, ray)) {
    const Facet& facet = hull.facets[number];
    const std::optional<double> distance = distance_to(facet, colour, ray);
    if (!distance) continue;
    if (*distance == 0) return true;
    // A ray through an edge meets both of its facets.
    const Crossing crossing = {*distance, dot(facet.normal, ray) > 0};
    const bool counted = std::ranges::any_of(crossings, [&](const Crossing& other) {
      return other.outwards == crossing.outwards && std::abs(other.distance - *distance) < 1e-5;
    });
    if (!counted) crossings.push_back(crossing);
  }
  return crossings.size() % 2 == 1;
}

}  // namespace rip::plugin::crdmaker
