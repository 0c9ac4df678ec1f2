// Moving runs of pixels from row to row, and turning rectangles of them.
//
// Rows are whole 32-bit words. With one bit a component the first pixel has the highest bits of a
// word; with more the pixels lie in the order of memory.
#pragma once

#include <cstddef>
#include <cstdint>

namespace rip {

struct PixelFormat {
  int32_t bits_per_component = 1;
  int32_t components = 1;

  int64_t bits() const { return int64_t{bits_per_component} * components; }
  size_t words(int64_t pixels) const { return static_cast<size_t>((pixels * bits() + 31) / 32); }
  bool operator==(const PixelFormat&) const = default;
};

enum class RowOperation { overwrite = 1, add = 2 };  // the second is a bitwise or

// So many pixels, from a column of one row to a column of another.
struct RowRun {
  int64_t to;
  int64_t from;
  int64_t count;
  bool mirrored = false;  // the last comes first
};

// Neither touches a word that has no pixel of the run.
void row_combine(uint32_t* destination, const uint32_t* source, const RowRun& run,
                 RowOperation operation, PixelFormat format);
// Makes paper: all bits set where the raster holds light, else none.
void row_clear(uint32_t* row, int64_t first, int64_t count, PixelFormat format, bool light);

// Rows that lie so many words apart.
template <typename Word>
struct RowBlock {
  Word* first;
  size_t stride;

  Word* row(int64_t y) const { return first + static_cast<size_t>(y) * stride; }
};

// Rectangles are transposed in whole steps of so many pixels, which begin at a word in any format.
constexpr int64_t kTransposeStep = 32;

// Column k of the source becomes row k of the destination.
void block_transpose(RowBlock<uint32_t> destination, RowBlock<const uint32_t> source,
                     int64_t source_columns, int64_t source_rows, PixelFormat format);

}  // namespace rip
