// What dragging does to a list.
#pragma once

#include <algorithm>
#include <span>
#include <vector>

namespace rip {

// `rows` are ascending; they come to stand together before the one that was at `before`.
template <typename Element>
void move_rows(std::vector<Element>& list, std::span<const int> rows, int before) {
  std::vector<Element> front, moved, back;
  for (int row = 0; row < std::ssize(list); ++row) {
    auto& part = std::ranges::binary_search(rows, row) ? moved : (row < before ? front : back);
    part.push_back(std::move(list[row]));
  }
  std::ranges::move(moved, std::back_inserter(front));
  std::ranges::move(back, std::back_inserter(front));
  list = std::move(front);
}

// Where they are afterwards.
inline std::vector<int> moved_rows(std::span<const int> rows, int before) {
  int next = before - int(std::ranges::lower_bound(rows, before) - rows.begin());
  std::vector<int> places(rows.size());
  for (int& place : places) place = next++;
  return places;
}

}  // namespace rip
