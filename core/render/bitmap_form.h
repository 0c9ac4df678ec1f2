// Forms: bitmaps of one bit a pixel and what is coded from them. Bands, clip masks, characters and
// pattern cells are forms.
//
// A bitmap row is an array of 32-bit words with the leftmost pixel in bit 31. Code works on whole
// words and may read one word past the last row, so every bitmap has a spare one there.
#pragma once

#include <cstddef>
#include <cstdint>

#include "memory/mm.h"

namespace rip {

enum class FormKind : int32_t {
  empty = 0,    // no data
  bitmap = 2,   // a character, a stencil
  rows = 3,     // a clip mask: intervals, row by row
  raster = 5,   // a band, or a clip mask as a bitmap
  runs = 10,    // run-length coded
  convex = 18,  // one interval for each row
};

struct bitmap_form {
  FormKind kind;
  int32_t width;  // pixels
  int32_t height;
  int32_t bytes_per_row;
  size_t size;        // bytes of data
  int32_t rows;       // rows that there is data for
  int32_t first_row;  // device row of the first one
  uint32_t* data;

  uint32_t* row(int32_t y) const { return data + size_t(y - first_row) * (bytes_per_row / 4); }
};

constexpr int32_t form_row_bytes(int32_t width) {
  return static_cast<int32_t>((int64_t{width} + 31) / 32 * 4);
}

// A cleared bitmap of kind `bitmap`, header and data in one block; null when memory has run out.
[[nodiscard]] bitmap_form* form_alloc(mm_pool* pool, int32_t width, int32_t height);
void form_free(mm_pool* pool, bitmap_form* form);

}  // namespace rip
