// Sorting the members of a blend into cells, by the pixels that they have.
#include "core/separation/trapping/blend_cells.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "core/geometry/edge_scan.h"
#include "core/separation/trapping/pixel_polygons.h"

namespace rip {

namespace {

constexpr int32_t kSide = blend_cells::kSide;

// Takes the members bottom up and puts each on top of the chain of every cell that it reaches.
// Both counters have one entry more than there are columns, since a run that ends in the last
// column takes its one back just behind it.
class CellSorter {
 public:
  CellSorter(const blend_cells& cells, mm_pool* pool)
      : cells_(cells),
        pool_(pool),
        touched_(size_t(cells.columns) + 1),
        filled_(size_t(cells.columns) + 1) {}

  bool add(const dl_member& member) {
    // Counted even when the member lies outside the box, and from 1, so that add_shown_members()
    // can use 0 for none yet.
    member_ = {member.object, member_.number + 1, nullptr};
    const dl_object& object = *member.object;
    pixel_box box;
    if (!intersect(member.bounds, cells_.box, box)) return true;
    // A shaped clip may leave out part of what is painted, so such a member hides nothing. Objects
    // of other kinds are entered with their whole box, which may be more than they paint.
    hides_ = (object.kind == DlKind::fill || object.kind == DlKind::rect) &&
             !object.state->clip->shapes();
    row_ = (box.y1 - cells_.box.y1) / kSide;
    const auto add = [this](int32_t y, int32_t x1, int32_t x2) { return add_run(y, x1, x2); };
    if (object.kind == DlKind::fill) {
      const auto& fill = static_cast<const dl_fill&>(object);
      if (!EdgeScan(*fill.edges, fill.rule, box).run(add)) return false;
    } else {
      for (int32_t y = box.y1; y <= box.y2; ++y) {
        if (!add(y, box.x1, box.x2)) return false;
      }
    }
    // add_run() closes a row only when a run of another one comes, so the last is still open here.
    return finish_row();
  }

 private:
  // Only where runs begin and end is written down, so that wide ones cost no more.
  bool add_run(int32_t y, int32_t x1, int32_t x2) {
    const int32_t row = (y - cells_.box.y1) / kSide;
    if (row != row_ && !finish_row()) return false;
    row_ = row;
    const int32_t first = x1 - cells_.box.x1, end = x2 + 1 - cells_.box.x1;
    ++touched_[size_t(first / kSide)];
    // A run from 100 to 299, counted from the box's left, adds one at column 0 and takes it back
    // at 3: it touches cells 0 to 2. Of these it fills only cell 1, as 227 / 128 = 1 and 300 / 128
    // = 2.
    --touched_[size_t((end - 1) / kSide + 1)];
    const int32_t first_filled = (first + kSide - 1) / kSide;
    // The last column may be narrower than kSide. In a box 300 wide, a run to the right edge has
    // end / kSide = 2, which would leave column 2 unfilled.
    const int32_t end_filled = x2 == cells_.box.x2 ? cells_.columns : end / kSide;
    if (first_filled >= end_filled) return true;
    ++filled_[size_t(first_filled)];
    --filled_[size_t(end_filled)];
    return true;
  }

  // Where a member fills a cell, nothing below it shows.
  bool finish_row() {
    const int32_t top = cells_.box.y1 + row_ * kSide;
    const int32_t lines = std::min(kSide, cells_.box.y2 + 1 - top);
    const shown_member** cell = cells_.tops + ptrdiff_t(row_) * cells_.columns;
    int32_t touched = 0, filled = 0;
    for (size_t column = 0; column < size_t(cells_.columns); ++column, ++cell) {
      touched += touched_[column];
      filled += filled_[column];
      if (touched == 0) continue;
      // The count equals the lines only if a run crosses the cell on each of them, which needs the
      // runs of one line to be disjoint.
      member_.below = hides_ && filled == lines ? nullptr : *cell;
      *cell = pool_new<shown_member>(pool_, member_).release();
      if (!*cell) return false;
    }
    std::ranges::fill(touched_, 0);
    std::ranges::fill(filled_, 0);
    return true;
  }

  const blend_cells& cells_;
  mm_pool* pool_;
  shown_member member_ = {};
  bool hides_ = false;
  int32_t row_ = 0;
  // By how much the number of runs changes from one column of cells to the next: of those that
  // reach into a cell, and of those that go all across.
  std::vector<int32_t> touched_, filled_;
};

}  // namespace

const blend_cells* make_blend_cells(const dl_member_list& blend, mm_pool* pool) {
  const pixel_box& box = blend.bounds;
  const int32_t columns = (box.x2 - box.x1) / kSide + 1, rows = (box.y2 - box.y1) / kSide + 1;
  const shown_member** tops =
      pool_array<const shown_member*>(pool, size_t(columns) * size_t(rows)).release();
  const blend_cells* cells =
      tops ? pool_new<blend_cells>(pool, box, columns, tops).release() : nullptr;
  if (!cells) return nullptr;
  CellSorter sorter(*cells, pool);
  for (dl_member_block* block = blend.first; block; block = block->next) {
    for (const dl_member& member : block->members()) {
      // Null also when trapping_goes_on() says no, so it need not mean that memory ran out.
      if (!sorter.add(member) || !trapping_goes_on()) return nullptr;
    }
  }
  return cells;
}

bool add_shown_members(const blend_cells& cells, const pixel_box& box, GroundObjects& members) {
  pixel_box part;
  if (!intersect(box, cells.box, part)) return true;
  GrowingArray<shown_member, 64> shown;
  for (int32_t y = (part.y1 - cells.box.y1) / kSide; y <= (part.y2 - cells.box.y1) / kSide; ++y) {
    for (int32_t x = (part.x1 - cells.box.x1) / kSide; x <= (part.x2 - cells.box.x1) / kSide; ++x) {
      const shown_member* member = cells.tops[ptrdiff_t(y) * cells.columns + x];
      for (; member; member = member->below) {
        if (!shown.push(*member)) return false;
      }
    }
  }
  // Chains run from the top down, and a member may be in many cells. Sorting restores the order of
  // painting and puts its copies side by side, so that the next step can pass on just one.
  std::ranges::sort(shown, {}, &shown_member::number);
  uint32_t last = 0;
  return std::ranges::all_of(shown, [&](const shown_member& member) {
    return std::exchange(last, member.number) == member.number || members.push(member.object);
  });
}

}  // namespace rip
