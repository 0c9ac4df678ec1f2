// A tree of boxes, halved along their longest side.
#include "plugins/crdmaker/box_index.h"

#include <algorithm>
#include <numeric>

namespace rip::plugin::crdmaker {
namespace {

// The part of a ray that is within the slabs seen so far.
struct Stretch {
  // Measured in lengths of the direction. Beginning at 0 leaves out what lies behind the origin.
  double from = 0, to = HUGE_VAL;

  void keep_within(double low, double high, double origin, double slowness) {
    const double at_low = (low - origin) * slowness, at_high = (high - origin) * slowness;
    // A ray that runs downwards meets the high side first, so the two are put in order. A slab
    // from 2 to 4 seen from 0 with slowness 0.5 gives 1 to 2.
    from = std::max(from, std::min(at_low, at_high));
    to = std::min(to, std::max(at_low, at_high));
  }
};

// Finite also for a ray that stays on its level, so that no product is undefined.
double slowness_of(double speed) {
  // If the origin lies between the borders, the huge factor puts one far below 0 and the other far
  // above, so this axis hardly limits the stretch.
  return std::abs(speed) < 1e-100 ? 1e100 : 1 / speed;
}

}  // namespace

void Box::add(const Lab& point) {
  low = {std::min(low.l, point.l), std::min(low.a, point.a), std::min(low.b, point.b)};
  high = {std::max(high.l, point.l), std::max(high.a, point.a), std::max(high.b, point.b)};
}

Box Box::widened(double margin) const {
  const Lab all_round = {margin, margin, margin};
  return {low - all_round, high + all_round};
}

BoxIndex::BoxIndex(const std::vector<Box>& boxes) {
  std::vector<uint32_t> numbers(boxes.size());
  std::iota(numbers.begin(), numbers.end(), 0);
  // A tree that halves down to single boxes has 2n - 1 nodes for n boxes.
  nodes_.reserve(2 * boxes.size());
  // add_nodes reads its first number at once, so it must not get an empty range.
  if (!boxes.empty()) add_nodes(boxes, numbers.data(), numbers.data() + numbers.size());
}

void BoxIndex::add_nodes(const std::vector<Box>& boxes, uint32_t* first, uint32_t* end) {
  Box all = boxes[*first];
  for (const uint32_t* number = first; number != end; ++number) {
    all.add(boxes[*number].low);
    all.add(boxes[*number].high);
  }
  // An index and not a reference, since the calls below add to the vector.
  const size_t own = nodes_.size();
  nodes_.push_back({all.widened(kTiny), 0, *first});  // rounding must lose no box
  if (end - first > 1) {
    const Lab size = all.high - all.low;
    const int axis = size.l > std::max(size.a, size.b) ? 0 : size.a > size.b ? 1 : 2;
    // Halved by count and not by place, so neither part is empty, even if all boxes lie on one
    // spot.
    uint32_t* middle = first + (end - first) / 2;
    std::ranges::nth_element(first, middle, end, {}, [&](uint32_t number) {
      // Twice the centre, which sorts just as the centre does.
      return boxes[number].low[axis] + boxes[number].high[axis];
    });
    add_nodes(boxes, first, middle);
    add_nodes(boxes, middle, end);
  }
  // The whole subtree lies behind its node, so this is the first node after it. Three boxes give a
  // root 0 with the leaf 1 and the inner node 2, which has the leaves 3 and 4; `next` is 5, 2, 5,
  // 4 and 5.
  nodes_[own].next = uint32_t(nodes_.size());
}

std::vector<uint32_t> BoxIndex::along(const Lab& origin, const Lab& direction) const {
  const Lab slowness = {slowness_of(direction.l), slowness_of(direction.a),
                        slowness_of(direction.b)};
  std::vector<uint32_t> found;
  for (uint32_t at = 0; at < nodes_.size();) {
    const Node& node = nodes_[at];
    Stretch stretch;
    stretch.keep_within(node.box.low.l, node.box.high.l, origin.l, slowness.l);
    stretch.keep_within(node.box.low.a, node.box.high.a, origin.a, slowness.a);
    stretch.keep_within(node.box.low.b, node.box.high.b, origin.b, slowness.b);
    const bool met = stretch.from <= stretch.to;
    // Only a leaf has nothing between itself and `next`.
    if (met && node.next == at + 1) found.push_back(node.number);
    // A hit goes on to the first child, or past a leaf; a miss leaps over the subtree. No stack is
    // needed.
    at = met ? at + 1 : node.next;
  }
  // The leaves come in the order of the tree; the caller gets ascending numbers, each once.
  std::ranges::sort(found);
  return found;
}

}  // namespace rip::plugin::crdmaker
