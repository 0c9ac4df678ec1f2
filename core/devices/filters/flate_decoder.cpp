// Decompression of zlib streams.
//
// The output lies in one run of memory behind the last 32 KB before it, so that a match is a plain
// copy. Bits are taken from the source's own buffer eight bytes at a time; whole bytes that are not
// used go back before anybody else can see the source.
#include <zlib.h>

#include <algorithm>
#include <cstring>

#include "core/devices/filters/codecs.h"
#include "core/devices/filters/inflate_table.h"
#include "core/devices/filters/predictor.h"
#include "core/devices/monitor_output.h"
#include "core/interp/dictmatch.h"

namespace rip {

namespace {

// Inflates a zlib stream piece by piece into a sliding window. Each decode() call wraps the source
// in a BitSource, makes room in the window, and lets a state machine go through header, blocks and
// codes until a chunk is full or the data ends. It then adds the new bytes to the checksum and, if
// a predictor is active, passes them through it. The phase, the leftover bits, the code tables and
// the window outlive the call, so that the next one resumes in the middle of a block.
constexpr size_t kHistory = 32768;
constexpr size_t kChunk = 65536;
// A match may start one byte before the chunk's limit and pass it by 257 bytes, so one call can
// yield 65536 - 1 + 258 = 65793 bytes.
constexpr size_t kLongestMatch = 258;
constexpr size_t kCopySlack = 16;  // matches are copied in steps of eight bytes

// Bits from the source, lowest first. Without eight bytes in the source's buffer they are taken one
// byte at a time and only as they are needed.
class BitSource {
 public:
  explicit BitSource(file_record* source) : source(source) {}

  file_record* const source;
  // Bits above `count` must be 0, since need() and refill() OR new ones in there.
  uint64_t bits = 0;
  int count = 0;

  // Stops as soon as there are enough bits, so at most seven more than wanted are held if it had
  // to read. If the source ends, the bits read so far stay.
  bool need(int wanted) {
    while (count < wanted) {
      int byte = file_getc(source);
      if (byte == kFileEnd) return false;
      bits |= static_cast<uint64_t>(byte) << count;
      count += 8;
    }
    return true;
  }
  // The caller must have made sure that `wanted` bits are there. Taking 0 bits yields 0, which
  // serves codes without extra bits.
  uint32_t take(int wanted) {
    uint32_t value = static_cast<uint32_t>(bits & ((uint64_t{1} << wanted) - 1));
    bits >>= wanted;
    count -= wanted;
    return value;
  }
  // At least 56 bits; the source has eight bytes in its buffer.
  void refill() {
    uint64_t word;
    std::memcpy(&word, source->pointer, sizeof word);
    bits |= word << count;
    // Only whole bytes that fit are taken: with 13 bits held, (63 - 13) >> 3 = 6 bytes go in, and
    // 13 + 48 = 61, the same as 13 | 56. The word must have its first byte lowest, as on a
    // little-endian machine.
    int taken = (63 - count) >> 3;
    source->pointer += taken;
    source->count -= taken;
    count |= 56;
    // The word also brought in bits of bytes that were not taken; left there, they would mix with
    // those bytes at the next refill.
    bits &= ~uint64_t{0} >> (64 - count);
  }
  // Behind cut data the source may have ended, or have no more than its last buffer.
  void give_back() {
    // The bytes consumed from the current buffer; going back further would put the pointer before
    // its start. With 29 bits held, 3 bytes go back and the low 5 bits, the rest of a partly used
    // byte, stay.
    const int taken = source->open() ? source->last_fill - source->count : 0;
    const int bytes = std::min(count >> 3, taken);
    source->pointer -= bytes;
    source->count += bytes;
    count &= 7;
    bits &= (1u << count) - 1;
  }
  // Drops the rest of a partly used byte; whole bytes must go back first or they would be lost
  // with it.
  void align() {
    give_back();
    bits = 0;
    count = 0;
  }

