// Progress reports to the operator: not built, so nothing follows a job file or a page.
#pragma once

#include <cstdint>
#include <string_view>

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

// The operator's dials, one for each kind of activity; kind 0 is the job file, up to three deep.
inline void progress_dial_open(const char* /*name*/, int /*kind*/, int /*sub_kind*/, int /*slot*/) {
}
inline void progress_dial_text(std::string_view /*text*/, int /*kind*/) {}
inline void progress_dial_position(int64_t /*position*/, int /*what*/, int /*kind*/) {}
inline void progress_dial_close(int /*kind*/, int /*slot*/) {}
inline void progress_dials_refresh() {}

}  // namespace rip
