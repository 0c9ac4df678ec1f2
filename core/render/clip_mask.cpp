// Drawing the shapes of a clip into its mask.
#include "core/render/clip_mask.h"

#include <algorithm>
#include <climits>
#include <utility>

#include "core/geometry/bit_rows.h"

namespace rip {

// Builds the mask of a clip by intersecting its shapes, from the newest towards its ancestors.
// prepare stops at the shape that the mask already holds, so a clip nested in the last one costs
// only its new shapes. add_shape scans a shape row by row into scratch_, and commit_row merges
// each finished row into bits_ and rows_. After each shape narrow shrinks the window for those
// that follow. allocate must have succeeded first, and forget must be called when the band
// changes.
bool ClipMask::allocate(int32_t width, int32_t lines) {
  release();
  int32_t stride = row_bytes(width, 1);
  size_t size = size_t(stride) * size_t(lines);
  bits_ = {FormKind::raster, width, lines, stride, 0, size, nullptr};
  bits_.data = static_cast<uint8_t*>(alloc_from(pool_, size + sizeof(uint32_t)));
  if (bits_.data) scratch_ = static_cast<uint32_t*>(alloc_from(pool_, size_t(stride)));
  if (scratch_) rows_ = static_cast<Row*>(alloc_from(pool_, size_t(lines) * sizeof(Row)));
  if (!rows_) release();
  return rows_;
}

void ClipMask::release() {
  // The sizes come from bits_, so release has to run before bits_ is given new dimensions.
  free_to(pool_, std::exchange(bits_.data, nullptr), bits_.size + sizeof(uint32_t));
  free_to(pool_, std::exchange(rows_, nullptr), size_t(bits_.height) * sizeof(Row));
  free_to(pool_, std::exchange(scratch_, nullptr), size_t(bits_.bytes_per_row));
}

bool ClipMask::prepare(const dl_clip_element* shapes, const pixel_box& band) {
  if (shapes == shapes_) return true;
  bits_.first_row = band.y1;
  left_ = band.x1;
  // From the newest shape down to what the mask holds already.
  const dl_clip_element* held = shapes;
  while (held && held != shapes_) held = held->parent;
  // If a scan fails halfway, the null makes the next prepare start afresh instead of trusting a
  // half-drawn mask.
  shapes_ = nullptr;  // until all of them are drawn
  // Nothing is painted outside the newest clip's box.
  const pixel_box& box = shapes->box;
  pixel_box window = {std::max(box.x1, band.x1), std::max(box.y1, band.y1),
                      std::min(box.x2, band.x2), std::min(box.y2, band.y2)};
  if (window.x1 > window.x2 || window.y1 > window.y2) return true;
  bool fresh = !held;
  for (const dl_clip_element* element = shapes; element != held && window.y1 <= window.y2;
       element = element->parent) {
    if (!add_shape(*element, window, fresh)) return false;
    fresh = false;
    narrow(window);
  }
  shapes_ = shapes;
  return true;
}

// A long line's clip has a box as large as the page, and a few pixels in each band: shapes below it
// are drawn only there.
void ClipMask::narrow(pixel_box& window) const {
  pixel_box inside = {INT_MAX, INT_MAX, INT_MIN, INT_MIN};
  for (int32_t y = window.y1; y <= window.y2; ++y) {
    const Row& row = rows_[y - bits_.first_row];
    if (row.first > row.last) continue;
    inside = {std::min(inside.x1, row.first), std::min(inside.y1, y), std::max(inside.x2, row.last),
              y};
  }
  // With no pixel left, y1 is INT_MAX and y2 INT_MIN, which ends the loop in prepare.
  window = inside;
}

bool ClipMask::add_shape(const dl_clip_element& element, const pixel_box& window, bool fresh) {
  const Row none = {INT_MAX, INT_MIN, true}, all = {window.x1, window.x2, true};
  int32_t y = window.y1;
  Row drawn = none;
  fill_scratch(all, 0);
  auto begin_row = [&] {
    // `drawn` still describes the row before, so only the words it touched are cleared.
    fill_scratch(drawn, 0);
    drawn = element.outside ? all : none;
    if (element.outside) fill_scratch(all, ~0u);
  };
  auto rows_up_to = [&](int32_t end) {
    for (; y < end; ++y) {
      commit_row(y, drawn, fresh);
      begin_row();
    }
  };
  begin_row();
  auto draw = [&](int32_t line, int32_t x0, int32_t x1) {
    // Rows that the scan skipped are committed as well, which relies on its lines coming in
    // ascending order.
    rows_up_to(line);
    if (element.outside) {
      change_bits<ClearBits>(scratch_, x0 - left_, x1 - left_);
      drawn.solid = false;
    } else {
      change_bits<SetBits>(scratch_, x0 - left_, x1 - left_);
      // Tested before the stretch grows, so only the first run of a row finds it empty. Runs
      // 10..19 and 30..39 leave 10..39, not solid.
      drawn.solid = drawn.first > drawn.last;  // runs of a row do not touch
      drawn.first = std::min(drawn.first, x0);
      drawn.last = std::max(drawn.last, x1);
    }
    return true;
  };
  const bool scanned = element.pixels ? scanner_.scan(*element.pixels, kFillNonzero, window, draw)
                                      : scanner_.scan(*element.shape, element.rule, window, draw);
  // Rows below the shape's last run must still be committed, or they would keep what the mask held
  // before.
  rows_up_to(window.y2 + 1);
  return scanned;
}

void ClipMask::fill_scratch(const Row& row, uint32_t bits) {
  if (row.first > row.last) return;
  std::fill(scratch_ + word_of(row.first), scratch_ + word_of(row.last) + 1, bits);
}

void ClipMask::commit_row(int32_t y, const Row& drawn, bool fresh) {
  Row& row = rows_[y - bits_.first_row];
  // Two solid stretches meet in a solid one: 0..50 and 40..90 give 40..50. An empty row stays
  // empty, whatever is drawn later.
  row = fresh ? drawn
              : Row{std::max(row.first, drawn.first), std::min(row.last, drawn.last),
                    row.solid && drawn.solid};
  if (row.first > row.last) return;
  auto* bits = reinterpret_cast<uint32_t*>(bits_.row(y));
  const size_t first = word_of(row.first), end = word_of(row.last) + 1;
  if (fresh) {
    std::copy(scratch_ + first, scratch_ + end, bits + first);
  } else {
    for (size_t word = first; word < end; ++word) bits[word] &= scratch_[word];
  }
}

}  // namespace rip
