// The six files that exist for the whole run: standard input, output and error, the two editors,
// and the one that stands for no file at all.
#include "core/devices/files/file_lists.h"
#include "core/interp/vm.h"
#include "memory/mm.h"

namespace rip {

// Holds the fixed records and the method tables through which they are read and written. Input and
// output go through the device's read_file and write_file, a buffer at a time. The editors fill
// their buffers from the functions in line_editor.cpp, the statement editor by way of the line
// editor's record. init_standard_files must run first, and standard_files_use_device before
// anything is read or written, since the device is not set by the former.
file_record standard_files[6];

namespace {

// The editors stop one byte short of the size they are given, which the extra byte makes up for:
// 2048 and 4096 bytes can be typed.
uint8_t line_buffer[2048 + 1];
uint8_t statement_buffer[4096 + 1];
uint8_t standard_buffers[3][1024];

// ---------------------------------------------------------------- input, output and error

int stdfile_fill(file_record* file) {
  if (file->flags & kFileEof) return kFileEnd;
  device_type* type = file->device->type;
  int32_t got = type->read_file(file->device, file->handle, file->buffer, file->buffer_size);
  file->last_fill = std::max(got, 0);
  file->pointer = file->buffer;
  file->count = 0;
  if (got <= 0) {
    // Whoever reads the standard input expects a job there; nothing is a failure, not an end.
    file->flags |= kFileIoError;
    return kFileEnd;
  }
  // The first byte is answered at once and doesn't count as waiting: after 5 bytes read, count is
  // 4 and the pointer stands on the second.
  file->count = got - 1;
  return *file->pointer++;
}

bool stdfile_write_out(file_record* file) {
  int32_t waiting = buffered_output(file);
  // A partial write is a failure too. The buffer is then not started afresh.
  if (waiting > 0 && file->device->type->write_file(file->device, file->handle, file->buffer,
                                                    waiting) != waiting) {
    return false;
  }
  buffer_start_output(file);
  return true;
}

bool stdfile_flush(int byte, file_record* file) {
  // A full buffer has no room for the byte, so it is written out first. The byte then goes out at
  // once with whatever else is waiting.
  if (buffer_is_full(file) && !stdfile_write_out(file)) return false;
  *file->pointer++ = static_cast<uint8_t>(byte);
  return stdfile_write_out(file);
}

bool stdfile_init(file_record* file, const ps_object* /*parameters*/, int* /*consumed*/) {
  file->flags = (file->flags & ~(kFileEof | kFileIoError)) | kFileOpen;
  return buffer_reset(file);
}

bool stdfile_close(file_record* file) {
  file->flags &= ~kFileOpen;
  return buffer_reset(file);
}

bool stdfile_flush_buffer(file_record* file) {
  if (file->is_output()) return stdfile_write_out(file);
  device_type* type = file->device->type;
  // For input, flushing means reading and dropping until the device gives no more; the file is
  // then at its end.
  while (type->read_file(file->device, file->handle, file->buffer, file->buffer_size) > 0) {
  }
  file->flags |= kFileEof;
  return buffer_reset(file);
}

bool stdfile_last_error(file_record* /*file*/) {
  return raise_error(PsError::ioerror);
}

bool buffer_bytes_available(file_record* file, int64_t* count) {
  *count = file->count;
  // The count covers the buffer alone; what the device may still have is not asked for. At the end
  // of the file the answer is false.
  return !(file->flags & kFileEof);
}

bool buffer_position(file_record* file, int64_t* position) {
  *position = file->pointer - file->buffer;
  return true;
}

// Nothing but what comes next can be had.
bool buffer_set_position(file_record* file, int64_t position) {
  return position == 0 && buffer_reset(file);
}

// ---------------------------------------------------------------- editors

bool edit_start(file_record* file) {
  // State 0 makes the next fill read a new line or statement.
  file->state = 0;
  file->flags = (file->flags & ~(kFileEof | kFileIoError)) | kFileOpen;
  return buffer_reset(file);
}

bool lineedit_init(file_record* file, const ps_object* /*parameters*/, int* /*consumed*/) {
  // This notes the standard input as it is at the opening, with the generation from its object, so
  // that closing can tell whether the record still stands for the same file. The bytes themselves
  // come from whatever is the standard input when the line is read.
  file->underlying = vm->standard_files[0].file;
  file->underlying_generation = vm->standard_files[0].length;
  return edit_start(file);
}

bool statementedit_init(file_record* file, const ps_object* parameters, int* consumed) {
  // The statement editor reads through the line editor's record, which has to be open before the
  // first byte is asked for.
  return lineedit_init(file->underlying, parameters, consumed) && edit_start(file);
}

// Each opening delivers one line or statement; `state` is 1 once it is there.
template <bool (*read)(file_record*)>
int editfile_fill(file_record* file) {
  if (file->flags & kFileEof) return kFileEnd;
  // The line has been used up. This fill reports the end and closes the record, and the next
  // opening sets the state back.
  if (file->state == 1) {
    file->flags = (file->flags | kFileEof) & ~kFileOpen;
    return kFileEnd;
  }
  buffer_reset(file);
  // The reader has already set the flags that tell an end from a failure. The state stays 0.
  if (!read(file)) return kFileEnd;
  file->state = 1;
  file->last_fill = file->count;
  // The reader's count includes the byte answered here: "ab" and a line end make 3, of which 2 are
  // left waiting.
  --file->count;
  return *file->pointer++;
}

bool editfile_close(file_record* file) {
  file->flags &= ~kFileOpen;
  buffer_reset(file);
  file_record* below = file->underlying;
  // An input that has come to its end is closed along with the editor, but only if its generation
  // still matches; otherwise the record has been given to another file. For the statement editor
  // the file below is the line editor, whose own close goes on to the standard input.
  bool ended = below && below->open() && (below->flags & kFileEof) &&
               ((below->generation ^ file->underlying_generation) & kGenerationMask) == 0;
  return !ended || below->methods->close(below);
}

bool editfile_flush_buffer(file_record* file) {
  // The rest of the line is dropped, and the next fill reports the end.
  file->flags |= kFileEof;
  return buffer_reset(file);
}

const file_methods invalid_methods = {
    .fill = no_fill,
    .flush = no_flush,
    .init = no_init,
    .close = no_method,
    .dispose = no_dispose,
    .bytes_available = no_position,
    .reset = no_method,
    .position = no_position,
    .set_position = no_set_position,
    .flush_buffer = no_method,
    .last_error = stdfile_last_error,
};

const file_methods input_methods = {
    .fill = stdfile_fill,
    .flush = no_flush,
    .init = stdfile_init,
    .close = stdfile_close,
    .dispose = no_dispose,
    .bytes_available = buffer_bytes_available,
    .reset = buffer_reset,
    .position = buffer_position,
    .set_position = buffer_set_position,
    .flush_buffer = stdfile_flush_buffer,
    .last_error = stdfile_last_error,
};

const file_methods output_methods = {
    .fill = no_fill,
    .flush = stdfile_flush,
    .init = stdfile_init,
    .close = stdfile_close,
    .dispose = no_dispose,
    .bytes_available = no_position,
    .reset = buffer_reset,
    .position = buffer_position,
    .set_position = buffer_set_position,
    .flush_buffer = stdfile_flush_buffer,
    .last_error = stdfile_last_error,
};

// The editors differ only in how they open and how they fill; the other methods work on the buffer
// and flags alike for both.
constexpr file_methods edit_methods(bool (*init)(file_record*, const ps_object*, int*),
                                    int (*fill)(file_record*)) {
  return {
      .fill = fill,
      .flush = no_flush,
      .init = init,
      .close = editfile_close,
      .dispose = no_dispose,
      .bytes_available = buffer_bytes_available,
      .reset = buffer_reset,
      .position = buffer_position,
      .set_position = buffer_set_position,
      .flush_buffer = editfile_flush_buffer,
      .last_error = stdfile_last_error,
  };
}
const file_methods line_methods = edit_methods(lineedit_init, editfile_fill<line_edit_read_line>);
const file_methods statement_methods =
    edit_methods(statementedit_init, editfile_fill<statement_edit_read_statement>);

void fill_record(StandardFile which, std::string_view name, uint32_t flags, int32_t handle,
                 std::span<uint8_t> buffer, const file_methods& methods) {
  file_record& file = standard_files[which];
  // This clears everything, links to a device or an underlying file included, so those can be set
  // only afterwards. The name and the buffer are not copied and must last as long as the record.
  file = file_record{};
  file.name = name.data();
  file.name_length = static_cast<uint16_t>(name.size());
  file.flags = flags;
  file.handle = handle;
  file.buffer = buffer.data();
  file.buffer_size = static_cast<int32_t>(buffer.size());
  file.methods = &methods;
  file.line_number = 1;
  file.stream_dict = ps_null();
  buffer_reset(&file);
}

}  // namespace

void init_standard_files() {
  constexpr uint32_t kOutputFlags = kFileStandard | kFileOpen | kFileOutput | kFileLineFlush;
  fill_record(kInvalidFile, "%invalidfile", 0, -1, {}, invalid_methods);
  // The editors start without kFileOpen; their init method sets it for each line or statement.
  fill_record(kLineEdit, "%lineedit", kFileEdit | kFileInput, -1, line_buffer, line_methods);
  fill_record(kStatementEdit, "%statementedit", kFileEdit | kFileInput, -1, statement_buffer,
              statement_methods);
  fill_record(kStdin, "%stdin", kFileStandard | kFileOpen | kFileInput, 0, standard_buffers[0],
              input_methods);
  fill_record(kStdout, "%stdout", kOutputFlags, 1, standard_buffers[1], output_methods);
  fill_record(kStderr, "%stderr", kOutputFlags, 2, standard_buffers[2], output_methods);
  standard_files[kStatementEdit].underlying = &standard_files[kLineEdit];
  for (int which = 0; which < 3; ++which) {
    // This relies on kStdin, kStdout and kStderr following one another in that order.
    vm->standard_files[which] = file_object(&standard_files[kStdin + which], true);
  }
}

void drop_edited_input(int level) {
  file_record& line = standard_files[kLineEdit];
  // The line editor may still point to an input file newer than the level. That pointer must not
  // outlive the file, and both editors are closed, as the statement editor reads through the same
  // record.
  if (!line.underlying || !mm_vm_is_newer(level / 2, line.underlying)) return;
  line.underlying = nullptr;
  for (StandardFile editor : {kLineEdit, kStatementEdit}) {
    standard_files[editor].flags &= ~kFileOpen;
    buffer_reset(&standard_files[editor]);
  }
}

void standard_files_use_device(device_entry* device) {
  for (int which = kStdin; which <= kStderr; ++which) standard_files[which].device = device;
}

file_record* current_standard_file(int which) {
  // Until the records are filled in there are no methods, and the objects in vm can't be used yet.
  if (!standard_files[kStdin].methods) return nullptr;
  const ps_object& object = vm->standard_files[which];
  // A program may have closed the file that it set, so callers have to expect null.
  return file_is_live(object) ? object.file : nullptr;
}

}  // namespace rip
