// DCTEncode: interleaved samples as baseline JPEG, one row of MCUs at a time.
#include <algorithm>
#include <bit>
#include <cstdlib>

#include "core/devices/filters/codecs.h"
#include "core/devices/filters/jpeg/jpeg.h"
#include "core/devices/filters/jpeg/jpeg_params.h"
#include "core/interp/run.h"

namespace rip {

namespace {

using namespace jpeg;

// Writes bytes, segment heads and entropy-coded bits to one target. The first failed write clears
// good_ and later ones do nothing, so callers can write on and ask good() once at the end.
class StreamWriter {
 public:
  void start(file_record* target) { target_ = target; }
  bool good() const { return good_; }

  void byte(int value) {
    if (good_) good_ = file_putc(value, target_);
  }
  void word(int value) {
    byte(value >> 8);
    byte(value & 0xff);
  }
  // The length counts its own two bytes but not the marker. Markers that stand alone pass 0 and
  // get no length.
  void marker(int code, int length) {
    byte(0xff);
    byte(code);
    if (length > 0) word(length);
  }

  // Entropy-coded bits; a byte that looks like a marker is told from one by a zero behind it.
  void bits(uint32_t value, int count) {
    // The value must have no bits above count, or they would spoil those already waiting. At most
    // 7 bits wait between calls; older ones move up and are masked off when a byte is taken.
    bits_ = bits_ << count | value;
    for (count_ += count; count_ >= 8; count_ -= 8) {
      int next = static_cast<int>(bits_ >> (count_ - 8) & 0xff);
      byte(next);
      if (next == 0xff) byte(0);
    }
  }
  void pad() {
    // Fills the last byte with ones: with 5 bits waiting, three ones are added.
    if (count_ > 0) bits((1u << (8 - count_)) - 1, 8 - count_);
  }

 private:
  file_record* target_ = nullptr;
  bool good_ = true;
  uint64_t bits_ = 0;
  int count_ = 0;
};

// One dimension of the forward transform over eight values `step` apart, in 16-bit fixed point;
// each of the two passes halves its output.
void transform(int32_t* values, int step) {
  constexpr int64_t kHalf = 46341, kCos2 = 60547, kSin2 = 25080;  // cos of pi/4, pi/8, 3 pi/8
  constexpr int64_t kCos1 = 64276, kCos3 = 54492, kSin3 = 36408, kSin1 = 12784;  // odd 16ths
  int64_t sum[4], difference[4];
  // The sums of mirrored values feed the even outputs and their differences the odd ones.
  for (int i = 0; i < 4; ++i) {
    int64_t low = values[i * step];
    int64_t high = values[(7 - i) * step];
    sum[i] = low + high;
    difference[i] = low - high;
  }
  auto put = [&](int index, int64_t value) {
    // The shift of 17 is 16 for the fixed point and one for the halving; 65536 rounds it. Eight
    // values of 100 give 800 * 46341 >> 17, or 283, at index 0, and the second pass makes 800 of a
    // flat block.
    values[index * step] = static_cast<int32_t>((value + 65536) >> 17);
  };
  int64_t outer = sum[0] + sum[3], inner = sum[1] + sum[2];
  put(0, kHalf * (outer + inner));
  put(4, kHalf * (outer - inner));
  put(2, kCos2 * (sum[0] - sum[3]) + kSin2 * (sum[1] - sum[2]));
  put(6, kSin2 * (sum[0] - sum[3]) - kCos2 * (sum[1] - sum[2]));
  const auto& d = difference;
  put(1, kCos1 * d[0] + kCos3 * d[1] + kSin3 * d[2] + kSin1 * d[3]);
  put(3, kCos3 * d[0] - kSin1 * d[1] - kCos1 * d[2] - kSin3 * d[3]);
  put(5, kSin3 * d[0] - kCos1 * d[1] + kSin1 * d[2] + kCos3 * d[3]);
  put(7, kSin1 * d[0] - kSin3 * d[1] + kCos3 * d[2] - kCos1 * d[3]);
}

// Takes the image in runs of whole MCU rows. Each run is converted to the output colours in place,
// cut into blocks, transformed, quantised and written as Huffman codes. Predictions, unfinished
// bits and the count of lines carry over from run to run, so runs must come in order and once
// each.
class JpegEncoder : public FilterCodec {
 public:
  explicit JpegEncoder(EncoderParams params) : params_(std::move(params)) {
    // The member is read here, since the parameter of the constructor has already been moved from.
    for (size_t i = 0; i < params_.dc.size(); ++i) dc_[i].build(params_.dc[i]);
    for (size_t i = 0; i < params_.ac.size(); ++i) ac_[i].build(params_.ac[i]);
  }

  // One row of MCUs, which is the unit that encode_lines works on.
  int32_t buffer_size() const override { return line_size() * 8 * params_.max_v; }

