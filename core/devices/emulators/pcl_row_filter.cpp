// The filter PCLRowDecode, with which the procedure set TsnPCL unpacks raster rows: PostScript
// would take ten times as long as to paint them.
//
// Its source has two bytes for the size of a row, the high one first. Then each row has a byte for
// its method, two for the length of its data, and the data. The first row is only the seed of the
// second.
#include <algorithm>
#include <array>

#include "core/devices/filters/codecs.h"

namespace rip {
namespace {

constexpr size_t kLongestRow = 8192;

class PclRowDecoder : public FilterCodec {
 public:
  int32_t buffer_size() const override { return 2 * kLongestRow; }

  PsError decode(file_record* source, DecodeRun& run) override {
    if (size_ == 0) {
      const int size = read_word(source);
      if (size < 1 || size > int{kLongestRow}) return PsError::ioerror;
      size_ = static_cast<size_t>(size);
      run.ended = !read_row(source);
    }
    while (!run.ended && size_ <= static_cast<size_t>(run.size - run.count)) {
      run.ended = !read_row(source);
      if (run.ended) break;
      std::copy_n(row_.begin(), size_, run.bytes + run.count);
      run.count += static_cast<int32_t>(size_);
    }
    return run.ended ? source_ended(source, PsError::none) : PsError::none;
  }

 private:
  // A run that begins within the row or the data needs no cutting.
  static constexpr size_t kSlack = 256;

  static int read_word(file_record* source) {
    const int high = file_getc(source), low = file_getc(source);
    return high < 0 || low < 0 ? -1 : high * 256 + low;
  }

  bool read_row(file_record* source) {
    const int method = file_getc(source), length = read_word(source);
    if (length < 0) return false;
    uint8_t* end = data_.data();
    for (int32_t left = length, count; left > 0; left -= count) {
      uint8_t* bytes;
      if (!file_get_bytes(source, left, bytes, count)) return false;
      end = std::copy_n(bytes, count, end);
    }
    std::fill_n(end, kSlack, 0);
    if (method == 3) {
      replace_bytes(end);
    } else {
      const size_t filled = method == 1   ? repeat_bytes(end)
                            : method == 2 ? unpack_bits(end)
                                          : copy_bytes(end);
      if (filled < size_) std::fill_n(row_.begin() + filled, size_ - filled, 0);
    }
    return true;
  }

  size_t copy_bytes(const uint8_t* end) {
    const size_t count = std::min(size_, static_cast<size_t>(end - data_.data()));
    std::copy_n(data_.begin(), count, row_.begin());
    return count;
  }

  size_t repeat_bytes(const uint8_t* end) {
    size_t place = 0;
    for (const uint8_t* in = data_.data(); in + 1 < end && place < size_; in += 2) {
      std::fill_n(row_.begin() + place, in[0] + 1, in[1]);
      place += in[0] + 1u;
    }
    return place;
  }

  size_t unpack_bits(const uint8_t* end) {
    size_t place = 0;
    for (const uint8_t* in = data_.data(); in < end && place < size_;) {
      const size_t code = *in++;
      if (code < 128) {
        std::copy_n(in, code + 1, row_.begin() + place);
        in += code + 1;
        place += code + 1;
      } else if (code > 128) {
        std::fill_n(row_.begin() + place, 257 - code, *in++);
        place += 257 - code;
      }
    }
    return place;
  }

  void replace_bytes(const uint8_t* end) {
    uint8_t* out = row_.data();
    const uint8_t* const row_end = out + size_;
    for (const uint8_t* in = data_.data(); in < end;) {
      const size_t code = *in++, count = code / 32 + 1;
      size_t offset = code % 32;
      for (size_t more = offset == 31 ? 255 : 0; more == 255; offset += more) more = *in++;
      if (static_cast<ptrdiff_t>(offset) >= row_end - out) return;
      out += offset;
      // Whole words are quicker than a loop over so few bytes.
      uint8_t kept[8];
      std::memcpy(kept, out + count, sizeof kept);
      std::memcpy(out, in, sizeof kept);
      std::memcpy(out += count, kept, sizeof kept);
      in += count;
    }
  }

  size_t size_ = 0;
  std::array<uint8_t, kLongestRow + kSlack> row_ = {};
  std::array<uint8_t, 65535 + kSlack> data_;
};

}  // namespace

FilterCodec* make_pcl_row_decoder(const ps_object* parameters, PsError& error) {
  return make_plain<PclRowDecoder>(parameters, error);
}

}  // namespace rip
