// An image's data as rows, whatever form they come in: the mask is taken out of the image, and runs
// are written out.
#pragma once

#include "core/geometry/sample_unpack.h"
#include "core/images/image_args.h"
#include "core/images/image_sources.h"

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

// The same for who reads some of the rows before the others.
class RowReader {
 public:
  // The data stay on the temporary stack meanwhile; nothing else of the record is needed again.
  [[nodiscard]] bool open(const image_args& args, const SampleLayout& image,
                          const SampleLayout& mask);
  // Goes on behind the row for which a sink has answered false.
  DataRead run(RowSink& image_sink, RowSink& mask_sink);

 private:
  bool mask_is_next() const;
  DataRead mask_row(RowSink& sink);
  DataRead image_row(RowSink& sink, RowSink& mask_sink);
  DataRead keyed_row(RowSink& mask_sink);
  DataRead interleaved_row(RowSink& mask_sink);
  DataRead line_work_row();
  DataRead color_runs_row();
  DataRead put_run(int32_t first, int32_t count, const uint8_t* pixel);
  // With a mask sample before each pixel.
  size_t interleaved_samples() const {
    return size_t(image_.width) * size_t(image_.components + 1);
  }
  size_t interleaved_bytes() const { return (interleaved_samples() * size_t(image_.bits) + 7) / 8; }

  ImageKind kind_ = ImageKind::image;
  MaskInterleave interleave_ = MaskInterleave::none;
  mask_color key_;
  SampleLayout image_, mask_;
  int32_t image_rows_ = 0, mask_rows_ = 0;  // that have been read
  ImageSources sources_, mask_sources_;
  GrowingArray<uint8_t, 256> row_, mask_row_;
  int32_t empty_runs_ = 0;  // since the last that had pixels
  image_unpacker unpacker_;
};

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
