// LZW as PostScript and TIFF have it: codes of 9 to 12 bits for strings seen before.
#include <algorithm>
#include <array>

#include "core/devices/filters/codecs.h"
#include "core/devices/filters/predictor.h"
#include "core/interp/dictmatch.h"
#include "core/interp/vm.h"

namespace rip {

namespace {

// Turns bytes into LZW codes and back, with an optional predictor working in place on the plain
// bytes. Both directions share one way of counting table entries and code width. No width is ever
// written to the data, so encoder and decoder must widen and start afresh after the same code, or
// all that follows is misread. The decoder keeps strings as chains of codes leading back to a
// single unit, while the encoder finds them by hashing. Leftover bits, the current string and the
// predictor's row live on between calls, so data may be cut anywhere.
constexpr int kTableSize = 4096;
constexpr int kWidest = 12;

struct LzwParams {
  int early_change = 1;
  int unit_length = 8;
  bool low_bit_first = false;
  bool extended = false;
  PredictorParams predictor;
};

bool read_params(const ps_object* dict, LzwParams& params) {
  if (!dict) return true;
  constexpr DictKey kKeys[] = {
      {sys::EarlyChange, {PsType::integer}},      {sys::UnitSize, {PsType::integer}},
      {sys::UnitLength, {PsType::integer}},       {sys::LowBitFirst, {PsType::boolean}},
      {sys::ExtendUnitLength, {PsType::boolean}},
  };
  const ps_object* values[std::size(kKeys)];
  if (!dictmatch(*dict, kKeys, values)) return false;
  if (values[0]) params.early_change = values[0]->integer;
  // Below level 3 these keys are still matched for type but change nothing: units stay 8 bits
  // long, high bit first.
  if (vm->language_level >= 3) {
    if (values[2]) params.unit_length = values[2]->integer;
    if (values[3]) params.low_bit_first = values[3]->integer != 0;
    if (values[4]) params.extended = values[4]->integer != 0;
  }
  return read_predictor_params(dict, params.predictor);
}

// The code numbers that both directions count in step.
class LzwCodes {
 public:
  // With 8-bit units this gives clear 256, end 257, first entry 258 and a first width of 9 bits.
  explicit LzwCodes(const LzwParams& params)
      : clear(1 << params.unit_length),
        first_width_(params.unit_length + 1),
        late_change_(1 - params.early_change) {
    reset();
  }

  const int clear;
  int end() const { return clear + 1; }
  int width() const { return width_; }

  int next = 0;  // the next entry's code

 protected:
  void reset() {
    next = clear + 2;
    set_width(first_width_);
  }
  void widen() { set_width(width_ + 1); }
  bool at_threshold() const { return next >= threshold_; }

 private:
  void set_width(int width) {
    width_ = width;
    // Early change widens one entry sooner: at width 9 the limit is 511 with `early_change` 1 and
    // 512 with 0. At 12 bits the limit is the table size, since codes grow no wider.
    threshold_ = width == kWidest ? kTableSize : (1 << width) - 1 + late_change_;
  }

  int first_width_;
  int late_change_;
  int width_ = 0;
  int threshold_ = 0;
};

// ---------------------------------------------------------------- decoding

class LzwDecoder : public FilterCodec, private LzwCodes {
 public:
  explicit LzwDecoder(const LzwParams& params)
      : LzwCodes(params), low_bit_first_(params.low_bit_first) {
    // Single units are strings of length 1 and end every chain of prefixes. They lie below
    // `clear`, so a reset need not touch them.
    for (int code = 0; code < clear; ++code) entries_[code] = {0, 1, static_cast<uint8_t>(code)};
  }
  PsError start(const PredictorParams& params) {
    return predictor_.start(params, Predictor::kUntouched);
  }

  int32_t buffer_size() const override { return 4 * kTableSize; }

  PsError decode(file_record* source, DecodeRun& run) override {
    PsError error = decode_codes(source, run);
    // This runs even after a decoding error, so that the bytes already in the run are still
    // delivered. It can work in place because the output is never longer than the input.
    if (predictor_.active()) {
      size_t written;
      PsError refused =
          predictor_.decode(run.bytes, static_cast<size_t>(run.count), run.bytes, written);
      run.count = static_cast<int32_t>(written);
      if (refused != PsError::none) return refused;
    }
    return error;
  }

 private:
  // A string is its last byte plus the code of the string before it. The length is stored so that
  // the place of the last byte is known before the chain is walked.
  struct Entry {
    uint16_t prefix;
    uint16_t length;
    uint8_t last;
  };

