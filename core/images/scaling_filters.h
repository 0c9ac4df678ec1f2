// Filters that give an image another size. Rows are pushed in one by one, and each filter pushes on
// those that it can make of them.
#pragma once

#include <memory>

#include "memory/mm.h"

namespace rip {

struct SampleSize {
  int32_t width;
  int32_t height;

  bool operator==(const SampleSize&) const = default;
};

// Rows have a word for each sample, the components of a pixel side by side.
class image_filter {
 public:
  image_filter() = default;
  virtual ~image_filter() = default;
  image_filter(const image_filter&) = delete;
  image_filter& operator=(const image_filter&) = delete;

  // False after an error.
  [[nodiscard]] virtual bool push(const uint16_t* row) = 0;

  // Null when memory has run out, with VMerror pending.
  static void* operator new(size_t size) noexcept { return mm_alloc(mm_pool_temp, size); }
  static void operator delete(void* block, size_t size) { mm_free(mm_pool_temp, block, size); }

  std::unique_ptr<image_filter> next;
};

using image_filter_ptr = std::unique_ptr<image_filter>;

// All answer null after VMerror.

// Enlarges, linearly between the centres of the samples.
image_filter_ptr interpolation_filter_create(SampleSize from, SampleSize to, int32_t components);
// Reduces: a sample becomes the mean of the area that it covers.
image_filter_ptr resampling_filter_create(SampleSize from, SampleSize to, int32_t components);
// Makes a mask of 0 and 1 four times as wide and high, and rounds off its stairs.
constexpr int32_t kMaskScale = 4;
image_filter_ptr mask_scaling_filter_create(SampleSize from);

}  // namespace rip
