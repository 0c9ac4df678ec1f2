// Opening, writing, flushing and closing files, and the file that is being executed.
#include "core/devices/device.h"
#include "core/devices/files/file_lists.h"
#include "core/devices/files/file_operands.h"
#include "core/devices/filters/hex.h"
#include "core/interp/access.h"
#include "core/interp/operators.h"

namespace rip {

// ---------------------------------------------------------------- currentfile

namespace {

// The answer of the last search, for as long as the files on the execution stack stay the same.
ps_object current_file;
// Cleared by currentfile_changed, which must be called whenever the files on the execution stack
// change, or find_current_file goes on giving the old answer.
bool current_file_known = false;

}  // namespace

void currentfile_changed() {
  current_file_known = false;
}

// Searches from the top of the execution stack down, so the innermost running file wins. The copy
// that is kept is made literal, and its length is cut to the generation bits. Without a file on
// the stack the answer is the invalid file, and that is not cached, so the next call searches
// again.
ps_object find_current_file() {
  if (current_file_known) return current_file;
  // The bottom entry belongs to the interpreter itself.
  for (int n = 0; n < execution_stack.count() - 1; ++n) {
    const ps_object& object = *stack_index(n, execution_stack);
    if (!object.is(PsType::file)) continue;
    current_file = object;
    current_file.set_executable(false);
    current_file.length &= kGenerationMask;
    current_file_known = true;
    return current_file;
  }
  return file_object(&standard_files[kInvalidFile], true);
}

namespace {

struct OpenMode {
  char letter;
  bool both;
  int32_t flags;
  uint32_t direction;
  bool append;
};
constexpr uint32_t kBothDirections = kFileInput | kFileOutput;
// Only the r modes leave out kOpenCreate, so they need a file that exists. The a modes don't
// truncate; their last field makes the opening seek to the end of the file.
constexpr OpenMode kModes[] = {
    {'r', false, kOpenRead, kFileInput, false},
    {'r', true, kOpenBoth, kBothDirections, false},
    {'w', false, kOpenWrite | kOpenCreate | kOpenTruncate, kFileOutput, false},
    {'w', true, kOpenBoth | kOpenCreate | kOpenTruncate, kBothDirections, false},
    {'a', false, kOpenWrite | kOpenCreate, kFileOutput, true},
    {'a', true, kOpenBoth | kOpenCreate, kBothDirections, true},
};

// The longest access string has four characters, as in r+@&: here access[1] picks the second r
// entry, and op::file takes the rest apart.
const OpenMode* find_mode(std::string_view access) {
  if (access.empty() || access.size() > 4) return nullptr;
  bool both = access.size() > 1 && access[1] == '+';
  for (const OpenMode& mode : kModes) {
    if (mode.letter == access[0] && mode.both == both) return &mode;
  }
  return nullptr;
}

// ---------------------------------------------------------------- writing

// The file below the top operand, open for output.
bool output_operand(file_record*& file) {
  const ps_object& target = operand(1);
  if (!writable(target)) return raise_error(PsError::invalidaccess);
  file = target.file;
  // An object whose generation is out of date fails here with the same ioerror as a file that
  // isn't for output.
  return (file_is_live(target) && file->is_output()) || raise_error(PsError::ioerror);
}

bool writing_operands(file_record*& file, std::string_view& text) {
  if (operand_count() < 2) return raise_error(PsError::stackunderflow);
  const ps_object& string = operand(0);
  bool is_string = string.is(PsType::string) || string.is(PsType::long_string);
  if (!is_string || !operand(1).is(PsType::file)) return raise_error(PsError::typecheck);
  if (!readable(string)) return raise_error(PsError::invalidaccess);
  text = string_text(string);
  return output_operand(file);
}

}  // namespace

namespace op {

bool file() {
  if (operand_count() < 2) return raise_error(PsError::stackunderflow);
  const ps_object& name = operand(1);
  const ps_object& access = operand(0);
  if (!name.is(PsType::string) || !access.is(PsType::string)) {
    return raise_error(PsError::typecheck);
  }
  if (!readable(name) || !readable(access)) return raise_error(PsError::invalidaccess);
  std::string_view letters = string_text(access);
  const OpenMode* mode = find_mode(letters);
  if (!mode) return raise_error(PsError::invalidfileaccess);
  // What follows the mode is optional: @ adds kOpenSpecial, and & after it asks for a record that
  // can be used again. For r+@& the first cut leaves @& and the second leaves &.
  letters.remove_prefix(mode->both ? 2 : 1);
  bool special = letters.starts_with('@');
  if (special) letters.remove_prefix(1);
  int32_t flags = mode->flags | kOpenFromPostScript | (special ? kOpenSpecial : 0);
  // The result is kept apart until the opening has succeeded, so a failure leaves both operands as
  // they were.
  ps_object result;
  if (!file_open_named(string_text(name), flags, mode->direction, mode->append,
                       letters.starts_with('&'), result)) {
    return false;
  }
  pop_operands(1);
  operand(0) = result;
  return true;
}

bool closefile() {
  ps_object* object;
  if (!file_operand(1, object)) return false;
  // A program that closes its own file wants none of the rest.
  file_record* file = object->file;
  const bool ends_job =
      file_is_live(*object) && (file->flags & kFileOfJobs) && find_current_file().file == file;
  // file_close_object flushes output files only, so the input left in the job's own file has to be
  // flushed here, while the file is still open.
  if (ends_job && !file->methods->flush_buffer(file)) return file->methods->last_error(file);
  if (!file_close_object(*object)) return false;
  pop_operands(1);
  return true;
}

bool write() {
  if (operand_count() < 2) return raise_error(PsError::stackunderflow);
  if (!operand(0).is(PsType::integer) || !operand(1).is(PsType::file)) {
    return raise_error(PsError::typecheck);
  }
  file_record* file;
  if (!output_operand(file)) return false;
  // Only the low eight bits are written: 256 gives 0 and -1 gives 255.
  if (!file_putc(operand(0).integer & 0xff, file)) return file->methods->last_error(file);
  pop_operands(2);
  return true;
}

bool writestring() {
  file_record* file;
  std::string_view text;
  if (!writing_operands(file, text)) return false;
  if (!file_write(file, text)) return file->methods->last_error(file);
  pop_operands(2);
  return true;
}

bool writehexstring() {
  file_record* file;
  std::string_view text;
  if (!writing_operands(file, text)) return false;
  for (char character : text) {
    uint8_t byte = static_cast<uint8_t>(character);
    // The high half goes first, so 0x41 is written as 4 and then 1. A failure part of the way
    // through doesn't take back the digits already put, and both operands remain.
    if (!file_putc(kHexDigits[byte >> 4], file) || !file_putc(kHexDigits[byte & 15], file)) {
      return file->methods->last_error(file);
    }
  }
  pop_operands(2);
  return true;
}

bool print() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  const ps_object& string = operand(0);
  if (!string.is(PsType::string) && !string.is(PsType::long_string)) {
    return raise_error(PsError::typecheck);
  }
  if (!readable(string)) return raise_error(PsError::invalidaccess);
  // A job may have closed its standard output; print then fails with ioerror, while flush takes it
  // as nothing to do.
  file_record* output = current_standard_file(1);
  if (!output) return raise_error(PsError::ioerror);
  if (!file_write(output, string_text(string))) return output->methods->last_error(output);
  pop_operands(1);
  return true;
}

bool flush() {
  file_record* output = current_standard_file(1);
  return !output || output->methods->flush_buffer(output) || output->methods->last_error(output);
}

bool flushfile() {
  ps_object* object;
  if (!file_operand(1, object)) return false;
  file_record* file = object->file;
  // A closed filter counts as flushed, whereas any other closed file is an ioerror. The access is
  // asked for only while the file is live.
  if (file_is_live(*object)) {
    if (!may_execute(*object)) {
      return raise_error(PsError::invalidaccess);
    }
    if (!file->methods->flush_buffer(file)) return file->methods->last_error(file);
  } else if (!file->is_filter()) {
    return raise_error(PsError::ioerror);
  }
  pop_operands(1);
  return true;
}

bool currentfile() {
  return push_operand(find_current_file());
}

bool echo() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  if (!operand(0).is(PsType::boolean)) return raise_error(PsError::typecheck);
  line_edit_echo = operand(0).integer != 0;
  pop_operands(1);
  return true;
}

}  // namespace op

}  // namespace rip
