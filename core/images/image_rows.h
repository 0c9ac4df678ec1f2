// An image's data as rows, whatever form they come in: the mask is taken out of the image, and runs
// are written out.
#pragma once

#include "core/images/image_args.h"

namespace rip {

// Whoever takes the rows of an image or of its mask, in their order.
class RowSink {
 public:
  // The bytes of each source, one stretch behind the other. False after an error.
  [[nodiscard]] virtual bool take(const uint8_t* row) = 0;

 protected:
  ~RowSink() = default;
};

// Reads to the end of the image or of its data; a part of a row is dropped. The layouts are those
// in the sources, and the mask's counts only for a masked image. False after an error.
[[nodiscard]] bool image_rows_read(const image_args& args, const SampleLayout& image,
                                   const SampleLayout& mask, RowSink& image_sink,
                                   RowSink& mask_sink);

// limitcheck for rows that are too long.
[[nodiscard]] bool image_check_row(const SampleLayout& layout);

// Where each source's part of the pixels from `first` on begins; `first` is a multiple of 8.
struct RowSources {
  RowSources(const SampleLayout& layout, const uint8_t* row, int32_t first = 0);
  std::span<const uint8_t* const> all() const { return {starts, count}; }

  const uint8_t* starts[kMostComponents];
  size_t count;
};

}  // namespace rip