  template <typename Table>
  InflateEntry look_up(const Table& table) const {
    // The low kRoot bits pick an entry; for longer codes that is a link to a second table, indexed
    // by the next `entry.bits` bits. Nothing is consumed here, and the final entry's `bits` is the
    // length of the whole code.
    InflateEntry entry = table.entries[bits & ((1u << Table::kRoot) - 1)];
    if (entry.kind == InflateEntry::kLink) {
      entry = table.entries[entry.value + (bits >> Table::kRoot & ((1u << entry.bits) - 1))];
    }
    return entry;
  }
  // Bits that are not there yet read as 0; a code that needs them is longer than what is there.
  template <typename Table>
  bool next(const Table& table, InflateEntry& entry) {
    for (;;) {
      entry = look_up(table);
      if (entry.kind != InflateEntry::kInvalid && entry.bits <= count) break;
      if (count >= Table::kLongest) return false;
      // Asking for one bit more fetches a single byte, so nothing is read past the byte in which
      // the code ends.
      if (!need(count + 1)) return false;
    }
    bits >>= entry.bits;
    count -= entry.bits;
    return true;
  }
};

// The window is part of the object, which makes it nearly 100 KB large. Without a predictor, a run
// handed out by decode() points into that window and is good only until the next call.
class FlateDecoder : public FilterCodec {
 public:
  explicit FlateDecoder(bool check) : error_on_checksum_(check) {}
  PsError start(const PredictorParams& params) {
    return predictor_.start(params, Predictor::kPredicted);
  }

  int32_t buffer_size() const override { return 0; }  // the window serves

  PsError decode(file_record* source, DecodeRun& run) override {
    BitSource in(source);
    in.bits = bits_;
    in.count = bit_count_;
    make_room();
    // Taken after make_room(), which may move the output position.
    uint8_t* begin = out_;
    bool good = inflate(in);
    in.give_back();
    bits_ = in.bits;
    bit_count_ = in.count;

    size_t count = static_cast<size_t>(out_ - begin);
    // The zlib checksum covers the inflated bytes, before any predictor is undone.
    adler_ = static_cast<uint32_t>(adler32(adler_, begin, static_cast<uInt>(count)));
    produced_ = std::min(produced_ + count, kHistory);
    PsError error = PsError::none;
    if (!good) {
      // Whatever was inflated before the failure is still handed over below, together with the
      // error.
      error = source_ended(source, PsError::ioerror);
    } else if (phase_ == kFinished) {
      run.ended = true;
      error = check_trailer(in);
    }
    run.bytes = begin;
    run.count = static_cast<int32_t>(count);
    return predictor_.active() ? unpredict(run, error) : error;
  }

 private:
  enum Phase { kHeader, kBlockStart, kStored, kCodes, kFinished };

  // Keeps what later matches may refer to.
  void make_room() {
    uint8_t* first = window_ + 1;
    if (!out_) out_ = first;
    size_t used = static_cast<size_t>(out_ - first);
    if (used <= kHistory) return;
    // The two ranges may overlap: with 40000 bytes used, the history starts at 7232 and moves to
    // 0.
    std::memmove(first, out_ - kHistory, kHistory);
    out_ = first + kHistory;
  }

  // Works until the chunk is full or the data ends.
  bool inflate(BitSource& in) {
    // The limit stops new symbols, not the one in progress; the window has room behind it for
    // that.
    limit_ = out_ + kChunk;
    chunk_ = out_;
    while (out_ < limit_ && phase_ != kFinished) {
      bool good = false;
      switch (phase_) {
        case kHeader:
          good = read_header(in);
          break;
        case kBlockStart:
          good = start_block(in);
          break;
        case kStored:
          good = copy_stored(in);
          break;
        case kCodes:
          good = inflate_codes(in);
          break;
        case kFinished:
          break;
      }
      if (!good) return false;
    }
    return true;
  }

  bool read_header(BitSource& in) {
    if (!in.need(16)) return false;
    uint32_t method = in.take(8);
    uint32_t flags = in.take(8);
    constexpr uint32_t kPresetDictionary = 0x20;
    // The two header bytes, read as one big-endian number, must divide by 31: 0x78 0x9C is 30876 =
    // 31 * 996. Streams that need a preset dictionary are refused.
    if ((method & 15) != 8 || (flags & kPresetDictionary) || (method * 256 + flags) % 31 != 0) {
      return false;
    }
    // A high half of 7 gives 1 << 15 = 32768 bytes; larger values are cut to that, the most the
    // window keeps.
    window_size_ = size_t{1} << std::min<uint32_t>((method >> 4) + 8, 15);
    phase_ = kBlockStart;
    return true;
  }

