// Predictors: rows of samples stored as differences from their neighbours, which compress better.
#pragma once

#include "core/interp/errors.h"
#include "memory/mm.h"

namespace rip {

struct PredictorParams {
  int32_t predictor = 1;  // 1 none, 2 the TIFF one, 10 to 15 the PNG ones
  int32_t columns = 1;
  int32_t colors = 1;
  int32_t bits = 8;
};

// Reads Predictor, Columns, Colors and BitsPerComponent; false with the error pending.
[[nodiscard]] bool read_predictor_params(const ps_object* dict, PredictorParams& params);

// Keeps its place in the row from call to call, so the data may come in pieces of any size.
class Predictor {
 public:
  // What happens to the unused bits at the end of a row of the TIFF predictor.
  enum Padding { kPredicted, kUntouched };

  [[nodiscard]] PsError start(const PredictorParams& params, Padding padding);
  bool active() const { return kind_ != kNone; }

  // Undoes the prediction. `out` may be `in`; never more comes out than went in.
  [[nodiscard]] PsError decode(const uint8_t* in, size_t count, uint8_t* out, size_t& written);
  // Predicts. A row of a PNG predictor begins with a byte that names it.
  size_t encode(const uint8_t* in, size_t count, uint8_t* out);
  static size_t encoded_limit(size_t count) { return 2 * count + 1; }

 private:
  enum Kind { kNone, kTiff, kPng };

  void start_row();
  void finish_row();
  void decode_png(uint8_t* row, size_t from, size_t to) const;
  uint8_t predict(size_t at) const;
  uint8_t tiff_byte(uint8_t byte, bool decode);

  Kind kind_ = kNone;
  Padding padding_ = kPredicted;
  int png_type_ = 0;  // of the row in progress
  int32_t bits_ = 8;
  size_t step_ = 1;  // from a byte to the same component of its left neighbour
  size_t row_bytes_ = 1;
  size_t at_ = 0;  // in the row
  bool in_row_ = false;

  // PNG: two rows, each behind `step_` zeros that stand for what lies left of it.
  PoolArray<uint8_t> rows_;
  uint8_t* row_ = nullptr;
  uint8_t* above_ = nullptr;

  // TIFF: the sample to the left, by component.
  uint8_t left_[4] = {};
  int colors_ = 1;
  int component_ = 0;
  int64_t samples_per_row_ = 1;
  int64_t samples_left_ = 0;
};

}  // namespace rip
