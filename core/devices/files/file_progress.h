// Telling the operator how far the files of a job have been read. Each is an activity of the
// progress device, up to three deep: files that run files.
#pragma once

namespace rip {

struct device_entry;
struct file_record;

// Where the operator sees progress, or null.
device_entry* progress_device();

extern const file_record* progress_latest_file;
[[nodiscard]] bool progress_note_other_file(file_record* file);

// After every read; false after an error of the progress device. Reads from one file follow each
// other by the thousand.
[[nodiscard]] inline bool progress_note_file_read(file_record* file) {
  return file == progress_latest_file || progress_note_other_file(file);
}
// Before a file is closed.
void progress_note_file_close(const file_record* file);

// The periodic report.
void progress_update();

}  // namespace rip
