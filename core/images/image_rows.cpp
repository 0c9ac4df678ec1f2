// The order in which rows come, and the rows of each type of image.
#include "core/images/image_rows.h"

#include "core/geometry/sample_unpack.h"
#include "core/images/block_coding.h"
#include "core/images/image_sources.h"
#include "core/images/samples_ahead.h"
#include "core/interp/errors.h"
#include "core/interp/run.h"

namespace rip {

namespace {

DataRead malformed() {
  raise_error(PsError::typecheck);
  return DataRead::failed;
}

DataRead outcome(bool done) {
  return done ? DataRead::done : DataRead::failed;
}

class RowReader {
 public:
  RowReader(const image_args& args, const SampleLayout& image, const SampleLayout& mask,
            RowSink& image_sink, RowSink& mask_sink)
      : args_(args), image_(image), mask_(mask), image_sink_(image_sink), mask_sink_(mask_sink) {}

  bool open();
  DataRead run();

 private:
  template <typename ReadRow>
  static DataRead repeat(int32_t rows, ReadRow&& read_row);
  DataRead mask_row(ImageSources& sources);
  DataRead image_row();
  DataRead keyed_row();
  DataRead interleaved_row();
  DataRead line_work_row();
  DataRead color_runs_row();
  DataRead put_run(int32_t first, int32_t count, const uint8_t* pixel);
  // With a mask sample before each pixel.
  size_t interleaved_samples() const {
    return size_t(image_.width) * size_t(image_.components + 1);
  }
  size_t interleaved_bytes() const { return (interleaved_samples() * size_t(image_.bits) + 7) / 8; }

