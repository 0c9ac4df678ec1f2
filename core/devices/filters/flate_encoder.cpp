// Compression to zlib streams.
#include <zlib.h>

#include "core/devices/filters/codecs.h"
#include "core/devices/filters/predictor.h"
#include "core/interp/dictmatch.h"

namespace rip {

namespace {

// The most input that one call of encode can take. predicted_ is sized from it, so a larger buffer
// needs the larger array too.
constexpr int32_t kInputSize = 16384;

class FlateEncoder : public FilterCodec {
 public:
  // This also runs when start failed before deflateInit. stream_ is zeroed at construction, so
  // deflateEnd then finds no state and only returns an error.
  ~FlateEncoder() override { deflateEnd(&stream_); }

  PsError start(int effort, const PredictorParams& params) {
    PsError error = predictor_.start(params, Predictor::kPredicted);
    if (error != PsError::none) return error;
    return deflateInit(&stream_, effort) == Z_OK ? PsError::none : PsError::VMerror;
  }

  int32_t buffer_size() const override { return kInputSize; }

  PsError encode(file_record* target, EncodeRun& run) override {
    stream_.next_in = run.bytes;
    stream_.avail_in = static_cast<uInt>(run.count);
    // Predicted data replaces the input altogether, length included, since the predictor may give
    // out another number of bytes than it took.
    if (predictor_.active()) {
      stream_.next_in = predicted_;
      stream_.avail_in = static_cast<uInt>(
          predictor_.encode(run.bytes, static_cast<size_t>(run.count), predicted_));
    }
    // One call of deflate may not empty its input or its pending output, so the loop goes on while
    // compressed_ comes back full. With run.last it goes on until Z_STREAM_END, which marks the
    // stream's trailer as written.
    for (int result = Z_OK; result != Z_STREAM_END;) {
      stream_.next_out = compressed_;
      stream_.avail_out = sizeof compressed_;
      result = deflate(&stream_, run.last ? Z_FINISH : Z_NO_FLUSH);
      // Z_BUF_ERROR only says that no progress was possible, as when the pass before filled
      // compressed_ exactly and left nothing to do.
      if (result != Z_OK && result != Z_STREAM_END && result != Z_BUF_ERROR)
        return PsError::VMerror;
      for (const uint8_t* byte = compressed_; byte < stream_.next_out; ++byte) {
        if (!file_putc(*byte, target)) return target_failed(target);
      }
      if (!run.last && stream_.avail_out > 0) break;
    }
    return PsError::none;
  }

 private:
  z_stream stream_{};
  Predictor predictor_;
  uint8_t predicted_[2 * kInputSize + 1];
  uint8_t compressed_[16384];
};

}  // namespace

FilterCodec* make_flate_encoder(const ps_object* dict, PsError& error) {
  PredictorParams predictor;
  int effort = Z_DEFAULT_COMPRESSION;
  if (dict) {
    constexpr DictKey kKeys[] = {{sys::Effort, {PsType::integer}}};
    const ps_object* values[std::size(kKeys)];
    if (!dictmatch(*dict, kKeys, values) || !read_predictor_params(dict, predictor)) return nullptr;
    if (values[0]) effort = values[0]->integer;
  }
  auto* codec = new (std::nothrow) FlateEncoder;
  error = codec ? codec->start(effort, predictor) : PsError::VMerror;
  if (error == PsError::none) return codec;
  delete codec;
  return nullptr;
}

}  // namespace rip
