// Spans, blocks and stencils in a tint.
#include "core/render/paint_tint.h"

#include <algorithm>
#include <cstring>

#include "core/geometry/bit_rows.h"
#include "core/render/clip_mask.h"
#include "core/render/paint_one_bit.h"
#include "core/render/stencil_rows.h"

namespace rip {

namespace {

// Lays a screen's repeating tile over one-bit rows, writing ink and paper alike wherever a mask
// bit is set. Spans, blocks and stencils each find the tile row for their line, then step a
// position through it word by word, wrapping at the tile's period. The bits come from the level's
// bitmap, or from the screen's turns together with the level when it has those. The registers in
// context.tint must be selected before any of these run; screened_paint does so, and sends levels
// that are no tint to the one-bit layers.
void replace_bits(uint32_t& word, uint32_t bits, uint32_t mask) {
  word ^= (word ^ bits) & mask;
}

// `count` words that begin `shift` bits into `from`.
void copy_shifted(uint32_t* to, const uint32_t* from, uint32_t shift, uint32_t count) {
  using Four = uint32_t __attribute__((vector_size(16)));
  uint32_t i = 0;
  for (; i + 4 <= count; i += 4) {
    Four high, low;
    std::memcpy(&high, from + i, sizeof high);
    // Reads one word beyond the four, even when shift is 0, so the source must go on that far.
    std::memcpy(&low, from + i + 1, sizeof low);
    // The right shift is split because a shift of 32 is undefined: with shift 0 this gives low >>
    // 1 >> 31, which is 0, and with shift 5 it gives low >> 27.
    Four bits = high << shift | low >> 1 >> (31 - shift);
    std::memcpy(to + i, &bits, sizeof bits);
  }
  for (; i < count; ++i) to[i] = halftone_tile_word(from + i, shift);
}

// The words of a span that has several. `position` is that of the first one.
[[gnu::noinline]] void fill_words(uint32_t* word, uint32_t* last, uint32_t left, uint32_t right,
                                  const uint32_t* bits, uint32_t position,
                                  const screen_tile& tile) {
  replace_bits(*word++, halftone_tile_word(bits, position), left);
  position = tile.next_word(position);
  const uint32_t period = tile.period;
  while (word < last) {
    // As many words as begin before the period ends. With period 100 and position 40 that is (60 +
    // 31) / 32 = 2, at 40 and 72; the second reads up to bit 103, so a row's bits have to run on
    // past the period.
    uint32_t count = std::min(static_cast<uint32_t>(last - word), (period - position + 31) / 32);
    copy_shifted(word, bits + position / 32, position & 31, count);
    word += count;
    position += count * 32;
    // The position is now 104 and becomes 4. One subtraction is enough as long as the period is at
    // least 32.
    if (position >= period) position -= period;
  }
  replace_bits(*last, halftone_tile_word(bits, position), right);
}

uint32_t turned_word(const TintRegisters& tint, tile_row row, uint32_t position) {
  // The turns have an entry for each bit where the bitmap has a word for 32, so the row's first
  // word is scaled by 32.
  return turn_map_word(tint.turns + size_t{row.first_word} * 32 + position, tint.level);
}

[[gnu::noinline]] void fill_turned(const TintRegisters& tint, tile_row row, uint32_t* words,
                                   int32_t first, int32_t last) {
  // The position belongs to the start of the word that holds `first`; the mask cuts off the bits
  // before it.
  uint32_t position = tint.tile.position(row, first & ~31);
  for_words(first, last, [&](int32_t word, uint32_t mask) {
    replace_bits(words[word], turned_word(tint, row, position), mask);
    position = tint.tile.next_word(position);
  });
}

inline void fill_columns(const TintRegisters& tint, tile_row row, uint8_t* target, int32_t first,
                         int32_t last) {
  auto* words = reinterpret_cast<uint32_t*>(target);
  if (tint.turns) return fill_turned(tint, row, words, first, last);
  const uint32_t* bits = tint.bitmap + row.first_word;
  uint32_t position = tint.tile.position(row, first & ~31);
  // The leftmost pixel is the highest bit. For bits 35 to 37, left is ~0u >> 3 and right is ~0u <<
  // 26, which together leave three bits.
  uint32_t left = ~0u >> (first & 31), right = ~0u << (31 - (last & 31));
  // fill_words writes a first and a last word separately, so a span within one word needs both
  // masks at once.
  if (first >> 5 == last >> 5) {
    return replace_bits(words[first >> 5], halftone_tile_word(bits, position), left & right);
  }
  fill_words(words + (first >> 5), words + (last >> 5), left, right, bits, position, tint.tile);
}

template <bool kMasked>
inline void fill_row(RenderContext& context, tile_row row, uint8_t* target, int32_t y, int32_t x0,
                     int32_t x1) {
  auto fill = [&](int32_t first, int32_t last) {
    fill_columns(context.tint, row, target, first + context.x_origin, last + context.x_origin);
  };
  if constexpr (kMasked) {
    context.mask->for_runs(y, x0, x1, fill);
  } else {
    fill(x0, x1);
  }
}

template <bool kMasked>
void tint_span(RenderContext& context, int32_t y, int32_t x0, int32_t x1) {
  TintRegisters& tint = context.tint;
  // Going down line by line only steps the row; other jumps look it up. The start value set by
  // tint_select is neither a line nor the one before it, so the first span after it looks up its
  // row.
  if (y != tint.y) tint.row = y == tint.y + 1 ? tint.tile.next(tint.row) : tint.tile.row(y);
  tint.y = y;
  fill_row<kMasked>(context, tint.row, context.target_row, y, x0, x1);
}

template <bool kMasked>
void tint_block(RenderContext& context, int32_t y0, int32_t y1, int32_t x0, int32_t x1) {
  uint8_t* target = context.target_row;
  // The block keeps its own row, which leaves tint.y and tint.row in agreement for the next span.
  tile_row row = context.tint.tile.row(y0);
  for (int32_t y = y0; y <= y1; ++y) {
    fill_row<kMasked>(context, row, target, y, x0, x1);
    target += context.target->bytes_per_row;
    row = context.tint.tile.next(row);
  }
}

template <bool kMasked>
void tint_form(RenderContext& context, const bitmap_form& form, int32_t x, int32_t y) {
  const TintRegisters& tint = context.tint;
  const screen_tile& tile = tint.tile;
  for_stencil_runs<kMasked>(context, form, x, y, [&](const StencilRun& run) {
    tile_row row = tile.row(run.y);
    uint32_t position = tile.position(row, run.first & ~31);
    // Takes the source of the bits as a function, so that the choice between turns and bitmap is
    // made once for a run and not for each word.
    auto paint = [&](auto&& tint_word) {
      for_words(run.first, run.last, [&](int32_t word, uint32_t mask) {
        replace_bits(run.target[word], tint_word(position), mask & run.inside(word));
        position = tile.next_word(position);
      });
    };
    if (tint.turns) return paint([&](uint32_t at) { return turned_word(tint, row, at); });
    const uint32_t* bits = tint.bitmap + row.first_word;
    paint([&](uint32_t at) { return halftone_tile_word(bits, at); });
  });
}

}  // namespace

const span_layer& tint_paint(bool masked) {
  static constexpr span_layer kLayers[2] = {{tint_span<false>, tint_block<false>, tint_form<false>},
                                            {tint_span<true>, tint_block<true>, tint_form<true>}};
  return kLayers[masked];
}

const span_layer& screened_paint(RenderContext& context, const page_screen& screen, uint16_t level,
                                 bool masked) {
  // Of the levels that are no tint, 0 is full ink and the others are paper.
  if (!screen.is_tint(level)) return one_bit_paint(level == 0, masked);
  tint_select(context, screen, level);
  return tint_paint(masked);
}

}  // namespace rip
