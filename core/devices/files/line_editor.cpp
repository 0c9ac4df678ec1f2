// The editors behind %lineedit and %statementedit: a line, or a whole statement, typed at the
// standard input.
#include "core/devices/files/file_lists.h"
#include "core/interp/vm.h"

namespace rip {

// Gathers typed bytes in the editing record's own buffer and hands them over once a whole line or
// statement is there. The line reader takes bytes from the current standard input, applies control
// characters to what it has so far, and leaves the length in count. The statement reader takes its
// bytes from the line editor's record and restarts that record for each further line, as long as a
// string or brace is open. Both answer false with flags set that tell an end from a failure. This
// switch turns on the echo to the standard output.
bool line_edit_echo = false;

namespace {

constexpr int kControlC = 0x03;
constexpr int kBackspace = 0x08;
constexpr int kControlR = 0x12;
constexpr int kControlU = 0x15;

// Both editors fail through the record's own last_error, which raises ioerror.
bool fail(file_record* file) {
  file->flags |= kFileIoError;
  return false;
}

bool echo(std::string_view text) {
  // With the echo off this succeeds without looking for an output file, so callers need no test of
  // their own.
  if (!line_edit_echo) return true;
  file_record* output = current_standard_file(1);
  return output && file_write(output, text) && output->methods->flush_buffer(output);
}

// The end of the input below is the end of the edited file; what was typed so far is dropped.
bool end_of_input(file_record* file, file_record* input) {
  file->flags |= input->flags & kFileIoError ? kFileEof | kFileIoError : kFileEof;
  return false;
}

}  // namespace

bool line_edit_read_line(file_record* file) {
  file_record* input = current_standard_file(0);
  // With the echo on, a missing output fails here, before a byte has been taken from the input.
  if (!input || (line_edit_echo && !current_standard_file(1))) return fail(file);
  // The line end counts towards the limit: a buffer of 2049 bytes takes a line of at most 2048,
  // its end included.
  int32_t limit = file->buffer_size - 1;
  int32_t length = 0;
  auto typed = [&] {
    return std::string_view(reinterpret_cast<char*>(file->buffer), static_cast<size_t>(length));
  };
  for (;;) {
    int byte = file_getc(input);
    bool echoed = true;
    switch (byte) {
      case kFileEnd:
        return end_of_input(file, input);
      case kControlC:
        length = 0;
        echoed = echo("\r");
        break;
      case kBackspace:
        if (length > 0) {
          --length;
          echoed = echo("\b");
        }
        break;
      case kControlR:
        // The carriage return goes back to the start of the line, and what is still held is
        // written over it.
        echoed = echo("\r") && echo(typed());
        break;
      case kControlU:
        // One backspace goes out for each byte held, so the length must not be cleared before
        // this.
        echoed = echo(std::string(static_cast<size_t>(length), '\b'));
        length = 0;
        break;
      default: {
        if (length == limit) return fail(file);
        file->buffer[length++] = static_cast<uint8_t>(byte);
        char character = static_cast<char>(byte);
        echoed = echo({&character, 1});
      }
    }
    if (!echoed) return fail(file);
    // The line end is already stored and counted, so a line that is delivered holds at least one
    // byte. editfile_fill relies on that when it takes the first one.
    if (byte == '\n' || byte == '\r') {
      file->count = length;
      return true;
    }
  }
}

// ---------------------------------------------------------------- statements

namespace {

// Reads through %lineedit, one line after the other, until strings and braces are closed.
class StatementReader {
 public:
  explicit StatementReader(file_record* file) : file_(file), line_(file->underlying) {}

  bool read() {
    if (!line_->open()) return fail(file_);
    for (;;) {
      int byte = file_getc(line_);
      // At the start of a statement the end of the input is a plain end of file; after the first
      // byte it is a failure, as the statement is incomplete.
      if (byte == kFileEnd) return length_ == 0 ? end_of_input(file_, line_) : fail(file_);
      if (!store(byte)) return false;
      bool ended = is_line_end(byte);
      switch (byte) {
        case '%':
          do {
            if (!next(byte)) return false;
          } while (!is_line_end(byte) && byte != '\f');
          // A form feed ends the comment but not the line, so reading goes on in the same line.
          ended = byte != '\f';
          break;
        case '(':
          if (!string()) return false;
          break;
        case '{':
          ++braces_;
          break;
        case '}':
          // A closing brace too many is ignored. Were the count to go below zero, the test for
          // zero at the line end would fail and the statement would not end there.
          if (braces_ > 0) --braces_;
          break;
        case '<':
          if (!angle()) return false;
          break;
        default:
          break;
      }
      if (!ended) continue;
      // After "{ 1" and a line end one brace is open, so another line is fetched; after "}" and a
      // line end the count is 0 and both lines are delivered together.
      if (braces_ == 0) {
        file_->count = length_;
        return true;
      }
      if (!new_line()) return false;
    }
  }

 private:
  static bool is_line_end(int byte) { return byte == '\n' || byte == '\r'; }

  bool store(int byte) {
    if (length_ == file_->buffer_size - 1) return fail(file_);
    file_->buffer[length_++] = static_cast<uint8_t>(byte);
    return true;
  }
  // The line editor delivers one line for each opening and then reports the end of the file, so it
  // has to be started again before the next byte is asked for.
  bool new_line() { return line_->methods->init(line_, nullptr, nullptr) || fail(file_); }
  // A byte inside a construct, where the end of the input is an error.
  bool next(int& byte) {
    byte = file_getc(line_);
    return byte == kFileEnd ? fail(file_) : store(byte);
  }

  bool string() {
    bool escaped = false;
    for (int depth = 1; depth > 0;) {
      int byte;
      if (!next(byte)) return false;
      if (is_line_end(byte) && !new_line()) return false;
      if (!escaped && byte == '(') ++depth;
      if (!escaped && byte == ')') --depth;
      // A backslash guards just the next byte: in "\(" the parenthesis is not counted, while in
      // "\\(" the second backslash is the guarded one and the parenthesis opens a level.
      escaped = byte == '\\' && !escaped;
    }
    return true;
  }

  // After "<": a dictionary, an ASCII85 string or a hex string.
  bool angle() {
    int byte;
    if (!next(byte)) return false;
    if (byte == '<' || byte == '>') return true;
    if (byte == '~') {
      do {
        if (!next(byte)) return false;
        if (is_line_end(byte) && !new_line()) return false;
      } while (byte != '~');
      return true;
    }
    while (byte != '>') {
      bool space = byte == ' ' || (byte >= '\t' && byte <= '\r');
      // Setting bit 0x20 turns capital letters into small ones, so one range covers both cases.
      bool digit = (byte >= '0' && byte <= '9') || ((byte | 0x20) >= 'a' && (byte | 0x20) <= 'f');
      if (!space && !digit) return true;
      if (is_line_end(byte) && !new_line()) return false;
      if (!next(byte)) return false;
    }
    return true;
  }

  file_record* file_;
  file_record* line_;
  int32_t length_ = 0;
  int braces_ = 0;
};

}  // namespace

bool statement_edit_read_statement(file_record* file) {
  return StatementReader(file).read();
}

}  // namespace rip
