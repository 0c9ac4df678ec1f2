// The order in which rows come, and the rows of each type of image.
#include "core/images/image_rows.h"

#include "core/images/block_coding.h"
#include "core/images/samples_ahead.h"
#include "core/interp/errors.h"
#include "core/interp/run.h"

namespace rip {

namespace {

// Reads the rows of an image and its mask from their data sources and hands each to its sink.
// RowReader::open sizes the buffers and opens the sources, and must succeed before run, which
// takes a mask row or an image row in turn until the image's height is reached. image_row chooses
// the decoding by kind and interleaving; where the mask lies within the image's own samples, it
// also produces the mask row. Rows that were read ahead bypass the reader altogether.
DataRead malformed() {
  raise_error(PsError::typecheck);
  return DataRead::failed;
}

DataRead outcome(bool done) {
  return done ? DataRead::done : DataRead::failed;
}

// A string never ends, so nothing but the image's size stops the reading.
bool would_take_for_ever(const ps_object& source, const SampleLayout& layout) {
  // The charge for each row makes tall, narrow images count as well: with rows of one byte the
  // limit is reached at about 67 million rows. The product is taken in double, where it cannot
  // wrap.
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

}  // namespace

bool RowReader::open(const image_args& args, const SampleLayout& image, const SampleLayout& mask) {
  kind_ = args.kind;
  interleave_ = args.interleave;
  image_ = image;
  mask_ = mask;
  // The row is checked before its size is computed. The buffer holds one row of each source, end
  // to end, as RowSources expects to find them.
  if (!image_check_row(image_) || !open_sources(args, image_, sources_) ||
      !row_.resize(image_.bytes(image_.width) * size_t(image_.source_count))) {
    return false;
  }
  if (!args.mask) return true;
  if (!image_check_row(mask_) || !mask_row_.resize(mask_.bytes(mask_.width))) return false;
  switch (interleave_) {
    case MaskInterleave::by_color:
      return mask_color_copy(args.key, key_) &&
             unpacker_.allocate(image_.width, image_.components, image_.bits);
    case MaskInterleave::by_sample:
      // The mask's sample travels with each pixel here, so the row must take one component more
      // than the image has.
      return row_.resize(interleaved_bytes()) &&
             unpacker_.allocate(image_.width, image_.components + 1, image_.bits);
    case MaskInterleave::separate:
      return open_sources(*args.mask, mask_, mask_sources_);
    default:
      return true;
  }
}

bool RowReader::mask_is_next() const {
  if (mask_rows_ == mask_.height) return false;
  // A separate mask is read completely before the first image row. By rows, a block of the mask
  // precedes the image's block of the same number: with 2 mask rows and 1 image row per block, the
  // order is mask, mask, image, mask, mask, image.
  return interleave_ == MaskInterleave::separate ||
         (interleave_ == MaskInterleave::by_row &&
          mask_rows_ / mask_.rows_per_block <= image_rows_ / image_.rows_per_block);
}

DataRead RowReader::run(RowSink& image_sink, RowSink& mask_sink) {
  while (image_rows_ < image_.height) {
    const bool is_mask = mask_is_next();
    DataRead result = is_mask ? mask_row(mask_sink) : image_row(image_sink, mask_sink);
    // A separate mask that ends early counts as complete, so that the image is still read. Image
    // data that end stop the loop instead.
    if (result == DataRead::ended && is_mask && interleave_ == MaskInterleave::separate) {
      mask_rows_ = mask_.height;
      result = DataRead::done;
    }
    if (result != DataRead::done) return result;
    if ((poll_due() && !poll()) || !check_interrupt()) return DataRead::failed;
  }
  return DataRead::done;
}

DataRead RowReader::mask_row(RowSink& sink) {
  ImageSources& sources = interleave_ == MaskInterleave::separate ? mask_sources_ : sources_;
  DataRead result = sources.read(mask_row_.size(), mask_row_.data());
  ++mask_rows_;
  return result == DataRead::done ? outcome(sink.take(mask_row_.data())) : result;
}

// A mask found within the samples reaches its sink before the image row reaches its own. Neither
// sink is given a row whose reading did not finish.
DataRead RowReader::image_row(RowSink& sink, RowSink& mask_sink) {
  DataRead result;
  if (kind_ == ImageKind::line_work) {
    result = line_work_row();
  } else if (kind_ == ImageKind::color_runs) {
    result = color_runs_row();
  } else if (interleave_ == MaskInterleave::by_sample) {
    result = interleaved_row(mask_sink);
  } else {
    result = sources_.read(image_.bytes(image_.width), row_.data());
    if (result == DataRead::done && interleave_ == MaskInterleave::by_color) {
      result = keyed_row(mask_sink);
    }
  }
  ++image_rows_;
  return result == DataRead::done ? outcome(sink.take(row_.data())) : result;
}

// ---------------------------------------------------------------- masks within the data

DataRead RowReader::keyed_row(RowSink& mask_sink) {
  unpacker_.run(RowSources(image_, row_.data()).all(), image_.width);
  mask_color_row(key_, unpacker_.samples(), image_.width, mask_row_.data());
  return outcome(mask_sink.take(mask_row_.data()));
}

DataRead RowReader::interleaved_row(RowSink& mask_sink) {
  DataRead result = sources_.read(interleaved_bytes(), row_.data());
  if (result != DataRead::done) return result;
  uint16_t* samples = unpacker_.samples();
  unpack_samples(image_.bits, row_.data(), interleaved_samples(), samples);
  split_interleaved_mask(samples, image_.width, image_.components, image_.bits, mask_row_.data());
  // The colours go back to the front of row_, where image_row passes them on as an ordinary row.
  // With 100 pixels of 3 components, 400 samples are read, 300 are packed again and 100 become the
  // mask row.
  pack_samples(image_.bits, samples, size_t(image_.width) * size_t(image_.components), row_.data());
  return outcome(mask_sink.take(mask_row_.data()));
}

// ---------------------------------------------------------------- runs

DataRead RowReader::put_run(int32_t first, int32_t count, const uint8_t* pixel) {
  if (count > 0) {
    // The callers must have held the run to what is left of the row, as nothing here checks it.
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
    // The bytes 7, 0, 1, 44 are a run of 300 pixels of value 7, since 1 * 256 + 44 is 300.
    if (count == 0) {
      if ((result = sources_.read(sizeof unit, unit)) != DataRead::done) break;
      count = unit[0] << 8 | unit[1];
    }
    // A run that is too long is an error here, whereas color_runs_row cuts it off.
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
    // With 40 pixels left, both the count 50 and the count 0xffff become 40, so x ends exactly at
    // the width.
    if (count == kRestOfRow || count > image_.width - x) count = image_.width - x;
    result = put_run(x, count, unit + 2);
    x += count;
  }
  return result;
}

RowSources::RowSources(const SampleLayout& layout, const uint8_t* row, int32_t first)
    : count(size_t(layout.source_count)) {
  for (size_t i = 0; i < count; ++i) {
    // With three sources of 100 bytes a row and `first` 10 bytes in, the starts are at 10, 110 and
    // 210.
    starts[i] = row + i * layout.bytes(layout.width) + layout.bytes(first);
  }
}

bool image_check_row(const SampleLayout& layout) {
  // The product is taken in 64 bits, because a large width times the components could overflow 32.
  return int64_t{layout.width} * layout.components <= kMostSamplesInRow ||
         raise_error(PsError::limitcheck);
}

bool image_rows_read(const image_args& args, const SampleLayout& image, const SampleLayout& mask,
                     RowSink& image_sink, RowSink& mask_sink) {
  if (args.ahead) return args.ahead->give(image_sink, mask_sink);
  RowReader reader;
  // Data that end early are no error: the rows taken so far stand, and the sinks must cope with
  // fewer than the height.
  return reader.open(args, image, mask) && reader.run(image_sink, mask_sink) != DataRead::failed;
}

}  // namespace rip
