// DCTDecode: baseline and extended sequential JPEG with Huffman codes, 8 bits, one scan.
//
// Each call decodes one row of MCUs into a plane for each component and turns it into interleaved
// lines. Data is never read past a marker, and the last one read is the end of the image.
#include <algorithm>
#include <cstring>

#include "core/devices/filters/codecs.h"
#include "core/devices/filters/jpeg/jpeg.h"
#include "core/devices/monitor_output.h"
#include "core/interp/dictmatch.h"
#include "memory/mm.h"

namespace rip {

namespace {

using namespace jpeg;

// ---------------------------------------------------------------- bits between markers

class EntropyReader {
 public:
  // Called before each row. Only the source is set: bits already read ahead belong to the next row
  // and must survive.
  void start(file_record* source) { source_ = source; }
  file_record* source() const { return source_; }

  // Takes what is ahead, but no marker.
  void fill() {
    // Up to 56 bits held, one more byte fits. Once a marker or the end has been met, nothing more
    // is read until next_marker clears it.
    while (count_ <= 56 && marker_ == 0) {
      int byte = file_getc(source_);
      if (byte == 0xff) {
        do {
          byte = file_getc(source_);
        } while (byte == 0xff);
        // FF 00 stands for the data byte FF. Repeated FFs are fill, and any other byte behind them
        // is a marker.
        if (byte != 0) {
          marker_ = byte;  // -1 at the end of the source
          return;
        }
        byte = 0xff;
      }
      if (byte < 0) {
        marker_ = byte;
        return;
      }
      bits_ |= static_cast<uint64_t>(byte) << (56 - count_);
      count_ += 8;
    }
  }

  // -1 for what is no code, or when the data has ended.
  int symbol(const HuffmanDecoder& table) {
    // 16 bits are the longest code. Near the end there may be fewer, with zeros below them; a code
    // matched with the help of those zeros is longer than count_ and is refused.
    if (count_ < 16) fill();
    HuffmanDecoder::Code code = table.find(static_cast<uint32_t>(bits_ >> 48));
    if (code.length == 0 || code.length > count_) return -1;
    drop(code.length);
    return code.symbol;
  }

  // A signed value of 1 to 16 bits; the upper half of the codes is positive.
  bool value(int size, int& result) {
    if (count_ < size) fill();
    if (count_ < size) return false;
    int bits = static_cast<int>(bits_ >> (64 - size));
    drop(size);
    // With size 3, the bits 101 give 5, and 010 gives 2 - 8 + 1 = -5. The values between -3 and 3
    // have shorter sizes of their own.
    result = bits < 1 << (size - 1) ? bits - (1 << size) + 1 : bits;
    return true;
  }

  // The marker after the data, whatever is left before it; 0 when the source ends.
  int next_marker() {
    bits_ = 0;
    count_ = 0;
    // If fill has already met the marker, the loop does not run and skipped_ is 0. FF 00 leaves
    // marker_ at 0, so the search goes on. The pass that finds the marker is counted as well.
    for (skipped_ = 0; marker_ == 0; ++skipped_) {
      int byte = file_getc(source_);
      while (byte == 0xff) {
        byte = file_getc(source_);
        if (byte != 0xff) marker_ = byte;
      }
      if (byte < 0) marker_ = -1;
    }
    int marker = marker_;
    // Cleared so that fill can read the data behind a restart marker.
    marker_ = 0;
    return std::max(marker, 0);
  }
  int64_t skipped() const { return skipped_; }  // bytes before that marker

 private:
  void drop(int bits) {
    bits_ <<= bits;
    count_ -= bits;
  }

  file_record* source_ = nullptr;
  uint64_t bits_ = 0;  // from the top
  int count_ = 0;
  int marker_ = 0;
  int64_t skipped_ = 0;
};

// ---------------------------------------------------------------- the decoder

class JpegDecoder : public FilterCodec {
  static constexpr int kStrayBytes = 16;  // that programs may leave behind a picture