  // -1 when the data ends too early. Bytes are taken only as they are needed.
  int next_code(file_record* source) {
    while (bit_count_ < width()) {
      int byte = file_getc(source);
      if (byte == kFileEnd) return -1;
      uint32_t bits = static_cast<uint32_t>(byte);
      // At most 11 bits are waiting when a byte is added, so 32 bits suffice. High bit first, used
      // bits stay above and are masked off: 0x80 0x0B gives 0x800B, and shifting out the 7 spare
      // bits leaves 256, the clear code.
      bits_ = low_bit_first_ ? bits_ | bits << bit_count_ : bits_ << 8 | bits;
      bit_count_ += 8;
    }
    bit_count_ -= width();
    uint32_t mask = (1u << width()) - 1;
    if (!low_bit_first_) return static_cast<int>(bits_ >> bit_count_ & mask);
    int code = static_cast<int>(bits_ & mask);
    bits_ >>= width();
    return code;
  }

  PsError decode_codes(file_record* source, DecodeRun& run) {
    // A code is taken only while a whole table's length of room is left. No string can be longer
    // than that, so put_string needs no check of its own.
    while (run.count + kTableSize <= run.size) {
      int code = next_code(source);
      if (code < 0) return source_ended(source, PsError::ioerror);
      if (code == end()) {
        run.ended = true;
        return PsError::none;
      }
      if (code == clear) {
        reset();
        previous_ = -1;
        continue;
      }
      // Right after a clear code just single units are known. Later a code may equal `next`, which
      // names the string that this very code completes.
      bool unknown = previous_ < 0 ? code > clear : code > next;
      if (unknown || (code == next && next == kTableSize)) return PsError::ioerror;
      // The entry goes in before the string is written, since `code` may be that entry. With a
      // full table decoding goes on with the strings it has until a clear code comes.
      if (previous_ >= 0 && next < kTableSize) add_entry(code);
      put_string(code, run);
      previous_ = code;
    }
    return PsError::none;
  }

  // The previous string and the first byte of this one, which may be the very string being added.
  void add_entry(int code) {
    // When the code is the one being added, its first byte is that of the previous string. After
    // 65 with `next` at 258, code 258 becomes prefix 65, last byte 65, length 2.
    int first = code == next ? previous_ : code;
    while (first > clear) first = entries_[first].prefix;
    const Entry& before = entries_[previous_];
    entries_[next] = {static_cast<uint16_t>(previous_), static_cast<uint16_t>(before.length + 1),
                      entries_[first].last};
    ++next;
    if (at_threshold() && width() < kWidest) widen();
  }

  void put_string(int code, DecodeRun& run) {
    int length = entries_[code].length;
    // The chain yields the last byte first, so the string is filled from its end backwards.
    for (uint8_t* out = run.bytes + run.count + length; out > run.bytes + run.count;) {
      *--out = entries_[code].last;
      code = entries_[code].prefix;
    }
    run.count += length;
  }

  bool low_bit_first_;
  uint32_t bits_ = 0;
  int bit_count_ = 0;
  int previous_ = -1;  // -1 behind a clear code
  std::array<Entry, kTableSize> entries_{};
  Predictor predictor_;
};

// ---------------------------------------------------------------- encoding

class LzwEncoder : public FilterCodec, private LzwCodes {
 public:
  explicit LzwEncoder(const LzwParams& params)
      : LzwCodes(params),
        low_bit_first_(params.low_bit_first),
        unit_mask_((1 << params.unit_length) - 1) {
    // The fill matters because a zero word would read as a taken place, not as a free one.
    entries_.fill(kEmpty);
  }
  PsError start(const PredictorParams& params) {
    return predictor_.start(params, Predictor::kUntouched);
  }

  PsError encode(file_record* target, EncodeRun& run) override {
    target_ = target;
    if (predictor_.active()) {
      // The returned size is dropped because make_lzw admits no PNG predictor here: those add a
      // byte to each row and would outgrow the buffer.
      predictor_.encode(run.bytes, static_cast<size_t>(run.count), run.bytes);
    }
    for (int32_t i = 0; i < run.count; ++i) encode_unit(run.bytes[i] & unit_mask_);
    if (run.last) finish();
    return good_ ? PsError::none : target_failed(target);
  }

 private:
  static constexpr int kHashBits = 13;  // twice as many places as there are codes
  static constexpr size_t kHashSize = 1 << kHashBits;
  static constexpr uint32_t kEmpty = ~0u;

