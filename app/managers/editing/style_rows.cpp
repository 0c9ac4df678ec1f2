// The rules for the rows of a separation style.
#include "app/managers/editing/style_rows.h"

#include <algorithm>
#include <cmath>

#include "app/shell/monitor.h"

namespace rip {
namespace {

// Adds and deletes spot rows of a separation style, answers where dragged rows may land, and finds
// the first fault in the rows. The row for the other colours stays last; adding moves it into the
// caller's copy when the spots reach their limit, and deleting puts it back from there, so both
// calls need the same copy. Both also keep the spot count in step with the rows.
constexpr int32_t kOrderIsFree = 2, kProcessFirst = 4, kSpotsFirst = 8;
constexpr int32_t kOrderBits = kProcessFirst | kSpotsFirst;

bool is_others(const StyleColorant& colorant) {
  return colorant.flags & StyleColorant::kOthers;
}

// The place behind the last row that is a colorant of its own.
int end_of_colorants(const SeparationStyle& style) {
  const bool has_others = !style.colorants.empty() && is_others(style.colorants.back());
  return int(style.colorants.size()) - has_others;
}

}  // namespace

int AddSpotRow(SeparationStyle& style, StyleColorant& others) {
  constexpr int32_t kFlags =
      StyleColorant::kSpot | StyleColorant::kDeletable | StyleColorant::kRenamable;
  std::vector<StyleColorant>& rows = style.colorants;
  int row = end_of_colorants(style);
  // Where spots come first, a new one goes behind those present: with two spots before four
  // process colours, at place 2. The clamp keeps the place inside the list should the count exceed
  // the rows.
  if ((style.ordering & kOrderBits) == kSpotsFirst) row = std::clamp(style.spot_colors, 0, row);
  rows.insert(rows.begin() + row, MakeStyleColorant(translated("New Color"), kFlags));
  if (++style.spot_colors >= style.most_spots && is_others(rows.back())) {
    others = rows.back();
    rows.pop_back();
  }
  return row;
}

bool CanDeleteRows(const SeparationStyle& style, std::span<const int> rows) {
  auto may_go = [&](int row) { return style.colorants[row].flags & StyleColorant::kDeletable; };
  return !rows.empty() && std::ranges::all_of(rows, may_go) &&
         style.spot_colors - std::ssize(rows) >= style.fewest_spots;
}

void DeleteSpotRows(SeparationStyle& style, std::span<const int> rows,
                    const StyleColorant& others) {
  // Goes from the last to the first, so that erasing shifts none of the rows still to go. This
  // needs the places in ascending order.
  for (auto row = rows.rbegin(); row != rows.rend(); ++row) {
    style.colorants.erase(style.colorants.begin() + *row);
    --style.spot_colors;
  }
  if (CanAddSpotRow(style) && std::ranges::none_of(style.colorants, is_others)) {
    style.colorants.push_back(others);
  }
}

std::optional<int> RowDropPlace(const SeparationStyle& style, std::span<const int> rows,
                                int before) {
  const int32_t order = style.ordering & kOrderBits;
  if (!(style.ordering & kOrderIsFree) || order == 0 || rows.empty()) return {};
  // A drop behind the row for the other colours lands before it.
  before = std::min(before, end_of_colorants(style));
  auto kind_at = [&](int row) {
    const bool is_there = row >= 0 && row < std::ssize(style.colorants);
    return is_there ? style.colorants[row].flags & (StyleColorant::kProcess | StyleColorant::kSpot)
                    : 0;
  };
  for (const int row : rows) {
    const int32_t kind = kind_at(row);
    // Looks at both sides of the gap, so a row may go to either end of its group. With process
    // colours at 0 to 3 and spots at 4 and 5, both kinds may drop before 4.
    const bool among_its_own = kind == kind_at(before) || kind == kind_at(before - 1);
    const bool may_go = order == kOrderBits || (among_its_own && kind == kind_at(rows[0]));
    if (kind == 0 || !may_go) return {};
  }
  return before;
}

std::optional<StyleRowFault> CheckStyleRows(const SeparationStyle& style) {
  constexpr double kFullTurn = 360;
  const std::vector<StyleColorant>& rows = style.colorants;
  for (int row = 0; row < std::ssize(rows); ++row) {
    if (rows[row].name.empty()) {
      return {
          {"Please enter a name containing some visible characters.", StyleRowFault::kName, row}};
    }
    for (int later = row + 1; later < std::ssize(rows); ++later) {
      if (rows[later].name != rows[row].name) continue;
      return {{"All colorants names must be unique", StyleRowFault::kName, later}};
    }
    // Written as a negation so that an angle that is not a number fails too.
    if (style.summary.screened && !(std::abs(rows[row].angle) <= kFullTurn)) {
      return {{message_text("Angle out of range: it should be between %.1f and %.1f", -kFullTurn,
                            kFullTurn),
               StyleRowFault::kAngle, row}};
    }
  }
  auto is_printed = [](const StyleColorant& one) {
    return !is_others(one) && one.print != StyleColorant::kNo;
  };
  // The row for the other colours does not count as printed, and a style without rows gets this
  // fault as well.
  if (std::ranges::any_of(rows, is_printed)) return {};
  return {{"Invalid style (because all separations are turned off)."}};
}

}  // namespace rip