 public:
  explicit JpegDecoder(int color_transform) : color_transform_(color_transform) {}

  int32_t buffer_size() const override { return 0; }  // the lines have a buffer of their own

  // The first call reads the header up to the scan. Each call then decodes one row of MCUs, and
  // bits, predictions and the restart count carry over to the next. The last row also looks for
  // the end mark.
  PsError decode(file_record* source, DecodeRun& run) override {
    reader_.start(source);
    PsError error = PsError::none;
    if (!in_scan_) error = read_header(source);
    if (error != PsError::none) return error;
    if (!decode_mcu_row()) return source_ended(source, PsError::ioerror);
    // The last row of MCUs may reach below the image: 20 rows with MCUs 16 high give 16 lines,
    // then 4.
    int lines = std::min(rows_ - lines_done_, mcu_height_);
    output_lines(lines);
    lines_done_ += lines;
    // The first byte of lines_ is kept free in front of the data; allocate_lines adds one for it.
    run.bytes = lines_.get() + 1;
    run.count = static_cast<int32_t>(line_size()) * lines;
    if (lines_done_ < rows_) return PsError::none;
    // Set before the end mark is looked for, so that it holds on both returns below.
    run.ended = true;
    const int marker = reader_.next_marker();
    if (marker == kEoi) return PsError::none;
    // Some pictures lack their end mark, and nobody minds. But a copy that has broken off may have
    // the file's full size, and zeros for the rest of the picture: those decode, and go on behind
    // it.
    if (marker == 0 && reader_.skipped() > kStrayBytes) run.count = 0;
    return source_ended(source, PsError::ioerror);
  }

 private:
  struct Plane {
    PoolArray<uint8_t> samples;
    size_t stride = 0;
    PoolArray<uint8_t> line;  // one line at the width of the image
  };

  // ------------------------------------------------------------ segments

  // Reads one segment after the other up to the scan.
  PsError read_header(file_record* source) {
    // Bytes before the first FF are passed over, but the first marker must be the start of an
    // image.
    if (next_marker(source) != kSoi) return fail(source);
    for (;;) {
      int marker = next_marker(source);
      // These segments are read to get past them, and their contents are ignored. Markers in
      // neither list, kSof2 among them, end the header with an error.
      bool skipped = (marker >= kApp0 && marker <= kApp13) || marker == kApp15 || marker == kCom ||
                     marker == kDnl;
      bool known = skipped || marker == kSof0 || marker == kSof1 || marker == kDht ||
                   marker == kDqt || marker == kDri || marker == kApp14 || marker == kSos;
      if (marker == kSof2) {
        monitor_printf(
            "%%%%[ Warning: A picture is a progressive JPEG, which can't be printed: save it as "
            "baseline, or without JPEG compression ]%%%%\n");
      }
      // The segment is read whole before anything is parsed. The readers below take it from
      // segment_ and cannot run on into the next one.
      if (!known || !read_segment(source)) return fail(source);
      PsError error = PsError::none;
      bool good = skipped;
      switch (marker) {
        case kSof0:
        case kSof1:
          good = read_frame(marker == kSof1, error);
          break;
        case kDht:
          good = read_huffman_tables();
          break;
        case kDqt:
          good = read_quant_tables();
          break;
        case kDri:
          good = read_restart_interval();
          break;
        case kApp14:
          good = read_color_transform();
          break;
        case kSos:
          good = read_scan();
          break;
        default:
          break;
      }
      // Only read_frame sets error, when memory runs out. Other refusals are ioerror.
      if (!good) return error == PsError::none ? PsError::ioerror : error;
      // Entropy-coded data starts right behind the scan's segment, so nothing more may be read
      // here before reader_ takes over.
      if (marker != kSos) continue;
      in_scan_ = true;
      return PsError::none;
    }
  }

  static PsError fail(file_record* source) { return source_ended(source, PsError::ioerror); }

