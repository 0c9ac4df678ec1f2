// Reading: read, readstring, readhexstring, readline, peekreadstring and ungetc.
//
// A file that is read to its end closes itself, and from then on gives false. Line ends are taken
// in all three forms: after a line that ended at a carriage return, a line feed is no data.
#include <cstring>

#include "core/devices/files/file_operands.h"
#include "core/devices/files/file_progress.h"
#include "core/devices/filters/hex.h"
#include "core/interp/operators.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/syntax/joined_jobs.h"

namespace rip {

// Takes data out of files for the reading operators. Those that fill a string go through
// reading_operands, which checks both operands and leaves a null file when the object is stale;
// all but peekreadstring then call start_reading to deal with a line end that an earlier operator
// left half read. The flags kFileAfterCr and kFileSkipLf on the record carry that state from one
// call to the next. Substring and boolean replace the operands at the end, and when the data runs
// out finish_input closes the file unless it is to be kept open.
bool file_operand(int n, ps_object*& file) {
  if (operand_count() < n) return raise_error(PsError::stackunderflow);
  file = &operand(0);
  return file->is(PsType::file) || raise_error(PsError::typecheck);
}

bool string_operand(ps_object*& string) {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  string = &operand(0);
  if (!string->is(PsType::string)) return raise_error(PsError::typecheck);
  return readable(*string) || raise_error(PsError::invalidaccess);
}

bool finish_input(file_record* file) {
  if (file->flags & kFileIoError) return file->methods->last_error(file);
  if (file->flags & kFileBusy) return raise_error(PsError::ioerror);  // a procedure reads its own
  if (!file->open() || (file->flags & kFileKeepOpen)) return true;
  bool closed = file->methods->close(file);
  // The flag goes even if close failed, so the file is not closed a second time.
  file->flags &= ~kFileOpen;
  return closed || raise_error(PsError::ioerror);
}

namespace {

constexpr uint32_t kLineEndFlags = kFileAfterCr | kFileSkipLf;

// The file and string operands of the operators that fill a string; `file` is null for a file that
// is closed.
struct Reading {
  file_record* file;
  ps_object* string;
  int32_t length = 0;

  int32_t size() const { return string->length; }
  void store(int byte) { string->string[length++] = static_cast<uint8_t>(byte); }

