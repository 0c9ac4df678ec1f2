// What a restore does to files.
#pragma once

namespace rip {

// Closes those opened since the save. That may run procedures of the job's or be refused, so it
// comes before anything else is let go.
[[nodiscard]] bool restore_files(int level);

}  // namespace rip
