// Cutting a triangle into four until its colour is linear, and writing that down for the painter.
#include "core/dl/shading/shade_piece.h"

#include <algorithm>

#include "core/dl/hooks/dl_hooks.h"
#include "core/dl/objects.h"
#include "core/dl/shading/shading_builders.h"
#include "core/dl/shading/shading_group.h"
#include "core/graphics/gstate.h"
#include "core/graphics/paths/path_shape.h"
#include "core/interp/vm.h"
#include "memory/growing_array.h"

namespace rip {

namespace {

// Turns one triangle on the device into 16-bit words by quartering it recursively, and into flat
// fills for the hooks where these ask for them. shading_page_primitive starts a builder that
// writes the levels of the corners, then the nodes, depth first, and adds the finished record
// last. A part becomes a linear leaf once colours sampled inside it agree with the mix of its
// corners' levels. Leaves may go to the hooks, whose answer can discard the whole piece. The flat
// fills come from a second recursion, which cuts further, until one colour serves a part.
bool is_small(const shading_primitive& triangle, double pixels) {
  const auto [a, b, c] = triangle.corners;
  return shading_side_is_small(a->at, b->at, pixels) &&
         shading_side_is_small(b->at, c->at, pixels) && shading_side_is_small(c->at, a->at, pixels);
}

pixel_box bounds_of(const shading_primitive& triangle) {
  const auto [a, b, c] = triangle.corners;
  return triangle_bounds(a->at, b->at, c->at);
}

// The weights are the shares of corners a and b; c gets what is left of 1.
bool color_inside(const shading_primitive& triangle, ps_point weights, const shading_params& params,
                  shading_vertex& vertex) {
  const auto [a, b, c] = triangle.corners;
  shading_mix_vertices(params, {weights.x, weights.y, 1 - weights.x - weights.y}, {a, b, c},
                       vertex);
  return shading_vertex_color(params, vertex, triangle.piece);
}

// A triangle with the middles of its sides.
struct Quartering {
  // Middle i lies between corners i and i + 1, which gives the order 01, 12, 20 that kPieceParts
  // counts on for its numbers 3 to 5.
  bool cut(const shading_primitive& triangle, const shading_params& params) {
    whole = &triangle;
    for (int i = 0; i < 3; ++i) {
      shading_mix_vertices(params, {0.5, 0.5}, {triangle.corners[i], triangle.corners[(i + 1) % 3]},
                           middles[i]);
      if (!shading_vertex_color(params, middles[i], triangle.piece)) return false;
    }
    return true;
  }

  // The parts point at the corners of `whole` and into `middles`, so this object and the triangle
  // must stay in place until the whole recursion below has returned. The first part that answers
  // false ends the walk.
  template <typename Function>
  bool for_parts(Function&& each) {
    auto corner = [this](int i) { return i < 3 ? whole->corners[i] : &middles[i - 3]; };
    return std::ranges::all_of(kPieceParts, [&](const int(&part)[3]) {
      return each(
          shading_primitive{{corner(part[0]), corner(part[1]), corner(part[2])}, whole->piece});
    });
  }

  const shading_primitive* whole;
  shading_vertex middles[3];
};

// Calls fits(weights, vertex) for the centroid and further points, until it answers false. A
// function can have details anywhere, so there a large triangle is looked at in more places.
template <typename Fits>
bool test_inside(const shading_primitive& triangle, const shading_params& params, Fits&& fits,
                 bool& all_fit) {
  // Without functions the size counts as 0 and the number asked for is GouraudLinearity itself.
  // With them it grows by the diagonal of the box: 20 points give 1 + int(20 / 9) = 3 times as
  // many.
  constexpr double kPointsForTest = 9;
  const pixel_box box = bounds_of(triangle);
  const double size =
      params.functions.empty() ? 0 : length_in_points(box.x2 - box.x1, box.y2 - box.y1);
  const auto further =
      shading_test_points(vm->user.GouraudLinearity * (1 + int64_t(size / kPointsForTest)));
  shading_vertex vertex;
  all_fit = true;
  for (size_t i = 0; i <= further.size() && all_fit; ++i) {
    ps_point weights = i == 0 ? ps_point{1.0 / 3, 1.0 / 3} : further[i - 1];
    // Weights that add up to more than 1 lie in the other half of the parallelogram and are
    // mirrored back: (0.75, 0.5) becomes (0.25, 0.5), which leaves 0.25 for the third corner.
    if (weights.x + weights.y > 1) weights = {1 - weights.x, 1 - weights.y};
    // False means an error only; that a colour does not fit is told through all_fit.
    if (!color_inside(triangle, weights, params, vertex)) return false;
    all_fit = fits(weights, vertex);
  }
  return true;
}

class PieceBuilder {
 public:
  explicit PieceBuilder(shading_params& params) : params_(params) {}
  bool build(const shading_primitive& triangle);