  // Leaves the part that was filled and whether the data went on.
  bool finish(bool more) {
    // The string operand is copied first, as `string` points at operand(0), which the boolean
    // overwrites.
    ps_object result = *string;
    result.length = static_cast<uint16_t>(length);
    if (length == 0) result.string = nullptr;
    operand(1) = result;
    operand(0) = ps_boolean(more);
    return true;
  }
  bool finish_at_end() {
    return progress_note_file_read(file) && finish_input(file) && finish(false);
  }
};

bool reading_operands(Reading& reading) {
  if (operand_count() < 2) return raise_error(PsError::stackunderflow);
  ps_object& source = operand(1);
  reading.string = &operand(0);
  if (!reading.string->is(PsType::string) || !source.is(PsType::file)) {
    return raise_error(PsError::typecheck);
  }
  if (!readable(source) || !writable(*reading.string)) return raise_error(PsError::invalidaccess);
  if (!source.file->is_input() && source.file->open()) return raise_error(PsError::ioerror);
  // A stale object isn't an error here: the null file makes the operators answer false with an
  // empty string.
  reading.file = file_is_live(source) ? source.file : nullptr;
  return true;
}

// Before data is taken: the line number counts on, and the second half of a line end goes.
void start_reading(file_record* file, uint32_t when) {
  if (file->line_number < 0) file->line_number = -file->line_number;
  // Which flags count depends on the operator. After read has given a carriage return just
  // kFileAfterCr is set, so another read gives the line feed as data, while readline and
  // readhexstring drop it. After readline has met one both flags are set, and read drops the line
  // feed too.
  if (file->flags & when) {
    int byte = file_getc(file);
    if (byte != kFileEnd && byte != '\n') file_ungetc(file);
  }
  file->flags &= ~kLineEndFlags;
}

void count_lines(file_record* file, std::string_view text) {
  if (!system_params.CountLines) return;
  for (size_t i = 0; i < text.size(); ++i) {
    // A carriage return with its line feed counts once, at the line feed: a\r\nb\r adds 2, and the
    // return at the end leaves kFileAfterCr behind.
    bool pair = text[i] == '\r' && i + 1 < text.size() && text[i + 1] == '\n';
    if (text[i] == '\n' || (text[i] == '\r' && !pair)) ++file->line_number;
  }
  if (!text.empty() && text.back() == '\r') file->flags |= kFileAfterCr;
}

// White space and rubbish between hex digits; only the line ends in it matter.
int next_hex_digit(file_record* file) {
  for (;;) {
    int byte = file_getc(file);
    int value = hex_value(byte);
    if (value >= 0 || byte == kFileEnd) return value;
    if (may_end_job(byte) && job_breaks_off(file)) return kFileEnd;
    // After a carriage return the flags are set, so the line feed of the pair doesn't count as a
    // second line.
    bool second_half = byte == '\n' && (file->flags & kLineEndFlags);
    if (byte == '\r' || (byte == '\n' && !second_half)) ++file->line_number;
    if (byte == '\r') {
      file->flags |= kLineEndFlags;
    } else {
      file->flags &= ~kLineEndFlags;
    }
  }
}

int next_of_line(file_record* file) {
  const int byte = file_getc(file);
  return may_end_job(byte) && lines_break_off(file) ? kFileEnd : byte;
}

}  // namespace

namespace op {

bool read() {
  ps_object* source;
  if (!file_operand(1, source)) return false;
  file_record* file = source->file;
  if (!readable(*source) || (file->open() && !file->is_input())) {
    return raise_error(PsError::invalidaccess);
  }
  if (!file_is_live(*source)) {
    *source = ps_boolean(false);
    return true;
  }
  start_reading(file, kFileSkipLf);
  int byte = next_of_line(file);
  if (!progress_note_file_read(file)) return false;
  if (byte == kFileEnd) {
    if (!finish_input(file)) return false;
    operand(0) = ps_boolean(false);
    return true;
  }
  if (byte == '\r') file->flags |= kFileAfterCr;
  if (byte == '\r' || byte == '\n') ++file->line_number;
  // Two results replace one operand. If the push fails the file object goes back, so the operand
  // stack is as it was.
  ps_object object = *source;
  *source = ps_integer(byte);
  if (push_boolean(true)) return true;
  operand(0) = object;
  return false;
}

bool ungetc() {
  ps_object* source;
  if (!file_operand(1, source)) return false;
  if (!readable(*source)) return raise_error(PsError::invalidaccess);
  file_record* file = source->file;
  // There is nothing to give back before the first byte, nor once the file is closed.
  bool live = ((source->length ^ file->generation) & kGenerationMask) == 0;
  // A fill of 100 bytes with 100 left in count has had none taken; with 99 left, there is one to
  // give back.
  if (live && file->is_input() && (!file->open() || file->last_fill > file->count)) {
    file_ungetc(file);
  }
  pop_operands(1);
  return true;
}

bool readstring() {
  Reading reading;
  if (!reading_operands(reading)) return false;
  file_record* file = reading.file;
  if (!file || (file->flags & kFileEof)) return reading.finish(false);
  start_reading(file, kFileSkipLf);
  bool ended = false;
  while (reading.length < reading.size() && !ended) {
    uint8_t* bytes;
    int32_t count;
    ended = !file_get_bytes(file, reading.size() - reading.length, bytes, count);
    if (ended) break;
    std::memcpy(reading.string->string + reading.length, bytes, static_cast<size_t>(count));
    reading.length += count;
  }
  count_lines(file, string_text(*reading.string).substr(0, static_cast<size_t>(reading.length)));
  if (ended) return reading.finish_at_end();
  return progress_note_file_read(file) && reading.finish(true);
}

bool readhexstring() {
  Reading reading;
  if (!reading_operands(reading)) return false;
  file_record* file = reading.file;
  if (!file) return reading.finish(false);
  start_reading(file, kLineEndFlags);
  while (reading.length < reading.size()) {
    int high = next_hex_digit(file);
    if (high < 0) return reading.finish_at_end();
    int low = next_hex_digit(file);
    reading.store(high * 16 + std::max(low, 0));
    // A digit without its partner is the last there is.
    if (low >= 0) continue;
    // A last digit 7 was stored as 0x70. The input is finished now, but the answer is false only
    // if the string has room left; a string that this byte filled counts as complete.
    if (!finish_input(file)) return false;
    if (reading.length < reading.size()) return reading.finish(false);
  }
  return progress_note_file_read(file) && reading.finish(true);
}

bool readline() {
  Reading reading;
  if (!reading_operands(reading)) return false;
  file_record* file = reading.file;
  if (!file) return reading.finish(false);
  start_reading(file, kLineEndFlags);
  for (;;) {
    int byte = next_of_line(file);
    if (byte == kFileEnd) return reading.finish_at_end();
    if (byte == '\r' || byte == '\n') {
      // Both flags are set, as the line feed of the pair, if there is one, is still in the file;
      // the next operator drops it.
      if (byte == '\r') file->flags |= kLineEndFlags;
      const std::string_view line = string_text(*reading.string).substr(0, size_t(reading.length));
      if (line.starts_with('%')) note_document(file, line.substr(1));
      ++file->line_number;
      return progress_note_file_read(file) && reading.finish(true);
    }
    // Tested after the line ends, so a line as long as the string still fits: five bytes hold
    // hello, and its line end needs no place. A sixth character goes back into the file before the
    // rangecheck.
    if (reading.length == reading.size()) {
      file_ungetc(file);
      return progress_note_file_read(file) && raise_error(PsError::rangecheck);
    }
    reading.store(byte);
  }
}

bool peekreadstring() {
  Reading reading;
  if (!reading_operands(reading)) return false;
  file_record* file = reading.file;
  if (!file || (file->flags & kFileIoError) || reading.size() == 0) return reading.finish(false);
  // A peek doesn't close the file at the end of the data; that is left to the operators that take
  // bytes.
  if (!file_fill_if_empty(file)) return reading.finish(false);
  if ((file->flags & kFileSkipLf) && *file->pointer == '\n') {
    file_getc(file);
    file->flags &= ~kLineEndFlags;
    if (!file_fill_if_empty(file)) return reading.finish(false);
  }
  // The bytes counted in further lie right behind those in count. With 4 and 3 of them a string of
  // 10 gets 7 and the answer is false. Neither pointer nor count moves, so the same bytes can be
  // read again.
  reading.length = std::min(reading.size(), file->count + file->further);
  std::memcpy(reading.string->string, file->pointer, static_cast<size_t>(reading.length));
  return reading.finish(reading.length == reading.size());
}

}  // namespace op

}  // namespace rip