  void end_block() { phase_ = final_ ? kFinished : kBlockStart; }

  bool start_block(BitSource& in) {
    if (!in.need(3)) return false;
    // Kept until end_block(), which may come several calls later.
    final_ = in.take(1) != 0;
    switch (in.take(2)) {
      case 0:
        return start_stored(in);
      case 1:
        return start_fixed();
      case 2:
        return start_dynamic(in);
      default:
        return false;
    }
  }

  bool start_stored(BitSource& in) {
    // Stored blocks start at a byte boundary. From here exactly four bytes are read and used up,
    // so no bits are left over and copy_stored() can read straight from the source.
    in.align();
    if (!in.need(32)) return false;
    uint32_t length = in.take(16);
    // The length is followed by its complement: 5 must come with 0xFFFA.
    if (in.take(16) != (length ^ 0xffff)) return false;
    stored_left_ = static_cast<int32_t>(length);
    phase_ = kStored;
    return true;
  }

  bool copy_stored(BitSource& in) {
    while (stored_left_ > 0) {
      int32_t wanted = static_cast<int32_t>(std::min<ptrdiff_t>(stored_left_, limit_ - out_));
      // The chunk is full but the block is not; the phase stays kStored and the next call goes on
      // with what is left.
      if (wanted == 0) return true;
      uint8_t* bytes;
      int32_t got;
      if (!file_get_bytes(in.source, wanted, bytes, got)) return false;
      std::memcpy(out_, bytes, static_cast<size_t>(got));
      out_ += got;
      stored_left_ -= got;
    }
    end_block();
    return true;
  }

  // The code lengths that the deflate format lays down for blocks without tables of their own.
  bool start_fixed() {
    uint8_t lengths[288];
    std::fill_n(lengths, 144, uint8_t{8});
    std::fill_n(lengths + 144, 112, uint8_t{9});
    std::fill_n(lengths + 256, 24, uint8_t{7});
    std::fill_n(lengths + 280, 8, uint8_t{8});
    uint8_t distances[32];
    std::fill_n(distances, 32, uint8_t{5});
    phase_ = kCodes;
    return build_length_table(lengths, lengths_) && build_distance_table(distances, distances_);
  }

  bool start_dynamic(BitSource& in) {
    if (!in.need(14)) return false;
    size_t literals = in.take(5) + 257;
    size_t distances = in.take(5) + 1;
    size_t code_lengths = in.take(4) + 4;
    if (literals > 286) return false;
    static constexpr uint8_t kOrder[19] = {16, 17, 18, 0, 8,  7, 9,  6, 10, 5,
                                           11, 4,  12, 3, 13, 2, 14, 1, 15};
    // At most 286 + 32 = 318 lengths are wanted, so a repeat of 138 that starts at the last one,
    // 317, ends at 454, within the 456 there are.
    uint8_t lengths[286 + 32 + 138] = {};  // with room for a repeat that runs too far
    for (size_t i = 0; i < code_lengths; ++i) {
      if (!in.need(3)) return false;
      // The lengths come in the order of kOrder; those not sent stay 0, meaning the symbol has no
      // code.
      lengths[kOrder[i]] = static_cast<uint8_t>(in.take(3));
    }
    CodeLengthTable table;
    if (!build_code_length_table({lengths, 19}, table)) return false;
    std::fill(std::begin(lengths), std::end(lengths), uint8_t{0});
    if (!read_code_lengths(in, table, lengths, literals + distances)) return false;
    phase_ = kCodes;
    return build_length_table({lengths, literals}, lengths_) &&
           build_distance_table({lengths + literals, distances}, distances_);
  }

