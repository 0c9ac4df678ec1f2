// Progress reports to the operator: not built, so nothing follows a job file or a page.
#pragma once

namespace rip {

struct file_record;

// After a read from a file, and when a file is closed; false after an error of the progress device.
[[nodiscard]] inline bool progress_note_file_read(file_record* /*file*/) {
  return true;
}
[[nodiscard]] inline bool progress_note_file_close(file_record* /*file*/) {
  return true;
}
// The periodic reports; false when the job must stop.
[[nodiscard]] inline bool progress_update() {
  return true;
}
[[nodiscard]] inline bool recombine_progress_tick() {
  return true;
}

}  // namespace rip
