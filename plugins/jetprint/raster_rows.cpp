// Inks become light, and light becomes delta rows.
#include "plugins/jetprint/raster_rows.h"

#include <algorithm>
#include <charconv>

#include "plugins/jetprint/row_encoder.h"

namespace rip::plugin::jetprint {
namespace {

constexpr uint8_t kFullLight = 255;
constexpr size_t kHeadRoom = 32;  // for what stands before the data of a row

constexpr size_t kBlock = 16;
using Bytes = uint8_t __attribute__((vector_size(kBlock)));
using Pairs = uint16_t __attribute__((vector_size(kBlock)));
using Pixels = uint32_t __attribute__((vector_size(kBlock)));

// A separation is read as all four planes, with three of them masked.
struct InkLines {
  PlaneLines lines;
  std::array<uint8_t, 4> masks;

  uint8_t one(size_t ink, size_t x) const { return lines[ink][x] & masks[ink]; }
  Bytes block(size_t ink, size_t x) const {
    Bytes bytes;
    std::memcpy(&bytes, lines[ink] + x, kBlock);
    return bytes & masks[ink];
  }
};

InkLines ink_lines(const PlaneLines& lines, Inks inks) {
  if (inks == Inks::composite) return {lines, {255, 255, 255, 255}};
  InkLines separation = {{lines[0], lines[0], lines[0], lines[0]}, {}};
  separation.masks[size_t(inks) - size_t(Inks::cyan)] = 255;
  return separation;
}

template <class Level>
Level light(Level ink, Level black) {
  const Level left = Level(~ink);
  return Level(left - (left < black ? left : black));
}

// Each pixel is stored with a fourth byte, which the next overwrites.
void store_eight(Pairs red_green, Pairs blue, uint8_t* rgb) {
  const Pixels halves[] = {
      Pixels(__builtin_shufflevector(red_green, blue, 0, 8, 1, 9, 2, 10, 3, 11)),
      Pixels(__builtin_shufflevector(red_green, blue, 4, 12, 5, 13, 6, 14, 7, 15))};
#pragma GCC unroll 8
  for (size_t i = 0; i < 8; ++i) {
    const uint32_t pixel = halves[i / 4][i % 4];
    std::memcpy(rgb + 3 * i, &pixel, sizeof pixel);
  }
}

Pairs first_pairs(Bytes a, Bytes b) {
  return Pairs(
      __builtin_shufflevector(a, b, 0, 16, 1, 17, 2, 18, 3, 19, 4, 20, 5, 21, 6, 22, 7, 23));
}
Pairs last_pairs(Bytes a, Bytes b) {
  return Pairs(
      __builtin_shufflevector(a, b, 8, 24, 9, 25, 10, 26, 11, 27, 12, 28, 13, 29, 14, 30, 15, 31));
}

// The last pixel is never one of a block, so nothing is written behind it.
void to_rgb(const InkLines inks, size_t x, size_t end, uint8_t* rgb) {
  for (; x + kBlock < end; x += kBlock, rgb += 3 * kBlock) {
    const Bytes black = inks.block(3, x);
    const Bytes red = light(inks.block(0, x), black), green = light(inks.block(1, x), black),
                blue = light(inks.block(2, x), black);
    store_eight(first_pairs(red, green), first_pairs(blue, blue), rgb);
    store_eight(last_pairs(red, green), last_pairs(blue, blue), rgb + 3 * 8);
  }
  for (; x < end; ++x) {
    for (size_t ink = 0; ink < 3; ++ink) *rgb++ = light(inks.one(ink, x), inks.one(3, x));
  }
}

}  // namespace

RasterRows::RasterRows(const PagePlan& plan)
    : plan_(plan),
      size_(3 * size_t(plan.x + plan.line_bytes - plan.left_clip)),
      row_(size_ + kRowSlack),
      seed_(size_ + kRowSlack),
      command_(std::max(kHeadRoom + longest_encoded_row(size_), 4 * size_t(plan.line_bytes))) {}

// The margin and the padding of the line are paper.
std::string_view RasterRows::next(const PlaneLines& lines) {
  uint8_t* image = std::fill_n(row_.data(), 3 * plan_.x, kFullLight);
  to_rgb(ink_lines(lines, plan_.inks), size_t(plan_.left_clip), size_t(plan_.width), image);
  std::fill(image + 3 * (plan_.width - plan_.left_clip), row_.data() + size_, kFullLight);
  const size_t length = encode_row(Compression::delta_row, row_.data(), seed_.data(), size_,
                                   command_.data() + kHeadRoom);
  row_.swap(seed_);
  return command(length);
}

std::string_view RasterRows::command(size_t data_size) {
  char head[kHeadRoom];
  char* end =
      std::ranges::copy(std::string_view(is_first_ ? "\033*b3M\033*b" : "\033*b"), head).out;
  end = std::to_chars(end, end + 20, data_size).ptr;
  *end++ = 'W';
  is_first_ = false;
  char* data = reinterpret_cast<char*>(command_.data()) + kHeadRoom;
  return {std::copy_backward(head, end, data), data + data_size};
}

}  // namespace rip::plugin::jetprint
