// Pages that are stored smaller than they were painted.
#include "core/pagedev/buffers/band_reduction.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <numeric>

#include "core/pagedev/buffers/column_sums.h"

namespace rip {

namespace {

// Rounds up, so that a square cut off by the edge still gets its pixel: 10 pixels by 4 give 2 + 1
// = 3.
int32_t reduced(int32_t size, int32_t factor) {
  return size / factor + (size % factor != 0);
}

int32_t samples_in_pixel(const PageHeader& page) {
  return page.interleaving_style == 2 ? page.num_channels : 1;
}

int32_t channels_in_band(const PageHeader& page) {
  return page.interleaving_style == 3 ? page.num_channels : 1;
}

// A sample takes a whole byte here, even if the page had bits, and lines are filled up to a
// multiple of 4: 10 pixels of 3 samples, reduced by 4, need 3 * 3 = 9 bytes and get 12.
int32_t reduced_line_bytes(const PageHeader& page, int32_t factor) {
  return (reduced(page.image_width, factor) * samples_in_pixel(page) + 3) / 4 * 4;
}

// The fraction comes first because it needs the whole part undivided. 301 and 0.5 by 2 give (1 +
// 0.5) / 2 = 0.75 and 150.
void reduce_resolution(int32_t& whole, float& fraction, int32_t factor) {
  fraction = (static_cast<float>(whole % factor) + fraction) / static_cast<float>(factor);
  whole /= factor;
}

// Of a row of squares that are alike.
struct Squares {
  size_t count;
  size_t columns;  // of sums, in each
  double scale;    // from their total to the mean
};

// With the half, a mean that is whole is not lost to the rounding of the scale.
uint8_t mean_of(uint32_t total, double scale) {
  // The half is added to the total and not to the mean, so means are rounded down: 7 over 4 pixels
  // is 7.5 / 4 = 1.875, stored as 1. Full squares stay within a byte, as 255 + 0.5 / pixels is
  // below 256.
  return uint8_t((total + 0.5) * scale);
}

// `sum_at` gives a column's sum for a sample of the pixel.
template <size_t kSamples, typename SumAt>
uint8_t* put_means(const Squares& squares, size_t column, SumAt sum_at, uint8_t* to) {
  const auto [count, columns, scale] = squares;
  for (size_t square = 0; square < count; ++square) {
    uint32_t totals[kSamples] = {};
    for (const size_t end = column + columns; column < end; ++column) {
#pragma GCC unroll 4
      for (size_t i = 0; i < kSamples; ++i) totals[i] += sum_at(column, i);
    }
#pragma GCC unroll 4
    for (size_t i = 0; i < kSamples; ++i) *to++ = mean_of(totals[i], scale);
  }
  return to;
}

template <size_t kSamples>
uint8_t* put_pixels(const Squares& squares, size_t column, const uint32_t* sums, uint8_t* to) {
  auto sum_at = [sums](size_t x, size_t sample) { return sums[x * kSamples + sample]; };
  return put_means<kSamples>(squares, column, sum_at, to);
}

uint8_t* put_any_pixels(const Squares& squares, size_t column, size_t samples, const uint32_t* sums,
                        uint8_t* to) {
  if (samples == 1) return put_pixels<1>(squares, column, sums, to);
  if (samples == 3) return put_pixels<3>(squares, column, sums, to);
  if (samples == 4) return put_pixels<4>(squares, column, sums, to);
  // Other counts of samples go one sample at a time, each as a single square of one sample, so
  // that the output is still interleaved.
  for (size_t square = 0; square < squares.count; ++square, column += squares.columns) {
    for (size_t i = 0; i < samples; ++i) {
      auto sum_at = [=](size_t x, size_t) { return sums[x * samples + i]; };
      to = put_means<1>({1, squares.columns, squares.scale}, column, sum_at, to);
    }
  }
  return to;
}

// The sums of the first cell of each of so many bytes are followed by those of the second.
uint8_t* put_cells(const Squares& squares, size_t column, size_t cell, size_t bytes,
                   const uint32_t* sums, uint8_t* to) {
  // Bits are stored in words of 32 with the leftmost pixel highest. On a little-endian machine the
  // leftmost byte is therefore the last of its word, and XOR with 3 finds it.
  constexpr size_t kByteOrder = std::endian::native == std::endian::little ? 3 : 0;
  auto of_byte = [sums](size_t x, size_t) { return 255 * sums[x ^ kByteOrder]; };
  if (cell == 8) return put_means<1>(squares, column, of_byte, to);
  // Cell x lies in byte x * cell / 8, and x & last tells which cell of that byte it is. With cells
  // of 4 bits, x = 5 is the second cell of byte 2, which a little-endian machine keeps at 2 ^ 3 =
  // 1: the sum is at bytes + 1.
  auto of_cell = [=, last = 8 / cell - 1](size_t x, size_t) {
    return 255 * sums[(x & last) * bytes + (x * cell / 8 ^ kByteOrder)];
  };
  return put_means<1>(squares, column, of_cell, to);
}

}  // namespace

void reduce_page(PageHeader& page, int32_t factor) {
  // Has to come before image_width is reduced, since it works from the full width. bytes_in_band,
  // in turn, needs the new band height and line length.
  page.bytes_in_line = reduced_line_bytes(page, factor);
  page.data_width = page.bytes_in_line * 8;
  page.image_width = page.raster_width = reduced(page.image_width, factor);
  page.image_height = page.raster_height = reduced(page.image_height, factor);
  page.band_height = reduced(page.band_height, factor);
  page.bytes_in_band = page.band_height * page.bytes_in_line * channels_in_band(page);
  reduce_resolution(page.x_resolution, page.x_res_frac, factor);
  reduce_resolution(page.y_resolution, page.y_res_frac, factor);
  for (int32_t* pixels : {&page.media_width, &page.media_height, &page.media_offset,
                          &page.left_margin, &page.right_margin, &page.top_margin,
                          &page.bottom_margin, &page.pre_page_feed, &page.post_page_feed}) {
    *pixels /= factor;
  }
}

// A cell is the largest group of bits that divides both a byte and a square: a factor of 6 gives
// cells of 2 bits, three to a square and four to a byte. The later initializers read members set
// by the earlier ones, so the order of declaration in the class matters.
BandReducer::BandReducer(const PageHeader& page, int32_t factor, Edges edges)
    : width_(size_t(page.image_width)),
      samples_(size_t(samples_in_pixel(page))),
      factor_(size_t(factor)),
      from_bytes_(size_t(page.bytes_in_line)),
      to_bytes_(size_t(reduced_line_bytes(page, factor))),
      has_bits_(page.raster_depth == 1),
      cell_(has_bits_ ? std::gcd(factor_, size_t{8}) : 1),
      used_bytes_(has_bits_ ? (width_ + 31) / 32 * 4 : width_ * samples_),
      edges_(edges),
      channels_(size_t(channels_in_band(page))) {
  // Bytes have one sum each; bits have a set of used_bytes_ sums for each cell of a byte.
  for (Channel& channel : channels_) channel.sums.resize(used_bytes_ * (has_bits_ ? 8 / cell_ : 1));
}

void BandReducer::add_lines(const uint8_t* first, size_t lines, uint32_t* sums) const {
  if (!has_bits_) return add_column_values({first, from_bytes_, lines, used_bytes_}, sums);
  // What a line's last word has beyond the page doesn't count.
  const size_t before_last = used_bytes_ - 4;
  uint32_t last_words[LineBlock::kMostLines];
  for (size_t y = 0; y < lines; ++y) {
    std::memcpy(&last_words[y], first + y * from_bytes_ + before_last, 4);
    // Clears the low bits, which are the rightmost pixels. A width of 70 uses 12 bytes, so 96 - 70
    // = 26 bits are cleared and 6 remain.
    last_words[y] &= ~0u << (8 * used_bytes_ - width_);
  }
  const LineBlock last = {reinterpret_cast<const uint8_t*>(last_words), 4, lines, 4};
  // Starts with the leftmost cell: for 4 bits the masks are 0xF0 and 0x0F, then 0 ends the loop.
  // Each mask has its own set of sums, in the order that put_cells expects.
  for (auto mask = uint8_t(0xFF00 >> cell_); mask; mask >>= cell_, sums += used_bytes_) {
    add_column_bits({first, from_bytes_, lines, before_last}, mask, sums);
    add_column_bits(last, mask, sums + before_last);
  }
}

void BandReducer::put_line(const uint32_t* sums, uint8_t* to) const {
  auto put = [&](size_t x, size_t count, size_t width) {
    // Filled edges count the pixels that a square lacks as zeros, averaged ones leave them out.
    // With a factor of 4, a square that has only 2 columns, all 255, totals 2040: over 16 pixels
    // that gives 127, over 8 it gives 255.
    const size_t pixels = edges_ == Edges::filled ? factor_ * factor_ : width * rows_;
    const Squares squares = {count, (width + cell_ - 1) / cell_, 1 / double(pixels)};
    to = has_bits_ ? put_cells(squares, x / cell_, cell_, used_bytes_, sums, to)
                   : put_any_pixels(squares, x, samples_, sums, to);
  };
  const size_t rest = width_ % factor_;
  put(0, width_ / factor_, factor_);
  // The narrower square starts at a multiple of the factor, so x / cell_ is exact. It must come
  // last, since each put moves `to` on.
  if (rest > 0) put(width_ - rest, 1, rest);
}

void BandReducer::end_line() {
  // Without this, ending a page whose last square was just completed would add a line too many.
  if (rows_ == 0) return;
  for (Channel& channel : channels_) {
    // The new line is zeros already, which is all that rows from add_zeros need.
    channel.lines.resize(channel.lines.size() + to_bytes_);
    if (!has_sums_) continue;
    put_line(channel.sums.data(), channel.lines.data() + channel.lines.size() - to_bytes_);
    std::ranges::fill(channel.sums, 0);
  }
  rows_ = 0;
  has_sums_ = false;
}

void BandReducer::count_rows(size_t count) {
  rows_ += count;
  // Equality is enough because both callers never count more rows than the square still lacks.
  if (rows_ == factor_) end_line();
}

void BandReducer::add(std::span<const uint8_t> band) {
  const size_t lines = band.size() / from_bytes_ / channels_.size();
  for (size_t y = 0, count = 0; y < lines; y += count) {
    count = std::min({lines - y, factor_ - rows_, LineBlock::kMostLines});
    for (size_t i = 0; i < channels_.size(); ++i) {
      // In the band, all lines of one channel precede those of the next, so channel i begins at
      // line i * lines.
      add_lines(band.data() + (i * lines + y) * from_bytes_, count, channels_[i].sums.data());
    }
    // Must be set before count_rows, which may end the line and would then leave it zeros.
    has_sums_ = true;
    count_rows(count);
  }
}

void BandReducer::add_zeros(size_t bytes) {
  for (size_t left = bytes / from_bytes_ / channels_.size(), count = 0; left > 0; left -= count) {
    count = std::min(left, factor_ - rows_);
    count_rows(count);
  }
}

void BandReducer::take(size_t count, std::vector<uint8_t>& band) {
  band.clear();
  for (Channel& channel : channels_) {
    // Every channel must have at least `count` finished lines. The result has the channels one
    // after another, as in the bands that add() reads.
    const auto end = channel.lines.begin() + ptrdiff_t(count * to_bytes_);
    band.insert(band.end(), channel.lines.begin(), end);
    channel.lines.erase(channel.lines.begin(), end);
  }
}

void reduce_band(const PageHeader& page, int32_t factor, std::span<const uint8_t> band,
                 std::vector<uint8_t>& result) {
  // Each band gets a reducer of its own, so no square reaches into the next band. 10 lines by 4
  // give 3, the last from only 2 lines, which agrees with the band height from reduce_page.
  BandReducer reducer(page, factor, BandReducer::Edges::averaged);
  reducer.add(band);
  reducer.end_line();
  reducer.take(reducer.lines(), result);
}

}  // namespace rip
