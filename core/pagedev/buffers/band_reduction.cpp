// Pages that are stored smaller than they were painted.
#include "core/pagedev/buffers/band_reduction.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace rip {

namespace {

int32_t reduced(int32_t size, int32_t factor) {
  return size / factor + (size % factor != 0);
}

int32_t samples_in_pixel(const PageHeader& page) {
  return page.interleaving_style == 2 ? page.num_channels : 1;
}

int32_t channels_in_band(const PageHeader& page) {
  return page.interleaving_style == 3 ? page.num_channels : 1;
}

int32_t reduced_line_bytes(const PageHeader& page, int32_t factor) {
  return (reduced(page.image_width, factor) * samples_in_pixel(page) + 3) / 4 * 4;
}

void reduce_resolution(int32_t& whole, float& fraction, int32_t factor) {
  fraction = (static_cast<float>(whole % factor) + fraction) / static_cast<float>(factor);
  whole /= factor;
}

// Loops of this fixed length are what the compiler does for all bytes at once. The bits of so many
// lines still fit into a byte.
constexpr size_t kChunk = 16, kMostLines = 31;

template <typename Sum, uint8_t (*value)(uint8_t)>
void add_bytes(const uint8_t* first, size_t step, size_t lines, size_t count, uint32_t* sums) {
  size_t x = 0;
  for (; x + kChunk <= count; x += kChunk) {
    Sum chunk[kChunk] = {};
    for (size_t y = 0; y < lines; ++y) {
      const uint8_t* line = first + y * step + x;
      for (size_t i = 0; i < kChunk; ++i) chunk[i] = Sum(chunk[i] + value(line[i]));
    }
    for (size_t i = 0; i < kChunk; ++i) sums[x + i] += chunk[i];
  }
  for (; x < count; ++x) {
    for (size_t y = 0; y < lines; ++y) sums[x] += value(first[y * step + x]);
  }
}

uint8_t itself(uint8_t byte) {
  return byte;
}

uint8_t bits_in(uint8_t byte) {
  const auto pairs = uint8_t(byte - (byte >> 1 & 0x55));
  const auto halves = uint8_t((pairs & 0x33) + (pairs >> 2 & 0x33));
  return uint8_t(halves + (halves >> 4)) & 15;
}

uint32_t word_at(const uint8_t* line, size_t index) {
  uint32_t word;
  std::memcpy(&word, line + 4 * index, sizeof word);
  return word;
}

void add_bits(const uint8_t* line, size_t width, uint32_t* sums) {
  for (size_t x = 0; x < width; x += 32) {
    for (uint32_t word = word_at(line, x / 32); word; word &= word - 1) {
      const size_t column = x + 31 - size_t(std::countr_zero(word));
      if (column < width) ++sums[column];
    }
  }
}

}  // namespace

void reduce_page(PageHeader& page, int32_t factor) {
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

BandReducer::BandReducer(const PageHeader& page, int32_t factor, Edges edges)
    : width_(size_t(page.image_width)),
      samples_(size_t(samples_in_pixel(page))),
      factor_(size_t(factor)),
      from_bytes_(size_t(page.bytes_in_line)),
      to_bytes_(size_t(reduced_line_bytes(page, factor))),
      has_bits_(page.raster_depth == 1),
      sums_bytes_(has_bits_ && factor % 8 == 0),
      edges_(edges),
      channels_(size_t(channels_in_band(page))) {
  for (Channel& channel : channels_) {
    channel.sums.resize(sums_bytes_ ? (width_ + 31) / 32 * 4 : width_ * samples_);
  }
}

void BandReducer::add_lines(const uint8_t* first, size_t lines, uint32_t* sums) const {
  const size_t words = width_ / 32;
  if (!has_bits_)
    return add_bytes<uint16_t, itself>(first, from_bytes_, lines, width_ * samples_, sums);
  if (sums_bytes_) add_bytes<uint8_t, bits_in>(first, from_bytes_, lines, 4 * words, sums);
  for (size_t y = 0; y < lines; ++y) {
    const uint8_t* line = first + y * from_bytes_;
    if (!sums_bytes_) {
      add_bits(line, width_, sums);
    } else if (width_ % 32 != 0) {
      const uint32_t rest = word_at(line, words) & ~(~0u >> width_ % 32);
      add_bytes<uint8_t, bits_in>(reinterpret_cast<const uint8_t*>(&rest), 0, 1, 4,
                                  sums + 4 * words);
    }
  }
}

uint64_t BandReducer::sum_of(const Channel& channel, size_t x, size_t end, size_t sample) const {
  constexpr size_t kByteOrder = std::endian::native == std::endian::little ? 3 : 0;
  uint64_t sum = 0;
  for (; x < end; x += sums_bytes_ ? 8 : 1) {
    sum += channel.sums[sums_bytes_ ? x / 8 ^ kByteOrder : x * samples_ + sample];
  }
  return has_bits_ ? 255 * sum : sum;
}

void BandReducer::end_line() {
  if (rows_ == 0) return;
  for (Channel& channel : channels_) {
    channel.lines.resize(channel.lines.size() + to_bytes_);
    uint8_t* to = channel.lines.data() + channel.lines.size() - to_bytes_;
    for (size_t x = 0; x < width_; x += factor_) {
      const size_t end = std::min(x + factor_, width_);
      const size_t pixels = edges_ == Edges::filled ? factor_ * factor_ : (end - x) * rows_;
      for (size_t i = 0; i < samples_; ++i) *to++ = uint8_t(sum_of(channel, x, end, i) / pixels);
    }
    std::ranges::fill(channel.sums, 0);
  }
  rows_ = 0;
}

void BandReducer::add(std::span<const uint8_t> band) {
  const size_t lines = band.size() / from_bytes_ / channels_.size();
  for (size_t y = 0, count = 0; y < lines; y += count) {
    count = std::min({lines - y, factor_ - rows_, kMostLines});
    for (size_t i = 0; i < channels_.size(); ++i) {
      add_lines(band.data() + (i * lines + y) * from_bytes_, count, channels_[i].sums.data());
    }
    rows_ += count;
    if (rows_ == factor_) end_line();
  }
}

void BandReducer::take(size_t count, std::vector<uint8_t>& band) {
  band.clear();
  for (Channel& channel : channels_) {
    const auto end = channel.lines.begin() + ptrdiff_t(count * to_bytes_);
    band.insert(band.end(), channel.lines.begin(), end);
    channel.lines.erase(channel.lines.begin(), end);
  }
}

void reduce_band(const PageHeader& page, int32_t factor, std::span<const uint8_t> band,
                 std::vector<uint8_t>& result) {
  BandReducer reducer(page, factor, BandReducer::Edges::averaged);
  reducer.add(band);
  reducer.end_line();
  reducer.take(reducer.lines(), result);
}

}  // namespace rip