  PsError encode(file_record* target, EncodeRun& run) override {
    writer_.start(target);
    if (!header_written_) write_header();
    header_written_ = true;
    int64_t left = static_cast<int64_t>(params_.rows - lines_done_) * line_size();
    if (run.count > left) return PsError::ioerror;  // more than the image holds
    // Only a full row of MCUs or exactly the rest of the image can be encoded. Any other amount is
    // handed back through run.left. An image of 20 rows with max_v 2 comes as 16 lines and then 4.
    if (run.count > 0 && (run.count == buffer_size() || run.count == left)) {
      PsError error = encode_lines(run.bytes, run.count / line_size());
      if (error != PsError::none) return error;
    } else {
      run.left = run.count;
    }
    if (run.last) {
      if (lines_done_ < params_.rows) return PsError::ioerror;  // half an image
      writer_.marker(kEoi, 0);
    }
    return writer_.good() ? PsError::none : target_failed(target);
  }

 private:
  int line_size() const { return params_.columns * params_.colors; }

  // ------------------------------------------------------------ segments

  void write_header() {
    writer_.marker(kSoi, 0);
    // 14 is 2 for the length, 5 letters, three words and the transform byte.
    writer_.marker(kApp14, 14);
    for (char character : std::string_view("Adobe")) writer_.byte(character);
    writer_.word(100);
    writer_.word(0);
    writer_.word(0);
    writer_.byte(params_.color_transform);

    for (size_t i = 0; i < params_.quant.size(); ++i) {
      // 67 is 2 for the length, 1 for the number and 64 entries, which are in stream order as
      // encode_block uses them.
      writer_.marker(kDqt, 67);
      writer_.byte(static_cast<int>(i));
      for (uint8_t entry : params_.quant[i]) writer_.byte(entry);
    }

    writer_.marker(kSof0, 8 + 3 * params_.colors);
    writer_.byte(8);
    writer_.word(params_.rows);
    writer_.word(params_.columns);
    writer_.byte(params_.colors);
    for (int i = 0; i < params_.colors; ++i) {
      const Component& component = params_.components[i];
      writer_.byte(component.id);
      writer_.byte(component.h * 16 + component.v);
      writer_.byte(component.quant);
    }

    write_huffman_tables();

    writer_.marker(kSos, 6 + 2 * params_.colors);
    writer_.byte(params_.colors);
    for (int i = 0; i < params_.colors; ++i) {
      const Component& component = params_.components[i];
      writer_.byte(component.id);
      writer_.byte(component.dc * 16 + component.ac);
    }
    // The scan covers coefficients 0 to 63 at full precision, as baseline requires.
    writer_.byte(0);
    writer_.byte(63);
    writer_.byte(0);
  }

  void write_huffman_tables() {
    // The length goes out ahead of the tables, so it is added up first: 17 for the selector and
    // counts of each, and its symbols.
    int length = 2;
    for (const auto* specs : {&params_.dc, &params_.ac}) {
      for (const HuffmanSpec& spec : *specs) length += 17 + spec.size;
    }
    writer_.marker(kDht, length);
    for (const auto* specs : {&params_.dc, &params_.ac}) {
      // DC tables are numbered from 0 and AC tables from 16, the upper digit being the kind.
      int selector = specs == &params_.ac ? 16 : 0;
      for (const HuffmanSpec& spec : *specs) {
        writer_.byte(selector++);
        for (uint8_t count : spec.counts) writer_.byte(count);
        for (int i = 0; i < spec.size; ++i) writer_.byte(spec.symbols[i]);
      }
    }
  }

  // ------------------------------------------------------------ samples

  // RGB to YCC, or CMYK to YCCK, in 16-bit fixed point.
  void convert_colors(uint8_t* samples, int lines) const {
    if (params_.color_transform == 0 || params_.colors < 3) return;
    // CMY is turned into RGB by 255 - value before the conversion. The fourth sample stays as it
    // is.
    const int invert = params_.colors == 4 ? 255 : 0;
    uint8_t* end = samples + static_cast<ptrdiff_t>(lines) * line_size();
    for (; samples < end; samples += params_.colors) {
      int r = samples[0] ^ invert;
      int g = samples[1] ^ invert;
      int b = samples[2] ^ invert;
      // Just below the next whole number, so that pure colours stay within a byte.
      constexpr int kMiddle = (128 << 16) + 32767;
      // The weights add up to 65536, so white stays at 255.
      samples[0] = static_cast<uint8_t>((19595 * r + 38470 * g + 7471 * b + 32768) >> 16);
      // Pure blue gives 32768 * 255 + kMiddle = 16777215, one short of 256 * 65536, and so 255.
      // With a full half added it would wrap to 0.
      samples[1] = static_cast<uint8_t>((32768 * b - 11059 * r - 21709 * g + kMiddle) >> 16);
      samples[2] = static_cast<uint8_t>((32768 * r - 27439 * g - 5329 * b + kMiddle) >> 16);
    }
  }

