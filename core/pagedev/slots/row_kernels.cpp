// The inner loops of composition. Single bits and whole bytes have loops of their own, which work
// on sixteen bytes at a time; other formats are rare, and go bit by bit.
#include "core/pagedev/slots/row_kernels.h"

#include <algorithm>
#include <cstring>

#include "core/geometry/bit_rows.h"

namespace rip {
namespace {

using Words = uint32_t __attribute__((vector_size(16)));
using Halves = uint16_t __attribute__((vector_size(16)));
using Bytes = uint8_t __attribute__((vector_size(16)));
// The 32-bit words in one vector; loops over words advance by this many.
constexpr int64_t kLanes = 4;

// Copies through memcpy because the addresses passed in need not be aligned to a vector, or even
// to a word.
template <typename Value>
Value load(const void* from) {
  Value value;
  std::memcpy(&value, from, sizeof value);
  return value;
}

template <RowOperation operation, typename Value>
void put(void* to, Value value) {
  // Reads back as many bytes as it then writes, so callers step in such a way that the full width
  // of the value belongs to the run.
  if constexpr (operation == RowOperation::add) value |= load<Value>(to);
  std::memcpy(to, &value, sizeof value);
}

// Exchanges the bits under the mask with those so far above them.
template <typename Value>
Value exchanged(Value value, int distance, uint32_t mask) {
  return (value >> distance & mask) | (value & mask) << distance;
}

// Swaps neighbouring bits, then pairs, then halves, without leaving the byte: 0x01 becomes 0x02,
// then 0x08, then 0x80.
template <typename Value>
Value reverse_bits_of_bytes(Value value) {
  return exchanged(exchanged(exchanged(value, 1, 0x55555555), 2, 0x33333333), 4, 0x0F0F0F0F);
}

// With the bytes swapped first, all 32 bits are reversed: 0x80000000 becomes 0x00000080, then
// 0x00000001.
uint32_t reverse_bits32(uint32_t word) {
  return reverse_bits_of_bytes(__builtin_bswap32(word));
}

Words reverse_words(Words words) {
  return __builtin_shufflevector(words, words, 3, 2, 1, 0);
}

// Works from coarse to fine: words change order, then the halves of each word, then the bytes of
// each half, so bytes 0 to 15 end as 15 to 0.
Words reverse_bytes(Words words) {
  auto halves = Halves(reverse_words(words));
  halves = __builtin_shufflevector(halves, halves, 1, 0, 3, 2, 5, 4, 7, 6);
  return Words(halves << 8 | halves >> 8);
}

// ---------------------------------------------------------------- single bits

// The 32 bits from a place on, as far as they lie in the words of the run.
uint32_t bits_at(const uint32_t* row, int64_t place, const RowRun& run) {
  // A word outside those of the run counts as zero and is not read, so the place may begin before
  // the run or reach past its end, as happens at the edge words.
  auto word = [&](int64_t index) -> uint64_t {
    return index >= run.from >> 5 && index <= (run.from + run.count - 1) >> 5 ? row[index] : 0;
  };
  // Joining two words in 64 bits keeps the shift by 32 defined when the place begins a word. Place
  // 40 takes the low 24 bits of word 1 and the high 8 of word 2.
  return static_cast<uint32_t>((word(place >> 5) << 32 | word((place >> 5) + 1)) >>
                               (32 - (place & 31)));
}

// The 128 bits from a place on; `next` is 1 unless they begin with a word.
Words wide_bits_at(const uint32_t* words, int shift, int next) {
  // For a shift of 0 the mask turns a right shift by 32, which is undefined, into 0; both loads
  // are then the same words, and the or leaves them unchanged.
  return load<Words>(words) << shift | load<Words>(words + next) >> (-shift & 31);
}

// Whole words of the destination; `place` is that of the source's bits for the first.
template <RowOperation operation, bool mirrored>
void combine_words(uint32_t* to, int64_t count, const uint32_t* source, int64_t place) {
  const int shift = static_cast<int>(place & 31), next = shift != 0;
  const uint32_t* from = source + (place >> 5);
  // The count must be a multiple of kLanes, since a pass writes four words.
  for (int64_t i = 0; i < count; i += kLanes) {
    if constexpr (mirrored) {
      // Later words of a mirrored destination come from earlier words of the source, so the four
      // for this pass begin three words back; reversing all 128 bits puts them in order.
      const Words bits = wide_bits_at(from - i - (kLanes - 1), shift, next);
      put<operation>(to + i, reverse_bits_of_bytes(reverse_bytes(bits)));
    } else {
      put<operation>(to + i, wide_bits_at(from + i, shift, next));
    }
  }
}

template <RowOperation operation>
void combine_bits(uint32_t* destination, const uint32_t* source, const RowRun& run) {
  // The source place whose 32 bits face a destination word. For 100 pixels from 40 to 5, word 0
  // has done = -5 and place 35, so bit 5 receives pixel 40. Mirrored, the place is 113, and after
  // the reversal bit 5 receives pixel 139, the last.
  auto place_for = [&](int64_t word) {
    const int64_t done = word * 32 - run.to;
    return run.mirrored ? run.from + run.count - 32 - done : run.from + done;
  };
  auto combine_word = [&](int64_t word, uint32_t mask) {
    const uint32_t bits = bits_at(source, place_for(word), run);
    // Bits outside the mask stay, which keeps the pixels beside the run.
    if (operation == RowOperation::overwrite) destination[word] &= ~mask;
    destination[word] |= (run.mirrored ? reverse_bits32(bits) : bits) & mask;
  };
  const int64_t end = run.to + run.count - 1, last = end >> 5;
  // For 100 pixels to column 5 the last bit is 104: left is 0x07FFFFFF, and right keeps the top 9
  // bits of word 3.
  const uint32_t left = ~0u >> (run.to & 31), right = ~0u << (31 - (end & 31));
  int64_t word = run.to >> 5;
  // A run inside one word needs both masks at once; as two separate edges it would spill over its
  // ends.
  if (word == last) return combine_word(word, left & right);
  combine_word(word++, left);
  // Just the words between the two edge words go by fours. They are filled entirely by the run, so
  // the unguarded vector loads stay within the source's words.
  const int64_t wide = (last - word) / kLanes * kLanes;
  (run.mirrored
       ? combine_words<operation, true>
       : combine_words<operation, false>)(destination + word, wide, source, place_for(word));
  // At most three whole words remain here.
  for (word += wide; word < last; ++word) combine_word(word, ~0u);
  combine_word(last, right);
}

// ---------------------------------------------------------------- whole bytes

template <RowOperation operation>
void combine_bytes(uint8_t* to, const uint8_t* from, size_t bytes) {
  if (operation == RowOperation::overwrite) return void(std::memcpy(to, from, bytes));
  size_t i = 0;
  for (; i + sizeof(Words) <= bytes; i += sizeof(Words))
    put<operation>(to + i, load<Words>(from + i));
  // The last bytes, fewer than sixteen, go singly so that nothing beyond the run is written.
  for (; i < bytes; ++i) put<operation>(to + i, from[i]);
}

// Pixels change order while the bytes inside each keep theirs: of three bytes each, ABC DEF
// becomes DEF ABC. The number of bytes must be a multiple of the pixel.
template <RowOperation operation>
void mirror_bytes(uint8_t* to, const uint8_t* from, size_t bytes, size_t pixel) {
  constexpr size_t kWide = sizeof(Words);
  const uint8_t* end = from + bytes;
  size_t i = 0;
  for (; pixel == 1 && i + kWide <= bytes; i += kWide) {
    put<operation>(to + i, reverse_bytes(load<Words>(end - i - kWide)));
  }
  // A pixel is a whole word here, so reversing words is enough.
  for (; pixel == 4 && i + kWide <= bytes; i += kWide) {
    put<operation>(to + i, reverse_words(load<Words>(end - i - kWide)));
  }
  // Three does not divide sixteen, so a pixel moves as two bytes and one, which stays within its
  // own three.
  for (; pixel == 3 && i < bytes; i += 3) {
    put<operation>(to + i, load<uint16_t>(end - i - 3));
    put<operation>(to + i + 2, *(end - i - 1));
  }
  // Takes what the vector loops left, and pixel sizes without a loop above.
  for (; i < bytes; i += pixel) {
    for (size_t k = 0; k < pixel; ++k) put<operation>(to + i + k, *(end - i - pixel + k));
  }
}

// ---------------------------------------------------------------- any format

uint32_t bit_mask(int64_t bit, PixelFormat format) {
  // Bit 0 is 0x80000000 with one bit a component, and 0x00000001 otherwise.
  return 1u << (format.bits_per_component == 1 ? 31 - (bit & 31) : bit & 31);
}

void set_bit(uint32_t* row, int64_t bit, bool on, PixelFormat format) {
  const uint32_t mask = bit_mask(bit, format);
  row[bit >> 5] = on ? row[bit >> 5] | mask : row[bit >> 5] & ~mask;
}

void combine_pixel(uint32_t* destination, int64_t to, const uint32_t* source, int64_t from,
                   RowOperation operation, PixelFormat format) {
  // The bits of a pixel keep their order even in a mirrored run, so its components do not change
  // places.
  for (int64_t k = 0; k < format.bits(); ++k) {
    const int64_t bit = from * format.bits() + k;
    const bool on = source[bit >> 5] & bit_mask(bit, format);
    if (on || operation == RowOperation::overwrite) {
      set_bit(destination, to * format.bits() + k, on, format);
    }
  }
}

// Of a pixel; 0 unless pixels are bytes in the order of memory.
size_t whole_bytes(PixelFormat format) {
  // Three components of 8 bits give 3. Eight components of one bit give 0 although they fill a
  // byte, because their bits count from the top of a word.
  return format.bits_per_component > 1 && format.bits() % 8 == 0 ? size_t(format.bits() / 8) : 0;
}

template <RowOperation operation>
void combine(uint32_t* destination, const uint32_t* source, const RowRun& run, PixelFormat format) {
  if (format.bits() == 1) return combine_bits<operation>(destination, source, run);
  if (const size_t pixel = whole_bytes(format)) {
    uint8_t* to = reinterpret_cast<uint8_t*>(destination) + size_t(run.to) * pixel;
    const uint8_t* from = reinterpret_cast<const uint8_t*>(source) + size_t(run.from) * pixel;
    const size_t bytes = size_t(run.count) * pixel;
    return run.mirrored ? mirror_bytes<operation>(to, from, bytes, pixel)
                        : combine_bytes<operation>(to, from, bytes);
  }
  for (int64_t i = 0; i < run.count; ++i) {
    // A mirrored run of 4 pixels from 10 reads 13, 12, 11, 10.
    const int64_t from = run.from + (run.mirrored ? run.count - 1 - i : i);
    combine_pixel(destination, run.to + i, source, from, operation, format);
  }
}

// ---------------------------------------------------------------- transposition

// One step of it: in each square of twice the distance, the two quarters off the diagonal change
// places.
template <int distance, uint32_t mask, typename Value>
void exchange_quarters(Value (&rows)[32]) {
#pragma GCC unroll 16
  for (int pair = 0; pair < 16; ++pair) {
    // Numbers the rows whose partner lies the distance below: for 8, pairs 0 to 7 give rows 0 to
    // 7, and pairs 8 to 15 give rows 16 to 23.
    const int upper = pair / distance * 2 * distance + pair % distance;
    // Marks where the right part of the upper row differs from the left part of the lower;
    // flipping those bits in both rows exchanges the parts without a copy.
    const Value difference = (rows[upper] ^ rows[upper + distance] >> distance) & mask;
    rows[upper] ^= difference;
    rows[upper + distance] ^= difference << distance;
  }
}

// A square of 32 by 32 bits, or four of them side by side.
template <typename Value>
void transpose32_bits_msb(RowBlock<uint32_t> to, RowBlock<const uint32_t> from) {
  Value rows[32];
  for (int y = 0; y < 32; ++y) rows[y] = load<Value>(from.row(y));
  exchange_quarters<16, 0x0000FFFF>(rows);
  exchange_quarters<8, 0x00FF00FF>(rows);
  exchange_quarters<4, 0x0F0F0F0F>(rows);
  exchange_quarters<2, 0x33333333>(rows);
  exchange_quarters<1, 0x55555555>(rows);
  constexpr int kSquares = sizeof(Value) / sizeof(uint32_t);
  uint32_t words[32][kSquares];
  std::memcpy(words, rows, sizeof rows);
  for (int square = 0; square < kSquares; ++square) {
#pragma GCC unroll 8
    // Lane k of the vectors holds square k, whose columns become the destination rows from k * 32
    // on.
    for (int y = 0; y < 32; ++y) *to.row(square * 32 + y) = words[y][square];
  }
}

void transpose_bits(RowBlock<uint32_t> to, RowBlock<const uint32_t> from, int64_t columns,
                    int64_t rows) {
  for (int64_t x = 0; x < columns;) {
    // 160 columns take one pass of 128 and one of 32. Whole squares are read and written, so both
    // measures must be multiples of 32.
    const bool wide = columns - x >= 32 * kLanes;
    for (int64_t y = 0; y < rows; y += 32) {
      (wide ? transpose32_bits_msb<Words>
            : transpose32_bits_msb<uint32_t>)({to.row(x) + y / 32, to.stride},
                                              {from.row(y) + x / 32, from.stride});
    }
    x += wide ? 32 * kLanes : 32;
  }
}

// Sixteen by sixteen bytes. Riffling the rows four times takes each byte to its place.
void transpose16_bytes(RowBlock<uint32_t> to, RowBlock<const uint32_t> from) {
  // Seen as row times 16 plus column, a byte's number has its 8 bits rotated left by one in each
  // round, so four rounds exchange row and column: 0x25 goes to 0x4A, 0x94, 0x29 and 0x52, from
  // row 2, column 5 to row 5, column 2.
  Bytes rows[16], riffled[16];
  for (int y = 0; y < 16; ++y) rows[y] = load<Bytes>(from.row(y));
  for (int round = 0; round < 4; ++round) {
#pragma GCC unroll 8
    for (int y = 0; y < 8; ++y) {
      const Bytes a = rows[y], b = rows[y + 8];
      riffled[2 * y] =
          __builtin_shufflevector(a, b, 0, 16, 1, 17, 2, 18, 3, 19, 4, 20, 5, 21, 6, 22, 7, 23);
      riffled[2 * y + 1] = __builtin_shufflevector(a, b, 8, 24, 9, 25, 10, 26, 11, 27, 12, 28, 13,
                                                   29, 14, 30, 15, 31);
    }
    std::memcpy(rows, riffled, sizeof rows);
  }
  for (int y = 0; y < 16; ++y) std::memcpy(to.row(y), &rows[y], sizeof rows[y]);
}

void transpose_bytes(RowBlock<uint32_t> to, RowBlock<const uint32_t> from, int64_t columns,
                     int64_t rows) {
  for (int64_t x = 0; x < columns; x += 16) {
    for (int64_t y = 0; y < rows; y += 16) {
      // Four of these pixels fill a word, hence the offsets divided by 4.
      transpose16_bytes({to.row(x) + y / 4, to.stride}, {from.row(y) + x / 4, from.stride});
    }
  }
}

template <size_t pixel>
void transpose_pixels(RowBlock<uint32_t> to, RowBlock<const uint32_t> from, int64_t columns,
                      int64_t rows) {
  for (int64_t x = 0; x < columns; ++x) {
    auto* row = reinterpret_cast<uint8_t*>(to.row(x));
    for (int64_t y = 0; y < rows; ++y) {
      std::memcpy(row + size_t(y) * pixel,
                  reinterpret_cast<const uint8_t*>(from.row(y)) + size_t(x) * pixel, pixel);
    }
  }
}

}  // namespace

void row_combine(uint32_t* destination, const uint32_t* source, const RowRun& run,
                 RowOperation operation, PixelFormat format) {
  // An empty run must stop here: its last pixel would lie before its first, and the edge masks
  // would still change bits.
  if (run.count <= 0) return;
  (operation == RowOperation::add
       ? combine<RowOperation::add>
       : combine<RowOperation::overwrite>)(destination, source, run, format);
}

void row_clear(uint32_t* row, int64_t first, int64_t count, PixelFormat format, bool light) {
  if (count <= 0) return;
  const int64_t from = first * format.bits(), to = (first + count) * format.bits();
  if (const size_t pixel = whole_bytes(format)) {
    std::memset(reinterpret_cast<uint8_t*>(row) + from / 8, light ? 0xFF : 0,
                size_t(count) * pixel);
  } else if (format.bits_per_component == 1 && !light) {
    // The end is exclusive here, so the last bit passed on is one less.
    change_bits<ClearBits>(row, int32_t(from), int32_t(to - 1));
  } else {
    for (int64_t bit = from; bit < to; ++bit) set_bit(row, bit, light, format);
  }
}

void block_transpose(RowBlock<uint32_t> destination, RowBlock<const uint32_t> source,
                     int64_t columns, int64_t rows, PixelFormat format) {
  const size_t pixel = whole_bytes(format);
  if (format.bits() == 1) return transpose_bits(destination, source, columns, rows);
  if (pixel == 1) return transpose_bytes(destination, source, columns, rows);
  if (pixel == 3) return transpose_pixels<3>(destination, source, columns, rows);
  if (pixel == 4) return transpose_pixels<4>(destination, source, columns, rows);
  // Slow path for the remaining formats, such as pixels of two bytes or of several single-bit
  // components.
  for (int64_t x = 0; x < columns; ++x) {
    for (int64_t y = 0; y < rows; ++y) {
      row_combine(destination.row(x), source.row(y), {y, x, 1}, RowOperation::overwrite, format);
    }
  }
}

}  // namespace rip