  // Both codes' lengths are one sequence; a repeat may go from one into the other.
  static bool read_code_lengths(BitSource& in, const CodeLengthTable& table, uint8_t* lengths,
                                size_t total) {
    for (size_t i = 0; i < total;) {
      InflateEntry entry;
      if (!in.next(table, entry)) return false;
      if (entry.value < 16) {
        lengths[i++] = static_cast<uint8_t>(entry.value);
        continue;
      }
      static constexpr struct { int base, bits; } kRepeats[] = {{3, 2}, {3, 3}, {11, 7}};
      const auto& repeat = kRepeats[entry.value - 16];
      // 16 repeats the length before it, so it cannot come first; 17 and 18 repeat zeros. An 18
      // with extra bits 127 stands for 11 + 127 = 138 of them.
      if ((entry.value == 16 && i == 0) || !in.need(repeat.bits)) return false;
      uint8_t length = entry.value == 16 ? lengths[i - 1] : uint8_t{0};
      size_t times = static_cast<size_t>(repeat.base) + in.take(repeat.bits);
      std::fill_n(lengths + i, times, length);
      i += times;
    }
    return true;
  }

  bool copy_match(size_t length, size_t distance) {
    // What this chunk holds so far counts too; without this check a match could copy bytes that
    // were never inflated.
    size_t before = produced_ + static_cast<size_t>(out_ - chunk_);
    if (distance > before || distance > window_size_) return false;
    const uint8_t* from = out_ - distance;
    uint8_t* to = out_;
    out_ += length;
    // The ranges overlap so closely that eight bytes at once would read some not yet written.
    // Distance 1 and length 5 repeat the last byte five times.
    if (distance < 8) {
      while (to < out_) *to++ = *from++;
      return true;
    }
    do {
      // May write up to seven bytes too many: a length of 10 writes 16. They lie behind out_, in
      // the slack at worst, and later output replaces them.
      std::memcpy(to, from, 8);
      to += 8;
      from += 8;
    } while (to < out_);
    return true;
  }

  bool inflate_codes(BitSource& in) {
    while (out_ < limit_) {
      // The fast loop needs eight bytes for each refill. When they run short, single symbols are
      // decoded below until the source has filled its buffer again.
      if (in.source->count >= 8) {
        if (!inflate_fast(in)) return false;
        if (phase_ != kCodes || out_ >= limit_) return true;
      }
      // Close to the end of the source's buffer, and perhaps of the data.
      InflateEntry entry;
      if (!in.next(lengths_, entry)) return false;
      if (entry.kind == InflateEntry::kLiteral) {
        *out_++ = static_cast<uint8_t>(entry.value);
        continue;
      }
      if (entry.kind == InflateEntry::kEnd) {
        end_block();
        return true;
      }
      if (!in.need(entry.extra)) return false;
      // The length must be worked out before `entry` is reused for the distance.
      size_t length = entry.value + in.take(entry.extra);
      if (!in.next(distances_, entry) || !in.need(entry.extra)) return false;
      if (!copy_match(length, entry.value + in.take(entry.extra))) return false;
    }
    return true;
  }

  // One refill is enough for two literals, or for a whole match: 48 bits.
  bool inflate_fast(BitSource& source) {
    // The copy shares the source's file record, so its pointer and count move directly; only the
    // bits and their count must be copied back at the end.
    BitSource in = source;  // in registers
    bool good = true;
    while (in.source->count >= 8 && out_ < limit_) {
      in.refill();
      InflateEntry entry = in.look_up(lengths_);
      if (entry.kind == InflateEntry::kLiteral) {
        in.take(entry.bits);
        *out_++ = static_cast<uint8_t>(entry.value);
        entry = in.look_up(lengths_);
        if (entry.kind == InflateEntry::kLiteral) {
          in.take(entry.bits);
          *out_++ = static_cast<uint8_t>(entry.value);
          continue;
        }
        // A match may need 15 + 5 bits for its length and 15 + 13 for its distance. With fewer
        // than 48 left, the entry just looked up is dropped unconsumed and found again after a
        // refill.
        if (in.count < 48) continue;
      }
      if (entry.kind != InflateEntry::kBase) {
        good = entry.kind == InflateEntry::kEnd;
        in.take(entry.bits);
        end_block();
        break;
      }
      in.take(entry.bits);
      size_t length = entry.value + in.take(entry.extra);
      entry = in.look_up(distances_);
      good = entry.kind == InflateEntry::kBase;
      if (!good) break;
      in.take(entry.bits);
      good = copy_match(length, entry.value + in.take(entry.extra));
      if (!good) break;
    }
    source.bits = in.bits;
    source.count = in.count;
    return good;
  }

