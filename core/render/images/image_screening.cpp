// Words of the raster are put together from the bitmaps of the levels that meet in them.
//
// Where a word lies in a bitmap is the same for every level, so it is worked out once a word and
// line. And a level's bitmap is asked for once for all the lines.
#include "core/render/images/image_screening.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <utility>

namespace rip {

namespace {

// One word of each of the lines.
template <size_t kLines>
class WordColumn {
 public:
  WordColumn(const screen_tile& tile, int32_t x, int32_t y) : tile_(tile) {
    tile_row row = tile.row(y);
    for (size_t i = 0; i < kLines; ++i, row = tile.next(row)) {
      first_word_[i] = row.first_word;
      position_[i] = tile.position(row, x);
      locate(i);
    }
  }

  void add_ink(uint32_t mask) { solid_ |= mask; }
  void add_tint(const uint32_t* bitmap, uint32_t mask) {
#pragma GCC unroll 16
    for (size_t i = 0; i < kLines; ++i) {
      // The second word is the upper half, from where its first bits come round.
      static_assert(std::endian::native == std::endian::little);
      uint64_t two;
      std::memcpy(&two, bitmap + word_[i], sizeof two);
      bits_[i] |= uint32_t(std::rotl(two, int(shift_[i]))) & mask;
    }
  }

  void store_and_advance(uint32_t* to, size_t stride) {
#pragma GCC unroll 16
    for (size_t i = 0; i < kLines; ++i, to += stride) *to = bits_[i] | solid_;
    for (size_t i = 0; i < kRoom; ++i) {
      bits_[i] = 0;
      position_[i] = tile_.next_word(position_[i]);
      locate(i);
    }
    solid_ = 0;
  }

 private:
  static constexpr size_t kRoom = kLines < 3 ? kLines : (kLines + 3) / 4 * 4;  // whole vectors

  void locate(size_t i) {
    word_[i] = first_word_[i] + position_[i] / 32;
    shift_[i] = position_[i] % 32;
  }

  const screen_tile tile_;
  uint32_t first_word_[kRoom] = {},
           position_[kRoom] = {};  // of the row in a bitmap, and in the row
  uint32_t word_[kRoom] = {}, shift_[kRoom] = {};
  uint32_t bits_[kRoom] = {};
  uint32_t solid_ = 0;
};

template <size_t kLines>
void screen_lines(const LevelCells& cells, const page_screen& screen, LevelHold& hold, int32_t y,
                  uint32_t* words, size_t stride) {
  const int32_t *edge = cells.edges, *last_edge = edge + cells.count;
  const uint16_t* level = cells.levels;
  const uint16_t paper = screen.top_level;
  int32_t word_end = (*edge | 31) + 1;
  uint32_t open = ~0u >> (*edge & 31);  // what no cell has taken of the word
  WordColumn<kLines> column(screen.tile, word_end - 32, y);
  while (edge != last_edge) {
    int32_t beyond = edge[1] - word_end;
    uint32_t rest = beyond < 0 ? ~(~0u << -beyond) : 0;
    if (*level == 0) {
      column.add_ink(open ^ rest);
    } else if (*level < paper) {
      column.add_tint(screen.level_bitmap(*level, hold), open ^ rest);
    }
    open = rest;
    if (beyond <= 0) ++edge, ++level;
    if (beyond < 0 && edge != last_edge) continue;
    column.store_and_advance(words++, stride);
    word_end += 32;
    open = ~0u;
  }
}

// Spreads the levels of 32 pixels from x on, and answers the cell that goes on behind them.
int32_t spread_levels(const LevelCells& cells, int32_t cell, int32_t x, int16_t paper,
                      int16_t* levels) {
  std::fill_n(levels, 32, paper);
  for (; cell < cells.count; ++cell) {
    const int32_t from = std::max(cells.edges[cell] - x, 0), to = cells.edges[cell + 1] - x;
    const int16_t level = static_cast<int16_t>(std::min<int32_t>(cells.levels[cell], paper));
    std::fill(levels + from, levels + std::min(to, 32), level);
    if (to > 32) break;
  }
  return cell;
}

// By a map of turns, each pixel has a level of its own, ink and paper included.
void screen_by_turns(const LevelCells& cells, const page_screen& screen, int32_t y, int32_t lines,
                     uint32_t* words, size_t stride) {
  const screen_tile& tile = screen.tile;
  const int32_t end = cells.edges[cells.count];
  int32_t cell = 0, x = cells.edges[0] & ~31;
  const int16_t* rows[kMostScreenedLines];
  uint32_t positions[kMostScreenedLines];
  for (int32_t i = 0; i < lines; ++i) {
    const tile_row row = tile.row(y + i);
    rows[i] = screen.turns() + size_t{row.first_word} * 32;
    positions[i] = tile.position(row, x);
  }
  for (; x < end; x += 32, ++words) {
    int16_t levels[32];
    cell = spread_levels(cells, cell, x, static_cast<int16_t>(screen.top_level), levels);
    for (int32_t i = 0; i < lines; ++i) {
      words[size_t(i) * stride] = turn_map_word(rows[i] + positions[i], [&](int first) {
        eight_levels eight;
        std::memcpy(&eight, levels + first, sizeof eight);
        return eight;
      });
      positions[i] = tile.next_word(positions[i]);
    }
  }
}

template <size_t... kIndexes>
constexpr auto loops_for(std::index_sequence<kIndexes...>) {
  return std::array{screen_lines<kIndexes + 1>...};
}

}  // namespace

void halftone_row_fill_direct(const LevelCells& cells, const page_screen& screen, LevelHold& hold,
                              int32_t y, int32_t lines, uint32_t* words, size_t stride) {
  if (screen.turns()) return screen_by_turns(cells, screen, y, lines, words, stride);
  static constexpr auto kLoops = loops_for(std::make_index_sequence<kMostScreenedLines>());
  kLoops[size_t(lines - 1)](cells, screen, hold, y, words, stride);
}

}  // namespace rip