  // Reads the source directly, so it serves only before the scan; afterwards reader_ may hold
  // bytes that it has read ahead. At the end of the source it returns kFileEnd, which read_header
  // refuses as unknown.
  static int next_marker(file_record* source) {
    int byte;
    do {
      byte = file_getc(source);
    } while (byte != 0xff && byte != kFileEnd);
    while (byte == 0xff) byte = file_getc(source);
    return byte;
  }

  // The whole segment without its length.
  bool read_segment(file_record* source) {
    int high = file_getc(source);
    int low = file_getc(source);
    // The length counts its own two bytes, so less than 2 is impossible. At most 65533 bytes
    // remain, which fit segment_.
    if (high < 0 || low < 0 || high * 256 + low < 2) return false;
    segment_size_ = static_cast<size_t>(high * 256 + low - 2);
    at_ = 0;
    // A call may deliver less than was asked for, so the pieces are collected until the segment is
    // complete.
    for (size_t done = 0; done < segment_size_;) {
      uint8_t* bytes;
      int32_t count;
      if (!file_get_bytes(source, static_cast<int32_t>(segment_size_ - done), bytes, count)) {
        return false;
      }
      std::memcpy(segment_ + done, bytes, static_cast<size_t>(count));
      done += static_cast<size_t>(count);
    }
    return true;
  }
  size_t left() const { return segment_size_ - at_; }
  // Has no check of its own: callers must compare left() with what they are about to take.
  int take() { return segment_[at_++]; }
  int take16() {
    // A statement of its own, since C++ leaves open which operand of + is evaluated first.
    int high = take();
    return high * 256 + take();
  }

  bool read_frame(bool extended, PsError& error) {
    // A second frame is refused, as the planes are already allocated for the first. Samples must
    // have 8 bits.
    if (components_count_ != 0 || left() < 6 || take() != 8) return false;
    tables_allowed_ = extended ? 4 : 2;
    rows_ = take16();
    columns_ = take16();
    int count = take();
    // Zero rows would mean that the height follows in a later kDnl segment, which is not
    // supported. The count's limit of 4 keeps components_ and planes_ within bounds.
    if (rows_ == 0 || columns_ == 0 || count < 1 || count > 4 ||
        left() != 3 * static_cast<size_t>(count)) {
      return false;
    }
    max_h_ = max_v_ = 1;
    for (int i = 0; i < count; ++i) {
      Component& component = components_[i];
      component.id = static_cast<uint8_t>(take());
      int factors = take();
      // The byte 0x21 means two blocks across and one down in each MCU.
      component.h = factors >> 4;
      component.v = factors & 15;
      component.quant = take();
      if (component.h < 1 || component.h > 4 || component.v < 1 || component.v > 4 ||
          component.quant > 3) {
        return false;
      }
      if (count == 1) component.h = component.v = 1;  // a single one is not interleaved
      max_h_ = std::max(max_h_, component.h);
      max_v_ = std::max(max_v_, component.v);
    }
    // Set only when all components have passed. From here on it also marks the frame as read, for
    // read_scan and for a second frame.
    components_count_ = count;
    // Nothing says it but, in files of RGB, the names of the components.
    if (color_transform_ < 0) color_transform_ = count == 3 && !is_named_rgb();
    mcu_height_ = 8 * max_v_;
    // Rounded up, so that the last MCU covers the right edge: 100 columns with max_h_ 2 need (100
    // + 15) / 16 = 7.
    mcus_ = (columns_ + 8 * max_h_ - 1) / (8 * max_h_);
    if (allocate_lines()) return true;
    error = PsError::VMerror;
    return false;
  }

  bool is_named_rgb() const {
    return components_[0].id == 'R' && components_[1].id == 'G' && components_[2].id == 'B';
  }

