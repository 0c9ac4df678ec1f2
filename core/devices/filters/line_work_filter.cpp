// Line work that comes as a program of gray rectangles, decoded into the runs of ImageType 10.
//
// The filter scans its source itself. It knows a few operators, runs every other name, and paints
// into one band of the raster at a time, which it then hands out row by row. Between its operators
// a save of its own lies on the operand stack, so that the arrays of rectangles are freed as it
// goes.
#include <algorithm>
#include <cmath>
#include <utility>

#include "core/devices/filters/codecs.h"
#include "core/interp/access.h"
#include "core/interp/names.h"
#include "core/interp/number.h"
#include "core/interp/operands.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"
#include "core/interp/syntax/scanner.h"
#include "memory/mm.h"

namespace rip {

namespace {

// ---------------------------------------------------------------- the band

constexpr uint16_t kUnpainted = 0xffff;

// Rows are cut into chunks, most of which have one value throughout.
class LineWorkBand {
 public:
  bool allocate(int32_t width, int32_t height) {
    width_ = width;
    height_ = height;
    row_chunks_ = (size_t(width) + kChunk - 1) / kChunk;
    chunks_ = pool_array<Chunk>(mm_pool_temp, row_chunks_ * size_t(height));
    return chunks_ || raise_error(PsError::VMerror);
  }
  void clear() {
    for (size_t i = 0; i < row_chunks_ * size_t(height_); ++i) chunks_[i].fill(kUnpainted);
  }

  // The raster is mirrored, and y runs upwards from its top.
  void cepslw_fill_rect(double x, double y, double w, double h, uint16_t value) {
    double one = width_ - std::trunc(x) - 1, other = width_ - std::trunc(x + w) - 1;
    double left = std::max(std::min(one, other), 0.0);
    double right = std::min(std::max(one, other), width_ - 1.0);
    one = std::trunc(-y);
    other = one - std::trunc(h);
    double top = std::min(one, other), bottom = std::min(std::max(one, other), height_ - 1.0);
    if (left > right || top < 0 || top > bottom) return;
    for (auto row = size_t(top); row <= size_t(bottom); ++row) {
      paint(&chunks_[row * row_chunks_], size_t(left), size_t(right) + 1, value);
    }
  }

  // The pixels from x on that have its value, up to `most`.
  int32_t run_at(int32_t row, int32_t x, int32_t most, uint16_t& value) const {
    const Chunk* chunks = &chunks_[size_t(row) * row_chunks_];
    size_t at = size_t(x), end = std::min(at + size_t(most), size_t(width_));
    value = chunks[at / kChunk].at(at % kChunk);
    while (at < end && chunks[at / kChunk].at(at % kChunk) == value) {
      at += chunks[at / kChunk].uniform ? kChunk - at % kChunk : 1;
    }
    return static_cast<int32_t>(std::min(at, end)) - x;
  }

 private:
  static constexpr size_t kChunk = 128;

  struct Chunk {
    uint16_t values[kChunk];
    bool uniform;  // the first value stands for all

    uint16_t at(size_t i) const { return values[uniform ? 0 : i]; }
    void fill(uint16_t value) {
      values[0] = value;
      uniform = true;
    }
  };

  static void paint(Chunk* row, size_t x, size_t end, uint16_t value) {
    for (size_t count; x < end; x += count) {
      Chunk& chunk = row[x / kChunk];
      count = std::min(end - x, kChunk - x % kChunk);
      if (count == kChunk) chunk.fill(value);
      if (chunk.uniform && chunk.values[0] == value) continue;
      if (chunk.uniform) std::fill_n(chunk.values + 1, kChunk - 1, chunk.values[0]);
      chunk.uniform = false;
      std::fill_n(chunk.values + x % kChunk, count, value);
    }
  }

