// How far a job has been read: nobody watches yet.
#pragma once

namespace rip {

struct file_record;

[[nodiscard]] inline bool progress_note_file_read(file_record* /*file*/) {
  return true;
}

}  // namespace rip
