// Bytes as printable text: ASCIIHex and ASCII85.
#include <cstdint>

#include "core/devices/filters/codecs.h"
#include "core/devices/filters/hex.h"

namespace rip {

namespace {

// Turns bytes into hexadecimal or base 85 text and back, a run at a time. The decoders skip white
// space, fill run.bytes and set run.ended at the end mark or the end of the source. The encoders
// write through a LineWriter, which breaks the lines and remembers a failed write until the run is
// over. Column counts and unfinished groups are members of the codecs, as one stream may take many
// calls.
bool is_white_space(int character) {
  return character == ' ' || character == '\n' || character == '\r' || character == '\t' ||
         character == '\f' || character == 0;
}

int next_character(file_record* source) {
  int character;
  do {
    character = file_getc(source);
  } while (is_white_space(character));
  // The end of the source is not white space, so it comes through to the caller.
  return character;
}

// Text in lines, for targets that can't take long ones.
class LineWriter {
 public:
  // The column belongs to the encoder, since a writer lives for one call but a line may go on into
  // the next.
  LineWriter(file_record* target, int& column) : target_(target), column_(column) {}

  void put(int character) {
    // After a failed write nothing more is sent, and result() reports it once for the whole run.
    if (good_) good_ = file_putc(character, target_);
    ++column_;
  }
  void break_line(int width) {
    if (column_ < width) return;
    put('\n');
    // The line break itself was counted by put, so the column is cleared after it.
    column_ = 0;
  }
  PsError result() const { return good_ ? PsError::none : target_failed(target_); }

 private:
  file_record* target_;
  int& column_;
  bool good_ = true;
};

// Some programs leave out the end mark, and who has all of the data reads on behind them.
PsError refuse(file_record* source) {
  file_ungetc(source);
  return PsError::ioerror;
}

// ---------------------------------------------------------------- ASCIIHex

class AsciiHexDecoder : public FilterCodec {
 public:
  PsError decode(file_record* source, DecodeRun& run) override {
    // Both digits of a byte are read in one round, so a full run never stops between them and no
    // digit need be kept.
    while (run.count < run.size) {
      int high = next_character(source);
      if (high == '>' || high == kFileEnd) return end(source, high, run);
      if (hex_value(high) < 0) return refuse(source);
      int low = next_character(source);
      // "41" gives 0x41. A lone last digit is taken as the high one with 0 after it, so "4>" gives
      // 0x40.
      run.bytes[run.count++] =
          static_cast<uint8_t>(hex_value(high) << 4 | (hex_value(low) < 0 ? 0 : hex_value(low)));
      if (hex_value(low) >= 0) continue;
      // The last digit may stand alone.
      return low == '>' || low == kFileEnd ? end(source, low, run) : refuse(source);
    }
    return PsError::none;
  }

 private:
  static PsError end(file_record* source, int character, DecodeRun& run) {
    run.ended = true;
    return character == kFileEnd ? source_ended(source, PsError::none) : PsError::none;
  }
};

class AsciiHexEncoder : public FilterCodec {
 public:
  PsError encode(file_record* target, EncodeRun& run) override {
    LineWriter line(target, column_);
    for (int32_t i = 0; i < run.count; ++i) {
      line.put(kHexDigits[run.bytes[i] >> 4]);
      line.put(kHexDigits[run.bytes[i] & 15]);
      // The test comes after both digits, so a pair is never split; a line holds 32 bytes.
      line.break_line(64);
    }
    if (run.last) line.put('>');
    return line.result();
  }

 private:
  int column_ = 0;
};

// ---------------------------------------------------------------- ASCII85

class Ascii85Decoder : public FilterCodec {
 public:
  PsError decode(file_record* source, DecodeRun& run) override {
    // A group is written in one go, so there must be room for all 4 bytes before its first digit
    // is read.
    while (run.count + 4 <= run.size) {
      int character = file_getc(source);
      if (is_white_space(character)) continue;
      if (character >= '!' && character <= 'u') {
        value_ = value_ * 85 + static_cast<uint32_t>(character - '!');
        if (++digits_ < 5) continue;
        // Five digits can exceed 32 bits: "uuuuu" is 4437053124, while the highest value allowed
        // is 4294967295. The sum is kept in 64 bits so that this shows.
        if (value_ > UINT32_MAX) return PsError::ioerror;
        write(run, 4);
      } else if (character == 'z' && digits_ == 0) {
        write(run, 4);
      } else if (character == '~' || character == kFileEnd) {
        return end(source, character, run);
      } else {
        return refuse(source);
      }
    }
    return PsError::none;
  }

