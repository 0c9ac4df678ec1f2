// CCITTFaxDecode: bilevel rows as facsimile machines code them, Groups 3 and 4.
//
// Rows are kept as the positions where their colour changes, and bits are taken only as they are
// needed, so that what follows the data in the source stays there.
#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

#include "core/devices/filters/ccitt_params.h"
#include "core/devices/filters/codecs.h"
#include "framework/fax_codes.h"

namespace rip {

namespace {

// ---------------------------------------------------------------- codes

constexpr int kLongestCode = 13;

struct FaxEntry {
  int16_t value;   // a run, or a mode
  uint8_t length;  // 0: no such code
};

template <int bits>
struct FaxTable {
  static constexpr int kBits = bits;
  std::array<FaxEntry, 1 << bits> entries{};

  constexpr void add(FaxCode code, int value) {
    int free = bits - code.length;
    for (int i = 0; i < 1 << free; ++i) {
      entries[static_cast<size_t>((code.bits << free) + i)] = {static_cast<int16_t>(value),
                                                               code.length};
    }
  }
};

constexpr int kExtension = -1;

using RunTable = FaxTable<kLongestCode>;

RunTable make_run_table(const FaxCode (&runs)[64], const FaxCode (&make_up)[27]) {
  RunTable table;
  for (int i = 0; i < 64; ++i) table.add(runs[i], i);
  for (int i = 0; i < 27; ++i) table.add(make_up[i], 64 * (i + 1));
  for (int i = 0; i < 13; ++i) table.add(kLongMakeUp[i], 1792 + 64 * i);
  table.add("000000001111", kExtension);
  return table;
}
const RunTable kWhiteTable = make_run_table(kWhiteRuns, kWhiteMakeUp);
const RunTable kBlackTable = make_run_table(kBlackRuns, kBlackMakeUp);

enum Mode { kVertical = 0, kPass = 10, kHorizontal = 11, kUncompressed = 12 };  // -3 to 3: vertical

using ModeTable = FaxTable<10>;
const ModeTable kModeTable = [] {
  ModeTable table;
  for (int i = 0; i < 7; ++i) table.add(kVerticalMode[i], i - 3);
  table.add(kPassMode, kPass);
  table.add(kHorizontalMode, kHorizontal);
  table.add("0000001111", kUncompressed);
  return table;
}();

class FaxBits {
 public:
  void start(file_record* source) { source_ = source; }

  // A value of the table, or kNoCode.
  static constexpr int kNoCode = -1000;
  template <int bits>
  int code(const FaxTable<bits>& table) {
    for (;;) {
      // Bits that are not there yet read as 0; a code that needs them is longer than what is there.
      uint32_t index = count_ >= bits ? held_ >> (count_ - bits) : held_ << (bits - count_);
      FaxEntry entry = table.entries[index & ((1u << bits) - 1)];
      if (entry.length > 0 && entry.length <= count_) {
        count_ -= entry.length;
        return entry.value;
      }
      if (count_ >= bits || !load()) return kNoCode;
    }
  }

  // -1 at the end of the source.
  int bit() {
    if (count_ == 0 && !load()) return -1;
    --count_;
    return static_cast<int>(held_ >> count_ & 1);
  }

  // Takes an end-of-line code with all the zeros before it, when one is next. `ended` is set when
  // nothing but zeros is left.
  bool end_of_line(bool& ended) {
    constexpr int kZeros = 11;  // no code of a row begins with so many
    while (count_ < kZeros && leading_zeros() == count_) {
      if (load()) continue;
      ended = true;
      return false;
    }
    if (leading_zeros() < kZeros) return false;
    int next;
    do {
      next = bit();
    } while (next == 0);
    ended = next < 0;
    return next == 1;
  }

  void align() { count_ = 0; }

 private:
  int leading_zeros() const { return count_ - std::bit_width(held_ & ((1u << count_) - 1)); }

  bool load() {
    int byte = file_getc(source_);
    if (byte == kFileEnd) return false;
    held_ = held_ << 8 | static_cast<uint32_t>(byte);
    count_ += 8;
    return true;
  }

  file_record* source_ = nullptr;
  uint32_t held_ = 0;
  int count_ = 0;  // of the lowest bits of `held_` that are still to be used
};

// ---------------------------------------------------------------- the decoder

class CcittDecoder : public FilterCodec {
 public:
  explicit CcittDecoder(const CcittParams& params) : params_(params) {}
  bool allocate() { return row_.allocate(params_.columns) && above_.allocate(params_.columns); }

  int32_t buffer_size() const override { return params_.row_bytes(); }

  PsError decode(file_record* source, DecodeRun& run) override {
    bits_.start(source);
    bool one_dimensional = params_.k == 0;
    PsError error = start_row(source, run, one_dimensional);
    if (error != PsError::none || run.ended) return error;

    std::swap(row_, above_);
    row_.start();
    position_ = 0;
    black_ = false;
    bool good = one_dimensional ? decode_runs() : decode_changes();
    if (!good) return source_ended(source, PsError::ioerror);
    row_.finish(params_.columns);
    paint(run.bytes);
    run.count = params_.row_bytes();
    ++rows_done_;
    run.ended = !params_.end_of_block && rows_done_ == params_.rows;
    if (params_.byte_align && !params_.end_of_line) bits_.align();
    return PsError::none;
  }