  bool allocate_lines() {
    LowMemoryMode quiet(mm_low_memory_mode | kNoVMerror);
    for (int i = 0; i < components_count_; ++i) {
      const Component& component = components_[i];
      Plane& plane = planes_[i];
      // A plane holds one row of MCUs at the component's own resolution. The stride counts whole
      // MCUs, so blocks beyond the right edge have room: 7 MCUs with h 2 make 112 samples for 100
      // columns.
      plane.stride = static_cast<size_t>(mcus_ * component.h * 8);
      plane.samples =
          pool_array<uint8_t>(mm_pool_temp, plane.stride * static_cast<size_t>(component.v * 8));
      plane.line = pool_array<uint8_t>(mm_pool_temp, static_cast<size_t>(columns_));
      if (!plane.samples || !plane.line) return false;
    }
    lines_ = pool_array<uint8_t>(mm_pool_temp, 1 + line_size() * static_cast<size_t>(mcu_height_));
    return lines_ != nullptr;
  }
  size_t line_size() const { return static_cast<size_t>(columns_ * components_count_); }

  bool read_huffman_tables() {
    // One segment may hold several tables, each with a selector, 16 counts and its symbols. A
    // later table replaces an earlier one of the same number.
    while (left() > 0) {
      if (left() < 17) return false;
      int selector = take();
      bool ac = selector >> 4;
      int number = selector & 15;
      if (selector > 0x1f || number >= 4) return false;
      HuffmanSpec spec;
      for (uint8_t& count : spec.counts) {
        count = static_cast<uint8_t>(take());
        spec.size += count;
      }
      // Sixteen counts of a byte each can add up to far more than the 256 places in symbols, so
      // the sum is checked before the copy.
      if (spec.size > 256 || left() < static_cast<size_t>(spec.size)) return false;
      for (int i = 0; i < spec.size; ++i) spec.symbols[i] = static_cast<uint8_t>(take());
      if (!spec.valid()) return false;
      (ac ? ac_ : dc_)[number].build(spec);
    }
    return true;
  }

  bool read_quant_tables() {
    while (left() > 0) {
      // The number and 64 entries of one byte. Tables with 16-bit entries have a high digit in the
      // number and fail the next check. Entries stay in stream order, which is how decode_block
      // indexes them.
      if (left() < 65) return false;
      int number = take();
      if (number > 3) return false;
      for (uint8_t& entry : quant_[number]) entry = static_cast<uint8_t>(take());
      quant_defined_[number] = true;
    }
    return true;
  }

  bool read_restart_interval() {
    if (left() != 2) return false;
    // Both are set, so the first restart is due after that many MCUs. An interval of 0 turns
    // restarts off.
    restart_interval_ = until_restart_ = take16();
    return true;
  }

  // Its last byte says whether the colours were transformed, but where programs for the web have
  // written more behind it.
  bool read_color_transform() {
    constexpr std::string_view kMaker = "Adobe";
    constexpr size_t kUsual = 12;
    if (left() < 1) return false;
    const bool is_usual =
        segment_size_ >= kUsual && std::equal(kMaker.begin(), kMaker.end(), segment_);
    // In the usual form this is byte 11, even if more follows; otherwise it is the last byte of
    // the segment.
    int transform = segment_[(is_usual ? kUsual : segment_size_) - 1];
    // This replaces both the dictionary's value and the guess that read_frame may have made.
    if (transform <= 2) color_transform_ = transform;
    return transform <= 2;
  }

  bool read_scan() {
    if (components_count_ == 0 || left() < 1) return false;
    int count = take();
    // The one scan must hold all components. Its last three bytes are not looked at.
    if (count != components_count_ || left() != 2 * static_cast<size_t>(count) + 3) return false;
    for (int i = 0; i < count; ++i) {
      Component& component = components_[i];  // a scan keeps the order of the frame
      if (take() != component.id) return false;
      int tables = take();
      component.dc = tables >> 4;
      component.ac = tables & 15;
      // Undefined tables have to be refused here: their arrays start without values, and
      // decode_block uses them unchecked.
      if (component.dc >= tables_allowed_ || component.ac >= tables_allowed_ ||
          !dc_[component.dc].defined() || !ac_[component.ac].defined() ||
          !quant_defined_[component.quant]) {
        return false;
      }
    }
    return true;
  }