  const image_args& args_;
  const SampleLayout &image_, &mask_;
  RowSink &image_sink_, &mask_sink_;
  ImageSources sources_, mask_sources_;
  GrowingArray<uint8_t, 256> row_, mask_row_;
  int32_t empty_runs_ = 0;  // since the last that had pixels
  image_unpacker unpacker_;
};

// A string never ends, so nothing but the image's size stops the reading.
bool would_take_for_ever(const ps_object& source, const SampleLayout& layout) {
  constexpr double kMostBytes = 0x1p36, kCostOfARow = 1024;
  return source.is(PsType::string) && source.length > 0 &&
         (double(layout.bytes(layout.width)) + kCostOfARow) * layout.height > kMostBytes;
}

bool open_sources(const image_args& args, const SampleLayout& layout, ImageSources& sources) {
  if (args.sources) {
    if (would_take_for_ever(args.sources[0], layout)) return raise_error(PsError::limitcheck);
    return sources.open({args.sources, size_t(layout.source_count)});
  }
  sources.open(args.samples);
  return true;
}

bool RowReader::open() {
  if (!image_check_row(image_) || !open_sources(args_, image_, sources_) ||
      !row_.resize(image_.bytes(image_.width) * size_t(image_.source_count))) {
    return false;
  }
  if (!args_.mask) return true;
  if (!image_check_row(mask_) || !mask_row_.resize(mask_.bytes(mask_.width))) return false;
  switch (args_.interleave) {
    case MaskInterleave::by_color:
      return unpacker_.allocate(image_.width, image_.components, image_.bits);
    case MaskInterleave::by_sample:
      return row_.resize(interleaved_bytes()) &&
             unpacker_.allocate(image_.width, image_.components + 1, image_.bits);
    case MaskInterleave::separate:
      return open_sources(*args_.mask, mask_, mask_sources_);
    default:
      return true;
  }
}

template <typename ReadRow>
DataRead RowReader::repeat(int32_t rows, ReadRow&& read_row) {
  for (int32_t row = 0; row < rows; ++row) {
    DataRead result = read_row();
    if (result != DataRead::done) return result;
    if ((poll_due() && !poll()) || !check_interrupt()) return DataRead::failed;
  }
  return DataRead::done;
}

DataRead RowReader::run() {
  if (args_.interleave == MaskInterleave::separate &&
      repeat(mask_.height, [this] { return mask_row(mask_sources_); }) == DataRead::failed) {
    return DataRead::failed;
  }
  if (args_.interleave != MaskInterleave::by_row) {
    return repeat(image_.height, [this] { return image_row(); });
  }
  return repeat(image_.height / image_.rows_per_block, [this] {
    DataRead result = repeat(mask_.rows_per_block, [this] { return mask_row(sources_); });
    if (result != DataRead::done) return result;
    return repeat(image_.rows_per_block, [this] { return image_row(); });
  });
}

DataRead RowReader::mask_row(ImageSources& sources) {
  DataRead result = sources.read(mask_row_.size(), mask_row_.data());
  return result == DataRead::done ? outcome(mask_sink_.take(mask_row_.data())) : result;
}

DataRead RowReader::image_row() {
  DataRead result;
  if (args_.kind == ImageKind::line_work) {
    result = line_work_row();
  } else if (args_.kind == ImageKind::color_runs) {
    result = color_runs_row();
  } else if (args_.interleave == MaskInterleave::by_sample) {
    result = interleaved_row();
  } else if (args_.ahead) {
    result = args_.ahead->read_row(row_.data());
  } else {
    result = sources_.read(image_.bytes(image_.width), row_.data());
    if (result == DataRead::done && args_.interleave == MaskInterleave::by_color) {
      result = keyed_row();
    }
  }
  return result == DataRead::done ? outcome(image_sink_.take(row_.data())) : result;
}

// ---------------------------------------------------------------- masks within the data

DataRead RowReader::keyed_row() {
  unpacker_.run(RowSources(image_, row_.data()).all(), image_.width);
  mask_color_row(args_.key, unpacker_.samples(), image_.width, mask_row_.data());
  return outcome(mask_sink_.take(mask_row_.data()));
}

DataRead RowReader::interleaved_row() {
  DataRead result = sources_.read(interleaved_bytes(), row_.data());
  if (result != DataRead::done) return result;
  uint16_t* samples = unpacker_.samples();
  unpack_samples(image_.bits, row_.data(), interleaved_samples(), samples);
  split_interleaved_mask(samples, image_.width, image_.components, image_.bits, mask_row_.data());
  pack_samples(image_.bits, samples, size_t(image_.width) * size_t(image_.components), row_.data());
  return outcome(mask_sink_.take(mask_row_.data()));
}

// ---------------------------------------------------------------- runs

DataRead RowReader::put_run(int32_t first, int32_t count, const uint8_t* pixel) {
  if (count > 0) {
    repeat_pixel(&row_[image_.bytes(first)], image_.bytes(count), pixel, image_.bytes(1));
    empty_runs_ = 0;
  } else if (++empty_runs_ > UINT16_MAX) {
    // A string goes round, and by now it has: it would never fill the row.
    return outcome(raise_error(PsError::limitcheck));
  }
  return DataRead::done;
}

// Between two marks of two zeros: a value and a count, or a value, 0 and a count of two bytes.
DataRead RowReader::line_work_row() {
  uint8_t unit[2], pixel[kMostComponents];
  auto read_mark = [&] {
    DataRead result = sources_.read(sizeof unit, unit);
    return result == DataRead::done && (unit[0] || unit[1]) ? malformed() : result;
  };
  DataRead result = read_mark();
  for (int32_t x = 0; result == DataRead::done && x < image_.width;) {
    if ((result = sources_.read(sizeof unit, unit)) != DataRead::done) break;
    std::memset(pixel, unit[0], size_t(image_.components));
    int32_t count = unit[1];
    if (count == 0) {
      if ((result = sources_.read(sizeof unit, unit)) != DataRead::done) break;
      count = unit[0] << 8 | unit[1];
    }
    if (count > image_.width - x) return malformed();
    result = put_run(x, count, pixel);
    x += count;
  }
  return result == DataRead::done ? read_mark() : result;
}

// A count of two bytes and four values; a row begins with the count 0.
DataRead RowReader::color_runs_row() {
  constexpr int32_t kRestOfRow = 0xffff;
  uint8_t unit[6];
  DataRead result = sources_.read(sizeof unit, unit);
  if (result == DataRead::done && (unit[0] || unit[1])) return malformed();
  for (int32_t x = 0; result == DataRead::done && x < image_.width;) {
    if ((result = sources_.read(sizeof unit, unit)) != DataRead::done) break;
    int32_t count = unit[0] << 8 | unit[1];
    if (count == kRestOfRow || count > image_.width - x) count = image_.width - x;
    result = put_run(x, count, unit + 2);
    x += count;
  }
  return result;
}

}  // namespace

RowSources::RowSources(const SampleLayout& layout, const uint8_t* row, int32_t first)
    : count(size_t(layout.source_count)) {
  for (size_t i = 0; i < count; ++i) {
    starts[i] = row + i * layout.bytes(layout.width) + layout.bytes(first);
  }
}

bool image_check_row(const SampleLayout& layout) {
  return int64_t{layout.width} * layout.components <= kMostSamplesInRow ||
         raise_error(PsError::limitcheck);
}

bool image_rows_read(const image_args& args, const SampleLayout& image, const SampleLayout& mask,
                     RowSink& image_sink, RowSink& mask_sink) {
  RowReader reader(args, image, mask, image_sink, mask_sink);
  return reader.open() && reader.run() != DataRead::failed;
}

}  // namespace rip
