// The rows of a separation style: which can be added, deleted and moved, and what is wrong with
// them.
#pragma once

#include <optional>
#include <span>
#include <string>

#include "app/managers/separation_style.h"

namespace rip {

inline bool CanAddSpotRow(const SeparationStyle& style) {
  return style.spot_colors < style.most_spots;
}
// Both get the row of the job's other colours, which is out of a list that is full.
int AddSpotRow(SeparationStyle& style, StyleColorant& others);  // answers its place
void DeleteSpotRows(SeparationStyle& style, std::span<const int> rows, const StyleColorant& others);
bool CanDeleteRows(const SeparationStyle& style, std::span<const int> rows);

// Where rows that are dropped before one go; nothing where they may not.
std::optional<int> RowDropPlace(const SeparationStyle& style, std::span<const int> rows,
                                int before);

struct StyleRowFault {
  enum Field { kName, kAngle, kNone };
  std::string message;
  Field field = kNone;
  int row = -1;
};
std::optional<StyleRowFault> CheckStyleRows(const SeparationStyle& style);

}  // namespace rip
