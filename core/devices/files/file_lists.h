// What the sources behind files share: the lists of records that restore walks, and the methods
// that several kinds of file have in common.
#pragma once

#include "core/devices/device.h"
#include "core/devices/files/file_record.h"

namespace rip {

// The records made in local and in global VM, newest first.
extern file_record* file_lists[2];

// A record in the current VM, zeroed and in no list yet; null with VMerror pending.
[[nodiscard]] file_record* file_record_new();
// Stamps the record with the save level and puts it at the head of the current VM's list.
void file_record_link(file_record* file);

// How many bytes lie at the record's name.
size_t file_name_room(const file_record& file);

// Writes and closes whatever is still open, at the end of the run.
void close_all_files();

// True when no file is open on the device. Closed records that may be used again forget it.
bool device_files_closed(device_entry* entry);

// Empties the buffer and makes it ready for output.
void buffer_start_output(file_record* file);
inline int32_t buffered_output(const file_record* file) {
  return static_cast<int32_t>(file->pointer - file->buffer);
}
// A failed write, of which nobody need have heard, leaves no place for the byte that is to start
// the next one.
inline bool buffer_is_full(const file_record* file) {
  return buffered_output(file) >= file->buffer_size;
}

// Methods for slots that a kind of file has no use for.
int no_fill(file_record* file);
bool no_flush(int byte, file_record* file);
bool no_init(file_record* file, const ps_object* parameters, int* consumed);
bool no_method(file_record* file);
bool no_position(file_record* file, int64_t* position);
bool no_set_position(file_record* file, int64_t position);
void no_dispose(file_record* file);
bool buffer_reset(file_record* file);

extern const file_methods device_file_methods;

// ---------------------------------------------------------------- standard files

enum StandardFile { kInvalidFile, kLineEdit, kStatementEdit, kStdin, kStdout, kStderr };
extern file_record standard_files[6];

void init_standard_files();
void standard_files_use_device(device_entry* device);

// The current standard files are kept in the VM context, since save and restore cover them. Null
// when the job has closed the one asked for: 0 input, 1 output, 2 error.
file_record* current_standard_file(int which);

extern bool line_edit_echo;
// Before a restore to `level`: closes the editors if the file that they read goes.
void drop_edited_input(int level);
bool line_edit_read_line(file_record* file);
bool statement_edit_read_statement(file_record* file);

}  // namespace rip