  int32_t width_ = 0;
  int32_t height_ = 0;
  size_t row_chunks_ = 0;
  PoolArray<Chunk> chunks_;
};

// ---------------------------------------------------------------- the filter

bool need_operands(int count) {
  return operand_count() >= count || raise_error(PsError::stackunderflow);
}

bool drop_operand() {
  if (!need_operands(1)) return false;
  pop_operands(1);
  return true;
}

class LineWorkDecoder : public FilterCodec {
 public:
  explicit LineWorkDecoder(file_record* file) : file_(file) {}

  int32_t buffer_size() const override { return 65536; }

  PsError decode(file_record* source, DecodeRun& run) override {
    // What the stream runs must not restore the filter away from under itself.
    int temporaries = temporary_stack.count();
    bool done = push_object(file_object(file_, false), temporary_stack) && produce(source, run);
    pop_objects(std::max(temporary_stack.count() - temporaries, 0), temporary_stack);
    return done ? PsError::none : pending_error;
  }

 private:
  static constexpr int32_t kRowNotBegun = -1;

  bool take_operands();
  bool produce(file_record* source, DecodeRun& run);
  void put_next(DecodeRun& run);
  bool cepslw_next_token(file_record* source, ps_object& name);
  bool cepslw_interpret_band(file_record* source);
  bool set_value();
  bool paint_rectangles();