 private:
  // End-of-line codes, and what they say: the kind of the row, or with enough of them the end.
  PsError start_row(file_record* source, DecodeRun& run, bool& one_dimensional) {
    const int end_mark = params_.k < 0 ? 2 : 6;
    int lines = 0;
    int tag = -1;
    while (bits_.end_of_line(run.ended)) {
      if (params_.k > 0) tag = bits_.bit();
      if (++lines == end_mark) {
        run.ended = true;
        return PsError::none;
      }
    }
    if (run.ended) return source_ended(source, lines > 0 ? PsError::ioerror : PsError::none);
    if (lines > 1 || (lines == 0 && params_.end_of_line)) return PsError::ioerror;
    if (params_.rows > 0 && rows_done_ == params_.rows) return PsError::ioerror;
    if (params_.k > 0) {
      if (lines == 0) tag = bits_.bit();
      if (tag < 0) return source_ended(source, PsError::ioerror);
      one_dimensional = tag == 1;
    }
    return PsError::none;
  }

  // Runs end at the edge of the row, however long they say they are.
  void put_run(bool black, int32_t length) {
    length = std::min(length, params_.columns - position_);
    if (length <= 0) return;
    if (black != black_run_in_progress()) row_.add(position_);
    position_ += length;
  }
  bool black_run_in_progress() const { return row_.count() % 2 != 0; }

  // Make-up codes and the one that ends the run; -1 for what is none.
  int32_t read_run(bool black) {
    int32_t total = 0;
    for (;;) {
      int run = bits_.code(black ? kBlackTable : kWhiteTable);
      if (run == kExtension || run == FaxBits::kNoCode) return run;
      total = std::min(total + run, params_.columns);
      if (run < 64) return total;
    }
  }

  bool decode_runs() {
    while (position_ < params_.columns) {
      int32_t run = read_run(black_);
      if (run == kExtension) {
        if (!decode_uncompressed()) return false;
        continue;
      }
      if (run < 0) return false;
      put_run(black_, run);
      black_ = !black_;
    }
    return true;
  }

  // Relative to the changes of the row above, of which every other one is to the colour that the
  // row in progress does not have.
  bool decode_changes() {
    const int32_t* above = above_.changes();
    size_t next = 0;
    int32_t last = -1;  // a change above at the very edge counts for the first one of the row
    for (; position_ < params_.columns; last = position_) {
      if (next % 2 != black_) next = next > 0 ? next - 1 : 1;
      while (next >= 2 && above[next - 2] > last) next -= 2;
      while (above[next] <= last && above[next] < params_.columns) next += 2;
      int mode = bits_.code(kModeTable);
      if (mode >= -3 && mode <= 3) {
        int32_t change = above[next] + mode;
        if (change < position_) return false;
        put_run(black_, change - position_);
        black_ = !black_;
      } else if (mode == kPass) {
        put_run(black_, above[next + 1] - position_);
      } else if (mode == kHorizontal) {
        for (int i = 0; i < 2; ++i, black_ = !black_) {
          int32_t run = read_run(black_);
          if (run < 0) return false;
          put_run(black_, run);
        }
      } else if (mode != kUncompressed || !decode_uncompressed()) {
        return false;
      }
    }
    return true;
  }

  // Pixels as they are: up to five white ones as zeros, a black one as a one behind them. More
  // zeros lead back to codes, and a last bit says in which colour.
  bool decode_uncompressed() {
    for (;;) {
      int zeros = 0;
      int bit;
      while ((bit = bits_.bit()) == 0) {
        if (++zeros > 10) return false;
      }
      if (bit < 0) return false;
      bool leaves = zeros > 5;
      put_run(false, leaves ? zeros - 6 : zeros);
      if (leaves) {
        bit = bits_.bit();
        black_ = bit == 1;
        return bit >= 0;
      }
      if (zeros < 5) put_run(true, 1);
    }
  }

  // ------------------------------------------------------------ pixels

  void paint(uint8_t* row) const {
    std::memset(row, params_.black_is_1 ? 0 : 0xff, static_cast<size_t>(params_.row_bytes()));
    const int32_t* changes = row_.changes();
    for (size_t i = 0; changes[i] < params_.columns; i += 2) {
      invert(row, changes[i], std::min(changes[i + 1], params_.columns));
    }
  }

  static void invert(uint8_t* row, int32_t from, int32_t to) {
    uint8_t first = static_cast<uint8_t>(0xff >> (from & 7));
    uint8_t last = static_cast<uint8_t>(~(0xff >> (to & 7)));
    uint8_t* at = row + from / 8;
    uint8_t* end = row + to / 8;
    if (at == end) {
      *at ^= first & last;
      return;
    }
    *at++ ^= first;
    for (; at < end; ++at) *at = static_cast<uint8_t>(~*at);
    if (last) *end ^= last;
  }

  CcittParams params_;
  FaxBits bits_;
  CcittRow row_, above_;
  int32_t position_ = 0;
  bool black_ = false;
  int32_t rows_done_ = 0;
};

}  // namespace

FilterCodec* make_ccitt_decoder(const ps_object* dict, PsError& error) {
  CcittParams params;
  if (!read_ccitt_params(dict, params, error)) return nullptr;
  auto* codec = new (std::nothrow) CcittDecoder(params);
  if (codec && codec->allocate()) return codec;
  delete codec;
  error = PsError::VMerror;
  return nullptr;
}

}  // namespace rip