 private:
  void write(DecodeRun& run, int count) {
    for (int i = 0; i < count; ++i) {
      // The highest byte comes first.
      run.bytes[run.count++] = static_cast<uint8_t>(value_ >> (24 - 8 * i));
    }
    value_ = 0;
    digits_ = 0;
  }

  PsError end(file_record* source, int character, DecodeRun& run) {
    if (character == kFileEnd) {
      PsError failure = source_ended(source, PsError::none);
      if (failure != PsError::none) return failure;
    } else if (file_getc(source) != '>') {
      return PsError::ioerror;
    }
    run.ended = true;
    if (digits_ == 0) return PsError::none;
    // One digit carries less than a byte, so nothing could be made of it.
    if (digits_ == 1) return PsError::ioerror;
    // The digits left out count as the highest, so that the bytes kept come out as they were.
    int count = digits_ - 1;
    // "5l" stands for digits 20 and 75. Filled up with 84 three times they make 0x41028C2F, whose
    // first byte is the 0x41 that was encoded; filled up with zeros they would give 0x40.
    for (; digits_ < 5; ++digits_) value_ = value_ * 85 + 84;
    if (value_ > UINT32_MAX) return PsError::ioerror;
    write(run, count);
    return PsError::none;
  }

  uint64_t value_ = 0;
  int digits_ = 0;
};

class Ascii85Encoder : public FilterCodec {
 public:
  PsError encode(file_record* target, EncodeRun& run) override {
    LineWriter line(target, column_);
    const uint8_t* bytes = run.bytes;
    int32_t left = run.count;
    for (; left >= 4; left -= 4, bytes += 4) {
      uint32_t value = group(bytes, 4);
      if (value == 0) {
        line.put('z');
      } else {
        write(line, value, 5);
      }
      // The test follows a whole group, so groups stay in one piece and a line may reach 69
      // characters: 64 and then a group of 5.
      line.break_line(65);
    }
    // Up to 3 bytes that don't fill a group are reported as left over, unless this is the last
    // run, which writes them as a short group.
    run.left = run.last ? 0 : left;
    if (run.last) {
      // A short group takes one digit more than it has bytes, and "z" is not used for it: a single
      // zero byte becomes "!!".
      if (left > 0) write(line, group(bytes, left), left + 1);
      line.put('~');
      line.put('>');
    }
    return line.result();
  }

 private:
  static uint32_t group(const uint8_t* bytes, int count) {
    uint32_t value = 0;
    // Bytes that are not there count as zero, so the byte 0x41 alone gives 0x41000000.
    for (int i = 0; i < count; ++i) value |= static_cast<uint32_t>(bytes[i]) << (24 - 8 * i);
    return value;
  }
  static void write(LineWriter& line, uint32_t value, int digits) {
    char text[5];
    // Division yields the lowest digit first, so the text is filled from its end. All five are
    // worked out even when only the leading ones are written.
    for (int i = 4; i >= 0; --i, value /= 85) text[i] = static_cast<char>(value % 85 + '!');
    for (int i = 0; i < digits; ++i) line.put(text[i]);
  }

  int column_ = 0;
};

}  // namespace

FilterCodec* make_ascii_hex_decoder(const ps_object* parameters, PsError& error) {
  return make_plain<AsciiHexDecoder>(parameters, error);
}
FilterCodec* make_ascii_hex_encoder(const ps_object* parameters, PsError& error) {
  return make_plain<AsciiHexEncoder>(parameters, error);
}
FilterCodec* make_ascii85_decoder(const ps_object* parameters, PsError& error) {
  return make_plain<Ascii85Decoder>(parameters, error);
}
FilterCodec* make_ascii85_encoder(const ps_object* parameters, PsError& error) {
  return make_plain<Ascii85Encoder>(parameters, error);
}

}  // namespace rip
