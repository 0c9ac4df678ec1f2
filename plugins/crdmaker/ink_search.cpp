// The search goes along one ink at a time. With the others held, the colours of a cell are a
// straight line, and the point on it that is nearest to the wanted colour takes one division. That
// needs no derivatives and can't leave the lattice, so outside the gamut it ends on the surface.
// It runs a hundred times and more for each entry of a table, and is where the time goes.
#include "plugins/crdmaker/ink_search.h"

#include <algorithm>

namespace rip::plugin::crdmaker {
namespace {

constexpr int kMostPasses = 90;
constexpr double kNearEnough = 1;      // squared
constexpr double kStandstill = 0.001;  // of an ink, in a pass

template <bool with_black>
class Search {
 public:
  Search(const crd_device_model& model, const Lab& wanted)
      : model_(model), wanted_(wanted), place_(model.place) {
    first_ = &model.colour_at(place_.cell);
    load_corners<0>(0);
    load_corners<0>(1);
    for (size_t ink = 0; ink < 3; ++ink) amounts_[ink] = amount(ink);
  }

  SearchResult run() {
    for (int pass = 0, still = 0; pass < kMostPasses && still < 2; ++pass) {
      moved_ = false;
      go_along<0>();
      go_along<1>();
      const Lab reached = go_along<2>(), miss = reached - wanted_;
      reached_ = reached;
      if (dot(miss, miss) <= kNearEnough) return {true, reached_, place_};
      still = moved_ ? 0 : still + 1;
    }
    return {false, reached_, place_};
  }

 private:
  // A corner's number has a bit for each ink. These are the four with the low side of one.
  template <size_t ink>
  static constexpr unsigned kFace[] = {0, 1u << (ink + 1) % 3, 1u << (ink + 2) % 3,
                                       7 ^ (1u << ink)};

  double amount(size_t ink) const {
    const double* step = &model_.steps[ink][place_.cell[ink]];
    return step[0] + place_.share[ink] * (step[1] - step[0]);
  }

  // Those of one side of the cell, at the search's black.
  template <size_t ink>
  void load_corners(unsigned side) {
    const size_t u = model_.strides[(ink + 1) % 3], v = model_.strides[(ink + 2) % 3];
    const size_t offsets[] = {0, u, v, u + v};
    const Lab* face = first_ + side * model_.strides[ink];
#pragma GCC unroll 4
    for (size_t corner = 0; corner < 4; ++corner) {
      const Lab* patch = face + offsets[corner];
      corners_[kFace<ink>[corner] | side << ink] =
          with_black ? between(patch[0], patch[1], place_.share[kBlack]) : patch[0];
    }
  }

  // To the neighbour beyond a side, which has that side's corners too.
  template <size_t ink, unsigned side>
  void cross() {
#pragma GCC unroll 4
    for (unsigned corner : kFace<ink>) {
      corners_[corner | (1 - side) << ink] = corners_[corner | side << ink];
    }
    side ? ++place_.cell[ink] : --place_.cell[ink];
    first_ = side ? first_ + model_.strides[ink] : first_ - model_.strides[ink];
    place_.share[ink] = 1 - side;
    load_corners<ink>(side);
  }

  template <size_t ink>
  Lab colour_on_side(unsigned side) const {
    const double u = place_.share[(ink + 1) % 3], v = place_.share[(ink + 2) % 3];
    const Lab* face = corners_ + (side << ink);
    return between(between(face[kFace<ink>[0]], face[kFace<ink>[1]], u),
                   between(face[kFace<ink>[2]], face[kFace<ink>[3]], u), v);
  }

  // Answers the colour that it has come to.
  template <size_t ink>
  Lab go_along() {
    const Lab low = colour_on_side<ink>(0), way = colour_on_side<ink>(1) - low;
    const double size = dot(way, way), nearest = size > 0 ? dot(wanted_ - low, way) / size : 0;
    const double share = place_.share[ink] = std::clamp(nearest, 0.0, 1.0);
    const double now = amount(ink);
    moved_ |= std::abs(now - amounts_[ink]) > kStandstill;
    amounts_[ink] = now;
    if (nearest < 0 && place_.cell[ink] > 0) cross<ink, 0>();
    if (nearest >= 1 && place_.cell[ink] + 1 < model_.last_step(ink)) cross<ink, 1>();
    return low + share * way;
  }

  const crd_device_model& model_;
  const Lab wanted_;
  LatticePlace place_;
  const Lab* first_;  // the cell's corner with the least ink
  Lab corners_[8];
  double amounts_[3];
  Lab reached_;
  bool moved_ = false;
};

template <bool with_black>
SearchResult search(crd_device_model& model, const Lab& wanted) {
  const SearchResult result = Search<with_black>(model, wanted).run();
  model.place = result.place;
  return result;
}

}  // namespace

void crd_model_guess(crd_device_model& model, const Lab& wanted) {
  double amount = wanted.l <= model.darkest ? 1 : 0;
  if (wanted.l > model.darkest && wanted.l < model.lightest) {
    amount = 1 - (wanted.l - model.darkest) / (model.lightest - model.darkest);
  }
  for (size_t ink = 0; ink < 3; ++ink) crd_model_locate(model, ink, amount, model.place);
}

SearchResult crd_model_search(crd_device_model& model, const Lab& wanted) {
  return search<false>(model, wanted);
}

SearchResult crd_model_search_k(crd_device_model& model, const Lab& wanted, double black) {
  crd_model_locate(model, kBlack, black, model.place);
  return search<true>(model, wanted);
}

}  // namespace rip::plugin::crdmaker
