// What a restore does to files.
#pragma once

namespace rip {

// True when some were opened since the save or are busy, or hold what lies in newer VM.
bool files_need_closing(int level);
// True when native code is in the middle of one of them.
bool files_are_busy(int level);
// Closes them. That runs procedures of the job's, which get their last data, so it comes before
// anything is let go.
[[nodiscard]] bool close_files_for_restore(int level);
// Closes what those procedures have opened, and forgets all files that go with their VM. From here
// on nothing of the job's runs any more.
void drop_files(int level);

}  // namespace rip
