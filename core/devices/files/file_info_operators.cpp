// Asking about an open file, and moving within it.
#include <cstring>

#include "core/devices/device.h"
#include "core/devices/files/file_lists.h"
#include "core/devices/files/file_operands.h"
#include "core/devices/files/file_progress.h"
#include "core/interp/operators.h"
#include "core/interp/parameters/system_params.h"

namespace rip {

namespace {

// What can be positioned: an open file that is none of the current standard ones.
bool positionable(const ps_object& object) {
  if (!file_is_live(object)) return false;
  for (int which = vm->user.AdobeFilePosition ? 0 : 1; which < 3; ++which) {
    if (object.file == vm->standard_files[which].file) return false;
  }
  return true;
}

// The name that would open the file again.
std::string full_name(const file_record* file) {
  std::string name(file->text());
  if (!(file->flags & kFileReal) || !file->device) return name;
  return "%" + std::string(file->device->name) + "%" + name;
}

}  // namespace

namespace op {

bool resetfile() {
  ps_object* object;
  if (!file_operand(1, object)) return false;
  file_record* file = object->file;
  if (file_is_live(*object) && !file->methods->reset(file)) return raise_error(PsError::ioerror);
  pop_operands(1);
  return true;
}

bool bytesavailable() {
  ps_object* object;
  if (!file_operand(1, object)) return false;
  file_record* file = object->file;
  if (object->access() < kReadOnly) return raise_error(PsError::invalidaccess);
  int64_t count = -1;
  if (file_is_live(*object)) {
    if (!file->is_input()) return raise_error(PsError::invalidaccess);
    if (!file->methods->bytes_available(file, &count) || count > INT32_MAX) count = -1;
  }
  *object = ps_integer(static_cast<int32_t>(count));
  return true;
}

bool fileposition() {
  ps_object* object;
  if (!file_operand(1, object)) return false;
  file_record* file = object->file;
  if (!positionable(*object)) return raise_error(PsError::ioerror);
  // The file may be the job's own, so that it must not end for want of an answer.
  int64_t position;
  if (!file->methods->position(file, &position) || position > INT32_MAX) {
    return raise_error(PsError::ioerror);
  }
  // The line feed of a line end that was read belongs to it.
  if ((file->flags & (kFileSkipLf | kFileAfterCr)) && file_fill_if_empty(file) &&
      *file->pointer == '\n') {
    ++position;
  }
  *object = ps_integer(static_cast<int32_t>(position));
  return true;
}

bool setfileposition() {
  if (operand_count() < 2) return raise_error(PsError::stackunderflow);
  const ps_object& object = operand(1);
  const ps_object& position = operand(0);
  if (!object.is(PsType::file) || !position.is(PsType::integer)) {
    return raise_error(PsError::typecheck);
  }
  if (position.integer < 0) return raise_error(PsError::rangecheck);
  if (!positionable(object)) return raise_error(PsError::ioerror);
  file_record* file = object.file;
  const int32_t wanted = position.integer;
  if (file->is_output() && !file->methods->flush_buffer(file)) {
    return file->methods->last_error(file);
  }
  if (!file->methods->set_position(file, wanted)) return raise_error(PsError::ioerror);
  file->flags &= ~(kFileSkipLf | kFileAfterCr);
  if (!progress_note_file_read(file)) return false;
  pop_operands(2);
  return true;
}

bool fileseekable() {
  ps_object* object;
  if (!file_operand(1, object)) return false;
  if (!file_is_live(*object)) return raise_error(PsError::ioerror);
  *object = ps_boolean(file_is_seekable(object->file));
  return true;
}

bool filename() {
  if (operand_count() < 2) return raise_error(PsError::stackunderflow);
  const ps_object& object = operand(1);
  const ps_object& string = operand(0);
  if (!object.is(PsType::file) || !string.is(PsType::string)) {
    return raise_error(PsError::typecheck);
  }
  if (!writable(string)) return raise_error(PsError::invalidaccess);
  std::string name;
  // The record of a closed filter may belong to another one by now.
  if (!object.file->is_filter() || file_is_live(object)) name = full_name(object.file);
  // A place more than the name takes, for programs that count on a terminated one.
  if (!name.empty() && name.size() >= string.length) return raise_error(PsError::rangecheck);
  if (!name.empty()) std::memcpy(string.string, name.c_str(), name.size() + 1);
  const ps_object result = substring(string, 0, name.size());
  bool open = !name.empty() && object.file->open();
  operand(1) = result;
  operand(0) = ps_boolean(open);
  return true;
}

bool filekind() {
  ps_object* object;
  if (!file_operand(1, object)) return false;
  uint32_t flags = object->file->flags;
  name_record* kind = cache_name(flags & kFileStandard ? "stdfile"
                                 : flags & kFileReal   ? "realfile"
                                 : flags & kFileFilter ? "filterfile"
                                                       : "editfile");
  if (!kind || !push_boolean(file_is_live(*object))) return false;
  operand(1) = ps_name(kind);
  return true;
}

bool filelinenumber() {
  ps_object* object;
  if (!file_operand(1, object)) return false;
  const file_record* file = object->file;
  if (file->is_filter() || !file->is_input() || !system_params.CountLines) {
    *object = ps_boolean(false);
    return true;
  }
  int32_t line = file->line_number;
  if (!push_boolean(true)) return false;
  operand(1) = ps_integer(line < 0 ? -line - 1 : line);
  return true;
}

}  // namespace op

}  // namespace rip