  // ------------------------------------------------------------ the scan

  bool decode_mcu_row() {
    for (int mcu = 0; mcu < mcus_; ++mcu) {
      // With an interval of 4 the count reads 4, 3, 2, 1 before MCUs 0 to 3 and 0 before the
      // fifth, where the marker is due. It runs on across rows.
      if (restart_interval_ > 0 && until_restart_-- == 0 && !restart()) return false;
      for (int i = 0; i < components_count_; ++i) {
        Component& component = components_[i];
        const Plane& plane = planes_[i];
        for (int y = 0; y < component.v; ++y) {
          for (int x = 0; x < component.h; ++x) {
            // In MCU 3 of a component with h 2, the second block starts at sample 8 * (3 * 2 + 1)
            // = 56.
            size_t column = static_cast<size_t>(8 * (mcu * component.h + x));
            uint8_t* samples =
                plane.samples.get() + static_cast<size_t>(8 * y) * plane.stride + column;
            if (!decode_block(component, samples, plane.stride)) return false;
          }
        }
      }
    }
    return true;
  }

  bool restart() {
    int marker = reader_.next_marker();
    if (marker < kRst0 || marker > kRst7) return false;
    int number = marker - kRst0;
    // The first restart may have any number; after it they must follow each other, with 0 after 7.
    // A gap means that data has been lost.
    if (next_restart_ >= 0 && number != next_restart_) return false;
    next_restart_ = (number + 1) % 8;
    // One less than the interval, as the MCU about to be decoded already counts.
    until_restart_ = restart_interval_ - 1;
    // The encoder starts its predictions afresh at each restart, so a value kept here would shift
    // the brightness of all that follows.
    for (Component& component : components_) component.prediction = 0;
    return true;
  }

  bool decode_block(Component& component, uint8_t* samples, size_t stride) {
    const auto& quant = quant_[component.quant];
    int size = reader_.symbol(dc_[component.dc]);
    if (size < 0 || size > 16) return false;
    int difference = 0;
    if (size > 0 && !reader_.value(size, difference)) return false;
    // The stream holds differences between DC values. The cast keeps the sum within 16 bits
    // however far damaged data drives it, and the unsigned product below wraps instead of
    // overflowing.
    component.prediction = static_cast<int16_t>(component.prediction + difference);
    idct_.start(static_cast<uint32_t>(component.prediction) * quant[0]);

    const HuffmanDecoder& ac = ac_[component.ac];
    for (int k = 1; k < 64; ++k) {
      int symbol = reader_.symbol(ac);
      if (symbol < 0) return false;
      // The upper digit counts zeros to skip and the lower is the size of the value behind them:
      // 0x32 skips three coefficients and reads two bits.
      int run = symbol >> 4;
      size = symbol & 15;
      if (size == 0 && run < 15) break;  // nothing but zeros follows
      k += run;
      // 0xF0 stands for 16 zeros: 15 are added above and the loop adds the last.
      if (size == 0) continue;
      if (k >= 64) break;  // a run too long ends the block
      int value;
      if (!reader_.value(size, value)) return false;
      idct_.add(k, static_cast<uint32_t>(value) * quant[k]);
    }
    idct_.output(samples, stride);
    return true;
  }

  // ------------------------------------------------------------ lines

  // A line of one component at the width of the image; subsampled ones repeat their samples.
  const uint8_t* component_line(int index, int y) {
    const Component& component = components_[index];
    Plane& plane = planes_[index];
    const uint8_t* from =
        plane.samples.get() + static_cast<size_t>(y * component.v / max_v_) * plane.stride;
    // At full width the plane's own line is returned without a copy. Otherwise the result lies in
    // plane.line, which the next call for this component overwrites.
    if (component.h == max_h_) return from;
    uint8_t* line = plane.line.get();
    if (component.h * 2 == max_h_) {
      for (int x = 0; x < columns_; ++x) line[x] = from[x >> 1];
    } else {
      for (int x = 0; x < columns_; ++x) line[x] = from[x * component.h / max_h_];
    }
    return line;
  }

