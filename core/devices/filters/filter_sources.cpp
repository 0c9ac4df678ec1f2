// What a filter may read from or write to besides a file: a string, or a procedure that hands over
// one string after the other. Both are private file records of the filter that they belong to.
#include <span>
#include <utility>
#include <vector>

#include "core/devices/files/file_lists.h"
#include "core/devices/filters/filter.h"
#include "core/interp/access.h"
#include "core/interp/call_guard.h"
#include "core/interp/dictionary_stack.h"
#include "core/interp/job_timer.h"
#include "core/interp/string_text.h"
#include "memory/mm.h"

namespace rip {

namespace {

void close_record(file_record* file) {
  file->flags = (file->flags | kFileEof) & ~kFileOpen;
  file->count = file->room = 0;
}

bool close_private(file_record* file) {
  close_record(file);
  return true;
}
bool no_need(file_record* /*file*/) {
  return true;
}
bool position_zero(file_record* /*file*/, int64_t* position) {
  *position = 0;
  return true;
}

bool private_last_error(file_record* file) {
  const PsError error = filter_error_to_raise(file);
  close_record(file);
  return raise_error(error);
}

// ---------------------------------------------------------------- strings

int string_source_fill(file_record* file) {
  close_record(file);
  return kFileEnd;
}

// A string takes as many bytes as it is long; the next one is too many.
bool string_target_flush(int /*byte*/, file_record* file) {
  close_record(file);
  return false;
}

// Back to the first byte: a string can be read any number of times.
bool string_set_position(file_record* file, int64_t position) {
  if (position != 0 || !file->is_input()) return false;
  file->pointer = file->buffer;
  file->count = file->last_fill = file->buffer_size;
  file->flags = (file->flags & ~kFileEof) | kFileOpen;
  return true;
}

const file_methods string_methods = {
    .fill = string_source_fill,
    .flush = string_target_flush,
    .init = no_init,
    .close = close_private,
    .dispose = no_dispose,
    .bytes_available = position_zero,
    .reset = no_need,
    .position = position_zero,
    .set_position = string_set_position,
    .flush_buffer = no_need,
    .last_error = private_last_error,
};

// ---------------------------------------------------------------- procedures

// An error in a procedure that gets the last data behind a restore ends neither that nor the job:
// nobody waits for the data any more.
bool run_behind_restore(const ps_object& procedure) {
  if (job_ended_by != PsError::none) return raise_error(PsError::ioerror);
  const ClosingFiles closing = std::exchange(closing_files, ClosingFiles::none);
  const int dictionaries = dictionary_stack.count();
  bool stopped = false;
  const bool done = run_stopped(procedure, stopped);
  clear_stacks_to(operand_count(), dictionaries);  // or what is left there would stop the restore
  closing_files = closing;
  return done && (!stopped || raise_error(PsError::ioerror));
}

bool run_data_procedure(const ps_object& procedure) {
  switch (closing_files) {
    case ClosingFiles::none:
      return push_execution(procedure) && run_interpreter(1);
    case ClosingFiles::in_turn:
      return run_behind_restore(procedure);
    default:
      return raise_error(PsError::ioerror);
  }
}

// Runs the procedure, which must leave a string that may be read. On failure the record keeps the
// error, which may be that the run is unwinding.
bool call_procedure(file_record* file, std::span<const ps_object> arguments, ps_object& string) {
  Busy busy(file);
  CallGuard guard;
  pending_error = PsError::none;
  bool done = true;
  for (const ps_object& argument : arguments) done = done && push_operand(argument);
  done = done && run_data_procedure(file->stream_dict);
  if (!guard.leave(done, 1)) return set_filter_error(file, pending_error);
  string = operand(0);
  pop_operands(operand_count() - guard.count());
  if (!string.is(PsType::string)) return set_filter_error(file, PsError::typecheck);
  return readable(string) || set_filter_error(file, PsError::invalidaccess);
}

// The procedures that hold a string, by the save level at which they took it: a restore looks only
// at those above its own. A record's `state` is the level of its last entry, and 1 more.
struct HeldString {
  file_record* file;
  int level;
};
std::vector<HeldString> held_strings;

void note_string_held(file_record* file, int level) {
  if (file->state == level + 1) return;
  file->state = level + 1;
  held_strings.push_back({file, level});
}

int procedure_source_fill(file_record* file) {
  if (!file->open() || (file->flags & kFileIoError)) return kFileEnd;
  ps_object string;
  if (!call_procedure(file, {}, string)) {
    file->flags |= kFileIoError;
    return kFileEnd;
  }
  if (string.length == 0) {
    close_record(file);
    return kFileEnd;
  }
  note_string_held(file, vm->save_level);
  file->buffer = file->pointer = string.string;
  file->buffer_size = file->last_fill = string.length;
  file->count = string.length - 1;
  return *file->pointer++;
}

// Hands the buffered bytes over; what the procedure leaves is the next buffer.
bool hand_over(file_record* file, bool more, ps_object& string) {
  ps_object bytes = ps_simple(ps_tag(PsType::string, kUnlimited));
  bytes.flags = vm_flags(false);
  bytes.length = static_cast<uint16_t>(buffered_output(file));
  bytes.string = bytes.length ? file->buffer : nullptr;
  file->buffer = file->pointer = nullptr;
  file->room = 0;
  const ps_object arguments[] = {bytes, ps_boolean(more)};
  return call_procedure(file, arguments, string);
}

bool procedure_target_flush(int byte, file_record* file) {
  ps_object string;
  if (!file->open() || !hand_over(file, true, string)) return false;
  if (string.length == 0 || !writable(string)) return set_filter_error(file, PsError::typecheck);
  note_string_held(file, vm->save_level);
  file->buffer = file->pointer = string.string;
  file->buffer_size = string.length;
  file->room = string.length - 1;
  *file->pointer++ = static_cast<uint8_t>(byte);
  return true;
}

bool procedure_close(file_record* file) {
  ps_object ignored;
  bool ended = !file->is_output() || !file->open() || hand_over(file, false, ignored);
  close_record(file);
  return ended;
}

const file_methods procedure_methods = {
    .fill = procedure_source_fill,
    .flush = procedure_target_flush,
    .init = no_init,
    .close = procedure_close,
    .dispose = no_dispose,
    .bytes_available = position_zero,
    .reset = no_need,
    .position = position_zero,
    .set_position = no_set_position,
    .flush_buffer = no_need,
    .last_error = private_last_error,
};

// ---------------------------------------------------------------- attaching

file_record* private_record(file_record* filter, std::string_view name,
                            const file_methods& methods) {
  uint32_t direction = filter->flags & (kFileInput | kFileOutput);
  file_record* file = filter_record_make(name, kFilePrivate | direction, methods);
  if (file) filter_record_publish(file);
  return file;
}

bool attach_string(file_record* filter, const ps_object& string) {
  bool allowed = filter->is_output() ? writable(string) : readable(string);
  if (!allowed) return raise_error(PsError::invalidaccess);
  file_record* file = private_record(filter, "%string", string_methods);
  if (!file) return false;
  std::string_view text = string_text(string);
  file->buffer = file->pointer = reinterpret_cast<uint8_t*>(const_cast<char*>(text.data()));
  file->buffer_size = static_cast<int32_t>(text.size());
  if (filter->is_output()) {
    file->room = file->buffer_size;
  } else {
    file->count = file->last_fill = file->buffer_size;
  }
  filter_attach(filter, file);
  filter->flags |= kFileOwnsUnderlying;
  return true;
}

bool attach_procedure(file_record* filter, const ps_object& procedure) {
  if (!procedure.executable()) return raise_error(PsError::typecheck);
  if (!may_execute(procedure)) {
    return raise_error(PsError::invalidaccess);
  }
  file_record* file = private_record(filter, "%procedure", procedure_methods);
  if (!file) return false;
  file->stream_dict = procedure;
  filter_attach(filter, file);
  filter->flags |= kFileOwnsUnderlying;
  return true;
}

bool attach_file(file_record* filter, const ps_object& object) {
  file_record* file = object.file;
  bool allowed = filter->is_output() ? writable(object) : readable(object);
  if (!allowed) return raise_error(PsError::invalidaccess);
  bool direction = filter->is_output() ? file->is_output() : file->is_input();
  if (!direction || !file_is_live(object)) return raise_error(PsError::ioerror);
  int length = 0;
  for (const file_record* below = file; below; below = underlying_file(below)) {
    if (++length >= kLongestChain) return raise_error(PsError::limitcheck);
  }
  filter_attach(filter, file);
  return true;
}

// The record itself stays, but not the string.
bool holds_newer_string(const file_record* file, int level) {
  return file->methods == &procedure_methods && file->open() && file->buffer &&
         !mm_vm_is_newer(level / 2, file) && mm_vm_is_newer(level / 2, file->buffer);
}

}  // namespace

void filter_attach(file_record* file, file_record* underlying) {
  file->underlying = underlying;
  file->underlying_generation = underlying->generation;
  ++underlying->users;
}

void filter_detach(file_record* file) {
  file_record* below = underlying_file(file);
  if (below && --below->users == 0 && (below->flags & kFilePrivate)) close_record(below);
  file->underlying = nullptr;
}

bool filter_set_source(file_record* file, const ps_object& source) {
  if (!may_hold(vm->global, source)) return raise_error(PsError::invalidaccess);
  switch (source.type()) {
    case PsType::string:
    case PsType::long_string:
      return attach_string(file, source);
    case PsType::array:
    case PsType::packed_array:
      return attach_procedure(file, source);
    case PsType::file:
      return attach_file(file, source);
    default:
      return raise_error(PsError::typecheck);
  }
}

bool procedure_buffers_above(int level) {
  return !held_strings.empty() && held_strings.back().level > level;
}

bool hand_over_newer_buffers(int level) {
  // What the procedures fill meanwhile goes without another call, or that might never end.
  for (size_t i = held_strings.size(); i-- > 0 && held_strings[i].level > level;) {
    file_record* file = held_strings[i].file;
    ps_object ignored;
    if (file->is_output() && holds_newer_string(file, level) && !hand_over(file, true, ignored)) {
      return raise_error(file->error_code);
    }
  }
  return true;
}

void drop_procedure_buffers(int level) {
  if (!procedure_buffers_above(level)) return;
  std::vector<file_record*> older;  // their strings may go with a later restore
  for (; procedure_buffers_above(level); held_strings.pop_back()) {
    file_record* file = held_strings.back().file;
    if (file->methods != &procedure_methods || !file->open()) continue;
    file->state = 0;
    if (!holds_newer_string(file, level)) {
      older.push_back(file);
      continue;
    }
    if (file->count > 0) file->flags |= kFileIoError;
    file->buffer = file->pointer = nullptr;
    file->buffer_size = file->count = file->room = file->last_fill = 0;
  }
  for (file_record* file : older) {
    if (file->buffer && !mm_vm_is_newer(level / 2, file)) note_string_held(file, level);
  }
}

void forget_procedure_buffers() {
  held_strings.clear();
}

}  // namespace rip
