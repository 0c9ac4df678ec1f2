// Drawing the shapes of a clip into its mask.
#include "core/render/clip_mask.h"

#include <climits>
#include <cstring>
#include <utility>

#include "core/geometry/bit_rows.h"

namespace rip {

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
  shapes_ = nullptr;  // until all of them are drawn
  // Nothing is painted outside the newest clip's box.
  const pixel_box& box = shapes->box;
  pixel_box window = {std::max(box.x1, band.x1), std::max(box.y1, band.y1),
                      std::min(box.x2, band.x2), std::min(box.y2, band.y2)};
  if (window.x1 > window.x2 || window.y1 > window.y2) return true;
  bool fresh = !held;
  for (const dl_clip_element* element = shapes; element != held; element = element->parent) {
    if (!add_shape(*element, window, fresh)) return false;
    fresh = false;
  }
  shapes_ = shapes;
  return true;
}

bool ClipMask::add_shape(const dl_clip_element& element, const pixel_box& window, bool fresh) {
  size_t first_word = size_t(window.x1 - left_) >> 5;
  size_t word_bytes = ((size_t(window.x2 - left_) >> 5) - first_word + 1) * sizeof(uint32_t);
  int32_t y = window.y1;
  Row drawn;
  auto begin_row = [&] {
    std::memset(scratch_ + first_word, element.outside ? 0xff : 0, word_bytes);
    drawn = element.outside ? Row{window.x1, window.x2, true} : Row{INT_MAX, INT_MIN, true};
  };
  auto rows_up_to = [&](int32_t end) {
    for (; y < end; ++y) {
      commit_row(y, window, drawn, fresh);
      begin_row();
    }
  };
  begin_row();
  auto draw = [&](int32_t line, int32_t x0, int32_t x1) {
    rows_up_to(line);
    if (element.outside) {
      change_bits<ClearBits>(scratch_, x0 - left_, x1 - left_);
      drawn.solid = false;
    } else {
      change_bits<SetBits>(scratch_, x0 - left_, x1 - left_);
      drawn.solid = drawn.first > drawn.last;  // runs of a row do not touch
      drawn.first = std::min(drawn.first, x0);
      drawn.last = std::max(drawn.last, x1);
    }
    return true;
  };
  const bool scanned = scanner_.scan(*element.shape, element.rule, window, draw);
  rows_up_to(window.y2 + 1);
  return scanned;
}

void ClipMask::commit_row(int32_t y, const pixel_box& window, const Row& drawn, bool fresh) {
  Row& row = rows_[y - bits_.first_row];
  auto* bits = reinterpret_cast<uint32_t*>(bits_.row(y));
  int32_t first = (window.x1 - left_) >> 5, last = (window.x2 - left_) >> 5;
  if (fresh) {
    row = drawn;
    std::copy(scratch_ + first, scratch_ + last + 1, bits + first);
    return;
  }
  row = {std::max(row.first, drawn.first), std::min(row.last, drawn.last),
         row.solid && drawn.solid};
  for (int32_t word = first; word <= last; ++word) bits[word] &= scratch_[word];
}

}  // namespace rip
