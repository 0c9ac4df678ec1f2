// First fit along rows.
#include "app/shell/media_saving/flat_packing.h"

#include <algorithm>
#include <cmath>
#include <optional>

namespace rip {
namespace {

// Sizes are whole pixels in single precision: three thirds of a sheet must still fit on it.
constexpr double kTolerance = 0.002;

struct Size {
  double width, height;
};

Size size_on_flat(const FlatPage& page, int32_t orientation) {
  const bool turned = orientation == PagePosition::kRotate90;
  return {turned ? page.height : page.width, turned ? page.width : page.height};
}

// The margin is added to the right and below only. A page of 100 by 200 at 0, 0 with margin 10
// ends at 110, 210, which is where its neighbours may start.
PagePosition position_at(double x, double y, const FlatPage& page, int32_t orientation,
                         double margin) {
  const Size size = size_on_flat(page, orientation);
  return {float(x), float(y), float(x + size.width + margin), float(y + size.height + margin),
          orientation};
}

// Places that only touch, such as 0 to 110 and 110 to 220, don't overlap; they must share more
// than the tolerance in both directions.
bool overlap(const PagePosition& a, const PagePosition& b) {
  return std::min(a.xx, b.xx) - std::max(a.x, b.x) > kTolerance &&
         std::min(a.yy, b.yy) - std::max(a.y, b.y) > kTolerance;
}

// Measured without the margin, which may hang over the edge. A roll has no limit to its length.
bool is_inside(const OpenFlat& flat, const FlatPage& page, const PagePosition& place) {
  const Size size = size_on_flat(page, place.orientation);
  return place.x + size.width <= flat.media_width + kTolerance &&
         (flat.roll_fed || place.y + size.height <= flat.media_height + kTolerance);
}

bool fits(const OpenFlat& flat, const FlatPage& page, const PagePosition& place,
          const PackingRules& rules) {
  auto in_the_way = [&](const PagePosition& other) { return overlap(place, other); };
  return is_inside(flat, page, place) && std::ranges::none_of(rules.reserved, in_the_way) &&
         std::ranges::none_of(flat.pages, in_the_way, &FlatPage::position);
}

// What is lost if the row ends at the cursor.
double waste_of(const OpenFlat& flat, const FlatCursor& cursor, const FlatPage& page) {
  double height = cursor.height;
  // No page has given the row a height yet, so all that is left of the sheet counts, or on a roll
  // the page's longer side.
  if (height == 0) {
    height = flat.roll_fed ? std::max(page.width, page.height) : flat.media_height - cursor.y;
  }
  return (flat.media_width - cursor.x) * height;
}

// What is lost if the row is filled with such pages: at its end, and where heights differ.
double cost_of(const OpenFlat& flat, const FlatCursor& cursor, Size size, double margin) {
  const double room = flat.media_width - cursor.x, pitch = std::floor(size.width + margin);
  // A pitch of zero would make the remainder NaN, which compares as less than nothing, and the
  // page would never be placed.
  const double rest = pitch < 1 ? 0 : std::fmod(std::floor(room), pitch);
  const double higher = size.height - cursor.height;
  return rest * size.height + (higher >= 0 ? higher * cursor.x : -higher * room);
}

// Behind the places of pages that have no plate in this ink.
FlatCursor free_in_row(FlatCursor cursor, const PackingRules& rules) {
  auto is_there = [&](const PagePosition& other) {
    return other.x <= cursor.x + kTolerance && cursor.x + kTolerance < other.xx &&
           other.y <= cursor.y + kTolerance && cursor.y + kTolerance < other.yy;
  };
  for (;;) {
    const auto held = std::ranges::find_if(rules.reserved, is_there);
    if (held == rules.reserved.end()) return cursor;
    // Each jump goes right by more than the tolerance, so the loop ends. Only the cursor's point
    // is tested here; fits() checks the whole page.
    cursor.x = held->xx;
  }
}

std::optional<PagePosition> best_in_row(const OpenFlat& flat, FlatCursor cursor,
                                        const FlatPage& page, const PackingRules& rules) {
  cursor = free_in_row(cursor, rules);
  std::optional<PagePosition> best;
  // The first page has nowhere else to go.
  double least = flat.pages.empty() ? INFINITY : waste_of(flat, cursor, page);
  for (int32_t orientation : {PagePosition::kNormal, PagePosition::kRotate90}) {
    // Pixels that are not square can't be turned.
    if (orientation == PagePosition::kRotate90 && page.x_resolution != page.y_resolution) break;
    const PagePosition place = position_at(cursor.x, cursor.y, page, orientation, rules.margin);
    const double cost = cost_of(flat, cursor, size_on_flat(page, orientation), rules.margin);
    // A page that fits is still refused where ending the row would waste no more. On a tie it
    // stays unturned.
    if (cost < least && fits(flat, page, place, rules)) best = place, least = cost;
  }
  return best;
}

void add_page(OpenFlat& flat, FlatPage page, const PagePosition& place) {
  FlatCursor& cursor = flat.cursor;
  const auto height = float(size_on_flat(page, place.orientation).height);
  // Keeps the bottom of the row while y changes, so it must come before y is set. For a new row
  // the old bottom lies above place.y, and the page's own height wins.
  cursor.height = std::max(cursor.y + cursor.height - place.y, height);
  cursor.x = place.xx;
  cursor.y = place.y;
  // The first page replaces the height that the roll came with, so this must run before the page
  // is added.
  if (flat.roll_fed)
    flat.media_height = std::max(flat.pages.empty() ? 0 : flat.media_height, place.yy);
  page.position = place;
  page.flat_number = flat.number;
  flat.pages.push_back(std::move(page));
  flat.coverage = flat_coverage(flat);
}

}  // namespace

// Tries the current row, then on a sheet a new row below it. A roll gets no second row: when its
// row takes no more, it is full.
bool pack_page(OpenFlat& flat, const FlatPage& page, const PackingRules& rules) {
  std::optional<PagePosition> place = best_in_row(flat, flat.cursor, page, rules);
  if (!place && flat.pages.empty()) {
    // Put in the corner even if it is too large; hangs_over() tells the caller afterwards.
    place = position_at(0, 0, page, PagePosition::kNormal, rules.margin);
  }
  if (!place && !flat.roll_fed) {
    // The cursor's height leaves out the margin, so it is added here. The new row starts at x 0
    // with height 0.
    const FlatCursor next_row = {.y = flat.cursor.y + flat.cursor.height + rules.margin};
    place = best_in_row(flat, next_row, page, rules);
  }
  if (place) add_page(flat, page, *place);
  flat.full = !place;
  return place.has_value();
}

bool place_page_at(OpenFlat& flat, const FlatPage& page, const PagePosition& position,
                   const PackingRules& rules) {
  // Only the corner and the orientation are taken over; the far edges follow from this page's own
  // size.
  const PagePosition place =
      position_at(position.x, position.y, page, position.orientation, rules.margin);
  flat.full = !flat.pages.empty() && !fits(flat, page, place, rules);
  if (flat.full) return false;
  const FlatCursor cursor = flat.cursor;
  add_page(flat, page, place);
  // It may lie in a gap, where the pages before it have no plate in this ink.
  const bool same_row = std::abs(place.y - cursor.y) <= kTolerance;
  if (same_row ? place.x < cursor.x : place.y < cursor.y) {
    // Say the cursor's row runs from 210 to 310. A page at y 0 that is 350 high ends at 350, so
    // the row's height becomes 140; one that is 200 high leaves it at 100.
    const float end = place.y + flat.cursor.height;  // of the higher of both
    flat.cursor = cursor;
    flat.cursor.height = end - cursor.y;
  }
  return true;
}

bool hangs_over(const OpenFlat& flat, const FlatPage& page) {
  return !is_inside(flat, page, page.position);
}

float flat_coverage(const OpenFlat& flat) {
  double area = 0;
  for (const FlatPage& page : flat.pages) {
    const PagePosition& place = page.position;
    area += double{place.xx - place.x} * (place.yy - place.y);
  }
  // The places include margins, so the sum can exceed the sheet and is capped at 100.
  return float(std::min(area / flat.media_width / flat.media_height * 100, 100.0));
}

}  // namespace rip