 private:
  bool put(PieceNode node) { return words_.push(static_cast<uint16_t>(node)); }
  bool put(const shading_vertex& vertex);
  bool test_linear(const shading_primitive& triangle, bool& linear) const;
  bool offer_leaf(const shading_primitive& triangle);
  bool shading_piece_subdivide(const shading_primitive& triangle);
  bool shading_piece_add(const shading_primitive& triangle, const pixel_box& bounds);

  shading_params& params_;
  // Starts anew for each triangle, so a discard by the hooks ends with this piece. It is
  // initialised from params_ and must stay declared after it.
  ShadingForm form_ = params_.rendering_form;
  GrowingArray<uint16_t, 128> words_;
};

bool PieceBuilder::put(const shading_vertex& vertex) {
  const size_t before = words_.size();
  if (!words_.resize(before + params_.channels.size())) return false;
  std::copy(vertex.levels, vertex.levels + params_.channels.size(), words_.begin() + before);
  return true;
}

bool PieceBuilder::test_linear(const shading_primitive& triangle, bool& linear) const {
  const uint16_t *a = triangle.corners[0]->levels, *b = triangle.corners[1]->levels;
  const uint16_t* c = triangle.corners[2]->levels;
  auto fits = [&](ps_point weights, const shading_vertex& vertex) {
    uint16_t mixed[kMostComponents];
    for (size_t i = 0; i < params_.channels.size(); ++i) {
      // The differences are taken as int and may be negative. With levels 100, 200 and 400 and
      // weights of 1/3 the mix is 400 - 100 - 66.7 = 233.3, and adding 0.5 before the cut rounds
      // it to 233.
      mixed[i] = uint16_t(c[i] + weights.x * (a[i] - c[i]) + weights.y * (b[i] - c[i]) + 0.5);
    }
    return shading_colors_match(params_, mixed, vertex.levels);
  };
  return test_inside(triangle, params_, fits, linear);
}

// What the hooks answer holds for the rest of the piece.
bool PieceBuilder::offer_leaf(const shading_primitive& triangle) {
  // This call is handed form_, so the form is looked at again below, not before.
  if (form_ == ShadingForm::gouraud && !run_dl_hooks_for_gouraud(triangle, params_, form_)) {
    return false;
  }
  if (form_ != ShadingForm::fill) return true;
  // A discard still answers true: the walk through this leaf goes on, and the parts of the piece
  // that follow become `outside`.
  return shading_piece_fill_for_hooks(triangle, params_, [this](const path_record& path) {
    HookAnswer answer = run_dl_hooks_for_fill(path, kFillNonzero, params_.color_type);
    if (answer == HookAnswer::discard) form_ = ShadingForm::discard;
    return answer != HookAnswer::error;
  });
}

bool PieceBuilder::shading_piece_subdivide(const shading_primitive& triangle) {
  if (!shading_poll()) return false;
  pixel_box seen;
  if (form_ == ShadingForm::discard || !intersect(bounds_of(triangle), params_.clip(), seen)) {
    return put(PieceNode::outside);
  }
  bool linear = true;
  // A triangle with no side longer than about a pixel counts as linear untested, which also ends
  // the recursion where a colour jumps or never fits.
  if (!is_small(triangle, 1) && !test_linear(triangle, linear)) return false;
  if (linear) return put(PieceNode::linear) && offer_leaf(triangle);

  Quartering parts;
  // The two zeros hold the place of the length, which is known only after the parts are written.
  if (!parts.cut(triangle, params_) || !put(PieceNode::split) || !words_.push(0) ||
      !words_.push(0)) {
    return false;
  }
  const size_t start = words_.size();
  if (!put(parts.middles[0]) || !put(parts.middles[1]) || !put(parts.middles[2]) ||
      !parts.for_parts([this](const auto& part) { return shading_piece_subdivide(part); })) {
    return false;
  }
  const size_t length = words_.size() - start;
  // Found by index, since words_ may have moved while it grew. The length leaves out the split
  // word and its own two words: with two channels and four linear parts it is 3 * 2 + 4 = 10. A
  // length of 70000 is stored as 4464, then 1.
  words_[start - 2] = static_cast<uint16_t>(length);
  words_[start - 1] = static_cast<uint16_t>(length >> 16);
  return true;
}

bool PieceBuilder::shading_piece_add(const shading_primitive& triangle, const pixel_box& bounds) {
  if (!dl_commit_object()) return false;
  // The piece's own colour must be the current one before the object is made, as its entries lead
  // from a colorant to the channel in these words.
  shading_use_device(params_, params_.piece_color);
  shade_piece_record* piece = dl_new_piece({words_.data(), words_.size()});
  if (!piece) return false;
  for (int i = 0; i < 3; ++i) piece->corners[i] = triangle.corners[i]->at;
  piece->channels = static_cast<uint32_t>(params_.channels.size());
  return dl_add_new_object(piece, bounds);
}

bool PieceBuilder::build(const shading_primitive& triangle) {
  pixel_box bounds;
  // Nothing of it can be seen, so there is no object and no error.
  if (!intersect(bounds_of(triangle), params_.clip(), bounds)) return true;
  for (shading_vertex* corner : triangle.corners) {
    // The levels of the corners are needed twice: as the first words of the record and as the ends
    // that test_linear mixes between.
    if (!shading_vertex_color(params_, *corner, triangle.piece) || !put(*corner)) return false;
  }
  // The subdivision has to come first, as it may change form_ to discard; the words are then
  // dropped.
  return shading_piece_subdivide(triangle) &&
         (form_ == ShadingForm::discard || shading_piece_add(triangle, bounds));
}

bool offer_flat(const shading_primitive& triangle, shading_params& params,
                const FlatFillOffer& offer) {
  shading_vertex middle;
  if (!color_inside(triangle, {1.0 / 3, 1.0 / 3}, params, middle)) return false;
  if (!params.functions.empty()) {
    // The inputs are copied out because the functions write their results over middle.values. A
    // lone input is followed by a 0.
    const double inputs[] = {middle.values[0], params.values > 1 ? middle.values[1] : 0};
    if (!shading_eval_functions(params, inputs, Side::upper, middle.values)) return false;
  }
  const auto [a, b, c] = triangle.corners;
  const ps_point corners[] = {a->at, b->at, c->at};
  OwnedPath path;
  return path_append_polygon(path, corners, 3) &&
         set_color_values(*current_gstate, params.color_type, middle.values) &&
         shading_make_color(params, middle.levels, current_dl_color) && offer(path);
}

}  // namespace

bool shading_page_primitive(const shading_primitive& triangle, shading_params& params) {
  return PieceBuilder(params).build(triangle);
}

bool shading_piece_fill_for_hooks(const shading_primitive& triangle, shading_params& params,
                                  const FlatFillOffer& offer) {
  // One colour will do only if each corner matches each sampled point, so the weights do not
  // matter here.
  auto fits = [&](ps_point, const shading_vertex& vertex) {
    return std::ranges::all_of(triangle.corners, [&](const shading_vertex* corner) {
      return shading_colors_match(params, corner->levels, vertex.levels);
    });
  };
  pixel_box seen;
  if (!intersect(bounds_of(triangle), params.clip(), seen)) return true;
  bool flat = true;
  // Two pixels are small enough here, against one for the painter's piece.
  if (!shading_poll() || (!is_small(triangle, 2) && !test_inside(triangle, params, fits, flat))) {
    return false;
  }
  if (flat) return offer_flat(triangle, params, offer);
  Quartering parts;
  // Cutting also gives the middles their levels, which the next round reads as those of its
  // corners.
  return parts.cut(triangle, params) && parts.for_parts([&](const auto& part) {
    return shading_piece_fill_for_hooks(part, params, offer);
  });
}

}  // namespace rip
