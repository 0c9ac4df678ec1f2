// Predictors for the filters that compress.
#include "core/devices/filters/predictor.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "core/interp/dictmatch.h"

namespace rip {

// Replaces samples by their difference from neighbouring ones before compression, and restores
// them after decompression. The parameters are read and checked first, and start must succeed
// before decode or encode is called. Both then work through the data row by row, keeping their
// place between calls, so a row may arrive in pieces of any size. The PNG kinds work on bytes, put
// a type byte before each row and need the row above; the TIFF kind works on samples and remembers
// just the last one of each colour.
bool read_predictor_params(const ps_object* dict, PredictorParams& params) {
  if (!dict) return true;
  constexpr DictKey kKeys[] = {{sys::Predictor, {PsType::integer}},
                               {sys::Columns, {PsType::integer}},
                               {sys::Colors, {PsType::integer}},
                               {sys::BitsPerComponent, {PsType::integer}}};
  const ps_object* values[std::size(kKeys)];
  if (!dictmatch(*dict, kKeys, values)) return false;
  int32_t* fields[] = {&params.predictor, &params.columns, &params.colors, &params.bits};
  for (size_t i = 0; i < std::size(fields); ++i) {
    if (values[i]) *fields[i] = values[i]->integer;
  }
  return true;
}

PsError Predictor::start(const PredictorParams& params, Padding padding) {
  int32_t kind = params.predictor;
  int32_t bits = params.bits;
  bool known = kind == 1 || kind == 2 || (kind >= 10 && kind <= 15);
  if (!known || params.columns < 1 || params.colors < 1 || params.colors > 4 ||
      (bits != 1 && bits != 2 && bits != 4 && bits != 8)) {
    return PsError::rangecheck;
  }
  // No prediction: nothing is set up and no memory is taken.
  if (kind == 1) return PsError::none;
  kind_ = kind == 2 ? kTiff : kPng;
  // Kinds 10 to 14 stand for row types 0 to 4, so 12 gives type 2. Kind 15 leaves the choice open,
  // and the encoder then uses type 0. Decoding takes the type from each row instead.
  png_type_ = kind == 15 ? 0 : kind - 10;
  padding_ = padding;
  bits_ = bits;
  colors_ = params.colors;
  // Widened before multiplying, since columns times colours can exceed 32 bits.
  samples_per_row_ = static_cast<int64_t>(params.columns) * params.colors;
  // Rounded up to whole bytes: 5 columns of one 1-bit colour take 1 byte.
  row_bytes_ = static_cast<size_t>((samples_per_row_ * bits + 7) / 8);
  if (kind_ == kTiff) return PsError::none;

  // The distance to the matching byte of the pixel on the left, at least 1: three 8-bit colours
  // give 3, one 1-bit colour also 1.
  step_ = static_cast<size_t>((bits * params.colors + 7) / 8);
  LowMemoryMode quiet(mm_low_memory_mode | kNoVMerror);
  // Each of the two rows has `step_` bytes in front of it, so that looking left from the first
  // pixel stays within the memory. Nothing here writes to these bytes.
  size_t length = step_ + row_bytes_;
  rows_ = pool_array<uint8_t>(mm_pool_temp, 2 * length);
  if (!rows_) return PsError::VMerror;
  above_ = rows_.get() + step_;
  row_ = above_ + length;
  return PsError::none;
}

void Predictor::start_row() {
  in_row_ = true;
  at_ = 0;
  std::fill(std::begin(left_), std::end(left_), uint8_t{0});
  component_ = 0;
  samples_left_ = samples_per_row_;
}

void Predictor::finish_row() {
  in_row_ = false;
  // The finished row becomes the one above, and the older row's memory is used again. Only
  // pointers change places, while `rows_` still owns both.
  std::swap(row_, above_);
}

namespace {

uint8_t paeth(int left, int above, int above_left) {
  int estimate = left + above - above_left;
  int from_left = std::abs(estimate - left);
  int from_above = std::abs(estimate - above);
  int from_corner = std::abs(estimate - above_left);
  // Ties go to the left byte, then to the one above. Left 10, above 20 and corner 12 give an
  // estimate of 18 with distances 8, 2 and 6, so 20 is chosen.
  if (from_left <= from_above && from_left <= from_corner) return static_cast<uint8_t>(left);
  return static_cast<uint8_t>(from_above <= from_corner ? above : above_left);
}

}  // namespace

// ---------------------------------------------------------------- PNG

uint8_t Predictor::predict(size_t at) const {
  const uint8_t* here = row_ + at;
  const uint8_t* up = above_ + at;
  const ptrdiff_t left = -static_cast<ptrdiff_t>(step_);
  switch (png_type_) {
    case 1:
      return here[left];
    case 2:
      return *up;
    case 3:
      // Added as ints, so 200 and 100 give 150 and don't wrap at 256.
      return static_cast<uint8_t>((here[left] + *up) / 2);
    case 4:
      return paeth(here[left], *up, up[left]);
    default:
      return 0;
  }
}

// One loop for each type: this is where the time goes.
void Predictor::decode_png(uint8_t* row, size_t from, size_t to) const {
  const uint8_t* above = above_;
  const size_t step = step_;
  switch (png_type_) {
    case 1:
      // Must run upwards: the byte on the left has to be restored already when it is added.
      for (size_t i = from; i < to; ++i) row[i] = static_cast<uint8_t>(row[i] + *(row + i - step));
      break;
    case 2:
      for (size_t i = from; i < to; ++i) row[i] = static_cast<uint8_t>(row[i] + above[i]);
      break;
    case 3:
      for (size_t i = from; i < to; ++i) {
        row[i] = static_cast<uint8_t>(row[i] + (*(row + i - step) + above[i]) / 2);
      }
      break;
    case 4:
      for (size_t i = from; i < to; ++i) {
        row[i] =
            static_cast<uint8_t>(row[i] + paeth(*(row + i - step), above[i], *(above + i - step)));
      }
      break;
    default:
      break;
  }
}

// ---------------------------------------------------------------- TIFF

// All samples of one byte. Bits behind the last column go through untouched, or are samples too.
uint8_t Predictor::tiff_byte(uint8_t byte, bool decode) {
  const int mask = (1 << bits_) - 1;
  int result = 0;
  for (int shift = 8 - bits_; shift >= 0; shift -= bits_) {
    int sample = byte >> shift & mask;
    // The count goes down for padding too, so it is below zero by the end of a padded row. With
    // three 2-bit samples in a byte, the last two bits are the padding.
    if (samples_left_-- > 0 || padding_ == kPredicted) {
      uint8_t& left = left_[component_];
      int coded = sample;
      sample = (decode ? sample + left : sample - left) & mask;
      // Both directions remember the plain sample, not the difference. Encoding 0x35 as two 4-bit
      // samples of one colour gives 3 and 5 - 3, so 0x32, and decoding adds them up to 0x35 again.
      left = static_cast<uint8_t>(decode ? sample : coded);
      component_ = component_ + 1 < colors_ ? component_ + 1 : 0;
    }
    result |= sample << shift;
  }
  return static_cast<uint8_t>(result);
}

// ---------------------------------------------------------------- both

PsError Predictor::decode(const uint8_t* in, size_t count, uint8_t* out, size_t& written) {
  written = 0;
  while (count > 0) {
    if (!in_row_) {
      start_row();
      if (kind_ == kPng) {
        png_type_ = *in++;
        --count;
        if (png_type_ > 4) return PsError::rangecheck;
        // The type byte may have been the last one given, so the count is tested again before the
        // row goes on.
        continue;
      }
    }
    size_t part = std::min(count, row_bytes_ - at_);
    if (kind_ == kPng) {
      // The row is restored in its own memory because `out` may lie over `in`, and the next row
      // still needs this one whole.
      std::memcpy(row_ + at_, in, part);
      decode_png(row_, at_, at_ + part);
      std::memcpy(out, row_ + at_, part);
    } else {
      for (size_t i = 0; i < part; ++i) out[i] = tiff_byte(in[i], true);
    }
    in += part;
    out += part;
    written += part;
    count -= part;
    at_ += part;
    if (at_ == row_bytes_) finish_row();
  }
  return PsError::none;
}

// A PNG row comes out one byte longer than it went in, so `out` needs that room and must not be
// the input. The TIFF kind keeps the size and may work in place.
size_t Predictor::encode(const uint8_t* in, size_t count, uint8_t* out) {
  uint8_t* const first = out;
  while (count > 0) {
    if (!in_row_) {
      start_row();
      if (kind_ == kPng) *out++ = static_cast<uint8_t>(png_type_);
    }
    size_t part = std::min(count, row_bytes_ - at_);
    for (size_t i = 0; i < part; ++i) {
      if (kind_ == kPng) {
        // The plain byte is kept, since the decoder too predicts from restored bytes and not from
        // differences.
        row_[at_ + i] = in[i];
        *out++ = static_cast<uint8_t>(in[i] - predict(at_ + i));
      } else {
        *out++ = tiff_byte(in[i], false);
      }
    }
    in += part;
    count -= part;
    at_ += part;
    if (at_ == row_bytes_) finish_row();
  }
  return static_cast<size_t>(out - first);
}

}  // namespace rip