  void output_lines(int lines) {
    uint8_t* out = lines_.get() + 1;
    for (int y = 0; y < lines; ++y, out += line_size()) {
      const uint8_t* in[4];
      for (int i = 0; i < components_count_; ++i) in[i] = component_line(i, y);
      // With one or two components there is nothing to transform, whatever the setting. The values
      // 1 and 2 are treated alike.
      if (color_transform_ != 0 && components_count_ >= 3) {
        output_ycc(in, out);
      } else {
        output_plain(in, out);
      }
    }
  }

  void output_plain(const uint8_t* const* in, uint8_t* out) const {
    if (components_count_ == 1) {
      std::memcpy(out, in[0], static_cast<size_t>(columns_));
      return;
    }
    for (int i = 0; i < components_count_; ++i) {
      uint8_t* to = out + i;
      for (int x = 0; x < columns_; ++x, to += components_count_) *to = in[i][x];
    }
  }

  // The JFIF equations in 16-bit fixed point. With a fourth component the first three come out as
  // CMY, which is what is left of RGB.
  void output_ycc(const uint8_t* const* in, uint8_t* out) const {
    const bool black = components_count_ == 4;
    const int invert = black ? 255 : 0;
    for (int x = 0; x < columns_; ++x) {
      // The added 32768 is one half, so that the shift rounds. With luma 100 and cr 50, red is 100
      // + 1.402 * 50 = 170.1, which comes out as 170.
      int y = in[0][x] << 16 | 32768;
      int cb = in[1][x] - 128;
      int cr = in[2][x] - 128;
      int rgb[3] = {(y + 91881 * cr) >> 16, (y - 22554 * cb - 46802 * cr) >> 16,
                    (y + 116130 * cb) >> 16};
      // Valid luma and chroma can lie outside the RGB cube, hence the clamp. After it, the XOR
      // with 255 equals 255 - value.
      for (int value : rgb) *out++ = static_cast<uint8_t>(std::clamp(value, 0, 255) ^ invert);
      if (black) *out++ = in[3][x];
    }
  }

  int color_transform_;  // -1: not known yet
  bool in_scan_ = false;
  EntropyReader reader_;
  InverseDct idct_;

  int rows_ = 0;
  int columns_ = 0;
  int lines_done_ = 0;
  int components_count_ = 0;
  Component components_[4];
  Plane planes_[4];
  PoolArray<uint8_t> lines_;
  int max_h_ = 1, max_v_ = 1;
  int mcu_height_ = 8;
  int mcus_ = 0;  // in a row

  int tables_allowed_ = 2;
  HuffmanDecoder dc_[4];
  HuffmanDecoder ac_[4];
  std::array<uint8_t, 64> quant_[4];
  bool quant_defined_[4] = {};
  int restart_interval_ = 0;
  int until_restart_ = 0;
  int next_restart_ = -1;

  size_t segment_size_ = 0;
  size_t at_ = 0;
  uint8_t segment_[65536];
};

}  // namespace

FilterCodec* make_dct_decoder(const ps_object* dict, PsError& error) {
  int transform = -1;
  if (dict) {
    constexpr DictKey kKeys[] = {{sys::ColorTransform, {PsType::integer}}};
    const ps_object* values[std::size(kKeys)];
    if (!dictmatch(*dict, kKeys, values)) return nullptr;
    if (values[0]) transform = values[0]->integer;
    // Only a value from the dictionary is checked: -1 here means that none was given, and
    // read_frame tests for it.
    if (values[0] && (transform < 0 || transform > 2)) {
      error = PsError::rangecheck;
      return nullptr;
    }
  }
  auto* codec = new (std::nothrow) JpegDecoder(transform);
  if (!codec) error = PsError::VMerror;
  return codec;
}

}  // namespace rip
