// Forms: bitmaps of one bit a pixel and what is coded from them, and the rasters of bands.
//
// A bitmap row is an array of 32-bit words with the leftmost pixel in bit 31. Code works on whole
// words and may read one word past the last row, so every bitmap has a spare one there.
#pragma once

#include <cstddef>
#include <cstdint>

#include "core/geometry/edge_list.h"
#include "memory/mm.h"

namespace rip {

enum class FormKind : uint8_t {
  bitmap,  // a character or another stencil; set bits are inside
  raster,  // a band
  runs,    // a stencil as runs of pixels, coded by run_form.h
};

// The shape that a stencil was filled from, with the stencil's top left pixel at (0, 0).
struct form_outline {
  FillFlags rule;
  edge_list edges;  // their chains and runs follow
};

struct bitmap_form {
  FormKind kind;
  int32_t width;  // pixels
  int32_t height;
  int32_t bytes_per_row;  // a multiple of 4
  int32_t first_row;      // device row of the first one
  size_t size;            // bytes of data
  uint8_t* data;
  form_outline* outline = nullptr;  // kept for trapping; it goes with the form

  uint8_t* row(int32_t y) const { return data + int64_t{y - first_row} * bytes_per_row; }
};

// Rows are padded to whole words.
constexpr int32_t row_bytes(int32_t width, int bits_per_pixel) {
  return static_cast<int32_t>((int64_t{width} * bits_per_pixel + 31) / 32 * 4);
}

// Header and data in one block; null after VMerror. The first is a cleared bitmap, the second takes
// coded data.
[[nodiscard]] bitmap_form* form_alloc(mm_pool* pool, int32_t width, int32_t height);
[[nodiscard]] bitmap_form* form_alloc_coded(mm_pool* pool, int32_t width, int32_t height,
                                            size_t size);
void form_free(mm_pool* pool, bitmap_form* form);
// Copies the edges, in which (x, y) is the form's top left pixel. Without memory it does without.
void form_keep_outline(bitmap_form& form, const edge_list& edges, FillFlags rule, int32_t x,
                       int32_t y);

}  // namespace rip