  // Lengthens the current string while the table knows it, else writes its code and starts again
  // with this unit. For 65, 65, 65 the codes are 256, 65, 258 and, from finish, 257.
  void encode_unit(int unit) {
    if (prefix_ < 0) {
      put_code(clear);
      prefix_ = unit;
      return;
    }
    // The key takes 20 bits, 8 for the unit and 12 for the prefix, which leaves 12 for the code in
    // the same word.
    const uint32_t key = static_cast<uint32_t>(unit << kWidest | prefix_);
    size_t slot = (key * 0x9E3779B1u) >> (32 - kHashBits);
    // The search ends because fewer than half of the places are ever filled. It stops at the free
    // place where a new string belongs.
    for (; entries_[slot] != kEmpty; slot = (slot + 1) % kHashSize) {
      if (entries_[slot] >> kWidest != key) continue;
      prefix_ = static_cast<int>(entries_[slot] % kTableSize);
      return;
    }
    put_code(prefix_);
    // count_entry has already moved `next` on, so the new string's code is one less. After a fresh
    // start nothing is stored, as the slot belongs to the emptied table.
    if (count_entry()) entries_[slot] = key << kWidest | static_cast<uint32_t>(next - 1);
    prefix_ = unit;
  }

  // Counts the entry that the decoder makes of the code just written; false when the table is full
  // and both start afresh.
  bool count_entry() {
    if (next >= kTableSize - 1 && at_threshold()) {
      entries_.fill(kEmpty);
      // The clear code must go out before the reset, because the decoder still reads it at 12
      // bits.
      put_code(clear);
      reset();
      return false;
    }
    // The encoder is one entry ahead of the decoder, which adds nothing for the first code after a
    // clear. It therefore tests before counting and the decoder after, and both widen behind the
    // same code.
    if (at_threshold()) widen();
    ++next;
    return true;
  }

  void finish() {
    if (prefix_ >= 0) {
      put_code(prefix_);
      // The last code counts too, or the end code could go out one bit narrower than the decoder
      // expects. Empty input has no such code and yields the end code alone.
      count_entry();
    }
    put_code(end());
    // The last byte is filled up with zeros, at its low end when the high bit goes first, else at
    // its high end.
    if (bit_count_ > 0) put_byte(low_bit_first_ ? bits_ : bits_ << (8 - bit_count_));
  }

  void put_byte(uint32_t byte) {
    if (good_) good_ = file_putc(static_cast<int>(byte & 0xff), target_);
  }

  void put_code(int code) {
    uint32_t value = static_cast<uint32_t>(code);
    bits_ = low_bit_first_ ? bits_ | value << bit_count_ : bits_ << width() | value;
    for (bit_count_ += width(); bit_count_ >= 8; bit_count_ -= 8) {
      put_byte(low_bit_first_ ? bits_ : bits_ >> (bit_count_ - 8));
      if (low_bit_first_) bits_ >>= 8;
    }
  }

  bool low_bit_first_;
  int unit_mask_;
  // Negative until the first unit arrives, which is what makes encode_unit write the opening clear
  // code.
  int prefix_ = -1;
  file_record* target_ = nullptr;
  bool good_ = true;
  uint32_t bits_ = 0;
  int bit_count_ = 0;
  std::array<uint32_t, kHashSize> entries_;  // a unit, the code before it, and the code of both
  Predictor predictor_;
};

template <typename Codec>
FilterCodec* make_lzw(const ps_object* dict, int shortest_unit, bool decode, PsError& error) {
  LzwParams params;
  if (!read_params(dict, params)) return nullptr;
  if (decode && params.extended) shortest_unit = 2;
  int32_t predictor = params.predictor.predictor;
  // This has to come before the codec is built: the unit length sets the shift and how many table
  // entries the constructor fills.
  if (params.unit_length < shortest_unit || params.unit_length > 8 ||
      (params.early_change & ~1) != 0) {
    error = PsError::rangecheck;
    return nullptr;
  }
  if (!decode && predictor != 1 && predictor != 2) {
    error = PsError::undefinedresult;
    return nullptr;
  }
  Codec* codec = new (std::nothrow) Codec(params);
  error = codec ? codec->start(params.predictor) : PsError::VMerror;
  // A codec whose predictor refuses its parameters or gets no memory is deleted here, so the
  // caller owns either a started codec or nothing.
  if (error == PsError::none) return codec;
  delete codec;
  return nullptr;
}

}  // namespace

FilterCodec* make_lzw_decoder(const ps_object* parameters, PsError& error) {
  return make_lzw<LzwDecoder>(parameters, 3, true, error);
}
FilterCodec* make_lzw_encoder(const ps_object* parameters, PsError& error) {
  return make_lzw<LzwEncoder>(parameters, 3, false, error);
}

}  // namespace rip
