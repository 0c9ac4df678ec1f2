// Reading strings in their three notations.
#include "core/interp/syntax/string_tokens.h"

#include <algorithm>
#include <array>

#include "core/devices/files/file_record.h"
#include "core/interp/errors.h"
#include "core/interp/stack.h"
#include "core/interp/syntax/joined_jobs.h"
#include "core/interp/vm.h"

namespace rip {
namespace {

// Turns the bytes behind a string's opening bracket into a string object on the operand stack. The
// three scanners take bytes from the file one by one, gather the decoded ones in the caller's
// `text` and end in this push when the closing bracket comes. A result of false means that an
// error has been raised and no string was pushed. The helpers share the file's read position: a
// byte that turns out to belong to what follows is put back with file_ungetc.
bool push_string(const TokenText& text) {
  ps_object string;
  return make_string(text.text().data(), text.size(), string) && push_operand(string);
}

// A string may hold exactly 65535 bytes; one more raises limitcheck before anything is stored.
bool append_checked(TokenText& text, int byte) {
  if (text.size() == TokenText::kLongest) return raise_error(PsError::limitcheck);
  return text.append(byte);
}

bool is_octal(int byte) {
  return byte >= '0' && byte <= '7';
}

// Reads the byte after a line's end, which belongs to it when it is CR LF.
void skip_line_feed_after(file_record* file, int byte) {
  if (byte != '\r') return;
  int next = file_getc(file);
  // At the end of the data there is no byte to put back.
  if (next >= 0 && next != '\n') file_ungetc(file);
}

// Called behind a backslash. Appends the one byte the escape stands for, or nothing for a zero
// byte or a line's end, which merely continues the string on the next line.
bool scan_escape(file_record* file, TokenText& text) {
  int byte = file_getc(file);
  if (may_end_job(byte) && job_breaks_off(file)) return raise_end_of_data(file);
  switch (byte) {
    case 'n':
      return append_checked(text, '\n');
    case 'r':
      return append_checked(text, '\r');
    case 't':
      return append_checked(text, '\t');
    case 'b':
      return append_checked(text, '\b');
    case 'f':
      return append_checked(text, '\f');
    case 0:
      return true;
    case '\n':
    case '\r':
      ++file->line_number;
      skip_line_feed_after(file, byte);
      return true;
  }
  if (byte < 0) return raise_end_of_data(file);
  // Any other byte stands for itself, which is how `\(`, `\)` and `\\` get into a string.
  if (!is_octal(byte)) return append_checked(text, byte);
  int value = byte - '0';
  // One to three octal digits count: `\53x` gives 5 * 8 + 3 = 43, and the x is put back.
  for (int digits = 1; digits < 3; ++digits) {
    byte = file_getc(file);
    if (byte < 0) break;
    if (!is_octal(byte)) {
      file_ungetc(file);
      break;
    }
    value = value * 8 + (byte - '0');
  }
  // Three digits can exceed a byte: `\777` is 511 and becomes 255.
  return append_checked(text, value & 0xff);
}

constexpr int hex_value(int byte) {
  if (byte >= '0' && byte <= '9') return byte - '0';
  // Setting this bit folds capitals into small letters: 'F' is 0x46, becomes 0x66 and gives 15. A
  // negative `byte`, the end of the data, stays negative and gives -1.
  int letter = byte | 0x20;
  return letter >= 'a' && letter <= 'f' ? letter - 'a' + 10 : -1;
}

// Pictures come as long lines of nothing but digits, which are taken straight from the buffer.
void take_hex_pairs(file_record* file, TokenText& text) {
  static constexpr auto kValues = [] {
    std::array<int32_t, 256> values{};
    for (size_t byte = 0; byte < 256; ++byte) values[byte] = hex_value(static_cast<int>(byte));
    return values;
  }();
  const std::span<char> room = text.room();
  // Bounded both by the free room and by whole pairs in the buffer. What is left over, such as an
  // odd last digit or a full `text`, falls to the byte-wise loop in scan_hex_string, which can
  // refill, grow and raise errors.
  const size_t most = std::min(room.size(), static_cast<size_t>(std::max(file->count, 0)) / 2);
  const uint8_t* digits = file->pointer;
  size_t count = 0;
#pragma GCC unroll 4
  for (; count < most; ++count) {
    // A byte that is no digit has the value -1, whose sign survives the shift and the OR, so one
    // test covers both digits. "41" gives 4 << 4 | 1 = 65.
    const int32_t pair = kValues[digits[2 * count]] << 4 | kValues[digits[2 * count + 1]];
    if (pair < 0) break;
    room[count] = static_cast<char>(pair);
  }
  text.added(count);
  // A pair that stopped the loop isn't consumed, so the caller meets it again byte by byte.
  file->pointer += 2 * count;
  file->count -= static_cast<int32_t>(2 * count);
}

// Five digits in base 85 make four bytes; a last group of n digits makes n - 1.
bool append_base85_group(TokenText& text, const int (&digits)[5], int count) {
  // Needs 64 bits: five digits of 84 make 4437053124, more than 32 bits hold, and are refused
  // below.
  uint64_t value = 0;
  for (int digit : digits) value = value * 85 + static_cast<uint64_t>(digit);
  if (count < 5) {
    uint32_t dropped_bits = 8 * static_cast<uint32_t>(5 - count);
    // With digits 20 and 75, the group is 1090071875, whose top byte is 64; adding 1 << 23 makes
    // it 65, the byte that was encoded.
    value += uint64_t{1} << (dropped_bits - 1);  // missing digits count as 0, so round up
  }
  if (value > 0xffffffff) return raise_error(PsError::syntaxerror);
  for (int i = 0; i < count - 1; ++i) {
    if (!append_checked(text, static_cast<int>(value >> (24 - 8 * i)) & 0xff)) return false;
  }
  return true;
}

}  // namespace

bool raise_end_of_data(file_record* file) {
  if (file->flags & kFileIoError) return file->methods->last_error(file);
  return raise_error(PsError::syntaxerror);
}

void count_line(file_record* file, int byte) {
  constexpr uint32_t kAfterCr = kFileAfterCr | kFileSkipLf;
  if (byte == '\r') {
    file->flags |= kAfterCr;
    ++file->line_number;
    return;
  }
  // An LF right after a CR was counted with the CR. Clearing the flags afterwards lets a second LF
  // count as a line of its own.
  if (!(file->flags & kFileAfterCr)) ++file->line_number;
  file->flags &= ~kAfterCr;
}

bool scan_literal_string(file_record* file, TokenText& text, bool escapes) {
  // Starts at 1 for the bracket already read. Inner pairs stay in the text, and only the bracket
  // that brings the depth to 0 ends the string.
  for (int depth = 1;;) {
    int byte = file_getc(file);
    switch (byte) {
      case kFileEnd:
        return raise_end_of_data(file);
      case kEndsJob:
      case kEscape:
        if (job_breaks_off(file)) return raise_end_of_data(file);
        break;
      case '(':
        ++depth;
        break;
      case ')':
        if (--depth == 0) return push_string(text);
        break;
      case '\\':
        if (!escapes) break;
        if (!scan_escape(file, text)) return false;
        // The escape has appended its own byte, so an escaped bracket never changes `depth`.
        continue;
      case '\r':
        skip_line_feed_after(file, byte);
        // CR, LF and CR LF all enter the string as a single LF.
        byte = '\n';
        [[fallthrough]];
      case '\n':
        ++file->line_number;
        break;
    }
    if (!append_checked(text, byte)) return false;
  }
}

bool scan_hex_string(file_record* file, TokenText& text) {
  // The first digit of a pair while it waits for the second, or -1.
  int high = -1;
  for (;;) {
    // Only between pairs: with a digit waiting, the fast path would pair the wrong digits.
    if (high < 0) take_hex_pairs(file, text);
    int byte = file_getc(file);
    int value = hex_value(byte);
    if (value >= 0) {
      if (high < 0) {
        high = value;
      } else {
        if (!append_checked(text, high * 16 + value)) return false;
        high = -1;
      }
      continue;
    }
    switch (byte) {
      case kFileEnd:
        return raise_end_of_data(file);
      case '>':
        // A missing last digit counts as 0: <414> gives the bytes 0x41 and 0x40.
        if (high >= 0 && !append_checked(text, high * 16)) return false;
        return push_string(text);
      case '\n':
      case '\r':
        ++file->line_number;
        skip_line_feed_after(file, byte);
        break;
      case 0:
      case '\t':
      case '\f':
      case ' ':
        break;
      default:
        // Put back so that a byte which may end the job can still be read by whoever looks for
        // that.
        if (may_end_job(byte)) file_ungetc(file);
        return text.append(byte) && raise_error(PsError::syntaxerror);
    }
  }
}

bool scan_base85_string(file_record* file, TokenText& text) {
  int digits[5] = {};
  int count = 0;
  for (;;) {
    int byte = file_getc(file);
    if (byte < 0) return raise_end_of_data(file);
    if (byte == '~') break;
    if (byte == 'z') {
      // `z` is short for four zero bytes and may stand only between groups.
      if (count) return raise_error(PsError::ioerror);
      for (int i = 0; i < 4; ++i) {
        if (!append_checked(text, 0)) return false;
      }
    } else if (byte >= '!' && byte <= 'u') {
      digits[count++] = byte - '!';
      if (count < 5) continue;
      if (!append_base85_group(text, digits, 5)) return false;
      count = 0;
      // A short last group relies on the digits it lacks being 0.
      for (int& digit : digits) digit = 0;
    } else if (byte != ' ' && (byte < 9 || byte > 13 || byte == 11) && byte != 0) {
      if (may_end_job(byte)) file_ungetc(file);
      return raise_error(PsError::syntaxerror);
    }
  }
  int byte = file_getc(file);
  if (byte < 0) return raise_end_of_data(file);
  if (may_end_job(byte)) file_ungetc(file);
  // One digit left over can't make a byte, as n digits make n - 1.
  if (byte != '>' || count == 1) return raise_error(PsError::syntaxerror);
  if (count && !append_base85_group(text, digits, count)) return false;
  return push_string(text);
}

}  // namespace rip