  file_record* file_;
  LineWorkBand band_;
  bool strict_ = false;
  bool extra_operand_ = false;
  int32_t width_ = 0;  // until the first read
  int32_t band_height_ = 0;
  int32_t rows_left_ = 0;
  uint16_t value_ = 0;
  bool first_band_ = true;
  bool finished_ = false;
  // How far the band has been handed out.
  int32_t band_rows_ = 0;
  int32_t row_ = 0;
  int32_t x_ = kRowNotBegun;
};

// bandheight rows width strict [any] extra
bool LineWorkDecoder::take_operands() {
  int32_t width;
  if (!pop_boolean(extra_operand_) || (extra_operand_ && !drop_operand()) ||
      !pop_boolean(strict_) || !get_int_operands(rows_left_, width)) {
    return false;
  }
  pop_operands(2);
  if (!get_int_operand(band_height_)) return false;
  pop_operands(1);
  if (width < 1 || rows_left_ < 1 || band_height_ < 1) return raise_error(PsError::rangecheck);
  if (!band_.allocate(width, std::min(band_height_, rows_left_))) return false;
  width_ = width;
  return op::save();
}

bool LineWorkDecoder::produce(file_record* source, DecodeRun& run) {
  constexpr int32_t kLongestPiece = 6;
  if (width_ == 0 && !take_operands()) return false;
  while (row_ == band_rows_ && !finished_) {
    band_.clear();
    if (!cepslw_interpret_band(source)) return false;
    int32_t last_band = rows_left_ % band_height_;
    band_rows_ = std::min(finished_ && last_band ? last_band : band_height_, rows_left_);
    rows_left_ -= band_rows_;
    row_ = 0;
  }
  while (row_ < band_rows_ && run.size - run.count >= kLongestPiece) put_next(run);
  run.ended = finished_ && row_ == band_rows_;
  return true;
}

// The mark at either end of a row, or one run.
void LineWorkDecoder::put_next(DecodeRun& run) {
  auto put = [&run](int32_t first, int32_t second) {
    run.bytes[run.count++] = static_cast<uint8_t>(first);
    run.bytes[run.count++] = static_cast<uint8_t>(second);
  };
  if (x_ == kRowNotBegun || x_ == width_) {
    put(0, 0);
    row_ += x_ == width_;
    x_ = x_ == width_ ? kRowNotBegun : 0;
    return;
  }
  uint16_t value;
  int32_t length = band_.run_at(row_, x_, UINT16_MAX, value);
  put(value == kUnpainted ? 0xfe : value == 0xfe ? 0xff : value, length < 256 ? length : 0);
  if (length >= 256) put(length >> 8, length);
  x_ += length;
}

// ---------------------------------------------------------------- the stream

// Leaves what is literal on the stack, up to an executable name.
bool LineWorkDecoder::cepslw_next_token(file_record* source, ps_object& name) {
  bool skipping = false;
  for (;;) {
    if ((poll_due() && !poll()) || !check_interrupt()) return false;
    Scanned scanned = source->open() ? scan_token(source, false) : Scanned::nothing;
    if (scanned == Scanned::failed) return false;
    if (scanned == Scanned::nothing) return raise_error(PsError::ioerror);
    name = operand(0);
    std::string_view text = name.is(PsType::name) ? name.name->text() : "";
    if (skipping || (!name.executable() && (text == "dm" || text == "dname"))) {
      skipping = text != "def";
      pop_operands(1);
    } else if (name.executable()) {
      return name.is(PsType::name) || raise_error(PsError::ioerror);
    }
  }
}

bool LineWorkDecoder::cepslw_interpret_band(file_record* source) {
  for (ps_object name; cepslw_next_token(source, name);) {
    std::string_view text = name.name->text();
    if (text == "rectfill" || text == "r" || text == "RP") continue;
    pop_operands(1);
    if (text == "restore") return finished_ = true;
    if (text == "B") {
      if (!op::restore() || !op::save()) return false;
      if (!std::exchange(first_band_, false)) return true;
    } else if (text == "S" || text == "SC") {
      if (!set_value()) return false;
    } else if (text == "R") {
      if (!paint_rectangles()) return false;
    } else if (text != "dm" && !execute_object(name, true)) {
      return false;
    }
  }
  return false;
}

bool LineWorkDecoder::set_value() {
  constexpr int kMostNames = 100;  // one may stand for itself
  if (strict_) return raise_error(PsError::ioerror);
  if ((extra_operand_ && !drop_operand()) || !need_operands(1)) return false;
  const ps_object* value = &operand(0);
  for (int names = 0; value->is(PsType::name) && names < kMostNames; ++names) {
    value = dict_lookup(*stack_index(0, dictionary_stack), *value);
    if (!value) return raise_error(PsError::undefined);
  }
  if (!value->is(PsType::integer) && !value->is(PsType::real)) {
    return raise_error(PsError::typecheck);
  }
  double number = number_value(*value) * (value->is(PsType::real) ? 255 : 1);
  value_ =
      static_cast<uint16_t>(static_cast<int32_t>(std::clamp<double>(number, INT32_MIN, INT32_MAX)));
  pop_operands(1);
  return op::save();
}

// An array below the save, or numbers and their count above it.
bool LineWorkDecoder::paint_rectangles() {
  if (!need_operands(2)) return false;
  std::span<const ps_object> numbers;
  int operands = 1;
  if (operand(0).is(PsType::integer)) {
    int32_t count = operand(0).integer;
    if (count < 0) return raise_error(PsError::rangecheck);
    if (count >= operand_count()) return raise_error(PsError::stackunderflow);
    numbers = {&operand(count), size_t(count)};
    operands += count;
  } else {
    if (!operand(1).is_array()) return raise_error(PsError::typecheck);
    if (!readable(operand(1))) return raise_error(PsError::invalidaccess);
    std::swap(operand(0), operand(1));
    numbers = {operand(0).array, operand(0).length};
  }
  for (; numbers.size() >= 4; numbers = numbers.subspan(4)) {
    double r[4];
    for (size_t i = 0; i < 4; ++i) {
      if (!number_object_to_double(r[i], numbers[i])) return false;
    }
    band_.cepslw_fill_rect(r[0], r[1], r[2], r[3], value_);
  }
  pop_operands(operands);
  return op::restore();
}

bool cepslw_init(file_record* file, const ps_object* parameters, int* consumed) {
  const ps_object* dict;
  if (!filter_take_dict(file, parameters, consumed, dict)) return false;
  auto* codec = new (std::nothrow) LineWorkDecoder(file);
  return codec ? filter_install(file, codec) : set_filter_error(file, PsError::VMerror);
}

}  // namespace

const file_methods line_work_methods = [] {
  file_methods methods = decode_filter_methods;
  methods.init = cepslw_init;
  return methods;
}();

}  // namespace rip
