// A tree of boxes that halves them across their longer extent.
#include "core/separation/trapping/box_tree.h"

#include <algorithm>

namespace rip {

bool BoxTree::add(const pixel_box& box, uint32_t number) {
  return entries_.push({box, box, number});
}

void BoxTree::build() {
  build(entries_);
}

// The stretch itself is the tree: nth_element() puts the median in the middle, with smaller
// centres before it and larger ones behind, and any() finds the branches again by the same
// halving.
pixel_box BoxTree::build(std::span<Entry> entries) {
  if (entries.empty()) return kNoPixels;
  // Halved before they are added, as the sum of two large coordinates could overflow.
  auto centre_x = [](const Entry& entry) { return entry.box.x1 / 2 + entry.box.x2 / 2; };
  auto centre_y = [](const Entry& entry) { return entry.box.y1 / 2 + entry.box.y2 / 2; };
  pixel_box centres = kNoPixels;
  for (const Entry& entry : entries) {
    centres = unite(centres, {centre_x(entry), centre_y(entry), centre_x(entry), centre_y(entry)});
  }
  const size_t half = entries.size() / 2;
  const auto root = entries.begin() + static_cast<ptrdiff_t>(half);
  if (centres.x2 - centres.x1 > centres.y2 - centres.y1) {
    std::ranges::nth_element(entries, root, {}, centre_x);
  } else {
    std::ranges::nth_element(entries, root, {}, centre_y);
  }
  const pixel_box below = unite(build(entries.first(half)), build(entries.subspan(half + 1)));
  return root->branches = unite(root->box, below);
}

bool BoxTree::find(const pixel_box& box, std::span<const uint32_t>& numbers) {
  Answer* answer = std::ranges::find(answers_, box, &Answer::box);
  if (answer == std::end(answers_)) {
    answer = std::ranges::min_element(answers_, {}, &Answer::worth);
    least_worth_ = answer->worth;
    answer->box = box;
    answer->numbers.clear();
    // An answer cut short must not be found later, so the slot goes back to being empty.
    if (any(box, [answer](uint32_t number) { return !answer->numbers.push(number); }))
      return answer->box = kNoPixels, answer->numbers.clear(), false;
    std::ranges::sort(answer->numbers);
  }
  // If the last answer to go had worth 10, one with 5 numbers gets 16, and is renewed at each use;
  // those not asked for fall behind as least_worth_ rises.
  answer->worth = least_worth_ + answer->numbers.size() + 1;
  numbers = answer->numbers;
  return true;
}

}  // namespace rip