  PsError check_trailer(BitSource& in) {
    in.align();
    // decode() saved the leftover bits before this call, so they must be cleared here as well.
    bits_ = 0;
    bit_count_ = 0;
    uint32_t expected = 0;
    for (int i = 0; i < 4; ++i) {
      int byte = file_getc(in.source);
      if (byte == kFileEnd) break;
      // The trailer has its highest byte first. `expected` holds the stream's value and adler_ the
      // computed one; if the source ends early, the bytes that came are compared.
      expected = expected << 8 | static_cast<uint32_t>(byte);
    }
    if (expected == adler_) return PsError::none;
    monitor_printf("%%%%[ Note: Flate checksum mismatch - expected <%X>, read <%X> ]%%%%\n", adler_,
                   expected);
    if (error_on_checksum_) return PsError::ioerror;
    monitor_printf(
        "%%%%[ Warning: Since the stream could not be verified, page correctness cannot "
        "be guaranteed ]%%%%\n");
    return PsError::none;
  }

  // The window must keep what was inflated, so the samples get memory of their own.
  PsError unpredict(DecodeRun& run, PsError error) {
    // Made at the first call that needs it and kept for later ones. If there is no memory, the run
    // is emptied so that no unpredicted bytes get out.
    if (!samples_) {
      LowMemoryMode quiet(mm_low_memory_mode | kNoVMerror);
      samples_ = pool_array<uint8_t>(mm_pool_temp, 1 + kChunk + kLongestMatch);
      if (!samples_) {
        run.count = 0;
        return PsError::VMerror;
      }
    }
    size_t written;
    uint8_t* samples = samples_.get() + 1;
    PsError refused =
        predictor_.decode(run.bytes, static_cast<size_t>(run.count), samples, written);
    run.bytes = samples;
    run.count = static_cast<int32_t>(written);
    // An error from the predictor takes precedence over one from inflating.
    return refused == PsError::none ? error : refused;
  }

  bool error_on_checksum_;
  Phase phase_ = kHeader;
  bool final_ = false;
  int32_t stored_left_ = 0;
  uint64_t bits_ = 0;  // fewer than eight between two calls
  int bit_count_ = 0;
  size_t window_size_ = kHistory;
  size_t produced_ = 0;  // bytes before the chunk that matches may refer to
  // Adler-32 of no bytes at all is 1.
  uint32_t adler_ = 1;
  Predictor predictor_;
  PoolArray<uint8_t> samples_;

  uint8_t* out_ = nullptr;  // where the next byte goes
  uint8_t* chunk_ = nullptr;
  uint8_t* limit_ = nullptr;
  // Both tables are members because a block may go on over many calls.
  LengthTable lengths_;
  DistanceTable distances_;
  // In order: one byte in front, the history, a chunk, the overrun of a last match and that of its
  // copy in steps of eight.
  uint8_t window_[1 + kHistory + kChunk + kLongestMatch + kCopySlack];
};

}  // namespace

// Without a dictionary the predictor parameters keep their defaults and a wrong checksum is an
// error. ErrorOnChecksumFailure may be absent, which leaves its value null and the default in
// force.
FilterCodec* make_flate_decoder(const ps_object* dict, PsError& error) {
  PredictorParams predictor;
  bool check = true;
  if (dict) {
    constexpr DictKey kKeys[] = {{sys::TsnErrorOnChecksumFailure, {PsType::boolean}}};
    const ps_object* values[std::size(kKeys)];
    if (!dictmatch(*dict, kKeys, values) || !read_predictor_params(dict, predictor)) return nullptr;
    if (values[0]) check = values[0]->integer != 0;
  }
  auto* codec = new (std::nothrow) FlateDecoder(check);
  error = codec ? codec->start(predictor) : PsError::VMerror;
  if (error == PsError::none) return codec;
  // Reached with a codec whose start() refused the parameters, or with null after a failed
  // allocation, for which delete does nothing.
  delete codec;
  return nullptr;
}

}  // namespace rip
