// Pages that are stored smaller than they were painted.
#include "core/pagedev/buffers/band_reduction.h"

#include <algorithm>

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

// Adds a line to the sums of its columns.
void add_line(const uint8_t* line, int32_t width, int32_t samples, int32_t factor,
              std::vector<uint64_t>& sums) {
  for (int32_t x = 0, column = 0; x < width; ++column) {
    for (int32_t end = x + std::min(factor, width - x); x < end; ++x) {
      for (int32_t i = 0; i < samples; ++i) {
        sums[static_cast<size_t>(column * samples + i)] += line[x * samples + i];
      }
    }
  }
}

// The last column may be narrower than the others.
void put_means(const std::vector<uint64_t>& sums, int32_t width, int32_t samples, int32_t factor,
               int32_t rows, uint8_t* to) {
  for (int32_t x = 0; x < width; x += factor) {
    auto pixels = static_cast<uint64_t>(std::min(factor, width - x)) * static_cast<uint64_t>(rows);
    for (int32_t i = 0; i < samples; ++i, ++to) {
      auto column = static_cast<size_t>(x / factor * samples + i);
      *to = static_cast<uint8_t>(sums[column] / pixels);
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

void reduce_band(const PageHeader& page, int32_t factor, std::span<const uint8_t> band,
                 std::vector<uint8_t>& result) {
  int32_t samples = samples_in_pixel(page), channels = channels_in_band(page);
  auto line_bytes = static_cast<size_t>(page.bytes_in_line);
  auto lines = static_cast<int32_t>(band.size() / line_bytes) / channels;
  auto to_bytes = static_cast<size_t>(reduced_line_bytes(page, factor));
  result.assign(to_bytes * size_t(reduced(lines, factor)) * size_t(channels), 0);
  std::vector<uint64_t> sums(to_bytes);
  const uint8_t* from = band.data();
  uint8_t* to = result.data();
  for (int32_t channel = 0; channel < channels; ++channel) {
    for (int32_t y = 0; y < lines; to += to_bytes) {
      std::fill(sums.begin(), sums.end(), 0);
      int32_t rows = std::min(factor, lines - y);
      for (int32_t end = y + rows; y < end; ++y, from += line_bytes) {
        add_line(from, page.image_width, samples, factor, sums);
      }
      put_means(sums, page.image_width, samples, factor, rows, to);
    }
  }
}

}  // namespace rip
