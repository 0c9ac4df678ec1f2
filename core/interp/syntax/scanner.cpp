// Reading one token: white space and comments, names, numbers, strings, procedures.
#include "core/interp/syntax/scanner.h"

#include "core/devices/files/file_progress.h"
#include "core/devices/files/file_record.h"
#include "core/interp/access.h"
#include "core/interp/errors.h"
#include "core/interp/names.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/run.h"
#include "core/interp/stack.h"
#include "core/interp/syntax/binary_tokens.h"
#include "core/interp/syntax/comment_actions.h"
#include "core/interp/syntax/document_pages.h"
#include "core/interp/syntax/joined_jobs.h"
#include "core/interp/syntax/number_text.h"
#include "core/interp/syntax/string_tokens.h"

namespace rip {
namespace {

constexpr int kDeepestProcedure = 1000;
constexpr size_t kReportedText = 128;  // how much of a faulty token an error shows

// What was read: one piece of a token, or a whole one.
enum class Piece { failed, nothing, token, sequence, comment, open_brace, close_brace };

Piece piece_if(bool success) {
  return success ? Piece::token : Piece::failed;
}

// The first byte of the next token; -1 at the end of the data. A comment that may have an
// action counts as one. Others make theirs the last line on which something stands.
int skip_to_token(file_record* file, bool for_execution, int32_t& last_line) {
  constexpr uint32_t kAfterCr = kFileAfterCr | kFileSkipLf;
  for (;;) {
    int byte = file_getc(file);
    if (byte < 0) return byte;
    uint8_t type = character_classes[byte];
    if (type & kLineEnd) {
      count_line(file, byte);
      continue;
    }
    file->flags &= ~kAfterCr;
    if (byte == '%') {
      note_document(file);
      if (for_execution && system_params.ParseComments) return byte;
      last_line = file->line_number;
      skip_comment(file);
      if (!file->open()) return kFileEnd;
    } else if (!(type & (kWhiteSpace | kSerialEnd)) ||
               ((type & kSerialEnd) && !(file->flags & kFileOfJob))) {
      return byte;
    } else if (may_end_job(byte) && job_ends(file, false)) {
      return kFileEnd;
    }
  }
}

// Binary tokens need no blank before them, and generators of small files leave it out. Yet names in
// other scripts use the same bytes: one that begins with them, or that has had one above them,
// keeps them, as do those that stand for no token.
bool begins_binary_token(int byte, const TokenText& before) {
  constexpr int kFirst = 128, kLast = 150;
  return byte >= kFirst && byte <= kLast && vm->object_format && before.size() > 0 &&
         std::ranges::all_of(before.text(),
                             [](char c) { return static_cast<uint8_t>(c) < kFirst; });
}

// Reads the rest of a name or number. White space behind it is taken with it; a line end is noted
// so that the token still counts as standing on the line before it.
bool read_regular(file_record* file, TokenText& text) {
  for (;;) {
    int byte = file_getc(file);
    if (byte < 0) return true;
    uint8_t type = character_classes[byte];
    if (type & kTokenEnd) {
      if (type & kWhiteSpace) {
        if (type & kLineEnd) {
          count_line(file, byte);
          file->line_number = -file->line_number;
        }
        return true;
      }
      if (type & kDelimiter) {
        file_ungetc(file);
        return true;
      }
      if (file->flags & kFileOfJob) {
        file_ungetc(file);
        return true;
      }
    } else if (begins_binary_token(byte, text)) {
      file_ungetc(file);
      return true;
    }
    if (text.size() == TokenText::kLongest) return raise_error(PsError::limitcheck);
    if (!text.append(byte)) return false;
  }
}

bool push_name(std::string_view text, bool executable) {
  name_record* name = cache_name(text);
  return name && push_operand(ps_name(name, executable));
}

// No restore takes back what a program writes into a string.
bool guard_string(const file_record* file) {
  const bool guarded = (file->flags & kFileOfSystem) && operand(0).is(PsType::string);
  if (guarded) operand(0).set_access(kReadOnly);
  return true;
}

// `bind` exchanges only operators, and jobs may give these words another meaning, too.
bool push_word(const file_record* file, std::string_view text) {
  const bool truth = text == "true";
  if ((file->flags & kFileOfSystem) && (truth || text == "false")) return push_boolean(truth);
  return push_name(text, true);
}

bool push_system_name(int number) {
  return push_operand(sys_name(number, true));
}

bool scan_name_or_number(file_record* file, TokenText& text, int first) {
  if (!text.append(first) || !read_regular(file, text)) return false;
  bool may_be_number =
      static_cast<unsigned>(first - '0') < 10 || first == '-' || first == '.' || first == '+';
  if (may_be_number) {
    ps_object number;
    switch (read_number(text.text(), number)) {
      case NumberText::number:
        return push_operand(number);
      case NumberText::out_of_range:
        return raise_error(PsError::limitcheck);
      case NumberText::name:
        break;
    }
  }
  return push_word(file, text.text());
}

bool push_name_value(const TokenText& text) {
  name_record* name = cache_name(text.text());
  if (!name) return false;
  for (int i = 0; i < dictionary_stack.count(); ++i) {
    ps_object* value = dict_lookup(*stack_index(i, dictionary_stack), ps_name(name));
    if (value) return push_operand(*value);
  }
  return raise_error(PsError::undefined);
}

bool scan_slash(file_record* file, TokenText& text) {
  int byte = file_getc(file);
  bool immediate = byte == '/';
  if (!immediate && byte >= 0) file_ungetc(file);
  if (!read_regular(file, text)) return false;
  return immediate ? push_name_value(text) : push_name(text.text(), false);
}

bool scan_less(file_record* file, TokenText& text) {
  if (vm->language_level == 1) return scan_hex_string(file, text);
  int byte = file_getc(file);
  switch (byte) {
    case kFileEnd:
      return raise_end_of_data(file);
    case '<':
      return push_system_name(sys::leftangles);
    case '~':
      return scan_base85_string(file, text);
  }
  file_ungetc(file);
  return scan_hex_string(file, text);
}

bool scan_greater(file_record* file) {
  if (vm->language_level == 1) return raise_error(PsError::syntaxerror);
  int byte = file_getc(file);
  if (byte < 0) return raise_end_of_data(file);
  if (may_end_job(byte)) file_ungetc(file);
  if (byte != '>') return raise_error(PsError::syntaxerror);
  return push_system_name(sys::rightangles);
}

Piece scan_comment(file_record* file) {
  const int32_t line = file->line_number;
  CommentResult result = scan_comment_actions(file);
  if (file->line_number > line) file->line_number = -file->line_number;
  if (result == CommentResult::failed) return Piece::failed;
  return result == CommentResult::action ? Piece::sequence : Piece::comment;
}

Piece scan_piece(file_record* file, TokenText& text, bool for_execution, bool from_string) {
  text.clear();
  int32_t last_line = file->line_number;  // on which something stands
  if (last_line < 0) {
    file->line_number = -last_line;
    last_line = file->line_number - 1;
  }
  int byte = skip_to_token(file, for_execution, last_line);
  if (byte < 0) {
    if (file->flags & kFileIoError) return piece_if(file->methods->last_error(file));
    if (file->flags & kFileOfJob) document_pages.note_end(file->line_number > last_line);
    return Piece::nothing;
  }
  if (!(character_classes[byte] & kDelimiter)) {
    if (byte < 128 || byte >= 160 || !vm->object_format) {
      return piece_if(scan_name_or_number(file, text, byte));
    }
    bool sequence = false;
    if (!read_binary_token(byte, file, sequence)) return Piece::failed;
    return sequence && for_execution ? Piece::sequence : Piece::token;
  }
  switch (byte) {
    case '/':
      return piece_if(scan_slash(file, text));
    case '(': {
      bool escapes = vm->language_level > 1 || !from_string;
      return piece_if(scan_literal_string(file, text, escapes) && guard_string(file));
    }
    case '<':
      return piece_if(scan_less(file, text) && guard_string(file));
    case '>':
      return piece_if(scan_greater(file));
    case '[':
      return piece_if(push_system_name(sys::leftbracket));
    case ']':
      return piece_if(push_system_name(sys::rightbracket));
    case '{':
      return Piece::open_brace;
    case '}':
      return Piece::close_brace;
    case '%':
      return scan_comment(file);
  }
  return piece_if(raise_error(PsError::syntaxerror));  // a lone ')'
}

// Replaces the elements of a procedure that lie on the operand stack from `start` on.
bool close_procedure(int start) {
  int count = operand_count() - start;
  ps_object procedure;
  if (!make_array(static_cast<size_t>(count), procedure)) return false;
  const ps_object* elements = operand_stack.base + start;
  for (int i = 0; i < count; ++i) store_element(procedure.array[i], elements[i], procedure.flags);
  if (vm->packing) procedure.tag = ps_tag(PsType::packed_array, kReadOnly);
  procedure.set_executable(true);
  pop_operands(count);
  return push_operand(procedure);
}

bool check_element(int start) {
  if (!may_hold(vm->global, operand(0))) return raise_error(PsError::invalidaccess);
  if (operand_count() - start > 0xffff) return raise_error(PsError::rangecheck);
  return true;
}

// Procedures inside procedures wait on the operand stack, so that only this table limits their
// depth.
bool scan_procedure(file_record* file, TokenText& text, bool from_string) {
  int starts[kDeepestProcedure];
  int depth = 0;
  starts[depth++] = operand_count();
  while (depth) {
    switch (scan_piece(file, text, false, from_string)) {
      case Piece::failed:
        return false;
      case Piece::nothing:
        return raise_end_of_data(file);
      case Piece::open_brace:
        if (depth == kDeepestProcedure) return raise_error(PsError::limitcheck);
        starts[depth++] = operand_count();
        continue;
      case Piece::close_brace:
        if (!close_procedure(starts[--depth])) return false;
        break;
      case Piece::token:
      case Piece::sequence:
      case Piece::comment:
        break;
    }
    if (depth && !check_element(starts[depth - 1])) return false;
  }
  return true;
}

// Shows what was read of the faulty token as the offending command, unless the failure has named
// one already.
void report_text(const TokenText& text, const ps_object& command_before) {
  if (pending_error == PsError::unwinding) return;
  if (current_object.bits != command_before.bits || current_object.tag != command_before.tag)
    return;
  PsError error = pending_error;
  ps_object string;
  if (!make_string(text.text().data(), std::min(text.size(), kReportedText), string)) return;
  current_object = string;
  pending_error = error;
}

Scanned scan(file_record* file, bool for_execution, bool from_string) {
  TokenText text;
  ps_object command = current_object;
  int depth = operand_count();
  pending_error = PsError::unwinding;  // a failure that raises nothing needs no handler
  Piece piece = scan_piece(file, text, for_execution, from_string);
  while (piece == Piece::comment) {
    piece = file->open() ? scan_piece(file, text, for_execution, from_string) : Piece::nothing;
  }
  if (piece == Piece::open_brace) piece = piece_if(scan_procedure(file, text, from_string));
  if (piece == Piece::close_brace) piece = piece_if(raise_error(PsError::syntaxerror));
  switch (piece) {
    case Piece::nothing:
      return Scanned::nothing;
    case Piece::token:
      return Scanned::token;
    case Piece::sequence:
      return Scanned::sequence;
    default:
      break;
  }
  if (operand_count() > depth) pop_operands(operand_count() - depth);
  report_text(text, command);
  return Scanned::failed;
}

// A string is read like a file whose buffer holds all of it.
file_methods string_methods() {
  file_methods methods{};
  methods.fill = [](file_record*) { return kFileEnd; };
  return methods;
}
const file_methods kStringMethods = string_methods();

}  // namespace

Scanned scan_token(file_record* file, bool for_execution) {
  Scanned result = scan(file, for_execution, false);
  if (!progress_note_file_read(file)) return Scanned::failed;
  return result;
}

Scanned scan_string_token(const uint8_t* bytes, size_t length, size_t& position, int32_t& line) {
  file_record file{};
  file.pointer = const_cast<uint8_t*>(bytes) + position;  // only read
  file.count = static_cast<int32_t>(length - position);
  file.flags = kFileInput | kFileOpen | kFileFilter;
  file.line_number = line;
  file.methods = &kStringMethods;
  Scanned result = scan(&file, false, true);
  if (result != Scanned::failed) {
    position = static_cast<size_t>(file.pointer - bytes);
    line = file.line_number;
  }
  return result;
}

}  // namespace rip