  // The block at a place of the MCU row. Beyond the edge of the image its last samples go on.
  void fetch_block(const uint8_t* samples, int lines, int index, int left, int top,
                   int32_t* block) const {
    const Component& component = params_.components[index];
    const int wide = params_.max_h, high = params_.max_v;
    for (int y = 0; y < 8; ++y) {
      int first_y = (top + y) * high / component.v;
      int last_y = std::max(first_y + 1, (top + y + 1) * high / component.v);
      for (int x = 0; x < 8; ++x) {
        int first_x = (left + x) * wide / component.h;
        int last_x = std::max(first_x + 1, (left + x + 1) * wide / component.h);
        int sum = 0;
        for (int from_y = first_y; from_y < last_y; ++from_y) {
          const uint8_t* line =
              samples + static_cast<ptrdiff_t>(std::min(from_y, lines - 1)) * line_size() + index;
          for (int from_x = first_x; from_x < last_x; ++from_x) {
            sum += line[std::min(from_x, params_.columns - 1) * params_.colors];
          }
        }
        // Half the count is added to round the mean: four samples with the sum 10 give 12 / 4 = 3.
        // Taking off 128 centres the values on zero for the transform.
        int count = (last_y - first_y) * (last_x - first_x);
        *block++ = (sum + count / 2) / count - 128;
      }
    }
  }

  PsError encode_lines(uint8_t* samples, int lines) {
    // This overwrites the caller's samples, so the same run must not be encoded twice.
    convert_colors(samples, lines);
    const int mcus = (params_.columns + 8 * params_.max_h - 1) / (8 * params_.max_h);
    for (int mcu = 0; mcu < mcus; ++mcu) {
      if (poll_due() && !poll()) return pending_error;
      for (int i = 0; i < params_.colors; ++i) {
        Component& component = params_.components[i];
        for (int y = 0; y < component.v; ++y) {
          for (int x = 0; x < component.h; ++x) {
            int32_t block[64];
            fetch_block(samples, lines, i, 8 * (mcu * component.h + x), 8 * y, block);
            if (!encode_block(component, block)) return PsError::ioerror;
          }
        }
      }
    }
    lines_done_ += lines;
    // Rows of MCUs share bytes where they meet, so the bits are padded only after the last one.
    if (lines_done_ == params_.rows) writer_.pad();
    return PsError::none;
  }

  // ------------------------------------------------------------ blocks

  // A code and the bits that say which value of its size is meant; false without such a code.
  bool put_value(const HuffmanEncoder& table, int run, int value) {
    // For -5 after two zeros the size is 3 and the symbol 2 * 16 + 3 = 35. The bits are -6 & 7 =
    // 010, which the decoder reads back as -5.
    int size = std::bit_width(static_cast<unsigned>(std::abs(value)));
    int symbol = run * 16 + size;
    if (symbol > 255 || table.lengths[symbol] == 0) return false;
    writer_.bits(table.codes[symbol], table.lengths[symbol]);
    if (size > 0) {
      uint32_t low = static_cast<uint32_t>(value < 0 ? value - 1 : value) & ((1u << size) - 1);
      writer_.bits(low, size);
    }
    return true;
  }

  bool encode_block(Component& component, int32_t* block) {
    // Rows first, then columns, both in place. The two halvings together give the scale that
    // JPEG's quantisers expect.
    for (int i = 0; i < 8; ++i) transform(block + 8 * i, 1);
    for (int i = 0; i < 8; ++i) transform(block + i, 8);
    int quantised[64];
    const auto& quant = params_.quant[static_cast<size_t>(component.quant)];
    for (int k = 0; k < 64; ++k) {
      int value = block[kZigzag[k]];
      // Division truncates towards zero, so the half takes the sign of the value: -7 by 4 becomes
      // -9 / 4 = -2.
      int half = value < 0 ? -(quant[k] / 2) : quant[k] / 2;
      quantised[k] = (value + half) / quant[k];
    }
    // The first coefficient is written as the difference from the last block of the same
    // component, starting from 0.
    int difference = quantised[0] - component.prediction;
    component.prediction = quantised[0];
    if (!put_value(dc_[component.dc], 0, difference)) return false;

    const HuffmanEncoder& ac = ac_[component.ac];
    int run = 0;
    for (int k = 1; k < 64; ++k) {
      if (quantised[k] == 0) {
        ++run;
        continue;
      }
      // A symbol can count at most 15 zeros before a value. A run of 18 is written as 0xF0 for 16
      // and leaves 2. This waits for a nonzero value, as zeros at the end need no codes of their
      // own.
      for (; run > 15; run -= 16) {
        if (!put_value(ac, 15, 0)) return false;
      }
      if (!put_value(ac, run, quantised[k])) return false;
      run = 0;
    }
    // Symbol 0 ends a block whose last coefficients are zero. If coefficient 63 is not zero, the
    // block is full and gets no end code.
    return run == 0 || put_value(ac, 0, 0);
  }

  EncoderParams params_;
  StreamWriter writer_;
  HuffmanEncoder dc_[2];
  HuffmanEncoder ac_[2];
  bool header_written_ = false;
  int lines_done_ = 0;
};

}  // namespace

FilterCodec* make_dct_encoder(const ps_object* dict, PsError& error) {
  EncoderParams params;
  if (!read_encoder_params(dict, params, error)) return nullptr;
  auto* codec = new (std::nothrow) JpegEncoder(std::move(params));
  if (!codec) error = PsError::VMerror;
  return codec;
}

}  // namespace rip
